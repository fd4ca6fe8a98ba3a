import { toRomaniaDateKey, weekdayOfKey } from '@/utils/romaniaDay';
import type { ResolvedScheduleDay } from '@/utils/workerSchedule';

export interface SiteProgram {
  /** To be looked up. */
  when: 'Azi' | 'Mâine';
  /** "07:00–15:30". */
  range: string;
}

/** 0 for Sunday. */
export const romaniaJsDay = (time: number) => weekdayOfKey(toRomaniaDateKey(time));

const comparable = (name: unknown) => (typeof name === 'string' ? name.trim().toLowerCase() : '');

/** The worker's next shift at a site, today or tomorrow. */
export function siteProgram(
  project: { _id: string; name?: unknown },
  today: ResolvedScheduleDay | null,
  tomorrow: ResolvedScheduleDay | null,
): SiteProgram | null {
  const name = comparable(project.name);
  const programOf = (when: SiteProgram['when'], day: ResolvedScheduleDay | null) => {
    if (!day?.startTime) return null;
    const isHere = day.projectId ? day.projectId === project._id : name !== '' && comparable(day.siteName) === name;
    return isHere ? { when, range: [day.startTime, day.endTime].filter(Boolean).join('–') } : null;
  };
  return programOf('Azi', today) ?? programOf('Mâine', tomorrow);
}
