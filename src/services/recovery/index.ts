export { attendanceRecoveryService, type RestoreAuthorityOptions } from './attendanceRecoveryService';
export { localRecoveryBackupService } from './backup';
export {
  boundedRecoveryCall,
  readRecoveryAssignmentQuery,
  readRecoveryQueryAs,
  sendRecoveryMutation,
} from './boundedCall';
export { deriveRecoveryStatus, type RecoveryStatus, type RecoveryStatusResult } from './status';
