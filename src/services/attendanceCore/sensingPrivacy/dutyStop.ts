import type { AttendancePrivacyDutyStop, AttendancePrivacyInterval } from '#platform/attendanceCore';
import { cameByOffice } from '@/database/offlineV2/visitClock';
import type { CompleteSessionOwner } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import { attendanceCorePartner } from '../partners';
import { retainAttendancePrivacyHistory } from '../privacyPolicy';
import { getAttendanceSensingEligibility } from './eligibility';
import { nativeSensingPermission } from './nativePermission';
import { getAttendancePrivacyNow } from './privacyClock';

/** The visit that the worker ends. */
interface EndedVisit {
  projectId?: string | null;
  checkInTime?: number | null;
  clockOffsetMs?: number | null;
}

/** Names no duty, and so ends none to come: a stop that names nothing would forbid them all. */
const UNKNOWN_DUTY = 'unpublished';
/**
 * Whoever says so late that he has finished still speaks of the duty before: published hours begin an hour before the
 * shift. Checked in again for the next one all the same, he ends that one by another tap.
 */
const LATE_FINISH_MS = 90 * 60_000;

/** The latest one first. Of hours that the office has planned anew the core knows the new ones alone. */
function dutiesBegun({ companyId, workerId }: CompleteSessionOwner, now: number): AttendancePrivacyInterval[] {
  const { privacyPolicy, privacyPolicyHistory } = attendanceCorePartner('pontajModeService').getConfig();
  const isRunning = ({ startTsUtc, endTsUtc }: AttendancePrivacyInterval) => startTsUtc < now && now < endTsUtc;
  const planned = privacyPolicy?.intervals ?? [];
  const isReplaced = (interval: AttendancePrivacyInterval) =>
    isRunning(interval) &&
    !planned.some(({ dutyId }) => dutyId === interval.dutyId) &&
    planned.some((one) => one.projectId === interval.projectId && isRunning(one));
  return retainAttendancePrivacyHistory(privacyPolicyHistory, privacyPolicy)
    .filter((policy) => policy.companyId === companyId && policy.workerId === workerId)
    .flatMap(({ intervals }) => intervals)
    .filter((interval) => interval.startTsUtc < now && !isReplaced(interval))
    .sort((one, other) => other.startTsUtc - one.startTsUtc);
}

function findEndedDuty(owner: CompleteSessionOwner, { projectId, checkInTime, clockOffsetMs }: EndedVisit) {
  const now = getAttendancePrivacyNow() || phoneTime.now();
  const begun = dutiesBegun(owner, now);
  // He may have hours at several sites: another's would leave those of this one open.
  const ofSite = begun.filter((interval) => interval.projectId === projectId);
  const candidates = ofSite.length > 0 ? ofSite : begun;
  const latest =
    getAttendanceSensingEligibility({ ...owner, projectId }).interval ??
    candidates.find(({ endTsUtc }) => now < endTsUtc) ??
    candidates[0];
  if (!latest || !checkInTime || now - latest.startTsUtc >= LATE_FINISH_MS) return latest;
  const cameAt = cameByOffice({ checkInTs: checkInTime, clockOffsetMs });
  const cameFor = candidates.find(({ startTsUtc, endTsUtc }) => startTsUtc < latest.startTsUtc && cameAt < endTsUtc);
  return cameFor ?? latest;
}

/** Before the phone has read its configuration the core alone knows the hours. */
function dutyOfCore(owner: CompleteSessionOwner) {
  const { runtimeConfigHydration } = attendanceCorePartner('pontajModeService').getConfig();
  return runtimeConfigHydration === 'resolved' ? null : nativeSensingPermission.of(owner);
}

/** The signed-in worker's own end of duty, as of now. Null while nobody is signed in. */
export function createDutyStop(visit: EndedVisit = {}): AttendancePrivacyDutyStop | null {
  const owner = readSignedInWorker();
  if (!owner) return null;
  const duty = findEndedDuty(owner, visit) ?? dutyOfCore(owner);
  return { ...owner, dutyId: duty?.dutyId ?? UNKNOWN_DUTY, stoppedAt: phoneTime.now() };
}
