/*
 * Reads stored time entries by Romanian day, turns them into the shape that is shown, and tells
 * how long the held visit has lasted. Both lists share one path: day offsets become day starts,
 * each day is read from the offline database, and the rows are filtered by worker and mapped. A
 * failure there leaves a breadcrumb and an empty list. The elapsed time comes from the held
 * session alone, without the database.
 */
import { type OfflineTimeEntry, offlineDb } from '@/database/asyncStorageDb';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { messageOf } from '@/services/offlineSync/reporting';
import { attempt } from '@/utils/attempt';
import { formatSeconds, secondsSince } from '@/utils/elapsedTime';
import { dropUndefined, finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import type { TimeTrackingService } from './index';
import { resolveAuthenticatedWorkerId } from './owner';
import type { GeoPoint, TimeEntry } from './types';

/**
 * Days back from today. The order matters: it is what puts the newest day first.
 */
const WEEK = [0, 1, 2, 3, 4, 5, 6];

/** Of the signed-in company; without a worker, of all its workers. Never rejects. */
export function getTodayEntries(_service: TimeTrackingService, workerId?: string | null): Promise<TimeEntry[]> {
  return listDays([0], workerId, 'Error getting today entries');
}

/** The last seven days, newest day first. Never rejects. */
export function getWeekEntries(_service: TimeTrackingService, workerId?: string | null): Promise<TimeEntry[]> {
  return listDays(WEEK, workerId, 'Error getting week entries');
}

async function listDays(
  daysAgo: number[],
  workerId: string | null | undefined,
  failureMessage: string,
): Promise<TimeEntry[]> {
  try {
    // A blank id falls back to the signed-in worker; rows of all workers are kept only if there is
    // none either.
    const worker = trimmedOrNull(workerId) ?? resolveAuthenticatedWorkerId();
    const today = toRomaniaDateKey(phoneTime.now());
    // Steps back by calendar key and then looks up where that day starts, since a Romanian day has
    // 23 or 25 hours when the clocks change. The results keep the order of `daysAgo`, whichever
    // read finishes first, and one failed read fails the whole list.
    const days = await Promise.all(
      daysAgo.map((days) => offlineDb.getTimeEntriesByDate(getRomaniaDayStart(addDaysToKey(today, -days)))),
    );
    return days
      .flat()
      .filter(({ worker_id }) => !worker || worker_id === worker)
      .map(mapLocalToTimeEntry);
  } catch (error) {
    errorReportingService.addBreadcrumb('timeTracking', failureMessage, { error: messageOf(error) }, 'error');
    return [];
  }
}

export function mapLocalToTimeEntry(row: Partial<OfflineTimeEntry>): TimeEntry {
  const { status } = row;
  // A missing or zero date or check-in is replaced by the present, so the dates can still be
  // formatted. Any status but 'approved' and 'rejected' is shown as 'pending'. Only `synced` of
  // exactly 0 marks an entry as dirty; a row without the field does not count.
  return dropUndefined<TimeEntry>({
    id: row.id || row.convex_id || 'unknown',
    convexId: row.convex_id || undefined,
    workerId: row.worker_id ?? '',
    projectId: row.project_id ?? '',
    date: toRomaniaDateKey(row.date || phoneTime.now()),
    checkIn: new Date(row.check_in || phoneTime.now()).toISOString(),
    checkOut: row.check_out ? new Date(row.check_out).toISOString() : undefined,
    hoursWorked: row.hours_worked ?? 0,
    status: status === 'approved' || status === 'rejected' ? status : 'pending',
    location: parseLocation(row.location),
    notes: row.notes || undefined,
    isDirty: row.synced === 0,
  });
}

/** "latitude,longitude", or the JSON record of earlier versions. */
function parseLocation(text: string | null | undefined): GeoPoint | undefined {
  if (!text) return undefined;
  // Has to be decided first, as the JSON form contains a comma too.
  const isJson = text.trimStart().startsWith('{');
  const [first, second] = text.split(',');
  const point: unknown = isJson
    ? attempt(() => JSON.parse(text))
    : { latitude: toNumber(first), longitude: toNumber(second) };
  // JSON that could not be parsed ends here.
  if (!isRecord(point)) return undefined;
  const [latitude, longitude] = [finiteOrNull(point.latitude), finiteOrNull(point.longitude)];
  // Compared with null and not by truth, so that a coordinate of 0 remains valid.
  return latitude === null || longitude === null ? undefined : { latitude, longitude };
}

function toNumber(text: string | undefined): number {
  // `Number('')` would be 0, and '44.4,' would become a point at longitude 0; NaN makes it no
  // location instead.
  return text?.trim() ? Number(text) : Number.NaN;
}

/** 0 without an open visit, and while the phone's clock is behind the check-in. */
export function getElapsedSeconds({ activeSession }: TimeTrackingService): number {
  return activeSession ? secondsSince(cameAtOf(activeSession), phoneTime.now()) : 0;
}

/** "hours:minutes:seconds", each with two digits at least. */
export function getElapsedFormatted(service: TimeTrackingService): string {
  // A check-in 3,725.9 seconds ago reads '01:02:05'.
  return formatSeconds(service.getElapsedSeconds());
}
