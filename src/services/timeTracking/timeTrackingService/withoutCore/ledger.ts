/*
 * Writes check-ins and check-outs into the OfflineV2 store and answers with Recorded or with a
 * refusal to show the worker. A check-in leaves the ids of its row in the session, and a check-out
 * uses them to find the row again, or searches for it where they are missing. Before a check-out
 * is committed, the visit may turn out to be forgotten, in which case it is interrupted instead.
 * Errors thrown by the store's commits end in notSaved, which tells full storage from other
 * failures.
 */
import { findOfflineV2Store } from '@/database/findLedger';
import type { OfflineV2Store } from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import { departureByVisitClock } from '@/services/attendanceCore/visitGeneration';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { reportFailure } from '@/services/offlineSync/reporting';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { interruptForgottenVisit } from '@/services/sessionAuthority/forgottenVisit';
import { hoursBetween } from '../../nativeAttendanceResults';
import { holdSession } from '../heldSession';
import type { TimeTrackingService } from '../index';
import { toLocationText } from '../location';
import type { ActiveSession } from '../types';
import {
  createIdempotencyKey,
  type Ending,
  entryIdOf,
  type NewCheckIn,
  type Recorded,
  type Refusal,
} from './recording';

/**
 * Travels as fallbackReason; legacyCheckOut compares with it to tell an interrupted visit from a
 * normal end.
 */
export const FORGOTTEN = 'max_shift_timeout';

/** Writes the ids that the ledger gives the visit into the session. */
export async function commitCheckIn(
  _service: TimeTrackingService,
  session: ActiveSession,
  { companyId, workerId, projectId, checkInTs, dateKey, location, idempotencyKey, evidence }: NewCheckIn,
): Promise<Recorded | Refusal> {
  // The refusal has no entry, so a check-in that gets it stops before any session is held.
  const store = findOfflineV2Store();
  if (!store) {
    return {
      error: 'OfflineV2 este activ dar indisponibil local. Reporniți aplicația pentru a reinițializa baza locală.',
      replicationStatus: 'local_saved_not_replicated',
    };
  }
  const operationId = generateOperationId('checkin');
  const sessionGeneration = session.sessionGeneration ?? null;
  // Null leaves device_clock_offset_ms out of the payload, while an offset of 0 is sent, because
  // the test is for null and not for a falsy value.
  const clockOffset = session.clockOffsetMs ?? null;
  try {
    // The payload repeats the company and the generation in both spellings, beside the fields of
    // the row itself, so a change to either value has to reach all of them.
    const { sessionId, entryId } = await store.commitCheckIn({
      companyId,
      workerId,
      projectId,
      projectName: session.projectName,
      checkInTs,
      dateKey,
      operationId,
      idempotencyKey,
      sessionGeneration,
      fallbackStep: 'A',
      payload: {
        companyId,
        company_id: companyId,
        worker_id: workerId,
        project_id: projectId,
        check_in: checkInTs,
        ...(clockOffset !== null && { device_clock_offset_ms: clockOffset }),
        date: dateKey,
        location,
        sessionGeneration,
        session_generation: sessionGeneration,
        ...evidence,
      },
    });
    // The caller's own object is changed on purpose: the session it saves afterwards carries both
    // ids, and the check-out can then skip the search in findVisit.
    session.offlineV2SessionId = sessionId;
    session.offlineV2EntryId = entryId;
    return { fallbackStep: 'A', needsReview: false, operationId };
  } catch (error) {
    // The ids are still unset at this point, so the session does not claim a row that was never
    // written.
    reportFailure(error, 'offline_v2_checkin_commit_failed');
    return notSaved(
      error,
      'Pontajul nu a fost salvat: spațiul de stocare este plin. Eliberează spațiu și încearcă din nou.',
      'Pontajul nu a fost salvat în baza locală durabilă. Încearcă din nou.',
    );
  }
}

/**
 * Goes from the visit's row to its end in three steps: find the ids, interrupt the visit if it was
 * forgotten, otherwise commit the departure by the visit's clock.
 */
export async function commitCheckOut(
  service: TimeTrackingService,
  session: ActiveSession,
  ending: Ending,
): Promise<Recorded | Refusal> {
  const store = findOfflineV2Store();
  if (!store) {
    return {
      error:
        'OfflineV2 este activ dar indisponibil local. Reporniți aplicația pentru a finaliza check-out-ul în siguranță.',
    };
  }
  // A search that throws is treated like one that finds nothing: the check-out is refused and not
  // written to a guessed row.
  const visit = await findVisit(service, store, session, ending.companyId).catch(() => null);
  if (!visit) {
    return {
      error:
        'Nu pot finaliza check-out-ul în siguranță: sesiunea locală nu are mapare OfflineV2. Reporniți aplicația și reîncercați.',
    };
  }
  try {
    const recorded = await store.getEntryForCheckout(ending.companyId, visit.entryId);
    const { checkOutTime, leavesEndToOffice } = ending;
    // Stays falsy when there is no recorded row or the visit is not forgotten, and the normal
    // commit follows. Otherwise the interruption is the whole outcome, and it names no
    // checkOutTime, so the caller falls back on its own.
    const operationId = recorded && (await interruptForgottenVisit(store, recorded, checkOutTime, leavesEndToOffice));
    if (operationId) return { fallbackStep: 'A', needsReview: true, fallbackReason: FORGOTTEN, operationId };
    // The stored row is preferred over the session as the source of the visit's clock; the session
    // serves where the store has no row.
    const departure = departureByVisitClock(recorded ?? session, checkOutTime);
    return await commit(store, session, visit, ending, departure);
  } catch (error) {
    reportFailure(error, 'offline_v2_checkout_commit_failed');
    return notSaved(
      error,
      'Check-out-ul nu a fost salvat: spațiul de stocare este plin. Eliberează spațiu și încearcă din nou.',
      'Check-out-ul nu a fost salvat în baza locală durabilă. Încearcă din nou.',
    );
  }
}

interface Visit {
  sessionId: string;
  entryId: string;
}

/**
 * Returns the ledger ids of the visit, or null where they cannot be settled. Both ids in the
 * session answer at once; with one or none, the store is asked by worker, project and check-in
 * time within a tolerance.
 */
async function findVisit(
  service: TimeTrackingService,
  store: OfflineV2Store,
  session: ActiveSession,
  companyId: string,
): Promise<Visit | null> {
  const { workerId, projectId, checkInTime, offlineV2SessionId, offlineV2EntryId } = session;
  if (offlineV2SessionId && offlineV2EntryId) return { sessionId: offlineV2SessionId, entryId: offlineV2EntryId };
  const { status, entry } = await store.resolveEntryLinkage({
    companyId,
    workerId,
    projectId,
    checkInTs: checkInTime,
    entryId: offlineV2EntryId ?? entryIdOf(session),
    sessionId: offlineV2SessionId ?? null,
    requireOpen: true,
    toleranceMs: CHECKIN_TOLERANCE_MS,
  });
  // An open row is accepted if it matches exactly or is the single compatible one. Any other
  // status ends in null, so that the check-out cannot close a different visit.
  if (!entry || (status !== 'exact' && status !== 'single_compatible')) return null;
  const { sessionId, entryId } = entry;
  // Keeps the ids for a later attempt. The session passed in stays unchanged, so the ids are also
  // returned, and a failed save is harmless because the search can be repeated.
  holdSession(service, { ...session, offlineV2SessionId: sessionId, offlineV2EntryId: entryId });
  await service.saveActiveSession().catch(() => undefined);
  return { sessionId, entryId };
}

async function commit(
  store: OfflineV2Store,
  session: ActiveSession,
  visit: Visit,
  { companyId, location, notes }: Ending,
  { endTs: checkOutTime, clockOffsetMs: clockOffset }: ReturnType<typeof departureByVisitClock>,
): Promise<Recorded> {
  const { workerId, projectId, checkInTime } = session;
  // Worked out from the adjusted end, not from the hours in the ending, so that the stored hours
  // and check_out agree.
  const hoursWorked = hoursBetween(checkInTime, checkOutTime);
  const operationId = generateOperationId('checkout');
  // The generation under which the visit began goes first; the current login's serves a session
  // that has none.
  const generation = session.sessionGeneration ?? resolveCriticalTelemetryContext().sessionGeneration ?? null;
  await store.commitCheckOut({
    ...visit,
    companyId,
    workerId,
    projectId,
    checkOutTs: checkOutTime,
    hoursWorked,
    operationId,
    idempotencyKey: createIdempotencyKey('checkout', workerId, checkOutTime),
    sessionGeneration: generation,
    fallbackStep: 'A',
    payload: {
      companyId,
      company_id: companyId,
      worker_id: workerId,
      project_id: projectId,
      check_out: checkOutTime,
      ...(clockOffset !== null && { device_clock_offset_ms: clockOffset }),
      hours_worked: hoursWorked,
      location_check_out: toLocationText(location),
      notes,
      sessionGeneration: generation,
      session_generation: generation,
    },
  });
  // Handing the time back lets the caller show the same end and hours as the row.
  return { fallbackStep: 'A', needsReview: false, operationId, checkOutTime };
}

/**
 * The optional chaining copes with anything thrown: null or a plain string has no matching code
 * and gets the general message.
 */
function notSaved(error: unknown, whenFull: string, otherwise: string): Refusal {
  const isFull = (error as { code?: unknown } | null)?.code === 'not_saved_storage_full';
  return isFull
    ? { error: whenFull, errorCode: 'not_saved_storage_full' }
    : { error: otherwise, errorCode: 'local_storage_write_failed' };
}
