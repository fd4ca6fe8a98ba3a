export type { PrivacySensingPermission } from '#platform/attendanceCore';
export type { AttendancePrivacyEligibility, AttendancePrivacyReason } from '../privacyPolicy';
export { ensureAttendanceCaptureHistory } from './captureHistory';
export {
  type AttendanceCaptureRange,
  getAttendanceCaptureRangeEligibility,
  getAttendanceLocalCaptureRangeEligibility,
} from './captureRange';
export { createDutyStop } from './dutyStop';
export {
  type AttendanceCaptureRequest,
  type AttendancePrivacyScope,
  getAttendanceCaptureEligibility,
  getAttendanceLocalCaptureEligibility,
  getAttendanceSensingEligibility,
  type OwnedPrivacyEligibility,
} from './eligibility';
export { getAttendancePrivacyNow } from './privacyClock';
export { acceptAttendanceSensingPermission, subscribeAttendanceSensingPrivacy } from './subscription';

/** No captured data may serve to train activity models. */
export function hasModelTrainingAuthorization(): boolean {
  // The answer is a constant that depends on neither consent, policy nor sign-in, so no
  // configuration can turn it to true. A caller that asks first is refused for every worker, and
  // sensingPrivacy.test.ts holds the function to this.
  return false;
}
