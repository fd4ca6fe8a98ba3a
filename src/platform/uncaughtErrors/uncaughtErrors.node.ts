import type { UncaughtErrorsPort } from './uncaughtErrors.types';

export type * from './uncaughtErrors.types';

export const uncaughtErrors: UncaughtErrorsPort = {
  watch(listener) {
    process.on('uncaughtExceptionMonitor', listener);
  },
};
