import { captureSession } from '@/store/signedIn';
import { officeToday } from '@/utils/dayChange';
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import { shiftDayOf, shiftsOf } from '@/utils/shifts';
import { type OfficeTime, officeTime } from '@/utils/time';
import { readLocalHistoryPage } from './localAttendanceHistory';
import { readMirrorPage } from './officialAttendance';
import { type DisplayTimeEntry, mergeLocalEntries } from './timeEntryDisplay';

const NONE = { rows: [] };

/**
 * The signed-in worker's visits of the shift in which an entry was begun, as phone and office know them together. Null where
 * that is the present one: then the entry is of today, also after midnight.
 */
export async function findEarlierShift(begunAt: OfficeTime): Promise<DisplayTimeEntry[] | null> {
  const day = toRomaniaDateKey(begunAt);
  if (day >= officeToday()) return null;
  const { companyId, workerId } = captureSession();
  const owner = { companyId: companyId ?? '', workerId: workerId ?? '' };
  const [from, through, end] = [-1, 1, 2].map((days) => addDaysToKey(day, days)) as [string, string, string];
  const [seen, official] = await Promise.all([
    readLocalHistoryPage({ ...owner, fromDateKey: from, throughDateKey: through }, null).catch(() => NONE),
    readMirrorPage({ ...owner, from: getRomaniaDayStart(from), through: getRomaniaDayStart(end) }, null).catch(
      () => NONE,
    ),
  ]);
  const visits = mergeLocalEntries(official.rows, seen.rows);
  const shifts = shiftsOf(visits);
  const shiftDay = shiftDayOf(begunAt, shifts);
  if (shiftDay === shiftDayOf(officeTime.now(), shifts)) return null;
  return visits.filter(({ checkIn }) => checkIn && shiftDayOf(checkIn, shifts) === shiftDay);
}
