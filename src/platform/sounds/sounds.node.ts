import type { SoundsPort } from './sounds.types';

export type * from './sounds.types';

/** Without a screen there is nobody to hear anything. */
export const sounds: SoundsPort = {
  respectSilence: async () => undefined,
  createPlayer: () => ({ seekToStart: async () => undefined, play: () => undefined }),
};
