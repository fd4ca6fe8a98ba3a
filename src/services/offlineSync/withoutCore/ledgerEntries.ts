/*
 * Writes attendance straight into the phone's ledger: a check-in, a check-out, or a whole visit
 * recovered afterwards. Each road first opens the ledger and fails when there is none, then adds
 * the session's or the entry's identity and commits. A recovered visit shares the commit of the
 * check-in and closes what it opened, while a later check-out reads its entry back and takes the
 * owner and times from there.
 */
import type { LocalCommitResult, OfflineV2Store } from '@/database/offlineV2';
import { departureByVisitClock } from '@/services/attendanceCore/visitGeneration';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { interruptForgottenVisit } from '@/services/sessionAuthority/forgottenVisit';
import type { PlainRecord } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { type CheckIn, type CheckOut, checkOutKey, hoursBetween, type RecoveredVisit } from './visit';

/** On the application's own road to the ledger. */
const FALLBACK_STEP = 'A';

async function resolveProjectName(projectId: string): Promise<string> {
  // An unknown project or a blank name is recorded under the project's id.
  const project = await offlineSyncPartner('offlineDb').getProjectById(projectId);
  return project?.name?.trim() || projectId;
}

/**
 * Throws instead of answering null, so that a caller stops before anything is written.
 */
function openLedger({ offlineV2Store }: OfflineSyncService): OfflineV2Store {
  if (offlineV2Store) return offlineV2Store;
  throw new Error('OfflineV2 este activ dar indisponibil local. Reporniți aplicația și încercați din nou.');
}

/** The times are the phone's: what turns them into the server's goes with them. */
function clockOffset(offset = serverTimeOffsetService.currentOffsetMs()): PlainRecord {
  // An unknown offset leaves the key out; an offset of 0 is known and is kept. The default above
  // applies to undefined alone, so a caller's null also means unknown.
  return offset === null ? {} : { [CAPTURE_OFFSET_PAYLOAD_KEY]: offset };
}

function sessionOf(engine: OfflineSyncService) {
  // A missing company stays null in the payload but becomes an empty text in the command. The
  // payload carries both spellings of each name.
  const companyId = engine.getAuthenticatedCompanyId();
  const generation = engine.getAuthenticatedSessionGeneration();
  return {
    // The ledger refuses a visit without a company.
    companyId: companyId ?? '',
    sessionGeneration: generation,
    payload: {
      companyId,
      company_id: companyId,
      sessionGeneration: generation,
      session_generation: generation,
      ...clockOffset(),
    },
  };
}

export async function checkIn(engine: OfflineSyncService, visit: CheckIn): Promise<string> {
  return (await commitCheckIn(engine, openLedger(engine), visit)).entryId;
}

/**
 * Shared by the live and the recovered check-in. The extra details are spread last into the
 * payload, while the day is taken out of them and goes to the command too. Without a given day, it
 * is the Romanian one of the check-in.
 */
async function commitCheckIn(
  engine: OfflineSyncService,
  store: OfflineV2Store,
  { workerId, projectId, checkIn: checkInTs, location, notes, source, idempotencyKey }: CheckIn,
  { dateKey = toRomaniaDateKey(checkInTs), ...details }: { dateKey?: string } & PlainRecord = {},
): Promise<LocalCommitResult> {
  const { payload: session, ...scope } = sessionOf(engine);
  return store.commitCheckIn({
    ...scope,
    workerId,
    projectId,
    projectName: await resolveProjectName(projectId),
    checkInTs,
    dateKey,
    operationId: generateOperationId('checkin'),
    idempotencyKey,
    fallbackStep: FALLBACK_STEP,
    payload: {
      ...session,
      worker_id: workerId,
      project_id: projectId,
      check_in: checkInTs,
      date: dateKey,
      location: location ?? null,
      notes: notes ?? null,
      source,
      ...details,
    },
  });
}

/**
 * Expects a check-out that is not before the check-in, since the check-in is committed before the
 * check-out is tried. The hours are stored as given, not worked out from the times.
 */
export async function recordVisit(engine: OfflineSyncService, visit: RecoveredVisit): Promise<string> {
  const store = openLedger(engine);
  const { workerId, projectId, checkOut: checkOutTs, hoursWorked, source } = visit;
  const { sessionId, entryId } = await commitCheckIn(engine, store, visit, { dateKey: visit.date, recovered: 1 });
  const { payload: session, ...scope } = sessionOf(engine);
  // Built once, so that the second try below repeats the same operation and key and cannot pass
  // for another departure. When that fails too, its error reaches the caller.
  const command = {
    ...scope,
    workerId,
    projectId,
    sessionId,
    entryId,
    checkOutTs,
    hoursWorked,
    operationId: generateOperationId('checkout'),
    idempotencyKey: checkOutKey(entryId, checkOutTs),
    fallbackStep: FALLBACK_STEP,
    payload: {
      ...session,
      worker_id: workerId,
      project_id: projectId,
      check_in: visit.checkIn,
      check_out: checkOutTs,
      hours_worked: hoursWorked,
      location_check_out: visit.location ?? null,
      notes: visit.notes ?? null,
      source,
      recovered: 1,
    },
  };
  // A visit of the past that stays open would go on for ever.
  await store.commitCheckOut(command).catch(() => store.commitCheckOut(command));
  return entryId;
}

export async function checkOut(
  engine: OfflineSyncService,
  { entryId, checkOut: leftAt, location, notes }: CheckOut,
): Promise<void> {
  const store = openLedger(engine);
  const companyId = engine.getAuthenticatedCompanyId();
  // The entry is looked up within the company, so without one there is nothing to search.
  if (!companyId) throw new Error('Pontajul nu a fost salvat: firma sesiunii autentificate lipsește.');
  const entry = await store.getEntryForCheckout(companyId, entryId);
  if (!entry) throw new Error('Time entry not found');
  // Order matters: a closed visit returns quietly and keeps its first departure, and only an open
  // one is offered to the check for forgotten visits. If that deals with it, no check-out is
  // committed here.
  if (entry.checkOutTs || (await interruptForgottenVisit(store, entry, leftAt))) return;
  const { workerId, projectId, sessionId, checkInTs } = entry;
  // The departure is put on the clock of the visit before the hours are counted. The offset that
  // belongs to it goes into the payload, in place of the current one.
  const { endTs: checkOutTs, clockOffsetMs } = departureByVisitClock(entry, leftAt);
  const hoursWorked = hoursBetween(checkInTs, checkOutTs);
  // Company, worker and project come from the entry, not from the present session. The key is
  // built from entry and departure, so the same departure repeats its key although the operation
  // id is new.
  await store.commitCheckOut({
    companyId: entry.companyId,
    workerId,
    projectId,
    sessionId,
    entryId: entry.entryId,
    checkOutTs,
    hoursWorked,
    operationId: generateOperationId('checkout'),
    idempotencyKey: checkOutKey(entry.entryId, checkOutTs),
    fallbackStep: FALLBACK_STEP,
    payload: {
      companyId: entry.companyId,
      company_id: entry.companyId,
      worker_id: workerId,
      project_id: projectId,
      check_in: checkInTs,
      check_out: checkOutTs,
      hours_worked: hoursWorked,
      location_check_out: location ?? null,
      notes: notes ?? null,
      ...clockOffset(clockOffsetMs),
    },
  });
}
