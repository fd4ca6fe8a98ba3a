import type {
  AttendanceContinuationRule,
  AttendancePrivacyInterval,
  AttendancePrivacyPolicy,
  DutyContinuationState,
  NativeActiveSession,
} from '#platform/attendanceCore';
import { findPublishedDuty } from '@/services/attendanceCore/privacyPolicy';
import { scheduleAutoCheckoutCopy } from '@/services/autoTracking/scheduleTimerService/notices';
import { type AutomationSchedule, lastEndWithin } from '@/services/autoTracking/scheduleTimerService/shifts';
import { NOTIFICATION_CHANNELS, type PlannedNotice } from '@/utils/notifications';
import { officeTime, whenPhoneShows } from '@/utils/time';
import { formatWorkerTime } from '@/utils/workerDate';
import { DUTY_BOUNDARY_TYPE } from '../kinds';

/** The phone was to end the visit, and no longer does. */
const leftToHimself = (phase: string, title: string) => ({
  identifier: `attendance-duty:${phase}`,
  title,
  body: 'Tura ta a rămas deschisă și nu se mai încheie singură. Când pleci, deschide Pontaj și alege „Am terminat”.',
  sound: true,
  data: { phase },
});

/** Nothing ends a visit whose hours are gone: the core no longer looks where the worker is. */
export const HOURS_WITHDRAWN = leftToHimself('withdrawn', 'Programul publicat s-a schimbat');
export const STILL_OPEN = leftToHimself('still_open', 'Ești încă pontat');

const BEFORE_END_MS = 300_000;

type Phase = 'before_cutoff' | 'cutoff' | 'maximum_cutoff';

export interface Duty {
  policy: AttendancePrivacyPolicy;
  session: NativeActiveSession;
  now: number;
  /** The phone sees the worker leave, and ends his visit. Null until that is known. */
  isWatched: boolean | null;
  /** Where the phone ends his visit with the shift, wherever he is. */
  schedule?: AutomationSchedule | null;
}

const projectOf = ({ session }: Duty) => session.projectId ?? session.siteId;

/** The published hours at this project. */
export const findDuty = (duty: Duty) => findPublishedDuty(duty.policy, projectOf(duty), duty.now);

const hoursAt = (intervals: readonly AttendancePrivacyInterval[], at: number) =>
  intervals.filter(
    ({ startTsUtc, endTsUtc, continuationOperationId }) =>
      !continuationOperationId && startTsUtc <= at && at < endTsUtc,
  );

/** In his hours at any site the core looks where he is, and sees him leave this one, too. */
export const hasHoursAt = ({ intervals }: AttendancePrivacyPolicy, at: number) => hoursAt(intervals, at).length > 0;

/** At the end of one shift the next may have begun already: then nobody has to go. */
function findLastHours(intervals: readonly AttendancePrivacyInterval[], at: number): AttendancePrivacyInterval | null {
  const [last] = hoursAt(intervals, at).sort((one, other) => other.endTsUtc - one.endTsUtc);
  return last ? (findLastHours(intervals, last.endTsUtc) ?? last) : null;
}

/** Whether the worker has said that he goes on, and the phone acts on it. */
function isContinuing(duty: Duty, rule: AttendanceContinuationRule | null, state: DutyContinuationState | null) {
  const { confirmation, privacySensingPermission: permission } = state ?? {};
  if (!rule || !confirmation) return false;
  const { policy } = duty;
  return (
    confirmation.companyId === policy.companyId &&
    confirmation.workerId === policy.workerId &&
    confirmation.projectId === projectOf(duty) &&
    confirmation.ruleReceiptId === rule.ruleReceiptId &&
    confirmation.ruleRevision === rule.ruleRevision &&
    confirmation.dutyId === rule.dutyId &&
    confirmation.maxEndTsUtc === rule.maxEndTsUtc &&
    !confirmation.endedAt &&
    permission?.allowed === true &&
    // Before the shift is over it names none, and he has said already that he goes on.
    (permission.continuationOperationId ?? confirmation.operationId) === confirmation.operationId
  );
}

function clockTime(instant: number): string {
  return formatWorkerTime(instant, undefined, 'ro-RO');
}

/**
 * What tells the worker of the end of a duty that is open. Whom the phone sees leave is told once; who has to say it himself
 * is told when he may go, too.
 */
export function planDutyReminders(duty: Duty, state: DutyContinuationState | null): PlannedNotice[] {
  const { policy, session, now, isWatched, schedule } = duty;
  const isOwn = session.companyId === policy.companyId && session.workerId === policy.workerId;
  if (!isOwn || !(now < policy.validUntil)) return [];

  const ofSite = policy.intervals.filter(({ projectId }) => projectId === projectOf(duty));
  const own = findLastHours(ofSite, now);
  // Whom the phone sees leave it sees in his hours at any site. At lunch between two, „Am terminat” would end his afternoon.
  const last = isWatched ? findLastHours(policy.intervals, now) : own;
  const { rule } = findDuty({ ...duty, now: last?.endTsUtc ?? now });
  const notice = (phase: Phase, at: number, title: string, body: string, until?: number): PlannedNotice => ({
    identifier: `attendance-duty:${rule?.ruleReceiptId ?? last?.id}:${phase}`,
    trigger: { type: 'date', at: whenPhoneShows(at) },
    channelId: NOTIFICATION_CHANNELS.tracking,
    content: {
      title,
      body,
      sound: true,
      data: { type: DUTY_BOUNDARY_TYPE, phase, dueAt: at, ...(until && { until }) },
    },
  });

  if (rule && isContinuing(duty, rule, state)) {
    const body = 'Ai ajuns la limita autorizată de firmă. Deschide Pontaj și alege „Am terminat”.';
    return [notice('maximum_cutoff', rule.maxEndTsUtc, 'Continuarea autorizată se încheie', body)];
  }
  if (!last) return [];
  const { endTsUtc } = last;
  const startTsUtc = Math.min(...hoursAt(ofSite, now).map((one) => one.startTsUtc));
  const shiftEnd =
    schedule &&
    own &&
    (lastEndWithin(schedule, { ...own, startTsUtc }, officeTime.now(), projectOf(duty)) ?? own.endTsUtc);
  // What he has begun after it ends no more with his shift than anybody else's.
  if (shiftEnd && (session.startedAt ?? 0) < shiftEnd) {
    const { title, body } = scheduleAutoCheckoutCopy(clockTime(shiftEnd));
    return [notice('cutoff', shiftEnd, title, body)];
  }
  const title = rule ? 'Continui munca în afara programului?' : 'Programul publicat se încheie';
  const body = rule
    ? `Firma permite continuarea până la ${clockTime(rule.maxEndTsUtc)}. Alege în Pontaj „Continui munca” sau „Am terminat”.`
    : 'Firma nu a autorizat continuarea. Deschide Pontaj și alege „Am terminat”.';
  const mayGoAt = rule?.earliestConfirmationTsUtc ?? Math.max(last.startTsUtc, endTsUtc - BEFORE_END_MS);
  const end = notice('cutoff', endTsUtc, title, body, rule?.maxEndTsUtc);
  if (isWatched !== false || mayGoAt >= endTsUtc) return [end];
  return [notice('before_cutoff', mayGoAt, title, body, rule?.maxEndTsUtc), end];
}
