/*
 * Paces and records a check that is spread over many calls. A call reads the stored progress,
 * drops it if it no longer applies, takes one step when its time has come, and stores the outcome
 * together with the time of the next step, also when the step failed. The stored text serves as a
 * version: the new one is written only if the old one and the database epoch are still what they
 * were before the step. Asking for the status takes no step and writes nothing.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { readSchemaMeta, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { leftUntil, officeTime } from '@/utils/time';
import { countChanges } from '../export/streams';
import { demand, isName, type RecoveryScope } from '../formats';
import type { NativeInventory } from '../projects/inventory';
import { assertRecoveryScope, progressKey } from '../scope';
import { reasonOf } from './findings';
import {
  type CoverageProgress,
  type CoverageReason,
  type CoveredPoint,
  freshProgress,
  MOST_FAILURES,
  parseProgress,
  progressText,
} from './progress';
import { type CoverageStep, type NativeCoverage, OWNER_CHANGED, readDatabaseEpoch, takeStep } from './steps';

export type { NativeCoverage } from './steps';

const STEP_SPACING_MS = 30_000;
const PASS_SPACING_MS = 60_000;
const LONGEST_WAIT_MS = 300_000;
const STUCK_AFTER_FAILURES = 3;
/**
 * Both bounds must be reached: a quick run of failures is not yet being stuck, nor is one old
 * failure.
 */
const STUCK_AFTER_MS = 1_800_000;

export interface RecoveryLocalCoverageReport {
  status: 'owner_changed' | 'unavailable' | 'stale' | 'pending' | 'checking' | 'covered_as_of';
  scope: 'local_attendance_sources';
  reason: CoverageReason | null;
  /**
   * May stem from an earlier pass, so it can be set while the status is 'checking' or 'pending'.
   */
  lastCovered: CoveredPoint | null;
  attemptedPointId: string | null;
  noProgress: boolean;
}

const keyOf = (scope: RecoveryScope) => progressKey('recovery_local_coverage_v1', scope);

function bareReport(status: RecoveryLocalCoverageReport['status']): RecoveryLocalCoverageReport {
  const scope = 'local_attendance_sources';
  return { status, scope, reason: null, lastCovered: null, attemptedPointId: null, noProgress: false };
}

function reportOf(progress: CoverageProgress, now: number): RecoveryLocalCoverageReport {
  const {
    phase,
    reason = null,
    lastCovered = null,
    attemptedPointId = null,
    failures,
    firstFailureAt = now,
  } = progress;
  // Counts only without a reason: a step that failed makes the report 'pending' in whatever phase
  // it stands.
  const untroubled = phase === 'complete' ? 'covered_as_of' : 'checking';
  return {
    ...bareReport(reason ? 'pending' : untroubled),
    reason,
    lastCovered,
    attemptedPointId,
    noProgress: failures >= STUCK_AFTER_FAILURES && now - firstFailureAt >= STUCK_AFTER_MS,
  };
}

/** What was found in another database, or at a time that has not come yet, says nothing. */
const stillHolds = (progress: CoverageProgress, databaseEpoch: string | null, now: number) =>
  progress.databaseEpoch === databaseEpoch && now >= progress.startedAt;

function progressToGoOnWith(stored: CoverageProgress | null, databaseEpoch: string, now: number): CoverageProgress {
  if (!stored || !stillHolds(stored, databaseEpoch, now)) return freshProgress(databaseEpoch, now);
  // A finished pass stays as the answer until its spacing is over. The new pass then takes over
  // the last covered point, which progress from another database does not get to do.
  const isOver = stored.phase === 'complete' && now >= stored.nextAt;
  return isOver ? freshProgress(databaseEpoch, now, stored.lastCovered) : stored;
}

function afterSuccess(progress: CoverageProgress, now: number): CoverageProgress {
  const nextAt = now + (progress.phase === 'complete' ? PASS_SPACING_MS : STEP_SPACING_MS);
  return { ...progress, failures: 0, reason: undefined, firstFailureAt: undefined, nextAt };
}

function afterFailure(progress: CoverageProgress, reason: CoverageReason, now: number): CoverageProgress {
  const { databaseEpoch, lastCovered, attemptedPointId, firstFailureAt = now } = progress;
  const failures = Math.min(progress.failures + 1, MOST_FAILURES);
  // The wait doubles with failures in a row: 30, 60, 120 and 240 s for the first four. The fifth
  // would give 30 s · 16 = 480 s and is cut to 300 s, as are those after it.
  const nextAt = now + Math.min(LONGEST_WAIT_MS, STEP_SPACING_MS * 2 ** Math.min(failures - 1, 4));
  // A finding sends the pass back to the first manifest page with a new start time, while a mere
  // failure to verify keeps the position. The run of failures goes on in both cases.
  const position = reason === 'verification_unavailable' ? progress : freshProgress(databaseEpoch, now, lastCovered);
  return { ...position, attemptedPointId, reason, failures, firstFailureAt, nextAt };
}

/** One paced step of the check that the point which the server verified covers every row on this phone. */
export async function advanceRecoveryLocalCoverage(
  input: Omit<CoverageStep, 'native' | 'inventory'> & {
    native?: NativeCoverage | null;
    inventory?: NativeInventory | null;
    now?(): number;
  },
): Promise<RecoveryLocalCoverageReport> {
  const { db, owner, native, inventory, isCurrent } = input;
  const now = input.now?.() ?? officeTime.now();
  if (!isCurrent()) return bareReport('owner_changed');
  if (!native || !inventory) return bareReport('unavailable');
  assertRecoveryScope(owner);
  const databaseEpoch = await readDatabaseEpoch(db);
  if (!isName(databaseEpoch)) return bareReport('unavailable');
  const key = keyOf(owner);
  // Kept as the exact text, since the write below compares against it.
  const before = await readSchemaMeta(db, key);
  const progress = progressToGoOnWith(before === null ? null : parseProgress(before, owner), databaseEpoch, now);
  if (leftUntil(progress.nextAt, LONGEST_WAIT_MS, now) > 0) return reportOf(progress, now);

  // The step changes `progress` in place and returns nothing, so both handlers build on what it
  // found. The next wait is counted from `now`, taken before the step began.
  const next = await takeStep({ db, owner, native, inventory, isCurrent }, progress).then(
    () => afterSuccess(progress, now),
    (failure) => afterFailure(progress, reasonOf(failure), now),
  );
  if (!isCurrent()) return bareReport('owner_changed');
  const text = progressText(next);
  const isWritten = await runAtomicTransaction(db, 'recovery_local_coverage_progress', async () => {
    // The step has waited on other work, so the owner and the database are asked again inside the
    // transaction.
    if (!isCurrent() || (await readDatabaseEpoch(db)) !== databaseEpoch) return false;
    // Another call has stored its own progress in the meantime. That one stands, and this call
    // reports 'stale'.
    if ((await readSchemaMeta(db, key)) !== before) return false;
    await writeSchemaMeta(db, key, text);
    // A throw and not `false`: the row is already written, and a normal return would let the
    // transaction keep it.
    demand(isCurrent(), OWNER_CHANGED);
    return true;
  });
  if (isWritten) return reportOf(next, now);
  return bareReport(isCurrent() ? 'stale' : 'owner_changed');
}

export async function readRecoveryLocalCoverageStatus(
  db: SqliteConnection,
  scope: RecoveryScope,
): Promise<RecoveryLocalCoverageReport> {
  const text = await readSchemaMeta(db, keyOf(scope));
  if (text === null) return bareReport('unavailable');
  const progress = parseProgress(text, scope);
  const now = officeTime.now();
  if (!stillHolds(progress, await readDatabaseEpoch(db), now)) return bareReport('unavailable');
  // Offline no step runs, and a finished pass would go on speaking for visits that were recorded after it.
  const isOutrun =
    progress.phase === 'complete' && (await countChanges(db, scope)) > (progress.changesSeen ?? Infinity);
  // An outrun pass turns from 'covered_as_of' to 'pending' in the report alone; the stored
  // progress stays as it is. Without `changesSeen` the comparison is with Infinity, so such a pass
  // does not count as outrun.
  return reportOf(isOutrun ? { ...progress, reason: 'sources_pending' } : progress, now);
}
