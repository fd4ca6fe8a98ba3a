/*
 * Keeps a log of the newest hundred errors, warnings and messages on the phone and passes them on
 * to Sentry. The three capture methods differ in type and in the Sentry call they hand to
 * `capture`, which asks the repeat limit, builds a redacted entry and puts it in front of
 * `log.records`. Storing then runs on its own through `keep`, while the getters and the export
 * read the same records from memory. Captures work before `initialize`, because `keep` loads the
 * stored log itself before it saves.
 */
import { crypto } from '#platform/crypto';
import { device } from '#platform/device';
import { redactSecretsInString } from '@/config/redaction';
import { Sentry } from '@/config/sentry';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { StoredRecords } from '@/utils/storedRecords';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import { getAppBuildInfo } from '../buildInfo';
import { sanitizeTelemetryContext } from './contextSanitiser';
import { RepeatLimit } from './repeatLimit';

export { sanitizeTelemetryContext };

export type ErrorLogType = 'error' | 'warning' | 'info';

export interface ErrorLogEntry {
  id: string;
  timestamp: number;
  type: ErrorLogType;
  message: string;
  stack?: string;
  context?: Record<string, unknown>;
  deviceInfo: {
    brand: string | null;
    modelName: string | null;
    osName: string | null;
    osVersion: string | null;
    appVersion: string;
  };
}

type Context = Record<string, unknown>;

const ERROR_LOG_KEY = '@error_log';
const MAX_ENTRIES = 100;
/**
 * Every five minutes all repeat counts are dropped, so a window that is still open then starts
 * anew and its message may pass five more times.
 */
const COUNTER_RESET_MS = 300000;
const ID_SUFFIX_LENGTH = 11;

/**
 * Shared by all instances in the module, so ids made without random bytes differ between services
 * too.
 */
let idsWithoutRandomSource = 0;

/**
 * Writes each byte in base 36, one digit up to 35 and two above (255 becomes '73'), so eight bytes
 * give 8 to 16 digits before the cut.
 */
function idSuffix(): string {
  const bytes = attempt(() => crypto.randomBytes(8));
  if (bytes) {
    return Array.from(bytes, (byte) => byte.toString(36))
      .join('')
      .slice(0, ID_SUFFIX_LENGTH);
  }
  // The counter is appended so that two ids differ even when `random` repeats a value. Padding
  // keeps the part before it nine characters wide: 0.5 is '0.i' in base 36, which gives
  // 'i00000000' and then the count.
  idsWithoutRandomSource += 1;
  return crypto.random().toString(36).slice(2, 11).padEnd(9, '0') + idsWithoutRandomSource.toString(36);
}

/**
 * Hardware and system are asked separately, so a failure of one leaves only its own fields null.
 */
function describeDevice(): ErrorLogEntry['deviceInfo'] {
  const hardware = attempt(() => device.hardware());
  const os = attempt(() => device.os());
  return {
    brand: hardware?.brand ?? null,
    modelName: hardware?.modelName ?? null,
    osName: os?.name ?? null,
    osVersion: os?.version ?? null,
    appVersion: getAppBuildInfo().appVersion,
  };
}

/** Notes what goes wrong on the phone and reports it. No call ever fails, and none needs to be waited for. */
export class ErrorReportingService {
  private readonly log = new StoredRecords<ErrorLogEntry>(ERROR_LOG_KEY, { newestFirst: true });
  private readonly repeats = new RepeatLimit();
  private isInitialized = false;
  private resetTimer: TimerHandle | null = null;

  async initialize(): Promise<void> {
    if (this.isInitialized) return;
    // Set before the wait, so a second call during loading starts nothing twice; it also returns
    // without waiting for the load.
    this.isInitialized = true;
    this.resetTimer ??= timers.setInterval(() => this.repeats.clear(), COUNTER_RESET_MS);
    await this.log.load();
  }

  /** Answers the entry's id, or an empty text when the same message came too often. */
  captureException(error: Error, context?: unknown): string {
    return this.capture('error', errorText(error), context, error.stack, (extra) =>
      Sentry.captureException(error, { extra }),
    );
  }

  captureWarning(message: string, context?: unknown): string {
    return this.capture('warning', message, context, undefined, (extra) =>
      Sentry.captureMessage(message, { level: 'warning', extra }),
    );
  }

  captureMessage(message: string, context?: unknown): string {
    return this.capture('info', message, context, undefined, (extra) =>
      Sentry.captureMessage(message, { level: 'info', extra }),
    );
  }

  /** Newest first, as every list here. */
  getErrorLog(): ErrorLogEntry[] {
    // A new array, so a caller who sorts or cuts it does not change the log; the entries
    // themselves are shared.
    return [...this.log.records];
  }

  /**
   * Takes the newest entries of every type, warnings and info included.
   */
  getRecentErrors(count = 10): ErrorLogEntry[] {
    return this.log.records.slice(0, count);
  }

  getErrorsByType(type: ErrorLogType): ErrorLogEntry[] {
    return this.log.records.filter((entry) => entry.type === type);
  }

  getErrorCount(): { total: number; errors: number; warnings: number; info: number } {
    return {
      total: this.log.records.length,
      errors: this.getErrorsByType('error').length,
      warnings: this.getErrorsByType('warning').length,
      info: this.getErrorsByType('info').length,
    };
  }

  async clearLog(): Promise<void> {
    // A failed clearing is swallowed, so the caller cannot tell it from a successful one.
    await this.log.clear().catch(() => undefined);
  }

  exportLog(): string {
    const report = {
      exportedAt: new Date(phoneTime.now()).toISOString(),
      deviceInfo: describeDevice(),
      errorCount: this.getErrorCount(),
      errors: this.log.records,
    };
    return JSON.stringify(report, null, 2);
  }

  setUserContext(id: string, context?: Context): void {
    // `id` comes after the spread, so a field of that name in the context cannot replace it.
    attempt(() => Sentry.setUser({ ...sanitizeTelemetryContext(context), id }));
  }

  addBreadcrumb(category: string, message: string, data?: Context, level: 'info' | 'warning' | 'error' = 'info'): void {
    attempt(() => Sentry.addBreadcrumb({ category, message, level, data: sanitizeTelemetryContext(data) }));
  }

  /**
   * Stops the timer but keeps the records in memory; `initialize` may be called again afterwards.
   */
  destroy(): void {
    timers.clearInterval(this.resetTimer);
    this.resetTimer = null;
    this.isInitialized = false;
  }

  private capture(
    type: ErrorLogType,
    message: string,
    context: unknown,
    stack: string | undefined,
    report: (extra: Context | undefined) => void,
  ): string {
    // One reading of the clock serves the repeat limit, the id and the timestamp, so the three
    // agree.
    const now = phoneTime.now();
    // Asked first: a refused message costs no redaction, no entry, no write and no report.
    if (!this.repeats.accepts(message, now)) return '';
    const sanitized = sanitizeTelemetryContext(context);
    const entry: ErrorLogEntry = {
      id: `err_${now}_${idSuffix()}`,
      timestamp: now,
      type,
      message: redactSecretsInString(message),
      ...(stack ? { stack: redactSecretsInString(stack) } : {}),
      ...(sanitized ? { context: sanitized } : {}),
      deviceInfo: describeDevice(),
    };
    // Done before anything is awaited, so the getters show the entry at once, whatever becomes of
    // the write.
    this.log.records = [entry, ...this.log.records].slice(0, MAX_ENTRIES);
    void this.keep();
    // Comes after the entry is noted and inside `attempt`, so a throwing report costs neither the
    // entry nor the returned id.
    attempt(() => report(sanitized));
    return entry.id;
  }

  /**
   * Loads before saving, so that entries from an earlier run join the new ones instead of being
   * overwritten. The list is cut again because loading can lengthen it: 3 early captures and 100
   * stored entries make 103, of which the oldest 3 go.
   */
  private async keep(): Promise<void> {
    await this.log.load();
    this.log.records = this.log.records.slice(0, MAX_ENTRIES);
    await this.log.save();
  }
}

/**
 * The instance that importers share; its stored log is read at `initialize` or at the first
 * capture, whichever comes first.
 */
export const errorReportingService = new ErrorReportingService();
export default errorReportingService;
