/** What one pass, or the worker's own "synchronise now", brought about. */
export interface SyncResult {
  success: boolean;
  pushed: number;
  pulled: number;
  activitySynced: number;
  errors: string[];
  /** Each is the name of a step, ": " and a message. */
  nonFatalErrors?: string[];
  officialAttendanceDisplay?: { pages: number; rows: number; complete: boolean };
}

export interface SyncOutcome {
  success: boolean;
  shouldNotifyFailure: boolean;
  fatalCount: number;
  nonFatalCount: number;
}

export function recordSidecarError(result: SyncResult, channel: string, error?: string | null): void {
  if (!error) return;
  result.nonFatalErrors ??= [];
  result.nonFatalErrors.push(`${channel}: ${error}`);
}

export function classifySyncOutcome({ errors, nonFatalErrors = [] }: SyncResult): SyncOutcome {
  return {
    success: errors.length === 0,
    shouldNotifyFailure: errors.length > 0,
    fatalCount: errors.length,
    nonFatalCount: nonFatalErrors.length,
  };
}
