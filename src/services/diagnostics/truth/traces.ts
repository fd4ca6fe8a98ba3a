/*
 * Condenses the gathered sources and the already derived support surface into five traces, each
 * answering one question about attendance: health, conflicts, the offline queue, checkout and
 * recovery after a start. Everything is computed from the arguments, without reading a clock or a
 * service, so the same input gives the same traces. The common header is spread into each trace,
 * and its ts also serves as "now" for judging the backlog. Missing sources become null, empty
 * lists or false, so a partial snapshot still yields all five.
 */
import { finiteOrNull, isRecord, textOrNull, trimmedOrNull } from '@/utils/plainData';
import type { SupportSurfaceState, TraceHeader } from './comparison';
import type { TruthSources } from './sources';

export type BlockerClass = 'current_scenario' | 'stale_backlog' | 'none';
/**
 * The trace types are read off the builder's return value, so a changed field there reaches their
 * users as a type error and not as a silent mismatch.
 */
export type TruthTraces = ReturnType<typeof buildTraces>;
export type HealthTransitionTrace = TruthTraces['healthTransition'];
export type ConflictResolutionTrace = TruthTraces['conflictResolution'];
export type OfflineDrainTrace = TruthTraces['offlineDrain'];
export type ExitPipelineTrace = TruthTraces['exitPipeline'];
export type LifecycleRecoveryTrace = TruthTraces['lifecycleRecovery'];

const RECENT_MS = 15 * 60_000;

/** In this order: the first conflict that there is names the source that lost. */
const REJECTED_SOURCES = [
  ['external_server_conflict', 'server'],
  ['stale_native_projection', 'native_projection'],
  ['multiple_local_open_entries', 'legacy_local'],
] as const;

/**
 * One recent row is enough to make the whole queue current. The limit is inclusive: with now at
 * minute 100, a row from minute 85 is still recent.
 */
export function classifyBacklog(queue: readonly unknown[], now: number): BlockerClass {
  if (queue.length === 0) return 'none';
  // A row that is no object or has no finite created_at counts as time 0, so against a present-day
  // clock it is old and cannot make a backlog look current.
  const isRecent = (row: unknown) => (finiteOrNull(isRecord(row) ? row.created_at : null) ?? 0) >= now - RECENT_MS;
  return queue.some(isRecent) ? 'current_scenario' : 'stale_backlog';
}

/**
 * Each row is counted once, under 'unknown' if it has no usable table name, so the counts add up
 * to the queue length.
 */
export function countByTable(queue: readonly unknown[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const row of queue) {
    const table = (isRecord(row) && trimmedOrNull(row.table_name)) || 'unknown';
    counts[table] = (counts[table] ?? 0) + 1;
  }
  return counts;
}

export function buildTraces(header: TraceHeader, surface: SupportSurfaceState, sources: TruthSources) {
  const { trackingHealth, localSession, authority, status, queue, startup, lastScan } = sources;
  // Takes the first checkout in the list, so the "latest" fields below hold as long as the
  // timelines come newest first.
  const checkout = sources.timelines.find(({ operationType }) => operationType === 'checkout');
  // Copied into a plain string list, so that the lookup of the rejected source can test its codes
  // and the trace does not share the authority's array.
  const conflictCodes: string[] = [...authority.conflicts];
  const { localGeofencedScopeCount, nativeSiteCacheCount, scopeTruth, assignmentScopeStatus } = surface;
  // The rejected source follows the order of the table and not that of the codes: with
  // stale_native_projection listed before external_server_conflict it is still 'server'. Without
  // any of the three codes it is null.
  return {
    healthTransition: {
      ...header,
      schemaVersion: 'health_transition_trace_v1',
      effectiveState: surface.trackingHealthEffectiveState,
      reasonCodes: surface.trackingHealthReasonCodes,
      scopeTruth,
      assignmentScopeStatus,
      trackingHealthRefreshedAt:
        finiteOrNull(trackingHealth.trackingHealthRefreshedAt) ?? finiteOrNull(trackingHealth.refreshedAt),
      locationProvider: textOrNull(trackingHealth.trackingHealthProvider),
      localGeofencedScopeCount,
      nativeSiteCacheCount,
    },
    conflictResolution: {
      ...header,
      schemaVersion: 'conflict_resolution_trace_v1',
      localSessionBefore: localSession,
      authoritySource: authority.source,
      chosenSource: authority.source,
      rejectedSource: REJECTED_SOURCES.find(([code]) => conflictCodes.includes(code))?.[1] ?? null,
      conflictCodes,
      staleProjection: authority.staleNativeProjection === true,
      preservationReason: textOrNull(authority.bootstrapDecision) ?? textOrNull(authority.degradedState),
    },
    offlineDrain: {
      ...header,
      schemaVersion: 'offline_drain_trace_v1',
      pendingItems: queue.length,
      failedItems: sources.failedItems.length,
      queueDepth: queue.length,
      isOnline: status.isOnline,
      isSyncing: status.isSyncing,
      blockerClass: classifyBacklog(queue, header.ts),
      queueTableBreakdown: countByTable(queue),
    },
    exitPipeline: {
      ...header,
      schemaVersion: 'exit_pipeline_trace_v1',
      latestCheckoutOperationId: checkout?.operationId ?? null,
      latestCheckoutOutcome: checkout?.stages.at(-1)?.outcome ?? null,
      pendingAttendanceOutboxDepth: sources.pendingOutboxDepth,
      localHasActiveSession: localSession !== null,
      nativeProjectionState: surface.nativeProjectionState ?? surface.nativeProjectionMode,
      fallbackChain: [...(checkout?.fallbackChain ?? [])],
    },
    lifecycleRecovery: {
      ...header,
      schemaVersion: 'lifecycle_recovery_trace_v1',
      startupRunId: startup?.currentRunId ?? null,
      startupLastStage: startup?.latestRun?.lastStage ?? null,
      previousRunUnclean: Boolean(startup?.previousUncleanRun),
      convergenceStage: lastScan?.convergenceStage ?? null,
      stallClass: lastScan?.stallClass ?? null,
      issueCodes: lastScan?.issues.map(({ code }) => code) ?? [],
      recoverySessionStatus: sources.recoverySessionStatus,
    },
  };
}
