import type { OfflineV2Store, OpenCanonicalSession } from '@/database/offlineV2';
import { isNoticedDuring, type VisitRecord } from '@/database/offlineV2/sameVisit';
import { clockOffsetOfVisit } from '@/database/offlineV2/visitClock';
import { applyClockOffset, asOtherClock, MIN_CORRECTION_MS } from '@/utils/time/captureSkew';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

/**
 * The sign-in under which a visit goes on: that of its check-in. A visit that the office or another phone opened has no
 * check-in here, and no generation. Null when the core names another one, or nothing says how the visit began.
 */
export async function findVisitGeneration(
  store: Pick<OfflineV2Store, 'getCheckInOutboxForEntry'>,
  { companyId, workerId, entryId, sessionId, serverEntryId }: OpenCanonicalSession,
  named: number | null,
): Promise<{ sessionGeneration: number | null; clockOffsetMs: number | null } | null> {
  const checkIn = await store.getCheckInOutboxForEntry(companyId, workerId, entryId, sessionId);
  const clockOffsetMs = clockOffsetOfVisit(checkIn?.payloadJson);
  if (!checkIn) return serverEntryId ? { sessionGeneration: null, clockOffsetMs } : null;
  const { sessionGeneration } = checkIn;
  return named === null || named === sessionGeneration ? { sessionGeneration, clockOffsetMs } : null;
}

export interface NoticedArrival extends Pick<VisitRecord, 'projectId' | 'checkInTs'> {
  /** Of the core's clock, as it told the arrival. */
  deviceClockOffsetMs?: number | null;
}

interface Visit
  extends Pick<OpenCanonicalSession, 'companyId' | 'workerId' | 'projectId' | 'checkInTs' | 'entryId' | 'sessionId'> {
  /** How wrong the clock was by which it is: that of now where nothing is said. */
  clockOffsetMs?: number | null;
}

interface CheckIns {
  getCheckInOutboxForEntry(company: string, worker: string, entry: string, session: string): Promise<object | null>;
}

/** The ledger, or one that a restore is building. */
interface Visits<Found extends Visit> extends CheckIns {
  getOpenEntryForWorker(company: string, worker: string): Promise<Found | null>;
  getEndedEntryAt(company: string, worker: string, at: number): Promise<Found | null>;
}

interface ToldEnd {
  /** The arrival that the core ended; absent where the application tells the end itself. */
  checkInTs?: number;
  endTs: number;
  deviceClockOffsetMs?: number | null;
}

/**
 * An end that the core told, by the visit's clock, and how wrong that is. Where the core speaks of the visit's own arrival
 * it keeps to the clock of that, however often the phone's has been set since. Where both clocks agree its word stays, too,
 * and a clock that counts as right is off by nothing: measured again it differs a little, and the operation would be
 * another one than was sent.
 */
export function endByVisitClock(
  told: ToldEnd,
  visit: { checkInTs: number; clockOffsetMs: number | null },
): { endTs: number; clockOffsetMs: number | null } {
  const { deviceClockOffsetMs = null } = told;
  const endTs = asOtherClock(told.endTs, deviceClockOffsetMs, visit.clockOffsetMs);
  return told.checkInTs === visit.checkInTs || Math.abs(endTs - told.endTs) < MIN_CORRECTION_MS
    ? { endTs: told.endTs, clockOffsetMs: deviceClockOffsetMs ?? visit.clockOffsetMs }
    : { endTs, clockOffsetMs: applyClockOffset(0, visit.clockOffsetMs).corrected };
}

/** The same of a departure that the application records by the phone's clock of now. */
export function departureByVisitClock(
  { checkInTs, clockOffsetMs }: Pick<OpenCanonicalSession, 'checkInTs' | 'clockOffsetMs'>,
  endTs: number,
): ReturnType<typeof endByVisitClock> {
  const deviceClockOffsetMs = serverTimeOffsetService.currentOffsetMs();
  return endByVisitClock({ endTs, deviceClockOffsetMs }, { checkInTs, clockOffsetMs: clockOffsetMs ?? null });
}

/**
 * The worker had come by the kiosk, and the core noticed him later. Left waiting, its row would become a second visit of
 * the same hours as soon as the first one ends. The phone's clock may have been set right between the two.
 */
export async function isArrivalDuring(
  store: CheckIns,
  visit: Visit,
  { projectId, checkInTs, deviceClockOffsetMs = null }: NoticedArrival,
): Promise<boolean> {
  const { clockOffsetMs = clockOffsetOfVisit(null) } = visit;
  const isOwnArrival = !checkInTs || checkInTs === visit.checkInTs;
  const arrivedAt = isOwnArrival ? checkInTs : asOtherClock(checkInTs, deviceClockOffsetMs, clockOffsetMs);
  if (!isNoticedDuring(visit, { projectId, checkInTs: arrivedAt })) return false;
  const { companyId, workerId, entryId, sessionId } = visit;
  return (await store.getCheckInOutboxForEntry(companyId, workerId, entryId, sessionId)) === null;
}

type Owner = Pick<Visit, 'companyId' | 'workerId'>;
export type DatedArrival = NoticedArrival & { checkInTs: number };

/** The visit by the kiosk of which the core's arrival was a part. The worker may have ended it by hand before. */
export async function findWhole<Found extends Visit>(
  store: Visits<Found>,
  owner: Owner,
  noticed: DatedArrival,
): Promise<Found | null> {
  const open = await store.getOpenEntryForWorker(owner.companyId, owner.workerId);
  return open && (await isArrivalDuring(store, open, noticed)) ? open : await findEndedWhole(store, owner, noticed);
}

export async function findEndedWhole<Found extends Visit>(
  store: Pick<Visits<Found>, 'getCheckInOutboxForEntry' | 'getEndedEntryAt'>,
  { companyId, workerId }: Owner,
  noticed: DatedArrival,
): Promise<Found | null> {
  const ended = await store.getEndedEntryAt(companyId, workerId, arrivalByOffice(noticed));
  return ended && (await isArrivalDuring(store, ended, noticed)) ? ended : null;
}

/** When the core noticed the worker, by the office's time. */
export function arrivalByOffice({ checkInTs, deviceClockOffsetMs }: DatedArrival): number {
  return applyClockOffset(checkInTs, deviceClockOffsetMs ?? clockOffsetOfVisit(null)).corrected;
}
