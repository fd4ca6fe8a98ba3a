/*
 * Turns a weekly work schedule into two things: an answer whether a given moment is working time,
 * and weekly reminders ahead of each start. Times are reckoned in minutes, from midnight for the
 * first and from Sunday midnight for the second, so that shifts and reminders can cross midnight.
 */
import { getNotifications, typeOf } from '@/utils/notifications';

/** By the phone's own calendar and clock. */
export interface SmartStartSchedule {
  /** 0 is Sunday. */
  workDays: number[];
  /** "08:00". */
  startTime: string;
  endTime: string;
  reminderMinutesBefore?: number;
}

const REMINDER = 'morning_reminder';
const USUAL_LEAD_MINUTES = 15;
const DAY_MINUTES = 24 * 60;
const WEEK_MINUTES = 7 * DAY_MINUTES;

/**
 * "08:30" becomes 510; a part that is left out counts as 0.
 */
function minutesOf(time: string): number {
  const [hours = 0, minutes = 0] = time.split(':').map(Number);
  return hours * 60 + minutes;
}

export function isWorkTime(schedule: SmartStartSchedule | null, now: Date): boolean {
  // Without a schedule no moment is ruled out.
  if (!schedule) return true;
  if (!schedule.workDays.includes(now.getDay())) return false;
  const [start, end, minute] = [
    minutesOf(schedule.startTime),
    minutesOf(schedule.endTime),
    now.getHours() * 60 + now.getMinutes(),
  ];
  // A start later than the end means a night shift. For 22:00 to 06:00 the limits are 1320 and
  // 360, so 23:00 (1380) and 05:00 (300) both fit, while noon (720) does not. Both limits are
  // inclusive.
  return start > end ? minute >= start || minute <= end : minute >= start && minute <= end;
}

/** A reminder for a start just after midnight belongs to the evening before. */
export function reminderTime({ startTime, reminderMinutesBefore }: SmartStartSchedule, workDay: number) {
  const sinceSunday = workDay * DAY_MINUTES + minutesOf(startTime) - (reminderMinutesBefore || USUAL_LEAD_MINUTES);
  // Adding a week before the remainder keeps the value from going negative. Sunday 00:10 with a
  // lead of 15 gives -5, then 10075, which is weekday 7 at 23:55, a Saturday when Sunday is 1.
  const at = (sinceSunday + WEEK_MINUTES) % WEEK_MINUTES;
  return { weekday: Math.floor(at / DAY_MINUTES) + 1, hour: Math.floor((at % DAY_MINUTES) / 60), minute: at % 60 };
}

export async function replaceMorningReminders(schedule: SmartStartSchedule): Promise<void> {
  const notifications = getNotifications();
  if (!notifications) return;
  // Only notifications of this type are cancelled. They go before the new ones are posted, so
  // repeated calls do not pile up reminders; with no work days, nothing replaces them.
  for (const { identifier, content } of await notifications.scheduled()) {
    if (typeOf({ content }) === REMINDER) await notifications.cancel(identifier);
  }
  const content = {
    title: '🏗\uFE0F Bună dimineața!',
    body: `Programul de lucru începe la ${schedule.startTime}. Pregătit pentru check-in?`,
    sound: true,
    data: { type: REMINDER },
  };
  for (const day of schedule.workDays) {
    await notifications.post({ content, trigger: { type: 'weekly', ...reminderTime(schedule, day) } });
  }
}
