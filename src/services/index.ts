/** The application's long-lived services, for screens that need several. A service itself asks its owner directly. */

export { activityCollectionService } from '@/services/activity/activityCollectionService';
export { masterTrackingService } from '@/services/activity/masterTrackingService';
export { sensorFusionService } from '@/services/activity/sensorFusionService';
export { activityClassificationService } from '@/services/activity/unused/activityClassificationService';
export { anomalyDetectionService } from '@/services/activity/unused/anomalyDetectionService';
export { lunchBreakDetectionService } from '@/services/activity/unused/lunchBreakDetectionService';
export { smartStartService } from '@/services/activity/unused/smartStartService';
export { syncService, syncService as syncServiceInstance } from '@/services/activity/unused/syncService';
export { pontajModeService } from '@/services/attendanceMode/pontajModeService';
export { scheduleTimerService } from '@/services/autoTracking/scheduleTimerService';
export {
  seamlessTracking,
  seamlessTracking as seamlessTrackingInstance,
} from '@/services/autoTracking/seamlessTimeTracking';
export { diagnosticBundleService } from '@/services/diagnostics/bundle/diagnosticBundleService';
export { testModeService } from '@/services/diagnostics/unused/testModeService';
export { HapticPatterns, hapticFeedbackService } from '@/services/feedback';
export { convex, convexClient } from '@/services/foundation/convex';
export * as reliability from '@/services/foundation/reliability';
export { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
export { reliabilityRolloutGateService } from '@/services/foundation/reliabilityRolloutGateService';
export { kioskService } from '@/services/kiosk/kioskService';
export { nfcService } from '@/services/kiosk/nfcService';
export { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
export { automationSimulationService } from '@/services/qa/automation';
export { privacyAuditService, testingService } from '@/services/qa/unused';
export { localRecoveryBackupService } from '@/services/recovery';
export { ssmService } from '@/services/safety/unused/ssmService';
export { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
export { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
export { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
export { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
export { authService } from '@/services/workerSession/unused/authService';
