/*
 * Recognises refusals and flags that rest on the company's rules, words them for the worker and
 * stores them as violations. The stored records come from three places: a schedule flag in the
 * context, a check-in that the backend blocked, and alerts attached to one that it accepted. All
 * three pass through keepViolations, which adds the operation, worker and project of the call. A
 * rejected store rejects the calling function too.
 */
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { extractSyncErrorMessage } from '@/services/offlineSync/syncErrors';
import type { PlainRecord } from '@/utils/plainData';
import type { Call, SeamlessCallbackContext } from '../call';

export const POLICY_BLOCK_PREFIX = 'CHECKIN_BLOCKED_POLICY:';

/** By these the backend's refusals on grounds of the company's rules are known. */
const POLICY_BLOCK_MARKERS = ['Check-in BLOCAT', 'Incalcare Art. 135', 'Lipsă contract activ', 'Contract suspendat'];

/**
 * Replaces the backend's legal wording for working-time rules; messages on other grounds are shown
 * as they came.
 */
const WORKING_TIME_RULE =
  'Pontajul nu poate continua acum din cauza unei reguli interne de program. Contactează administratorul firmei.';

export function isCheckInPolicyBlockError(error: unknown): boolean {
  const message = extractSyncErrorMessage(error);
  // One marker anywhere in the message is enough, but case and diacritics must match exactly.
  return POLICY_BLOCK_MARKERS.some((marker) => message.includes(marker));
}

export function toUserFriendlyPolicyMessage(message: string): string {
  // Strips the prefix at the start only, in either case: 'Uncaught Error: Contract suspendat'
  // becomes 'Contract suspendat', which names no working-time rule and is returned so.
  const text = message.replace(/^Uncaught Error:\s*/i, '').trim();
  const isWorkingTimeRule = ['Incalcare Art. 135', 'Art. 137', '48h repaus'].some((rule) => text.includes(rule));
  return isWorkingTimeRule ? WORKING_TIME_RULE : text;
}

export interface PolicyFlags {
  policyFlag: 'outside_schedule' | null;
  policyBehavior: 'block' | 'flag_not_block' | null;
  supervisorReviewRequired: boolean;
}

/**
 * Narrows loosely typed context values. An unknown flag or behaviour becomes null, and the review
 * flag must be exactly true, so the string 'true' counts as false.
 */
export function readPolicyFlags(context: SeamlessCallbackContext): PolicyFlags {
  const { policyFlag, policyBehavior: behavior } = context;
  return {
    policyFlag: policyFlag === 'outside_schedule' ? policyFlag : null,
    policyBehavior: behavior === 'block' || behavior === 'flag_not_block' ? behavior : null,
    supervisorReviewRequired: context.supervisorReviewRequired === true,
  };
}

interface Violation {
  alerts: unknown;
  source: string;
  complianceMode?: 'block' | 'flag_only';
  metadata: PlainRecord;
}

/** For the company's review. Answers how many are new. */
function keepViolations({ operationId, workerId, projectId }: Call, violation: Violation): Promise<number> {
  // The violation is spread last, but its type has no identity fields, so the ids of the call
  // stand.
  return offlineSyncService.persistPolicyViolations({ operationId, workerId, projectId, ...violation });
}

export async function keepScheduleFlag(call: Call, flags: PolicyFlags): Promise<void> {
  // Without the schedule flag nothing is stored or reported, so callers need not test it
  // themselves.
  if (!flags.policyFlag) return;
  const inserted = await keepViolations(call, {
    source: 'outside_schedule_flag',
    complianceMode: 'flag_only',
    metadata: { ...flags, origin: 'useSeamlessTracking_auto_context_policy_flag' },
    alerts: [
      {
        type: 'outside_schedule_auto_checkin',
        severity: 'warning',
        title: 'Orvanta în afara programului',
        message: 'Check-in-ul automat a fost salvat local în afara intervalului programat și marcat pentru revizuire.',
        blockCheckIn: false,
      },
    ],
  });
  call.report('policy_flag_persisted', 'info', null, { ...flags, inserted });
}

/**
 * Stores the message as it is given; whether the error is a policy block must be settled
 * beforehand with isCheckInPolicyBlockError.
 */
export async function keepPolicyBlock(call: Call, message: string): Promise<void> {
  await keepViolations(call, {
    source: 'server_checkin_block',
    metadata: { origin: 'useSeamlessTracking_auto_server_block' },
    alerts: [
      {
        type: 'checkin_blocked_policy',
        severity: 'critical',
        title: 'Pontaj blocat de o regulă de conformitate',
        message,
        blockCheckIn: true,
      },
    ],
  });
}

/** What the backend had to say about a check-in that it took. */
export interface ServerCheckInAnswer {
  entryId?: unknown;
  complianceAlerts?: { severity?: string }[] | null;
  complianceMode?: string | null;
}

export async function takeComplianceAlerts(
  call: Call,
  { complianceAlerts: alerts, complianceMode }: ServerCheckInAnswer,
  kind: 'auto' | 'manual',
): Promise<void> {
  if (!Array.isArray(alerts) || alerts.length === 0) return;
  // Shown before being stored, so the worker sees the alerts even if storing them rejects.
  offlineSyncService.emitComplianceAlertsForUi(alerts);
  await keepViolations(call, {
    alerts,
    source: 'server_checkin_alert',
    complianceMode: complianceMode === 'block' ? 'block' : 'flag_only',
    metadata: { origin: `useSeamlessTracking_${kind}_server_success` },
  });
  // Alerts of severity critical, warning and critical are reported as count 3 and criticalCount 2.
  const criticalCount = alerts.filter(({ severity }) => severity === 'critical').length;
  call.report('server_compliance_alerts', 'info', null, { count: alerts.length, criticalCount });
}
