/*
 * Keeps the service's active session in line with the stored pointer, the local time entries and
 * the server's answers. At start, and whenever the session is loaded, a visit whose check-out is
 * already recorded is finished instead of being held again. Reconciliation takes up an open entry
 * from the server when nothing is held, and drops a held session only after repeated answers
 * without one. The count and time of those answers live on the service and are cleared by any
 * answer that breaks the run.
 */
import type { NativeProviderState } from '#platform/attendanceCore';
import { offlineDb } from '@/database/asyncStorageDb';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { trimmedOrNull } from '@/utils/plainData';
import { isWaitOver, phoneTime } from '@/utils/time';
import { forgetStoredSession, holdSession, holdUnknown } from '../heldSession';
import type { TimeTrackingService } from '../index';
import { fromSnapshot, takeUpSession } from '../initialize';
import { type MirrorOptions, repeatInMirrors } from '../mirrors';
import { hasWorkerIdentityMismatch, resolveAuthenticatedWorkerId } from '../owner';
import { syncEngine } from '../partners';
import { getRecognitionSessionId } from '../sensing';
import { forgetServerNulls } from '../serverReconciliation';
import type { ActiveSession, ServerOpenEntry } from '../types';
import { watchKeptCheckOuts } from './checkOutReview';
import { finishRecordedCheckOut } from './queuedCheckOut';

/** A check-in so young may not have reached the server yet. */
const YOUNG_SESSION_MS = 300_000;
/**
 * Above this age the server's answers without an entry are counted however far apart they come.
 */
const OLD_SESSION_MS = 900_000;

const SERVER_NULL_CONFIRMATIONS_REQUIRED = 3;
/**
 * Measured from the first answer of a run, not from the latest one.
 */
const SERVER_NULL_CONFIRMATION_WINDOW_MS = 120_000;

/** Only the stored pointer says which visit is open. */
export async function initialize(service: TimeTrackingService): Promise<void> {
  // Listeners are notified even when taking up the session fails; the error still reaches the
  // caller.
  try {
    watchKeptCheckOuts();
    // Has to come before the session is taken up, or a visit that has ended could be held again. A
    // failure here does not stop the start.
    await forgetEndedVisit().catch(() => undefined);
    await takeUpSession(service, async (snapshot) => {
      service.recordLocalAuthoritySource('legacy');
      holdSession(service, fromSnapshot(snapshot));
      await service.syncCanonicalSessionMirrors(service.activeSession);
    });
  } finally {
    service.notifyListeners();
  }
}

/** The process died between a check-out and the removal of its pointer. */
async function forgetEndedVisit(): Promise<void> {
  const { session } = await activeSessionPointer.read();
  // The pointer goes only after the recorded check-out was finished, so an interruption in between
  // leaves it for the next start to find.
  if (session && (await finishRecordedCheckOut(session))) await forgetStoredSession();
}

export async function loadActiveSession(service: TimeTrackingService): Promise<void> {
  try {
    const { session } = await activeSessionPointer.read();
    const isOwn = !hasWorkerIdentityMismatch(session?.workerId, resolveAuthenticatedWorkerId());
    const isEnded = session !== null && (await finishRecordedCheckOut(session)) !== null;
    // A pointer that belongs to another worker, or to an ended visit, leaves nothing held.
    holdSession(service, isOwn && !isEnded ? session : null);
    service.recordLocalAuthoritySource(service.activeSession ? 'legacy' : 'none');
  } catch {
    // A failed read does not show that no visit is open, so the state becomes unknown rather than
    // empty.
    holdUnknown(service);
  }
}

export async function syncCanonicalSessionMirrors(
  service: TimeTrackingService,
  session: ActiveSession | null,
  options: MirrorOptions = {},
): Promise<NativeProviderState | null> {
  // Saved first: if saving rejects, the mirrors are not told of a session that is not stored.
  await service.saveActiveSession();
  return repeatInMirrors(session, options);
}

export async function reconcileWithServer(
  service: TimeTrackingService,
  serverEntry?: ServerOpenEntry | null,
): Promise<void> {
  const held = service.activeSession;
  const isOpen = serverEntry && isAttendanceOperationallyActive(serverEntry.checkOut, serverEntry.operationalState);
  // Only null means that the server has no open entry. With undefined the code goes on below and
  // ends the run of nulls.
  if (held && serverEntry === null) {
    if (!(await isEndConfirmed(service, held))) return;
    await service.forceReset(false);
    service.notifyListeners();
    return;
  }
  forgetServerNulls(service);
  if (!held && isOpen) {
    const { projectId, projectName, workerId, checkIn } = serverEntry;
    // The operation id is derived from the server's id, so taking up the same entry again yields
    // the same one: abc gives reconcile_server_bootstrap_abc.
    const serverEntryId = trimmedOrNull(serverEntry._id);
    await service.setActiveSessionFromServer(projectId ?? '', projectName ?? '', workerId ?? '', {
      serverEntryId,
      checkInTs: checkIn ?? Number.NaN,
      ...(serverEntryId && { operationId: `reconcile_server_bootstrap_${serverEntryId}` }),
    });
  }
  service.notifyListeners();
}

/**
 * One answer without an open entry proves nothing: the check-in may still be under way. Three in a row do, and for a
 * session that is not old yet they have to come close together.
 */
async function isEndConfirmed(service: TimeTrackingService, held: ActiveSession): Promise<boolean> {
  // While anything is syncing or waiting, or in the first 5 minutes, the answer is not counted,
  // but a run already begun is kept.
  const { isSyncing, pendingCount } = syncEngine().getStatus();
  const age = phoneTime.now() - held.checkInTime;
  if (isSyncing || pendingCount > 0 || age < YOUNG_SESSION_MS) return false;
  // An unsent change explains why the server knows of no open entry, so the run starts over.
  if (await service.hasPendingSyncForActiveSession()) {
    forgetServerNulls(service);
    return false;
  }
  const now = phoneTime.now();
  const run = { since: service.lastServerNullWhileLocalAt, lengthMs: SERVER_NULL_CONFIRMATION_WINDOW_MS };
  const isInRun = !isWaitOver(run, now);
  if (age > OLD_SESSION_MS) {
    service.serverNullWhileLocalCount += 1;
    service.lastServerNullWhileLocalAt = now;
  } else if (service.serverNullWhileLocalCount > 0 && isInRun) {
    // The start of the run stays where it was. Nulls at 0, 50 and 100 seconds count 1, 2, 3 and
    // confirm the end; at 0, 70 and 130 seconds the third begins a new run at 1.
    service.serverNullWhileLocalCount += 1;
  } else {
    service.serverNullWhileLocalCount = 1;
    service.lastServerNullWhileLocalAt = now;
  }
  return service.serverNullWhileLocalCount >= SERVER_NULL_CONFIRMATIONS_REQUIRED;
}

/** Whether anything of the held session still waits to be sent by the older queue. Never rejects. */
export async function hasPendingSyncForActiveSession({ activeSession }: TimeTrackingService): Promise<boolean> {
  const entryId = getRecognitionSessionId(activeSession);
  if (!entryId) return false;
  // A failed read counts as no entry, and the queue is asked instead.
  const entry = await offlineDb.getTimeEntryById(entryId).catch(() => null);
  if (entry?.synced === 0) return true;
  const queue = await syncEngine()
    .debugGetQueue()
    .catch(() => []);
  // Whatever its status: a row that was sent is gone.
  const isQueued = queue.some(({ table_name, record_id }) => table_name === 'time_entries' && record_id === entryId);
  // A running synchronisation counts as pending too, even when no row names this entry.
  return isQueued || syncEngine().getStatus().isSyncing;
}
