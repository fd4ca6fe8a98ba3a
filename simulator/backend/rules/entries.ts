import { getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { TimeEntry } from '../schema';
import type { Document, Reader, Writer } from '../store';

type Entry = Document<'timeEntries'>;

const CLOCK_TOLERANCE = 5 * 60_000;
const OLDEST_CHECK_IN = 30 * 86_400_000;

/** Newest check-in first, without what the office took back. */
export function entriesOf(db: Reader, workerIds: ReadonlySet<string>): Entry[] {
  return db
    .all('timeEntries', (entry) => workerIds.has(entry.workerId) && !entry.withdrawn)
    .sort((a, b) => b.checkIn - a.checkIn);
}

/** An interrupted visit is not open: it waits for its true end. */
export function openEntryOf(db: Reader, workerId: string): Entry | null {
  return db.first('timeEntries', (entry) => entry.workerId === workerId && entry.operationalState === 'active');
}

/** Booked by the office, which nobody had told of it. */
export const isOfficesOwn = ({ source, mobileSessionId }: Pick<Entry, 'source' | 'mobileSessionId'>) =>
  source === 'manual' && !mobileSessionId;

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

/** Why a visit that began then cannot end at this time, if so. */
export function checkOutProblem(from: number, at: number, now: number): { code: string; message: string } | null {
  if (at > now + CLOCK_TOLERANCE) return { code: 'checkout_in_future', message: 'Ora de check-out este în viitor' };
  if (at < from) {
    return { code: 'checkout_before_checkin', message: 'Ora de check-out este înainte de check-in' };
  }
  return null;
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

/** A person decides on a visit: its hours before and after others stand from then on, too. */
export function decideEntry(db: Writer, entry: Entry, decision: Partial<TimeEntry>): Entry {
  const { workerId, checkInOperationId } = entry;
  const isOfVisit = (one: Entry) =>
    one.workerId === workerId && one.checkInOperationId === checkInOperationId && !one.withdrawn;
  for (const { _id } of db.all('timeEntries', isOfVisit)) db.patch('timeEntries', _id, { isDecided: true });
  return changeEntry(db, entry, decision);
}

export function withdrawEntry(db: Writer, entry: Entry, replacement: Entry | null): Entry {
  return changeEntry(db, entry, {
    operationalState: 'closed',
    isDecided: undefined,
    withdrawn: { replacementEntryId: replacement?._id ?? null },
  });
}

export const dayOf = (checkIn: number) => getRomaniaDayStart(toRomaniaDateKey(checkIn));

export function nextChange(db: Reader): number {
  return 1 + Math.max(0, ...db.all('timeEntries').map((entry) => entry.officialAttendanceChangeSeq));
}
