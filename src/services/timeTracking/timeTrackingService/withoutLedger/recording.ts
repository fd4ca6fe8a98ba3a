/*
 * Records a check-in or check-out through the service's fail-safe queue and turns its rejection
 * into a refusal with a text for the worker. A check-out first looks for one already recorded for
 * the visit and sends a new one only when there is none.
 */
import { reportFailure } from '@/services/offlineSync/reporting';
import type { TimeTrackingService } from '../index';
import { toLocationText } from '../location';
import type { ActiveSession } from '../types';
import {
  type Ending,
  entryIdOf,
  type NewCheckIn,
  type Recorded,
  type Refusal,
  toEntry,
} from '../withoutCore/recording';
import { findLocalEntry, finishRecordedCheckOut } from './queuedCheckOut';

/** A check-in that the queue does not take is kept all the same: the next synchronisation queues it again. */
export async function queueCheckIn(
  service: TimeTrackingService,
  session: ActiveSession,
  checkIn: NewCheckIn,
): Promise<Recorded | Refusal> {
  try {
    return await service.queueCheckInWithFailSafe(checkIn);
  } catch (error) {
    reportFailure(error, 'checkin_queue_failure', { fallbackStep: 'D' });
    // The refusal still carries the entry, because the session goes on locally although nothing
    // was queued.
    return {
      entry: toEntry(session),
      error: 'Pontaj local salvat, dar nu a putut fi pus în coada de sincronizare.',
      replicationStatus: 'local_saved_not_replicated',
      fallbackStep: 'D',
      needsReview: false,
      fallbackReason: 'all_checkin_fallback_steps_failed',
    };
  }
}

export async function queueCheckOut(
  service: TimeTrackingService,
  session: ActiveSession,
  { location, activitySummary, ...ending }: Ending,
): Promise<Recorded | Refusal> {
  const { workerId, projectId, projectName, checkInTime } = session;
  // A second tap must not make a second check-out. If one was recorded at 17:00, a tap at 17:05
  // gets back the time 17:00 and the operation id of the first.
  const recorded = await finishRecordedCheckOut(session);
  if (recorded) return { fallbackStep: 'B', needsReview: false, ...recorded };
  // The entry is looked up again because the server's copy may have replaced it under another id;
  // the session's own id serves when none is found.
  try {
    return await service.queueCheckOutWithFailSafe({
      ...ending,
      checkOutEntryId: (await findLocalEntry(session))?.id ?? entryIdOf(session),
      workerId,
      projectId,
      projectName,
      checkInTime,
      location: toLocationText(location),
      activitySummary: activitySummary && JSON.stringify(activitySummary),
    });
  } catch (error) {
    reportFailure(error, 'checkout_queue_failure', { fallbackStep: 'D' });
    // The operation id is taken from the error if it has one and is otherwise undefined.
    return {
      error: 'Check-out local neconfirmat: nu s-a putut salva în coada de sincronizare. Încearcă din nou.',
      fallbackStep: 'D',
      needsReview: false,
      fallbackReason: 'all_checkout_fallback_steps_failed',
      operationId: (error as { operationId?: string }).operationId,
    };
  }
}
