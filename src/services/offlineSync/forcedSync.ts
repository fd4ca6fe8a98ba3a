/*
 * Sends everything on demand, and counts the attendance that has not left the phone yet. A forced
 * run is shared by its callers and has a time limit; within it, rows that were stuck, given up or
 * waiting for a sign-in are replayed before the engine's sync is called. The retry of failed work
 * takes the same road online, and offline it only readies the ledger's dead letters. The summary
 * asks one store after the other and adds up the answers, so that a store that fails does not hide
 * what the others hold.
 */
import { isUnfinished } from '@/database/asyncStorageDb/states';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import type { CriticalUnsyncedSummary } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { isCriticalRow } from './legacyQueue/rows';
import { readExpiredTokenQueue } from './legacyQueue/storedLists';
import type { OfflineSyncService } from './offlineSyncService';
import { getOutboxActiveCount } from './outboxCounts';
import { offlineSyncPartner } from './partners';
import { recount } from './pendingCounts';
import { readableLedger } from './readableLedger';
import { safeMessageOf } from './reporting';
import { readFailedNativeTransition } from './reviewItems/nativeFailure';
import { normalizeWorkerScopeId } from './session';
import type { SyncResult } from './syncResult';
import { withBoundedTimeout } from './timing';

const FORCE_SYNC_TIMEOUT_MS = 60_000;
/**
 * Given to each of the two dead-letter replays separately, so one run may bring back up to 25 rows
 * of the older queue besides those of the ledger.
 */
const MAX_REPLAYED_ITEMS = 25;

/** What "synchronise now" does. Callers that come while it runs share its answer; it never rejects. */
export function forceSync(engine: OfflineSyncService): Promise<SyncResult> {
  if (engine.forceSyncInFlight) return engine.forceSyncInFlight;
  const run = runWithinLimit(engine).finally(() => {
    // The callback runs after the assignment below even when the run ends at once, so no finished
    // run stays in the field. The comparison keeps a run from clearing the place of another.
    if (engine.forceSyncInFlight === run) engine.forceSyncInFlight = null;
  });
  engine.forceSyncInFlight = run;
  return run;
}

async function runWithinLimit(engine: OfflineSyncService): Promise<SyncResult> {
  try {
    // The limit ends the waiting and not the work: forceSyncOnce gets no signal to stop.
    return await withBoundedTimeout(engine.forceSyncOnce(), FORCE_SYNC_TIMEOUT_MS, 'manual_force_sync');
  } catch (error) {
    const message = safeMessageOf(error);
    // The failure is told twice, to listeners through the status and to the callers as a result
    // with zero counts.
    engine.status.lastError = message;
    engine.notifyListeners();
    return { success: false, pushed: 0, pulled: 0, activitySynced: 0, errors: [message] };
  }
}

/** Gives what was held back another chance, and then sends everything. */
export async function forceSyncOnce(engine: OfflineSyncService): Promise<SyncResult> {
  // Functions and not promises, so that each starts only when the one before is over. The last one
  // does nothing without a session token.
  const secondChances: (() => Promise<unknown>)[] = [
    () => engine.recoverStuckProcessingItems('sync', true),
    () => engine.replayDeadLetterItems(MAX_REPLAYED_ITEMS),
    () => engine.replayOfflineV2DeadLetter(MAX_REPLAYED_ITEMS),
    async () => captureSession().token() && engine.processExpiredTokenQueue(),
  ];
  if (engine.status.isOnline) {
    // A replay that fails is passed over, because the others and the sync below have to run all
    // the same.
    for (const replay of secondChances) await replay().catch(() => undefined);
  }
  return engine.sync({ forceReplay: true });
}

/**
 * Offline, the older queue's dead letters stay where they are. A replay that fails counts as 0
 * rows, and then nothing is counted anew.
 */
export async function retryFailed(engine: OfflineSyncService): Promise<void> {
  if (engine.status.isOnline) {
    await engine.forceSync();
  } else if ((await engine.replayOfflineV2DeadLetter(MAX_REPLAYED_ITEMS).catch(() => 0)) > 0) {
    await recount(engine);
  }
}

/**
 * Tells a sign-out whether attendance is still only on this phone. Never rejects: what cannot be read leaves the summary
 * incomplete, and an unreadable ledger counts as one that holds something.
 */
export async function getCriticalUnsyncedSummary(
  engine: OfflineSyncService,
  workerId?: string | null,
): Promise<CriticalUnsyncedSummary> {
  let complete = true;
  // Null means "could not be read" and differs from an answer of zero, which the ledger's share of
  // the total relies on.
  const read = async <Answer>(ask: () => Promise<Answer>): Promise<Answer | null> => {
    try {
      return await ask();
    } catch {
      complete = false;
      return null;
    }
  };
  const legacyCritical = (await read(countLegacyCritical)) ?? 0;
  const expiredCritical = (await read(readExpiredTokenQueue))?.filter(isCriticalRow).length ?? 0;
  const ledger = await read(() => countLedger(engine, normalizeWorkerScopeId(workerId)));
  const failedTransition = await read(() => readFailedNativeTransition(workerId));
  // Whoever they are of: only by what the ledger remembers are they known again, and not recorded a second time.
  const nativeRows = (await read(() => attendanceCoreModule.listUnresolvedAttendanceOutbox(100, null))) ?? [];

  const offlineV2Critical = ledger?.unsent ?? 0;
  const offlineV2DeadLetter = ledger?.deadLetters ?? 0;
  // Dead letters are already part of offlineV2Critical and are not added again. One legacy row and
  // a ledger of 4 make 5; an unreadable ledger with nothing elsewhere makes 1.
  const totalCritical =
    legacyCritical +
    expiredCritical +
    offlineV2Critical +
    nativeRows.length +
    (failedTransition ? 1 : 0) +
    (ledger ? 0 : 1);
  return {
    legacyCritical,
    expiredCritical,
    offlineV2Critical,
    offlineV2DeadLetter,
    offlineV2NeedsReview: offlineV2DeadLetter,
    totalCritical,
    hasCritical: totalCritical > 0,
    complete,
  };
}

async function countLegacyCritical(): Promise<number> {
  const offlineDb = offlineSyncPartner('offlineDb');
  await offlineDb.initialize();
  // Memory then lacks what storage did not give.
  if (offlineDb.getReadOnlyMode()) throw new Error('legacy_queue_read_only');
  // No worker is asked for here, so rows of everybody on this phone count.
  return (await offlineDb.getSyncQueueDebug()).filter((item) => isUnfinished(item) && isCriticalRow(item)).length;
}

async function countLedger(
  engine: OfflineSyncService,
  givenWorkerId: string | null,
): Promise<{ unsent: number; deadLetters: number }> {
  const store = readableLedger(engine);
  const companyId = engine.getAuthenticatedCompanyId();
  const workerId = givenWorkerId ?? engine.getAuthenticatedWorkerId();
  // Without a store, a company or a worker there is nothing to count. That is an answer of zeros
  // and leaves the summary complete.
  if (!store || !companyId || !workerId) return { unsent: 0, deadLetters: 0 };
  const counts = await store.getOutboxCountsForWorker(companyId, workerId);
  const open = await store.getOpenEntryForWorker(companyId, workerId);
  const pointer = await engine.getActiveSessionMirrorConsistency(workerId);
  // Drops the counts already fetched: the caller then takes the whole ledger for unreadable.
  if (pointer.status === 'unreadable') throw new Error('active_session_pointer_unreadable');
  const { deadLetter } = counts;
  const visits = (open ? 1 : 0) + (pointer.critical ? 1 : 0);
  // Two active rows, one dead letter and an open visit give 4 unsent, of which 1 is a dead letter.
  return { unsent: getOutboxActiveCount(counts) + deadLetter + visits, deadLetters: deadLetter };
}
