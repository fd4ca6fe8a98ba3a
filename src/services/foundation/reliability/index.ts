export {
  type ActivityDegradedInput,
  type ActivityDegradedState,
  deriveActivityDegradedState,
} from './activityDegradation';
export {
  getErrorDescriptor,
  inferReliabilityErrorCode,
  RELIABILITY_ERROR_CATALOG,
  type ReliabilityErrorCode,
} from './errorCatalogue';
export * from './harness';
export {
  ATTENDANCE_EVENT_TYPES,
  ATTENDANCE_LEGAL_TRANSITIONS,
  ATTENDANCE_STATES,
  AttendanceStateMachine,
  getAllowedAttendanceEvents,
} from './harness/attendanceStateMachine';
export { rankSiteCandidates } from './harness/siteRanking';
export {
  type AdaptiveHeartbeatInput,
  type AdaptiveHeartbeatPolicy,
  classifyHeartbeatBatteryClass,
  resolveAdaptiveHeartbeatPolicy,
} from './heartbeat';
export { ensureOperationId, generateOperationId, isValidOperationId } from './operationId';
export {
  OperationOrchestrator,
  type OperationRequest,
  type OperationResult,
  operationOrchestrator,
} from './orchestrator';
export { getFallbackGraph, getRetryPolicy } from './retryPolicies';
export { deriveSyncTruthState, type SyncTruthInput, type SyncTruthState } from './syncTruth';
export { RELIABILITY_OPERATION_TYPES, RELIABILITY_STAGES, type ReliabilityEvent } from './vocabulary';
