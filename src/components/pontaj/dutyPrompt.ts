import type { DutyContinuationState } from '#platform/attendanceCore';
import {
  findPublishedDuty,
  isStoppedDuty,
  normalizeAttendancePrivacyPolicy,
} from '@/services/attendanceCore/privacyPolicy';
import type { ReadState } from '@/services/foundation/readState';
import { formatWorkerTime } from '@/utils/workerDate';

const NEAR_END_MS = 300_000;

export type ContinuationFacts = Partial<Pick<DutyContinuationState, 'eligible' | 'rule' | 'confirmation'>>;

export interface DutyFacts {
  policy: unknown;
  /** Of the open shift. */
  projectId?: string;
  active: boolean;
  /** By the privacy clock. */
  now: number;
  dutyStop: unknown;
  native: ContinuationFacts;
}

export type AttendanceDutyPrompt = ReturnType<typeof deriveAttendanceDutyPrompt>;

/** Where the worker stands in the published hours, and whether he may go on past them. */
export function deriveAttendanceDutyPrompt({ policy, projectId, active, now, dutyStop, native }: DutyFacts) {
  const published = normalizeAttendancePrivacyPolicy(policy);
  const { intervals = [] } = published ?? {};
  const duty = published && findPublishedDuty(published, projectId, now);
  // What he went on with is over once he has said that he is done, and not while he only steps out.
  const isInForce = ({ startTsUtc, endTsUtc, continuationOperationId }: (typeof intervals)[number]) =>
    startTsUtc <= now &&
    now < endTsUtc &&
    (active || !continuationOperationId || continuationOperationId === native.confirmation?.operationId);
  const interval =
    duty?.interval ?? intervals.find((one) => isInForce(one) && (!projectId || one.projectId === projectId));
  const openRule = duty?.rule && duty.rule.earliestConfirmationTsUtc <= now ? duty.rule : null;
  const rule = active ? openRule : null;
  // The stop of an earlier duty stays on the phone, and says nothing of this one.
  const isStopped = published
    ? isStoppedDuty(dutyStop, published, (interval ?? openRule)?.dutyId)
    : dutyStop !== null && dutyStop !== undefined;
  const stopped = active && isStopped;
  const isOfferedByCore =
    native.eligible === true &&
    native.rule?.ruleReceiptId === rule?.ruleReceiptId &&
    native.rule?.ruleRevision === rule?.ruleRevision;
  const isNearOrPastEnd = interval
    ? interval.endTsUtc - now <= NEAR_END_MS
    : intervals.some((one) => one.projectId === projectId && one.endTsUtc <= now);
  return {
    missingSchedule: intervals.length === 0,
    interval,
    rule,
    stopped,
    canContinue: rule !== null && !stopped && isOfferedByCore,
    confirmed: Boolean(native.confirmation),
    nearBoundary: openRule !== null || isNearOrPastEnd,
  };
}

const timeOf = (moment: number) => formatWorkerTime(moment, undefined, 'ro-RO');

/** They speak for the firm's published schedule, and are Romanian in every language as that is. */
export const DUTY_TEXTS = {
  resume: 'Reiau munca',
  confirm: 'Confirmă',
  finish: 'Am terminat',
  resumed: 'Ai reluat munca.',
  confirmed: 'Continuarea este confirmată.',
  refused: 'Continuarea nu a fost confirmată. Verifică programul și prezența pe șantier.',
  failed: 'Nu am putut verifica acum. Încearcă din nou.',
};

/** The state is that of all that decides about it: his settings, and whether he may begin by hand. */
export function describeSchedule(
  { missingSchedule, stopped, interval }: AttendanceDutyPrompt,
  canStart: boolean,
  state: ReadState,
): string {
  if (state === 'loading' && !interval) return 'Verificăm programul publicat…';
  const advice = canStart ? 'Poți ponta manual.' : 'Pentru pontaj, cere ajutorul responsabilului.';
  if (missingSchedule && state === 'error') return `Nu putem verifica acum programul publicat. ${advice}`;
  if (missingSchedule) return `Firma nu a publicat programul. ${advice}`;
  if (stopped) return 'Ai oprit colectarea. Pontajul deschis rămâne păstrat.';
  // He was called in without a plan: these hours are those of his visit.
  if (interval?.source === 'authorized_extension' && !interval.continuationOperationId)
    return 'În afara programului publicat.';
  return interval
    ? `Program publicat până la ${timeOf(interval.endTsUtc)}.`
    : `În afara programului publicat. ${advice}`;
}

export function describeContinuation(
  { rule }: AttendanceDutyPrompt,
  { confirmation }: ContinuationFacts,
): string | null {
  if (confirmation) return `Continuare confirmată până la ${timeOf(confirmation.maxEndTsUtc)}.`;
  return rule && `Continui munca în afara programului? Firma permite continuarea până la ${timeOf(rule.maxEndTsUtc)}.`;
}

/** Why the worker cannot confirm. */
export function describeObstacle({ stopped, confirmed, rule, canContinue, nearBoundary }: AttendanceDutyPrompt) {
  if (stopped || confirmed || canContinue) return null;
  if (rule) return 'Continuarea nu este disponibilă acum. Verificăm prezența pe șantier și regula firmei.';
  return nearBoundary ? 'Firma nu a autorizat continuarea programului.' : null;
}
