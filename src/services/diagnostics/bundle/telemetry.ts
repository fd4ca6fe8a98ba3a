import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { type DiagnosticsOwner, withoutForeignRecords } from '../truth/owner';
import { ownOperationTimelines } from '../truth/ownOperations';

/** More than either journal keeps: what others left is taken out before the newest are chosen. */
const ALL = 2000;

export async function collectOperations(owner: DiagnosticsOwner) {
  const telemetry = criticalOperationTelemetryService;
  await telemetry.initialize();
  const own = <T>(records: T[], limit: number) => withoutForeignRecords(records, owner).slice(0, limit);
  const recentOperationTimelines = ownOperationTimelines(owner, { operationLimit: 25, perOperationLimit: 50 });
  const recentTransitionEvidence = own(telemetry.getRecentTransitionEvidence(ALL), 25);
  return {
    recentOperationTimelines,
    recentTransitionEvidence,
    recentFallbackChains: recentOperationTimelines.map(({ operationId, fallbackChain }) => ({
      operationId,
      fallbackChain,
    })),
    criticalOperationTelemetry: {
      stats: telemetry.getStats(),
      unsyncedPreview: own(telemetry.getUnsyncedEvents(ALL), 20),
      recentTransitionEvidence,
      recentTimelinePreview: own(telemetry.getRecentEvents(ALL), 50),
    },
  };
}

export async function collectAuthTransitions(owner: DiagnosticsOwner) {
  await authTransitionTelemetryService.initialize();
  const events = authTransitionTelemetryService.getRecentEvents(ALL);
  return {
    stats: authTransitionTelemetryService.getStats(),
    recentPreview: withoutForeignRecords(events, owner).slice(0, 50),
  };
}
