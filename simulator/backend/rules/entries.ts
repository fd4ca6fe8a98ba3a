import { isMostlyWithin, NOTICED_WITHIN_MS } from '@/database/offlineV2/sameVisit';
import { getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { TimeEntry } from '../schema';
import type { Document, Reader, Writer } from '../store';

type Entry = Document<'timeEntries'>;

const CLOCK_TOLERANCE = 5 * 60_000;
/** The office books round times. */
const ROUNDING = 30 * 60_000;
const OLDEST_CHECK_IN = 30 * 86_400_000;

export interface CheckIn {
  worker: Document<'workers'>;
  project: Document<'projects'>;
  at: number;
  source: string;
  operationId: string;
  location?: string;
  notes?: string;
  mobileSessionId?: string;
  mobileSegmentId?: string;
  /** Nothing proves it but his word: a person decides whether the hours are paid. */
  isUnproven?: boolean;
}

export interface CheckOut extends Pick<CheckIn, 'isUnproven'> {
  at: number;
  operationId: string;
  location?: string;
  notes?: string;
  lastSeenAt?: number;
}

/** Newest check-in first, without what the office took back. */
export function entriesOf(db: Reader, workerIds: ReadonlySet<string>): Entry[] {
  return db
    .all('timeEntries', (entry) => workerIds.has(entry.workerId) && !entry.withdrawn)
    .sort((a, b) => b.checkIn - a.checkIn);
}

/** An interrupted visit is not open: it waits for its true end. */
export function openEntryOf(db: Reader, workerId: string): Entry | null {
  return db.first(
    'timeEntries',
    (entry) => entry.workerId === workerId && entry.operationalState === 'active' && !entry.withdrawn,
  );
}

type Told = Partial<Entry> & Pick<Entry, 'workerId' | 'checkIn' | 'source'>;

type IsBooking = (booked: Entry, told: Told) => boolean;
/** The same where the visit told of is booked, too. */
export type OfTwo = (booked: Entry, visit: Entry) => boolean;

/**
 * Whether somebody else has booked hours of that worker: the office itself, or one of kiosk and own phone where the other
 * tells. The end of an interrupted visit waits for the office: no hours of it are booked yet.
 */
export function isOthersBooking(booked: Entry, { _id, workerId, source }: Told): boolean {
  if (booked.workerId !== workerId || booked._id === _id) return false;
  if (booked.withdrawn || booked.operationalState === 'interrupted') return false;
  return isOfficesOwn(booked) || (booked.source === 'kiosk') !== (source === 'kiosk');
}

const isOfficesOwn = ({ source, mobileSessionId }: Entry) => source === 'manual' && !mobileSessionId;

/** He has told that he came, and nobody but the office when he left. */
export const isEndedByGuess = (entry: Entry) =>
  entry.checkOut !== undefined && !isOfficesOwn(entry) && !entry.checkOutOperationId;

/** The same, or another visit of the same teller that is over. */
export const isOtherBooking: IsBooking = (booked, told) => {
  const isOther = booked.workerId === told.workerId && booked._id !== told._id && !booked.withdrawn;
  return isOthersBooking(booked, told) || (isOther && booked.operationalState === 'closed');
};

/** Whether somebody else had, and the office has taken it back without putting another in its place. */
export const isTakenBack: IsBooking = (booked, told) =>
  booked.withdrawn?.replacementEntryId === null && isOthersBooking({ ...booked, withdrawn: undefined }, told);

export function isSameMoment(time: number | undefined, other: number): boolean {
  return time !== undefined && Math.abs(time - other) <= NOTICED_WITHIN_MS;
}

/** The visit of which the kiosk has told already, and now the worker's own phone does, too, or the other way round. */
export function toldTwice(db: Reader, arrival: Told, isBooking: IsBooking = isOthersBooking): Entry | null {
  return db.first(
    'timeEntries',
    (entry) =>
      isBooking(entry, arrival) &&
      entry.mobileSessionId !== undefined &&
      entry.projectId === arrival.projectId &&
      isSameMoment(entry.checkIn, arrival.checkIn) &&
      // Whoever has left comes anew.
      (entry.checkOut === undefined || entry.checkOut > arrival.checkIn),
  );
}

/** What others have booked of a time in which a finished visit lies, too. */
export function bookedDuring(db: Reader, visit: Entry, isBooking: OfTwo = isOthersBooking): Entry[] {
  const { checkIn, checkOut } = visit;
  if (checkOut === undefined || checkOut <= checkIn) return [];
  const isTouched = (booked: Entry) =>
    isBooking(booked, visit) && booked.checkIn < checkOut && checkIn < (booked.checkOut ?? Number.POSITIVE_INFINITY);
  return db.all('timeEntries', isTouched);
}

/**
 * No minute counts twice: as far as both this visit and another one tell of the same time, the other one gives way, unless
 * it holds, or has this whole visit within it.
 */
export function countOnce(db: Writer, visit: Entry, isBooking: OfTwo, holds: OfTwo = () => false): void {
  let rest = visit;
  for (const booked of bookedDuring(db, visit, isBooking)) {
    if (rest.withdrawn) return;
    if (holds(booked, rest) || liesWithin(rest, booked)) rest = giveWay(db, rest, booked);
    else giveWay(db, booked, rest);
  }
}

export function giveWay(db: Writer, visit: Entry, other: Entry): Entry {
  const { checkIn, checkOut } = { ...visit, ...besides(other, visit) };
  return checkIn === checkOut ? withdrawEntry(db, visit, other) : changeEntry(db, visit, { checkIn, checkOut });
}

export function liesWithin(
  { checkIn, checkOut = checkIn }: Entry,
  { checkIn: from, checkOut: until = from }: Entry,
): boolean {
  return from <= checkIn && checkOut <= until;
}

/**
 * Booked hours may overlap: a visit that made way for some of them may not grow again for the next. One that has no end
 * yet is given none: its worker has still to tell it.
 */
function besides({ checkIn, checkOut = checkIn }: Entry, other: Entry): Partial<Entry> {
  const { checkOut: end = Number.POSITIVE_INFINITY } = other;
  if (other.checkIn < checkIn) return { checkOut: other.checkOut && Math.min(other.checkOut, checkIn) };
  return { checkIn: Math.min(end, Math.max(other.checkIn, checkOut)) };
}

/**
 * What others have booked of a time of which a phone tells, too: nobody works twice at once. Its visit may have no end yet.
 */
export function bookedBesides(db: Reader, visit: Told): Entry[] {
  const { projectId, checkIn, checkOut } = visit;
  return db.all('timeEntries', (booked) => {
    if (!isOthersBooking(booked, visit)) return false;
    if (checkOut === undefined) {
      const until = booked.checkOut ? booked.checkOut - CLOCK_TOLERANCE : booked.checkIn + ROUNDING;
      // Before that he may have been at another site.
      const from = booked.projectId === projectId ? booked.checkIn - ROUNDING : booked.checkIn;
      return checkIn >= from && checkIn < until;
    }
    const phones = { checkInTs: checkIn, checkOutTs: checkOut };
    const offices = { checkInTs: booked.checkIn, checkOutTs: booked.checkOut ?? checkOut };
    // He may have been sent to another site before he left this one.
    const isMove = booked.checkOut === undefined && booked.projectId !== projectId;
    return isMostlyWithin(phones, offices) || (!isMove && isMostlyWithin(offices, phones));
  });
}

/** Today's entries, and what is still open from the day before. */
export function todaysEntries(db: Reader, workerIds: ReadonlySet<string>, now: number): Entry[] {
  const today = dayOf(now);
  return entriesOf(db, workerIds).filter((entry) => entry.date === today || entry.operationalState === 'active');
}

/** Why no visit can begin at this time, if so. */
export function checkInProblem(at: number, now: number): { code: string; message: string } | null {
  if (at > now + CLOCK_TOLERANCE) return { code: 'checkin_in_future', message: 'Ora de check-in este în viitor' };
  if (at < now - OLDEST_CHECK_IN) return { code: 'checkin_too_old', message: 'Ora de check-in este prea veche' };
  return null;
}

/** Why this visit cannot end at this time, if so. */
export function checkOutProblem(entry: Entry, at: number, now: number): { code: string; message: string } | null {
  if (at > now + CLOCK_TOLERANCE) return { code: 'checkout_in_future', message: 'Ora de check-out este în viitor' };
  if (at < entry.checkIn) {
    return { code: 'checkout_before_checkin', message: 'Ora de check-out este înainte de check-in' };
  }
  return null;
}

export function openEntry(db: Writer, checkIn: CheckIn): Entry {
  const { worker, project, at, source, operationId, location, notes, mobileSessionId, mobileSegmentId } = checkIn;
  return db.insert('timeEntries', {
    companyId: worker.companyId,
    workerId: worker._id,
    projectId: project._id,
    projectName: project.name,
    date: dayOf(at),
    checkIn: at,
    operationalState: 'active',
    status: 'active',
    source,
    location,
    notes,
    checkInOperationId: operationId,
    mobileSessionId,
    mobileSegmentId,
    payrollStatus: checkIn.isUnproven ? 'blocked_review' : 'none',
    officialAttendanceChangeSeq: nextChange(db),
  });
}

export function closeEntry(db: Writer, entry: Entry, checkOut: CheckOut): Entry {
  const { at, operationId, location, notes, lastSeenAt } = checkOut;
  const { isUnproven = entry.payrollStatus === 'blocked_review' } = checkOut;
  return changeEntry(db, entry, {
    checkOut: at,
    operationalState: 'closed',
    status: 'completed',
    payrollStatus: isUnproven ? 'blocked_review' : 'eligible',
    lastSeenAt,
    locationCheckOut: location,
    checkOutOperationId: operationId,
    notes: notes ?? entry.notes,
  });
}

/**
 * Every change of an entry goes through here: its day and its hours follow its times, and the phone's official record
 * follows the change numbers.
 */
export function changeEntry(db: Writer, entry: Entry, changes: Partial<TimeEntry>): Entry {
  const { checkIn, checkOut, breakMinutes = 0 } = { ...entry, ...changes };
  return db.patch('timeEntries', entry._id, {
    ...changes,
    date: dayOf(checkIn),
    hoursWorked: checkOut && Math.max(0, Math.round((checkOut - checkIn - breakMinutes * 60_000) / 36_000) / 100),
    officialAttendanceChangeSeq: nextChange(db),
  });
}

export function withdrawEntry(db: Writer, entry: Entry, replacement: Entry | null): Entry {
  return changeEntry(db, entry, {
    operationalState: 'closed',
    withdrawn: { replacementEntryId: replacement?._id ?? null },
  });
}

const dayOf = (checkIn: number) => getRomaniaDayStart(toRomaniaDateKey(checkIn));

function nextChange(db: Reader): number {
  return 1 + Math.max(0, ...db.all('timeEntries').map((entry) => entry.officialAttendanceChangeSeq));
}
