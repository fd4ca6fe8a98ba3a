/*
 * Turns a work schedule into the reminders that ask a worker to open the application when a shift
 * starts or ends, and brings those on the phone in line with them. planNotices works by weekday
 * for a schedule without a dated plan and by single instants for one with it, and noticeOf gives
 * both the same shape. keepNotices takes the plan as a function, because its texts are chosen
 * while it is built and the language has to be ready first. It then drops what does not hold for
 * this worker now and hands the rest to applyNoticePlan.
 */
import type { NotificationRequest } from '#platform/notifications';
import { permissions } from '#platform/permissions';
import { copy, mobileLanguageReady } from '@/i18n';
import { getPublishedAttendancePolicy } from '@/services/attendanceMode/attendanceContinuationService';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { noticeData } from '@/services/notifications/post';
import { holdAgainstFacts } from '@/services/notifications/tray';
import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { applyNoticePlan, getNotifications, NOTIFICATION_CHANNELS, type PlannedNotice } from '@/utils/notifications';
import { dropUndefined } from '@/utils/plainData';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime, whenPhoneShows } from '@/utils/time';
import {
  type AutomationSchedule,
  endOf,
  getScheduleForDay,
  getWorkDays,
  runsPastMidnight,
  type ShiftTimes,
  shiftsOfDay,
  startOf,
} from './shifts';

type Kind = 'checkin' | 'checkout';

/**
 * Identifiers and data types are both built from this prefix, and keepNotices finds its own
 * reminders by it. A notice named otherwise would never be replaced or removed by a later plan.
 */
const SHIFT_NOTICE_PREFIX = 'schedule_auto_';
const CHECK_OUT_TYPE = `${SHIFT_NOTICE_PREFIX}checkout`;
const DAYS_AHEAD = 14;

/**
 * Checking in by hand decides first, whatever the mode. Only for the others does
 * scheduledAutoEligible choose between the promise of an automatic check-in and the text for a
 * phone that cannot see where he is.
 */
export function scheduleAutoCheckinCopy(time: string) {
  const bodyOfAutomatic = scheduledAutoEligible(pontajModeService.getConfig())
    ? 'Programul tău a început ({{time}}). Deschide aplicația ca să te pontăm automat — așa ești sigur că pontajul a fost înregistrat.'
    : 'Programul tău a început ({{time}}). Telefonul nu vede unde ești: dacă nu ești încă pontat, deschide aplicația.';
  const body = checksInByHand()
    ? 'Programul tău a început ({{time}}). Deschide aplicația și pontează-te.'
    : bodyOfAutomatic;
  return { title: copy('Programul a început'), body: copy(body, { time }) };
}

export function scheduleAutoCheckoutCopy(time: string) {
  const body = checksInByHand()
    ? 'S-a terminat programul ({{time}}). Deschide aplicația și încheie tura.'
    : 'S-a terminat programul ({{time}}). Deschide aplicația ca să confirmăm depontarea.';
  return { title: copy('Programul s-a terminat'), body: copy(body, { time }) };
}

function noticeOf(
  kind: Kind,
  { startTime, endTime, projectId }: ShiftTimes,
  suffix: string | number,
  trigger: NotificationRequest['trigger'],
  until: { lastDay: string } | { isOfOneDay: boolean },
): PlannedNotice {
  const text = kind === 'checkin' ? scheduleAutoCheckinCopy(startTime) : scheduleAutoCheckoutCopy(endTime);
  const data = noticeData(`${SHIFT_NOTICE_PREFIX}${kind}`, dropUndefined({ projectId, ...until }));
  return {
    identifier: `${SHIFT_NOTICE_PREFIX}${kind}_${suffix}`,
    channelId: NOTIFICATION_CHANNELS.tracking,
    content: { ...text, sound: true, data },
    trigger,
  };
}

function weeklyNotices(schedule: AutomationSchedule, weekday: number): PlannedNotice[] {
  const shift = getScheduleForDay(schedule, weekday);
  if (!shift) return [];
  // The schedule counts Monday as 1 and the trigger counts Sunday as 1. Friday, 5, becomes 6; the
  // end of a Saturday night shift arrives here as 7 and becomes 1, so endsOn needs no wrapping of
  // its own.
  const weekly = (day: number, time: string) => {
    const [hour, minute] = time.split(':').map(Number) as [number, number];
    return { type: 'weekly', weekday: (day % 7) + 1, hour, minute } as const;
  };
  const isOfOneDay = !runsPastMidnight(shift);
  const endsOn = isOfOneDay ? weekday : weekday + 1;
  return [
    noticeOf('checkin', shift, weekday, weekly(weekday, shift.startTime), { isOfOneDay }),
    noticeOf('checkout', shift, weekday, weekly(endsOn, shift.endTime), { isOfOneDay }),
  ];
}

function datedNotices(schedule: AutomationSchedule, dayKey: string, now: number): PlannedNotice[] {
  // Without refreshAfter the bound is infinite and each coming instant of the day is kept; with
  // it, instants at or after that moment get no reminder.
  const { refreshAfter = Number.POSITIVE_INFINITY } = schedule.datedPlan ?? {};
  return (shiftsOfDay(schedule, dayKey, now) ?? []).flatMap((shift) => {
    // The assignment keeps two shifts of one day apart, which would otherwise share an identifier.
    const suffix = `${dayKey}_${shift.assignmentId}`;
    // The day is taken from the end, so a shift from 22:00 on the 15th to 06:30 carries the 16th
    // and its reminder outlasts midnight.
    const lastDay = toRomaniaDateKey(endOf(shift));
    const instants = [
      ['checkin', startOf(shift)],
      ['checkout', endOf(shift)],
    ] as const;
    return instants
      .filter(([, at]) => at > now && at < refreshAfter)
      .map(([kind, at]) => noticeOf(kind, shift, suffix, { type: 'date', at: whenPhoneShows(at) }, { lastDay }));
  });
}

/** What asks the worker to open the application at the start and at the end of his shifts. */
export function planNotices(schedule: AutomationSchedule, now: number): PlannedNotice[] {
  // A day whose times cannot be read leaves the others theirs.
  const orNone = (plan: () => PlannedNotice[]) => attempt(plan) ?? [];
  // Only an absent plan falls back to weekdays. A plan that is null goes on to the dated branch
  // and gives no reminders, instead of bringing back the old weekly hours.
  if (schedule.datedPlan === undefined) {
    return getWorkDays(schedule).flatMap((weekday) => orNone(() => weeklyNotices(schedule, weekday)));
  }
  const today = toRomaniaDateKey(now);
  // Indexes 0 to 15 become yesterday to fourteen days ahead. Yesterday is needed for a night shift
  // whose end is still to come.
  return Array.from({ length: DAYS_AHEAD + 2 }, (_, index) => addDaysToKey(today, index - 1)).flatMap((dayKey) =>
    orNone(() => datedNotices(schedule, dayKey, now)),
  );
}

/**
 * The reminders of a duty's end tell it to whoever is at work and is located, as long as his hours are published, and to
 * whoever has yet to choose.
 */
function isEndTold(): boolean {
  const policy = getPublishedAttendancePolicy();
  // Only an explicit false is a refusal; null, for no answer yet, is not.
  const isRefused = useAuthStore.getState().trackingConsentAccepted === false;
  return policy !== null && officeTime.now() < policy.validUntil && !isRefused;
}

/**
 * Leaves the phone with exactly these planned, as far as they are true: whoever is at work is not told that he should
 * begin, nor anybody else that he should end. Those that stand already are not touched.
 */
export async function keepNotices(plan: () => PlannedNotice[]): Promise<void> {
  const service = getNotifications();
  if (!service) return;
  await mobileLanguageReady;
  const isTrue = holdAgainstFacts();
  const isWanted = async ({ content: { data } }: PlannedNotice) =>
    !(data?.type === CHECK_OUT_TYPE && isEndTold()) && isTrue(data ?? {});
  // Without permission the plan is empty but is still applied below, so reminders set earlier are
  // taken away.
  const planned = (await permissions.get('notifications')).status === 'granted' ? plan() : [];
  const wanted: PlannedNotice[] = [];
  for (const notice of planned) if (await isWanted(notice)) wanted.push(notice);
  await applyNoticePlan(service, ({ identifier }) => identifier.startsWith(SHIFT_NOTICE_PREFIX), wanted);
}
