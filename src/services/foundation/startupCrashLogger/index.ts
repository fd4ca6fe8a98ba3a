/*
 * Records the stages and errors of a start, both in memory and line by line on the phone, where
 * the next run can read them. Stages and errors pass through one function, which stamps them and
 * takes secrets out of their details. A snapshot joins this run's entries with those of the run
 * before. Importing the module already begins the run, because currentRun is made on loading.
 */
import { uncaughtErrors } from '#platform/uncaughtErrors';
import { redactSecretsDeep, redactSecretsInString } from '@/config/redaction';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { copyPlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { currentRun } from './currentRun';
import { endedDuringStartup, type StartupTraceEntry, type StoredRun } from './storedRuns';

export type { StartupTraceEntry };

export interface StartupRunRecord {
  runId: string;
  /** The stage of the latest record. */
  lastStage: string;
  /**
   * 0 when the run left no entry that could be read.
   */
  lastRecordAt: number;
  isReady: boolean;
}

export interface StartupTraceSnapshot {
  currentRunId: string;
  latestRun: StartupRunRecord | null;
  /** Set exactly when the run before this one ended before the application could be used. */
  previousUncleanRun: StartupRunRecord | null;
  /** Of the previous and the current run, oldest first. */
  recentEntries: StartupTraceEntry[];
}

const MAX_RECENT_ENTRIES = 300;

/**
 * In the shape of a stored run, so that toRunRecord serves this run and the previous one alike.
 */
const thisRun: StoredRun = { runId: currentRun.runId, isReady: false, entries: [] };

function toRunRecord(run: StoredRun): StartupRunRecord {
  const last = run.entries.at(-1);
  return {
    runId: run.runId,
    lastStage: last?.stage ?? 'process_started',
    lastRecordAt: last?.ts ?? 0,
    isReady: run.isReady,
  };
}

function record(entry: Omit<StartupTraceEntry, 'ts' | 'details'>, details: unknown): void {
  const kept: StartupTraceEntry = { ...entry, ts: phoneTime.now() };
  // Details that cannot be copied cost only themselves: the entry is still kept, without them.
  const plainDetails = attempt(() => copyPlainRecord(redactSecretsDeep(details)));
  if (plainDetails) kept.details = plainDetails;
  thisRun.entries.push(kept);
  // At 601 entries the oldest 300 go and 301 stay. So a snapshot can still fill its 300, and the
  // list is not shifted for each new entry.
  if (thisRun.entries.length > 2 * MAX_RECENT_ENTRIES) thisRun.entries.splice(0, MAX_RECENT_ENTRIES);
  currentRun.append({ entry: kept });
}

export function logStartupStage(stage: string, details?: Record<string, unknown>): void {
  record({ stage, level: 'info' }, details);
}

/**
 * Takes whatever was thrown; what is no Error has neither name nor stack. Message and stack are
 * redacted here, because record redacts only the details.
 */
export function logStartupError(stage: string, error: unknown, details?: Record<string, unknown>): void {
  const { name, stack } = error instanceof Error ? error : { name: undefined, stack: undefined };
  const errorMessage = redactSecretsInString(attempt(() => errorText(error)) ?? 'Unknown error');
  record({ stage, level: 'error', errorMessage, errorName: name, errorStack: redactSecretsInString(stack) }, details);
}

export function installStartupCrashHandlers(): void {
  // If the handler cannot be installed, the start goes on without it.
  attempt(() => uncaughtErrors.watch((error) => logStartupError('uncaught_error', error)));
}

function previousUncleanRun(): StartupRunRecord | null {
  const { previous } = currentRun;
  return previous && endedDuringStartup(previous) ? toRunRecord(previous) : null;
}

export function dumpPreviousRunIfUnclean(): void {
  const unclean = previousUncleanRun();
  if (unclean) console.warn('[Startup] The previous run ended before the application was ready:', unclean);
}

export function markStartupReady(): void {
  // Two copies need it: this one for snapshots, the other for the trail, where a single ready line
  // is enough for the next run to count this one as ready.
  thisRun.isReady = true;
  currentRun.markReady();
}

/**
 * The limit holds for both runs together and cuts the oldest: of 200 earlier and 150 present
 * entries, the first 50 of the earlier run are missing.
 */
export async function getStartupTraceSnapshot(): Promise<StartupTraceSnapshot> {
  return {
    currentRunId: thisRun.runId,
    latestRun: thisRun.entries.length > 0 ? toRunRecord(thisRun) : null,
    previousUncleanRun: previousUncleanRun(),
    recentEntries: [...(currentRun.previous?.entries ?? []), ...thisRun.entries].slice(-MAX_RECENT_ENTRIES),
  };
}
