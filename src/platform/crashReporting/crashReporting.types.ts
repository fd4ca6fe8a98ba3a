export type CrashEvent = Record<string, unknown>;

export interface CrashReportingOptions {
  dsn: string;
  environment?: string;
  release?: string;
  dist?: string;
  tracesSampleRate?: number;
  /** Sees every outgoing event and transaction; what it answers is sent. */
  beforeSend: (event: CrashEvent) => CrashEvent;
  /** Sees every breadcrumb as it is left: a crash of the native side sends them past `beforeSend`. */
  beforeBreadcrumb: (breadcrumb: CrashEvent) => CrashEvent;
}

export interface CrashReportingPort {
  init(options: CrashReportingOptions): void;
  setUser(user: { id: string; [field: string]: unknown } | null): void;
  /** Undefined removes the tag. */
  setTag(name: string, value: string | undefined): void;
  captureException(
    error: unknown,
    context?: { tags?: Record<string, string>; extra?: Record<string, unknown>; level?: string },
  ): void;
  captureMessage(
    message: string,
    context?: { tags?: Record<string, string>; extra?: Record<string, unknown>; level?: string },
  ): void;
  addBreadcrumb(breadcrumb: {
    category?: string;
    message: string;
    level?: string;
    data?: Record<string, unknown>;
  }): void;
}
