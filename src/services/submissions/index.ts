export { drainPendingSubmissions, sendLeftProblemPhotos } from './drain';
export { isLeaveType, MAX_LEAVE_NOTES } from './leaveIdentity';
export { pendingSubmissionsService } from './pendingSubmissionsService';
export { sendAtOnce } from './sending';
export {
  type DisputeSubmission,
  type DisputeType,
  LEAVE_TYPES,
  type LeavePeriod,
  type LeaveType,
  type PendingSubmission,
} from './types';
