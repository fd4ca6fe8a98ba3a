import { isRunningShift } from '@/services/sessionAuthority/forgottenVisit';
import { captureSession } from '@/store/signedIn';
import { shiftDayOf, shiftsOf } from '@/utils/shifts';
import { officeTime, phoneTime } from '@/utils/time';
import { readLocalHistoryPage } from './localAttendanceHistory';
import { readMirrorPage } from './officialAttendance';
import { type DisplayTimeEntry, mergeLocalEntries } from './timeEntryDisplay';

const NONE = { rows: [] };

export interface KnownShifts {
  /** Of the shift to which a moment belongs. */
  dayOf(moment: number): string;
  isPresent(moment: number): boolean;
  visitsWith(moment: number): DisplayTimeEntry[];
}

/** The signed-in worker's latest shifts, by his visits as phone and office know them together. */
export async function readShifts(): Promise<KnownShifts> {
  const { companyId, workerId } = captureSession();
  const owner = { companyId: companyId ?? '', workerId: workerId ?? '' };
  const [seen, official] = await Promise.all([
    readLocalHistoryPage(owner, null).catch(() => NONE),
    readMirrorPage(owner, null).catch(() => NONE),
  ]);
  const visits = mergeLocalEntries(official.rows, seen.rows);
  const isAtWork = visits.some((visit) => isRunningShift(visit, phoneTime.now()));
  const shifts = shiftsOf(visits, isAtWork ? officeTime.now() : 0);
  const dayOf = (moment: number) => shiftDayOf(moment, shifts);
  return {
    dayOf,
    // What was begun under a clock that was ahead is of no later day.
    isPresent: (moment) => dayOf(moment) >= dayOf(officeTime.now()),
    visitsWith: (moment) => visits.filter(({ checkIn }) => checkIn && dayOf(checkIn) === dayOf(moment)),
  };
}
