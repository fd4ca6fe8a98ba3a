export interface UncaughtErrorsPort {
  /** Tells of an error that nobody caught, before the process ends of it. Earlier handlers keep their say. */
  watch(listener: (error: unknown) => void): void;
}
