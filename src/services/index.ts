/** The application's long-lived services, for screens that need several. A service itself asks its owner directly. */
export { authService } from './authService';
export { authTransitionTelemetryService } from './authTransitionTelemetryService';
export { convex, convexClient } from './convex';
export { HapticPatterns, hapticFeedbackService } from './feedback';
export { offlineSyncService } from './offlineSyncService';
export { pontajModeService } from './pontajModeService';
export * as reliability from './reliability';
export { criticalOperationTelemetryService } from './reliability/criticalTelemetry';
export { reliabilityRolloutGateService } from './reliabilityRolloutGateService';
export { scheduleTimerService } from './scheduleTimerService';
export { seamlessTracking, seamlessTracking as seamlessTrackingInstance } from './seamlessTimeTracking';
export { startupIntegrityScannerService } from './startupIntegrityScannerService';
export { stateRecoveryService } from './stateRecoveryService';
export { timeTrackingService } from './timeTrackingService';
