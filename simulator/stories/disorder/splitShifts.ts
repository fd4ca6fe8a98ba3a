/*
 * Builds a plan of three days around the end of the first shift, in which a shift belongs to the
 * day on which it starts in Romania.
 */
import type { AutomationSchedule } from '@/services/autoTracking/scheduleTimerService';
import { addDaysToKey, toRomaniaDateKey, toRomaniaWallTime } from '@/utils/romaniaDay';

const HOUR = 3_600_000;

function shownAt(instant: number): string {
  const { hours, minutes } = toRomaniaWallTime(instant);
  return [hours, minutes].map((part) => String(part).padStart(2, '0')).join(':');
}

/** Two shifts of four hours on one site, with half an hour between them. */
export function splitShifts(projectId: string, firstEndsAt: number): AutomationSchedule {
  const starts = [firstEndsAt - 4 * HOUR, firstEndsAt + HOUR / 2];
  // Either shift may start on a neighbouring day: with the first ending at 02:00, one starts at
  // 22:00 the day before and the other at 02:30. A day without a start is "off".
  const days = [-1, 0, 1].map((offset) => {
    const dayKey = addDaysToKey(toRomaniaDateKey(firstEndsAt), offset);
    const shifts = starts
      .filter((start) => toRomaniaDateKey(start) === dayKey)
      .map((start) => ({
        projectId,
        projectName: projectId,
        assignmentId: `from-${start}`,
        startTime: shownAt(start),
        endTime: shownAt(start + 4 * HOUR),
      }));
    return { dayKey, status: shifts.length > 0 ? ('scheduled' as const) : ('off' as const), shifts };
  });
  const covered = { fromDayKey: days[0]!.dayKey, throughDayKey: days.at(-1)!.dayKey };
  return { datedPlan: { version: 1, coverage: 'complete', ...covered, days } };
}
