import type { UncaughtErrorsPort } from './uncaughtErrors.types';

export type * from './uncaughtErrors.types';

export const uncaughtErrors: UncaughtErrorsPort = {
  watch(listener) {
    globalThis.addEventListener('error', (event) => listener(event.error ?? event.message));
  },
};
