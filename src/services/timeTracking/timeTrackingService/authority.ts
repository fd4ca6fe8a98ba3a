/*
 * Keeps on the service a snapshot of where the shown session came from and what contradicted it,
 * and reports notable resolutions as telemetry. A resolution passes through
 * `recordAuthorityResolution`, which stores the snapshot first and then looks for the one stage to
 * report. A source without a resolution is stored over quiet defaults and reports nothing. Both
 * ways end in `setAuthoritySnapshot`, which stamps the time, and readers receive copies.
 */
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import type { SessionAuthorityResolution } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { TimeTrackingService } from './index';
import type { AuthoritySnapshot } from './types';

/** What is known of a session that was not resolved. */
export const LOCAL_AUTHORITY: Omit<AuthoritySnapshot, 'source' | 'updatedAt'> = {
  conflicts: [],
  degradedState: null,
  staleNativeProjection: false,
  bootstrappedFromServer: false,
  bootstrapDecision: 'not_applicable',
  serverConflictRelation: null,
  serverConflictProjectId: null,
  serverConflictProjectName: null,
  nativeMaterializationState: 'clean',
  recoverableNativeCheckout: false,
  recoverableCheckoutSource: null,
};

/**
 * What the caller knows beside the resolution. Ids given here come before those of the sessions;
 * null or absent ones fall back to them.
 */
export interface AuthorityContext {
  workerId?: string | null;
  projectId?: string | null;
  serverEntryId?: string | null;
}

type Outcome = 'success' | 'failure' | 'info';

/**
 * One row of the table below: a test on the resolution and what is sent to telemetry when it
 * holds.
 */
interface Stage {
  applies(resolution: SessionAuthorityResolution): boolean;
  stage: string;
  outcome: Outcome;
  errorCode?: string;
}

/** The first that applies is reported: a visit that was recovered outranks what stood in its way. */
const STAGES: readonly Stage[] = [
  {
    applies: ({ bootstrapDecision }) => bootstrapDecision === 'filled_empty_local',
    stage: 'server_bootstrap_applied',
    outcome: 'success',
  },
  {
    // Stands before the external conflict, so a resolution that lists both is reported as stalled.
    applies: ({ conflicts }) => conflicts.includes('startup_materialization_stalled'),
    stage: 'startup_materialization_stalled',
    outcome: 'failure',
    errorCode: 'startup_materialization_stalled',
  },
  {
    // Shares its error code with the next row. Only the stage tells whether the conflict blocked
    // the bootstrap or was merely listed.
    applies: ({ bootstrapDecision }) => bootstrapDecision === 'blocked_recent_local_conflict',
    stage: 'server_bootstrap_blocked',
    outcome: 'failure',
    errorCode: 'external_server_conflict',
  },
  {
    applies: ({ conflicts }) => conflicts.includes('external_server_conflict'),
    stage: 'external_server_conflict_detected',
    outcome: 'failure',
    errorCode: 'external_server_conflict',
  },
  {
    // Reached only if no external conflict was listed, so it tells of an ordinary skip and not of
    // a dispute.
    applies: ({ bootstrapDecision }) => bootstrapDecision === 'skipped_existing_local',
    stage: 'server_bootstrap_skipped_existing_local',
    outcome: 'info',
  },
  {
    applies: ({ bootstrapDecision }) => bootstrapDecision === 'disabled',
    stage: 'server_bootstrap_disabled',
    outcome: 'info',
  },
  {
    // Unlike a disabled bootstrap, which is mere information, an unavailable one counts as a
    // failure.
    applies: ({ bootstrapDecision }) => bootstrapDecision === 'unavailable',
    stage: 'server_bootstrap_unavailable',
    outcome: 'failure',
    errorCode: 'server_bootstrap_unavailable',
  },
];

/**
 * Replaces the whole snapshot, so nothing of the previous one remains.
 */
export function setAuthoritySnapshot(
  service: TimeTrackingService,
  snapshot: Omit<AuthoritySnapshot, 'updatedAt'>,
): void {
  // The fields are picked by name because a resolution also carries sessions, which must not end
  // up in the snapshot. The list of conflicts is copied: `LOCAL_AUTHORITY` holds one array for all
  // its uses, and sharing it would let a change to one snapshot reach the others. `updatedAt` is
  // set at each call, even if nothing else differs; followers compare it with the time since which
  // a visit has been shown.
  service.authoritySnapshot = {
    source: snapshot.source,
    conflicts: [...snapshot.conflicts],
    degradedState: snapshot.degradedState,
    staleNativeProjection: snapshot.staleNativeProjection,
    bootstrappedFromServer: snapshot.bootstrappedFromServer,
    bootstrapDecision: snapshot.bootstrapDecision,
    serverConflictRelation: snapshot.serverConflictRelation,
    serverConflictProjectId: snapshot.serverConflictProjectId ?? null,
    serverConflictProjectName: snapshot.serverConflictProjectName ?? null,
    nativeMaterializationState: snapshot.nativeMaterializationState,
    recoverableNativeCheckout: snapshot.recoverableNativeCheckout,
    recoverableCheckoutSource: snapshot.recoverableCheckoutSource ?? null,
    updatedAt: phoneTime.now(),
  };
}

export function getAuthoritySnapshot({ authoritySnapshot }: TimeTrackingService): AuthoritySnapshot {
  // A spread alone would still share the array of conflicts with the service.
  return { ...authoritySnapshot, conflicts: [...authoritySnapshot.conflicts] };
}

export function recordLocalAuthoritySource(service: TimeTrackingService, source: AuthoritySnapshot['source']): void {
  // Conflicts, degraded state and bootstrap marks of an earlier resolution are wiped along with
  // the source.
  service.setAuthoritySnapshot({ ...LOCAL_AUTHORITY, source });
}

export function recordAuthorityResolution(
  service: TimeTrackingService,
  resolution: SessionAuthorityResolution,
  context: AuthorityContext = {},
): void {
  service.setAuthoritySnapshot(resolution);
  service.emitAuthorityResolutionTelemetry(resolution, context);
}

/**
 * Reports at most one event per resolution, and does not touch the snapshot.
 */
export function emitAuthorityResolutionTelemetry(
  { activeSession }: TimeTrackingService,
  resolution: SessionAuthorityResolution,
  context: AuthorityContext = {},
): void {
  const found = STAGES.find(({ applies }) => applies(resolution));
  // A resolution such as one with 'not_applicable' and no listed conflict matches no row and stays
  // silent.
  if (!found) return;
  const { stage, outcome, errorCode } = found;
  const { canonicalSession } = resolution;
  // A blank id counts as none. With ' server-1 ' the operation is `server_bootstrap_server-1`, so
  // repeated reports on one server entry share an id; without an entry each report gets a
  // generated one.
  const serverEntryId = trimmedOrNull(context.serverEntryId);
  // Not awaited, and a rejection is swallowed: a failed report must not disturb the recording of
  // the session's authority.
  void criticalOperationTelemetryService
    .captureEvent({
      operationId: serverEntryId ? `server_bootstrap_${serverEntryId}` : generateOperationId('sync_pull'),
      operationType: 'sync_pull',
      mutation: 'sessionAuthorityResolver.resolve',
      stage,
      outcome,
      errorCode,
      workerId: context.workerId ?? canonicalSession?.workerId ?? activeSession?.workerId,
      projectId: context.projectId ?? canonicalSession?.projectId ?? activeSession?.projectId,
      metadata: {
        authoritySource: resolution.source,
        authorityConflicts: resolution.conflicts,
        authorityDegradedState: resolution.degradedState,
        staleNativeProjection: resolution.staleNativeProjection,
        bootstrappedFromServer: resolution.bootstrappedFromServer,
        bootstrapDecision: resolution.bootstrapDecision,
        serverConflictRelation: resolution.serverConflictRelation,
        serverConflictProjectId: resolution.serverConflictProjectId,
        serverConflictProjectName: resolution.serverConflictProjectName,
        nativeMaterializationState: resolution.nativeMaterializationState,
        recoverableNativeCheckout: resolution.recoverableNativeCheckout,
        recoverableCheckoutSource: resolution.recoverableCheckoutSource,
      },
    })
    .catch(() => undefined);
}
