/*
 * Gathers critical operations and auth transitions for the diagnostics bundle, narrowed to the
 * phone's holder. Both collectors initialize their service first, read up to ALL records, filter
 * them by holder and time, and only then cut them to preview size. The stats are passed on as the
 * services give them.
 */
import type { CriticalOperationEvent } from '@/services/foundation/reliability/criticalEvents';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { ownOperationTimelines } from '../truth/ownOperations';
import { type PhoneHolder, recordsOfHolder } from '../truth/phoneHolder';

/** More than either journal keeps: what others left is taken out before the newest are chosen. */
const ALL = 2000;

export async function collectOperations(holder: PhoneHolder) {
  const telemetry = criticalOperationTelemetryService;
  await telemetry.initialize();
  // With a limit of 20 and 20 newer events of somebody else, cutting before filtering would leave
  // the holder with an empty preview.
  const own = (events: CriticalOperationEvent[], limit: number) =>
    recordsOfHolder(events, holder, ({ timestamp }) => timestamp).slice(0, limit);
  const evidence = telemetry.getRecentTransitionEvidence(ALL);
  const recentOperationTimelines = ownOperationTimelines(holder, { operationLimit: 25, perOperationLimit: 50 });
  const recentTransitionEvidence = recordsOfHolder(evidence, holder, (record) => record.captured_at).slice(0, 25);
  // The fallback chains are drawn from the same timelines, so both lists name the same operations
  // in the same order.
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

export async function collectAuthTransitions(holder: PhoneHolder) {
  await authTransitionTelemetryService.initialize();
  const events = authTransitionTelemetryService.getRecentEvents(ALL);
  return {
    stats: authTransitionTelemetryService.getStats(),
    recentPreview: recordsOfHolder(events, holder, ({ timestamp }) => timestamp).slice(0, 50),
  };
}
