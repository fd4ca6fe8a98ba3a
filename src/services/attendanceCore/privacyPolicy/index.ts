export type {
  AttendanceContinuationRule,
  AttendancePrivacyDutyStop,
  AttendancePrivacyInterval,
  AttendancePrivacyPolicy,
} from '#platform/attendanceCore';
export { retainAttendancePrivacyHistory, sameAttendancePrivacyGrant } from './history';
export { isInstant, normalizeAttendancePrivacyDutyStop, normalizeAttendancePrivacyPolicy } from './normalize';
export { findPublishedDuty } from './publishedDuty';
export {
  type AttendancePrivacyEligibility,
  type AttendancePrivacyReason,
  type AttendancePrivacyRequest,
  deny,
  isStoppedDuty,
  resolveAttendancePrivacyCaptureEligibility,
  resolveAttendancePrivacyEligibility,
  resolveAttendancePrivacyHistoricalEligibility,
  resolveAttendancePrivacyLocalCaptureEligibility,
} from './resolve';
export { stopUnderNewPlan } from './stopUnderNewPlan';
