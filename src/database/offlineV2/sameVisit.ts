import { ROMANIA_TIME_ZONE, toRomaniaDateKey, wallClockAsUtc } from '@/utils/romaniaDay';

/**
 * What a record tells of a visit. The ledger, the native core, the stored pointer, the kiosk and the office each keep
 * their own: whoever takes two visits for one loses hours, and whoever takes one for two has them paid twice.
 */
export interface VisitRecord {
  companyId?: string | null;
  workerId?: string | null;
  projectId?: string | null;
  checkInTs?: number | null;
  serverEntryId?: string | null;
  /** The check-in's operation, and the entry and session of the phone that recorded it. */
  checkInOperationId?: string | null;
  entryId?: string | null;
  sessionId?: string | null;
}

/** Two records of one check-in never differ by more. */
export const CHECKIN_TOLERANCE_MS = 1000;

const PHONE_IDS = ['checkInOperationId', 'entryId', 'sessionId'] as const;

const isSameId = (one: unknown, other: unknown) => !!one && one === other;
const isOtherId = (one: unknown, other: unknown) => !!one && !!other && one !== other;
const isOthers = (one: VisitRecord, other: VisitRecord) =>
  isOtherId(one.workerId, other.workerId) || isOtherId(one.companyId, other.companyId);

/** One worker came to one site at one time. For records of different makers: their ids say nothing to each other. */
export function isSameArrival(one: VisitRecord, other: VisitRecord, toleranceMs = CHECKIN_TOLERANCE_MS): boolean {
  const apartMs = Math.abs(Number(one.checkInTs ?? Number.NaN) - Number(other.checkInTs ?? Number.NaN));
  return !isOthers(one, other) && one.projectId === other.projectId && apartMs <= toleranceMs;
}

/** Both records name what the phone gave the visit, and not the same: they are two, whenever they began. */
export function isProvenOther(one: VisitRecord, other: VisitRecord): boolean {
  return PHONE_IDS.some((id) => isOtherId(one[id], other[id]));
}

/** An id proves it. Hours are counted by this: what only might be one visit is left to people. */
export function isProvenSame(one: VisitRecord, other: VisitRecord): boolean {
  if (isOthers(one, other)) return false;
  // A visit that began at a kiosk or on another phone has ids of its own here: the server's goes before them.
  if (isSameId(one.serverEntryId, other.serverEntryId)) return true;
  return !isProvenOther(one, other) && PHONE_IDS.some((id) => isSameId(one[id], other[id]));
}

/** Ids decide where both records have them, and the arrival elsewhere. */
export function isSameVisit(one: VisitRecord, other: VisitRecord, toleranceMs = CHECKIN_TOLERANCE_MS): boolean {
  return isProvenSame(one, other) || (!isProvenOther(one, other) && isSameArrival(one, other, toleranceMs));
}

/** For a record that outlives the ids it names: a visit that the ledger has taken in again has new ones. */
export function mayBeSameVisit(one: VisitRecord, other: VisitRecord, toleranceMs = CHECKIN_TOLERANCE_MS): boolean {
  const isNamed =
    isSameId(one.serverEntryId, other.serverEntryId) || PHONE_IDS.some((id) => isSameId(one[id], other[id]));
  return (isNamed && !isOthers(one, other)) || isSameArrival(one, other, toleranceMs);
}

/**
 * Most of a visit that is over lies in the other one, which may have no end yet. Nobody works twice at once: the office
 * books round times, or has moved the worker to another site, and the kiosk and the core may both have recorded him.
 */
export function isMostlyWithin(
  { checkInTs, checkOutTs }: { checkInTs: number; checkOutTs: number },
  other: { checkInTs: number; checkOutTs?: number | null },
): boolean {
  const sharedMs = Math.min(checkOutTs, other.checkOutTs ?? checkOutTs) - Math.max(checkInTs, other.checkInTs);
  return sharedMs > (checkOutTs - checkInTs) / 2;
}

/** The office books round times: an arrival at the next site may stand before the departure from the last one. */
const ROUNDING_MS = 30 * 60_000;
/** Booked at the same site, only a departure by mistake is followed by an arrival. */
const MISTAKE_MS = 5 * 60_000;

/**
 * Whether a visit of the phone has ended since an arrival that the office has booked, or moved, without knowing that. An
 * end that is still to come was recorded before the clock was set back: it tells nothing of the order.
 */
export function hasEndedSince(
  visit: { projectId?: string | null; checkInTs: number; checkOutTs: number | null },
  arrival: { projectId?: string | null; checkInTs: number },
  now: number,
): boolean {
  const { projectId, checkInTs, checkOutTs } = visit;
  if (!checkOutTs || checkOutTs > now) return false;
  const overlapMs = projectId === arrival.projectId ? MISTAKE_MS : ROUNDING_MS;
  return checkOutTs - arrival.checkInTs > overlapMs || isMostlyWithin({ checkInTs, checkOutTs }, arrival);
}

/** The longest of a night's work, by the clock on the wall. */
const NIGHT_SHIFT_MS = 8 * 3_600_000;

/** The core notices a worker's coming and going some minutes before or after his hand at the kiosk tells of it. */
export const NOTICED_WITHIN_MS = 15 * 60_000;

/** From his arrival. Few shifts last for longer, and whoever leaves late by the kiosk is back thirteen hours after that. */
export const LONGEST_DAY_MS = 12.5 * 3_600_000;

/** By then a late shift is over, and the next day's has not begun. */
const DAY_BEGINS_MS = 4 * 3_600_000;

/** Said to have left beyond any shift, or beyond a day's work where he was last seen on an earlier day: nobody knows when. */
export function isEndForgotten(
  { checkIn, checkOut, lastSeenAt }: { checkIn?: number | null; checkOut?: number | null; lastSeenAt?: number | null },
  longestShiftMs: number,
): boolean {
  if (!checkIn || !checkOut) return false;
  const dayOf = (time: number) => toRomaniaDateKey(time - DAY_BEGINS_MS);
  const isSeenDayBefore = !!lastSeenAt && dayOf(lastSeenAt) < dayOf(checkOut);
  const lastedMs = checkOut - checkIn;
  return lastedMs > longestShiftMs || (isSeenDayBefore && lastedMs > LONGEST_DAY_MS);
}

/** The core noticed the worker at his site about when he came by the kiosk, or long after: it is one shift. */
export function isNoticedDuring(visit: VisitRecord, noticed: VisitRecord): boolean {
  const [from, at] = [visit.checkInTs, noticed.checkInTs];
  if (isOthers(visit, noticed) || visit.projectId !== noticed.projectId || !from || !at) return false;
  if (at < from - NOTICED_WITHIN_MS) return false;
  const wallClock = (time: number) => wallClockAsUtc(time, ROMANIA_TIME_ZONE);
  return wallClock(at) - wallClock(from) < NIGHT_SHIFT_MS || toRomaniaDateKey(at) === toRomaniaDateKey(from);
}
