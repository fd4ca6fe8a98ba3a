/*
 * Works out which shifts a worker has today, whether one has ended, and which one belongs to a
 * given site. Days are those of the Romanian calendar, whatever zone the phone is in.
 * shiftsOfToday supplies the list that siteProgram searches, together with tomorrow's.
 */
import { endOf } from '@/services/autoTracking/scheduleTimerService/shifts';
import { attempt } from '@/utils/attempt';
import { toRomaniaDateKey, weekdayOfKey } from '@/utils/romaniaDay';
import type { OfficeMoment } from '@/utils/time';
import {
  getDatedScheduleDay,
  listShiftsOfDate,
  type ResolvedScheduleDay,
  resolveScheduleForJsDay,
  type WorkerSchedule,
} from '@/utils/workerSchedule';

export interface SiteProgram {
  /** To be looked up. */
  when: 'Azi' | 'Mâine';
  /** "07:00–15:30". */
  range: string;
}

/** 0 for Sunday. */
export const romaniaJsDay = (time: number) => weekdayOfKey(toRomaniaDateKey(time));

/** An outdated plan still leaves the weekly form. */
export function shiftsOfToday(schedule: WorkerSchedule | null | undefined, now: OfficeMoment): ResolvedScheduleDay[] {
  const today = toRomaniaDateKey(now);
  // Only "unavailable" leads to the weekly form. A day that the plan does cover is answered by the
  // plan, even if it lists no shift.
  if (getDatedScheduleDay(schedule, today, now).status !== 'unavailable') return listShiftsOfDate(schedule, today, now);
  const weekly = resolveScheduleForJsDay(schedule, romaniaJsDay(now));
  return weekly ? [weekly] : [];
}

/** Of one without a readable end nobody can say so. */
export function isShiftOver({ startTime, endTime }: ResolvedScheduleDay, startDay: string, now: OfficeMoment): boolean {
  // Needs the day on which the shift starts: one from 22:00 to 06:00 ends on the day after it.
  const end = startTime && endTime && attempt(() => endOf({ startDay, startTime, endTime }));
  // A shift that ends at this very moment is over.
  return !!end && end <= now;
}

const comparable = (name: unknown) => (typeof name === 'string' ? name.trim().toLowerCase() : '');

/** The worker's next shift at a site, today or tomorrow. */
export function siteProgram(
  project: { _id: string; name?: unknown },
  today: readonly ResolvedScheduleDay[],
  tomorrow: readonly ResolvedScheduleDay[],
): SiteProgram | null {
  const name = comparable(project.name);
  // Takes the first match in the order of the list and doesn't look at the clock, so the caller
  // decides whether ended shifts are in it.
  const programOf = (when: SiteProgram['when'], shifts: readonly ResolvedScheduleDay[]): SiteProgram | null => {
    // An id settles the matter, even against an equal name. The test for a blank name keeps a
    // nameless site from matching a shift that has neither id nor name.
    const shift = shifts.find(
      ({ startTime, projectId, siteName }) =>
        startTime && (projectId ? projectId === project._id : name !== '' && comparable(siteName) === name),
    );
    // Without an end the range is just the start, "07:00".
    return shift ? { when, range: [shift.startTime, shift.endTime].filter(Boolean).join('–') } : null;
  };
  // Tomorrow is searched only when today has no match.
  return programOf('Azi', today) ?? programOf('Mâine', tomorrow);
}
