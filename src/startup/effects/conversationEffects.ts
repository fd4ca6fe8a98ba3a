import { clearPlainCopies } from '@/platform/plainCopies';
import type { StartupEffect } from './runner';

export const removePlainMedia: StartupEffect = {
  name: 'conversation_media_cleanup',
  start() {
    // What cannot be removed now is tried again at the next start.
    clearPlainCopies().catch(() => undefined);
    return undefined;
  },
};
