import type { AttendancePrivacyDutyStop } from '#platform/attendanceCore';
import type { CompleteSessionOwner } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import { attendanceCorePartner } from '../partners';
import { retainAttendancePrivacyHistory } from '../privacyPolicy';
import { getAttendanceSensingEligibility } from './eligibility';
import { getAttendancePrivacyNow } from './privacyClock';

/** Names no duty: whoever works before the firm has published any hours ends none of those to come. */
const UNPUBLISHED_DUTY = 'unpublished';

/**
 * The duty whose hours began last. Who leaves after the end of his hours ends that duty: a stop that names none would
 * forbid every later one too.
 */
function latestDutyId({ companyId, workerId }: CompleteSessionOwner, projectId?: string | null): string | null {
  const config = attendanceCorePartner('pontajModeService').getConfig();
  const { privacyPolicy, privacyPolicyHistory, runtimeConfigHydration } = config;
  const now = getAttendancePrivacyNow() || phoneTime.now();
  const begun = retainAttendancePrivacyHistory(privacyPolicyHistory, privacyPolicy)
    .filter((policy) => policy.companyId === companyId && policy.workerId === workerId)
    .flatMap(({ intervals }) => intervals)
    .filter(({ startTsUtc }) => startTsUtc < now)
    .sort((one, other) => other.startTsUtc - one.startTsUtc);
  // He may have hours at several sites: another's would leave those of this one open.
  const latest = begun.find((interval) => interval.projectId === projectId) ?? begun[0];
  if (!latest && runtimeConfigHydration === 'resolved') return UNPUBLISHED_DUTY;
  return latest?.dutyId ?? null;
}

/** The signed-in worker's own end of duty, as of now. Null while nobody is signed in. */
export function createDutyStop(projectId?: string | null): AttendancePrivacyDutyStop | null {
  const owner = readSignedInWorker();
  if (!owner) return null;
  const { interval } = getAttendanceSensingEligibility({ ...owner, projectId });
  const dutyId = interval ? (interval.dutyId ?? null) : latestDutyId(owner, projectId);
  return { ...owner, dutyId, stoppedAt: phoneTime.now() };
}
