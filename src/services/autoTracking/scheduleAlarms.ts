import { keyValue } from '#platform/keyValue';
import { resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { noticeData, postNotice } from '@/services/notifications/post';
import type { MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import { useAuthStore } from '@/store/authStore';
import { type CapturedSession, knownTrackingConsent } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { applyNoticePlan, getNotifications } from '@/utils/notifications';
import { romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime, whenPhoneShows } from '@/utils/time';
import { formatWorkerTime } from '@/utils/workerDate';
import {
  addScheduleDays,
  getDatedScheduleDay,
  type ResolvedScheduleDay,
  resolveScheduleForDate,
  type WorkerSchedule,
} from '@/utils/workerSchedule';
import { scheduleTimerService, toAutomationSchedule } from './scheduleTimerService';

type MaybeSchedule = WorkerSchedule | null | undefined;

export interface ScheduleAlarm {
  id: string;
  /** On which he works. */
  day: string;
  fireAt: number;
  title: string;
  body: string;
}

/** "false" turns the alarms off. */
export const SCHEDULE_ALARMS_TOGGLE_KEY = '@schedule_alarms_enabled';

const ID_PREFIX = 'schedule-alarm-';
const DAYS_AHEAD = 14;
const EVENING_HOUR = 19;

/** Who has to check in by hand must not read that the phone does it. */
function tellShift({ startTime, siteName }: ResolvedScheduleDay, startsAlone: boolean, when = 'Mâine') {
  const place = [startTime, siteName].map((part) => (part ? ` la ${part}` : '')).join('');
  const advice = `${startsAlone ? 'Telefonul te pontează singur' : 'Pontează-te'} când ajungi.`;
  return { title: `${when} lucrezi`, body: `${when}${place}. ${advice}` };
}

/** The evenings before the next working days, with what the worker is told then. */
export function planScheduleAlarms(schedule: MaybeSchedule, now: Date, limit = 3, startsAlone = true): ScheduleAlarm[] {
  const today = toRomaniaDateKey(now);
  const alarms: ScheduleAlarm[] = [];
  for (let offset = 1; offset <= DAYS_AHEAD && alarms.length < limit; offset += 1) {
    const day = addScheduleDays(today, offset);
    const shift = resolveScheduleForDate(schedule, day, now.getTime());
    const fireAt = romaniaWallTimeToInstant(addScheduleDays(day, -1), EVENING_HOUR);
    if (!shift || fireAt <= now.getTime()) continue;
    alarms.push({ id: `${ID_PREFIX}${day}`, day, fireAt, ...tellShift(shift, startsAlone) });
  }
  return alarms;
}

let latest: { schedule: MaybeSchedule; startsAlone: boolean } = { schedule: null, startsAlone: false };

const areAlarmsOn = async () => (await keyValue.getItem(SCHEDULE_ALARMS_TOGGLE_KEY)) !== 'false';

const reconcile = runOnceMoreWhenAsked(async () => {
  const service = getNotifications();
  if (!service) return;
  const plan = (await areAlarmsOn())
    ? planScheduleAlarms(latest.schedule, new Date(officeTime.now()), undefined, latest.startsAlone)
    : [];
  await applyNoticePlan(
    service,
    ({ identifier }) => identifier.startsWith(ID_PREFIX),
    plan.map(({ id, day, fireAt, title, body }) => ({
      identifier: id,
      trigger: { type: 'date', at: whenPhoneShows(fireAt) },
      content: { title, body, sound: false, data: noticeData('schedule_alarm', { day }) },
    })),
  );
});

/** Brings the alarms in line with the worker's schedule; without one, or without a worker, none stays. Never rejects. */
export function syncScheduleAlarms(schedule: MaybeSchedule, startsAlone = true): Promise<void> {
  latest = { schedule, startsAlone };
  return reconcile();
}

/** Who has to check in by hand must not read that the phone does it. */
const startsAloneNow = () =>
  resolveAttendanceStart(pontajModeService.getConfig(), useAuthStore.getState().trackingConsentAccepted) === 'alone';

/** What was planned for the last worker goes with him. */
export async function forgetPlan(): Promise<void> {
  await Promise.all([scheduleTimerService.stop(), syncScheduleAlarms(null)]);
}

/** The worker's own choice decides that, too, and whether he is at work. Never rejects. */
export async function renewPlannedNotices(): Promise<void> {
  const { isLoading, isAuthenticated } = useAuthStore.getState();
  if (isLoading) return;
  if (!isAuthenticated) return forgetPlan();
  if (latest.schedule) await syncScheduleAlarms(latest.schedule, startsAloneNow());
  await scheduleTimerService.scheduleBackgroundNotifications();
}

/**
 * The evening before he has heard of his shift. What the office changes from then until it begins takes the place of that,
 * as often as it does.
 */
async function correctAlarms(before: MaybeSchedule, after: MaybeSchedule): Promise<void> {
  if (!before || !(await areAlarmsOn())) return;
  const now = officeTime.now();
  const today = toRomaniaDateKey(now);
  const time = formatWorkerTime(now, undefined, 'ro-RO');
  // As the phone keeps it.
  const plans = [before, after && toAutomationSchedule(after, undefined)];
  for (const [when, day] of [
    ['Azi', today],
    ['Mâine', addScheduleDays(today, 1)],
  ] as const) {
    if (now < romaniaWallTimeToInstant(addScheduleDays(day, -1), EVENING_HOUR)) continue;
    if (plans.some((plan) => getDatedScheduleDay(plan, day, now).status === 'unavailable')) continue;
    const [told, planned] = plans.map((plan) => resolveScheduleForDate(plan, day, now));
    if (told?.projectId === planned?.projectId && told?.startTime === planned?.startTime) continue;
    const { startTime } = told ?? planned!;
    if (`${day} ${startTime ?? ''}` <= `${today} ${time}`) continue;
    const shift = resolveScheduleForDate(after, day, now);
    await postNotice('schedule_change', {
      identifier: `${ID_PREFIX}${day}`,
      data: { day: today },
      ...(shift
        ? tellShift(shift, startsAloneNow(), when)
        : { title: `${when} nu lucrezi`, body: `Firma ți-a schimbat programul. ${when} ești liber.` }),
    });
  }
}

/** What the office has planned anew is told the evening before, and followed at the shift. False: it has to be told again. */
export async function followPlan(
  { schedule, config }: MobileSessionBootstrap,
  session: CapturedSession,
): Promise<boolean> {
  await knownTrackingConsent();
  // Whoever signs out takes them along.
  if (!session.isCurrent()) return true;
  // Not said yet: what is planned stays.
  if (schedule === undefined) return scheduleTimerService.scheduleBackgroundNotifications();
  const before = await scheduleTimerService.knownSchedule();
  await syncScheduleAlarms(schedule, startsAloneNow());
  if (!session.isCurrent()) return true;
  await correctAlarms(before, schedule);
  return scheduleTimerService.keepPlan(schedule ? toAutomationSchedule(schedule, config?.scheduleTolerance) : null);
}
