import type { UncaughtErrorsPort } from './uncaughtErrors.types';

export type * from './uncaughtErrors.types';

type ErrorHandler = (error: unknown, isFatal?: boolean) => void;

declare const ErrorUtils: {
  getGlobalHandler(): ErrorHandler | undefined;
  setGlobalHandler(handler: ErrorHandler): void;
};

export const uncaughtErrors: UncaughtErrorsPort = {
  watch(listener) {
    const earlier = ErrorUtils.getGlobalHandler();
    ErrorUtils.setGlobalHandler((error, isFatal) => {
      listener(error);
      earlier?.(error, isFatal);
    });
  },
};
