import { keyValue } from '#platform/keyValue';
import { resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { noticeData, postNotice } from '@/services/notifications/post';
import type { MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import { resolveOsCriticalLocationGranted } from '@/services/workerSession/permissionState';
import { useAuthStore } from '@/store/authStore';
import { type CapturedSession, knownTrackingConsent } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { applyNoticePlan, getNotifications } from '@/utils/notifications';
import { romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime, whenPhoneShows } from '@/utils/time';
import { formatRomaniaDay, formatWorkerTime } from '@/utils/workerDate';
import {
  addScheduleDays,
  getDatedScheduleDay,
  listShiftsOfDate,
  type ResolvedScheduleDay,
  resolveScheduleForDate,
  type WorkerSchedule,
} from '@/utils/workerSchedule';
import { type AutomationSchedule, scheduleTimerService } from './scheduleTimerService';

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
const adviceFor = (isAlone: boolean) => `${isAlone ? 'Telefonul te pontează singur' : 'Pontează-te'} când ajungi.`;

function tellShift({ startTime, siteName }: ResolvedScheduleDay, startsAlone: boolean) {
  const place = [startTime, siteName].map((part) => (part ? ` la ${part}` : '')).join('');
  return { title: 'Mâine lucrezi', body: `Mâine${place}. ${adviceFor(startsAlone)}` };
}

/** It may be read on that day, too. */
function tellDay(day: string, shifts: ResolvedScheduleDay[], startsAlone: boolean) {
  const when = formatRomaniaDay(day, { weekday: 'long' }, 'ro-RO');
  if (shifts.length === 0) return { title: `Nu lucrezi ${when}`, body: 'Firma ți-a schimbat programul. Ești liber.' };
  const places = shifts.map(({ startTime, endTime, siteName }) =>
    [startTime, endTime && `–${endTime}`, siteName && ` la ${siteName}`].join(''),
  );
  return { title: `Lucrezi ${when}`, body: `${places.join(', ')}. ${adviceFor(startsAlone)}` };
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

const isAutomatic = (isAccepted: boolean | null) =>
  resolveAttendanceStart(pontajModeService.getConfig(), isAccepted) === 'alone';

/** Many switch their location off for the night, and on again in the morning: that is not asked. */
const startsAloneNow = async () =>
  (await resolveOsCriticalLocationGranted()) && isAutomatic(useAuthStore.getState().trackingConsentAccepted);

/** What was planned for the last worker goes with him. */
export async function forgetPlan(): Promise<void> {
  await Promise.all([scheduleTimerService.stop(), syncScheduleAlarms(null)]);
}

/** The worker's own choice decides that, too, and whether he is at work. Never rejects. */
export async function renewPlannedNotices(): Promise<void> {
  const { isLoading, isAuthenticated } = useAuthStore.getState();
  if (isLoading) return;
  if (!isAuthenticated) return forgetPlan();
  const isAlone = await startsAloneNow();
  if (latest.schedule) await syncScheduleAlarms(latest.schedule, isAlone);
  await scheduleTimerService.scheduleBackgroundNotifications();
}

/** From the evening before he knows of a day's shifts. What he would read anew of those still to come takes its place. */
async function correctAlarms(
  told: AutomationSchedule | null,
  planned: AutomationSchedule | null,
  isAlone: boolean,
): Promise<void> {
  if (!(await areAlarmsOn())) return;
  const now = officeTime.now();
  const today = toRomaniaDateKey(now);
  const time = formatWorkerTime(now, undefined, 'ro-RO');
  for (const day of [today, addScheduleDays(today, 1)]) {
    if (now < romaniaWallTimeToInstant(addScheduleDays(day, -1), EVENING_HOUR)) continue;
    if ([told, planned].some((plan) => getDatedScheduleDay(plan, day, now).status === 'unavailable')) continue;
    const [before, after] = [told, planned].map((plan) => {
      const isToCome = ({ startTime }: ResolvedScheduleDay) => day > today || (startTime ?? '') > time;
      return tellDay(day, listShiftsOfDate(plan, day, now).filter(isToCome), plan?.startsAlone === true).body;
    });
    if (before === after) continue;
    const notice = tellDay(day, listShiftsOfDate(planned, day, now), isAlone);
    await postNotice('schedule_change', { identifier: `${ID_PREFIX}${day}`, data: { day }, ...notice });
  }
}

/** What the office has planned anew is told the evening before, and followed at the shift. False: it has to be told again. */
export async function followPlan({ schedule }: MobileSessionBootstrap, session: CapturedSession): Promise<boolean> {
  await knownTrackingConsent();
  const isAlone = await startsAloneNow();
  // Whoever signs out takes them along.
  if (!session.isCurrent()) return true;
  // Not said yet: what is planned stays.
  if (schedule === undefined) return scheduleTimerService.scheduleBackgroundNotifications();
  const told = await scheduleTimerService.knownSchedule();
  await syncScheduleAlarms(schedule, isAlone);
  if (!session.isCurrent()) return true;
  const startsAlone = isAutomatic(true);
  const planned = schedule && { ...schedule, startsAlone };
  // An earlier version did not keep how.
  if (told !== undefined) await correctAlarms(told && { startsAlone, ...told }, planned, isAlone);
  return scheduleTimerService.keepPlan(planned);
}
