import type { OfflineV2Store, OpenCanonicalSession } from '@/database/offlineV2';
import { isNoticedDuring, type VisitRecord } from '@/database/offlineV2/sameVisit';
import { cameByOffice } from '@/database/offlineV2/visitClock';
import { byClock, byOffice, MIN_CORRECTION_MS } from '@/utils/time/captureSkew';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

/**
 * The sign-in under which a visit goes on: that of its check-in. A visit that the office or another phone opened has no
 * check-in here, and no generation. Null when the core names another one, or nothing says how the visit began.
 */
export async function findVisitGeneration(
  store: Pick<OfflineV2Store, 'getCheckInOutboxForEntry'>,
  { companyId, workerId, entryId, sessionId, serverEntryId }: OpenCanonicalSession,
  named: number | null,
): Promise<{ sessionGeneration: number | null } | null> {
  const checkIn = await store.getCheckInOutboxForEntry(companyId, workerId, entryId, sessionId);
  if (!checkIn) return serverEntryId ? { sessionGeneration: null } : null;
  const { sessionGeneration } = checkIn;
  return named === null || named === sessionGeneration ? { sessionGeneration } : null;
}

export interface NoticedArrival extends Pick<VisitRecord, 'projectId' | 'checkInTs'> {
  /** Of the core's clock, as it told the arrival. */
  deviceClockOffsetMs?: number | null;
}

interface Visit
  extends Pick<OpenCanonicalSession, 'companyId' | 'workerId' | 'projectId' | 'checkInTs' | 'entryId' | 'sessionId'> {
  /** How far the office's time was ahead of the visit's. */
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
  endTs: number;
  deviceClockOffsetMs?: number | null;
}

/**
 * An end as the phone tells it, by the visit's clock, and how wrong that is. Without a difference the core has kept to the
 * clock of the arrival, if nobody knows that either. Otherwise it was started again without a network, and has gone by the
 * phone's clock of now: until that is known, the end is in doubt. Where both clocks agree its word stays: measured again the
 * difference is a little other, and the operation would be another one than was sent.
 */
export function endByVisitClock(
  { endTs: toldAt, deviceClockOffsetMs = null }: ToldEnd,
  { clockOffsetMs = null }: { clockOffsetMs?: number | null },
): { endTs: number; clockOffsetMs: number | null; isInDoubt: boolean } {
  const toldOffsetMs =
    deviceClockOffsetMs ?? (clockOffsetMs === null ? null : serverTimeOffsetService.likelyOffsetMs());
  const endTs = byClock(byOffice(toldAt, toldOffsetMs ?? clockOffsetMs), clockOffsetMs ?? toldOffsetMs);
  const isInDoubt = toldOffsetMs === null && byOffice(0, clockOffsetMs) !== 0;
  return Math.abs(endTs - toldAt) < MIN_CORRECTION_MS
    ? { endTs: toldAt, clockOffsetMs: deviceClockOffsetMs ?? clockOffsetMs, isInDoubt }
    : { endTs, clockOffsetMs: byOffice(0, clockOffsetMs), isInDoubt };
}

/** The same of a departure that the application records by the phone's clock of now. */
export function departureByVisitClock(
  visit: Pick<OpenCanonicalSession, 'clockOffsetMs'>,
  endTs: number,
): ReturnType<typeof endByVisitClock> {
  return endByVisitClock({ endTs, deviceClockOffsetMs: serverTimeOffsetService.currentOffsetMs() }, visit);
}

/** When the core noticed the worker, by the office's time. */
export function noticedByOffice({ checkInTs, deviceClockOffsetMs }: DatedArrival): number {
  return cameByOffice({ checkInTs, clockOffsetMs: deviceClockOffsetMs });
}

/**
 * The worker had come by the kiosk, and the core noticed him later. Left waiting, its row would become a second visit of
 * the same hours as soon as the first one ends.
 */
export async function isArrivalDuring(store: CheckIns, visit: Visit, noticed: NoticedArrival): Promise<boolean> {
  const { companyId, workerId, projectId, entryId, sessionId } = visit;
  const { checkInTs } = noticed;
  const cameAt = cameByOffice({ ...visit, clockOffsetMs: visit.clockOffsetMs ?? noticed.deviceClockOffsetMs });
  const noticedAt = checkInTs === visit.checkInTs ? cameAt : checkInTs && noticedByOffice({ ...noticed, checkInTs });
  const isDuring = isNoticedDuring(
    { projectId, checkInTs: cameAt },
    { projectId: noticed.projectId, checkInTs: noticedAt },
  );
  return isDuring && (await store.getCheckInOutboxForEntry(companyId, workerId, entryId, sessionId)) === null;
}

type Owner = Pick<Visit, 'companyId' | 'workerId'>;
export type DatedArrival = NoticedArrival & { checkInTs: number };

/** The visit by the kiosk of which the core's arrival was a part. The worker may have ended it by hand before. */
export async function findVisitByKiosk<Found extends Visit>(
  store: Visits<Found>,
  owner: Owner,
  noticed: DatedArrival,
): Promise<Found | null> {
  const open = await store.getOpenEntryForWorker(owner.companyId, owner.workerId);
  return open && (await isArrivalDuring(store, open, noticed))
    ? open
    : await findEndedVisitByKiosk(store, owner, noticed);
}

export async function findEndedVisitByKiosk<Found extends Visit>(
  store: Pick<Visits<Found>, 'getCheckInOutboxForEntry' | 'getEndedEntryAt'>,
  { companyId, workerId }: Owner,
  noticed: DatedArrival,
): Promise<Found | null> {
  const ended = await store.getEndedEntryAt(companyId, workerId, noticedByOffice(noticed));
  return ended && (await isArrivalDuring(store, ended, noticed)) ? ended : null;
}
