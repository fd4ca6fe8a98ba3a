import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey, weekdayOfKey } from '@/utils/romaniaDay';
import type { Document, Reader } from '../store';
import { leaveOn } from './leave';

export interface PlannedShift {
  assignment: Document<'assignments'>;
  dayKey: string;
  startsAt: number;
  endsAt: number;
}

const DAYS_PLANNED = 14;
export const LONGEST_SHIFT_MS = 16 * 3_600_000;

/** In his firm. His phone ends a longer one itself. */
export const longestShiftOf = (db: Reader, { companyId }: { companyId: string }) =>
  db.get('companies', companyId)?.maxShiftDurationMs ?? LONGEST_SHIFT_MS;

export function assignmentsOf(db: Reader, workerId: string): Document<'assignments'>[] {
  return db.all('assignments', (one) => one.workerId === workerId);
}

/**
 * The shifts that begin on one day; one that ends earlier than it starts goes on into the next. Whoever is on leave has
 * none, nor has he those that the office has cancelled.
 */
export function shiftsOfDay(db: Reader, workerId: string, dayKey: string): PlannedShift[] {
  if (leaveOn(db, workerId, dayKey)) return [];
  return assignmentsOf(db, workerId)
    .filter(
      ({ weekdays, cancelledDays }) => weekdays.includes(weekdayOfKey(dayKey)) && !cancelledDays?.includes(dayKey),
    )
    .map((assignment) => {
      const { startTime, endTime } = assignment;
      const endDay = endTime <= startTime ? addDaysToKey(dayKey, 1) : dayKey;
      return { assignment, dayKey, startsAt: instantOf(dayKey, startTime), endsAt: instantOf(endDay, endTime) };
    })
    .sort((a, b) => a.startsAt - b.startsAt);
}

/** In the form that holds both the weekly schedule and the plan by date; null without any assignment. */
export function workerSchedule(db: Reader, workerId: string, now: number) {
  const records = assignmentsOf(db, workerId).map(({ projectId, weekdays, startTime, endTime }) => ({
    projectId,
    projectName: db.get('projects', projectId)?.name ?? '',
    scheduleType: 'fixed',
    fixedStartTime: startTime,
    fixedEndTime: endTime,
    fixedDays: weekdays,
  }));
  if (records.length === 0) return null;

  const fromDayKey = addDaysToKey(toRomaniaDateKey(now), -1);
  const dayKeys = Array.from({ length: DAYS_PLANNED }, (_, index) => addDaysToKey(fromDayKey, index));
  return {
    ...records[0],
    timeZone: 'Europe/Bucharest',
    allSchedules: records,
    datedPlan: {
      version: 1,
      coverage: 'complete',
      refreshAfter: instantOf(dayKeys.at(-1)!, '00:00'),
      fromDayKey,
      throughDayKey: dayKeys.at(-1)!,
      days: dayKeys.map((dayKey) => {
        const shifts = shiftsOfDay(db, workerId, dayKey).map(({ assignment }) => ({
          assignmentId: assignment._id,
          projectId: assignment.projectId,
          projectName: db.get('projects', assignment.projectId)?.name ?? '',
          startTime: assignment.startTime,
          endTime: assignment.endTime,
        }));
        return { dayKey, status: shifts.length > 0 ? 'scheduled' : 'off', shifts };
      }),
    },
  };
}

function instantOf(dayKey: string, time: string): number {
  const [hours, minutes] = time.split(':').map(Number);
  return romaniaWallTimeToInstant(dayKey, hours, minutes);
}
