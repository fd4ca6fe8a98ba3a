/*
 * Turns what the synchronisation learned into telemetry: session events go to the sign-in journal,
 * and check-ins and check-outs to the transition evidence. The worker and company come from the
 * caller or, failing that, from the engine's context. A rejected capture is swallowed, so that a
 * failure to note something does not fail the pass that reports it.
 */
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import type {
  TransitionEvidenceInput,
  TransitionOutcome,
  TransitionType,
} from '@/services/foundation/reliability/transitionEvidence';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import type { SessionOwner } from '@/store/authStore';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from './offlineSyncService';
import type { CriticalTelemetryContext } from './session';

export interface ServerVisibleTransition {
  operationId: string;
  transitionType: TransitionType;
  workerId?: string | null;
  companyId?: string | null;
  projectId?: unknown;
  projectName?: unknown;
  outcome?: TransitionOutcome;
  failureMode?: string | null;
  /** "server_visible" when absent. */
  syncTruthState?: string;
  /**
   * Used only while the state is "server_visible"; the phone's present time stands in when it is
   * absent.
   */
  serverTruthTs?: number | null;
  triggerSource?: string;
  metadata?: PlainRecord;
}

/** Notes in the sign-in journal what the synchronisation learned of the session. Never rejects. */
export async function captureAuthTransition(
  engine: OfflineSyncService,
  eventCode: string,
  metadata: PlainRecord,
  { workerId, companyId }: Partial<SessionOwner> = engine.resolveCriticalTelemetryContext(),
): Promise<void> {
  await authTransitionTelemetryService
    .captureEvent({ eventCode, source: 'offline_sync', workerId, companyId, metadata })
    .catch(() => undefined);
}

/** Notes that the server has, or refused, check-ins and check-outs of this phone. Never rejects. */
export async function captureServerVisibleTransitionEvidence(
  engine: OfflineSyncService,
  ...transitions: ServerVisibleTransition[]
): Promise<void> {
  // Resolved once, so that the transitions of one call fall back to the same owner.
  const owner = engine.resolveCriticalTelemetryContext();
  const inputs = transitions.map((transition) => describeTransition(transition, owner));
  await criticalOperationTelemetryService.captureTransitions(inputs).catch(() => undefined);
}

function describeTransition(
  transition: ServerVisibleTransition,
  owner: CriticalTelemetryContext,
): TransitionEvidenceInput {
  const { operationId, transitionType, syncTruthState = 'server_visible' } = transition;
  // With any other state the evidence says pendingSync true and serverTruthTs null, even if the
  // caller gave a time. The outcome does not follow from the state: a refusal must pass its own,
  // or "success" is noted.
  const isVisible = syncTruthState === 'server_visible';
  // The references are built from the operation alone: "op1" gives "operation_timeline:op1" and
  // "op1:location_decision", so noting it again yields the same ones. The caller's metadata is
  // spread last and can replace syncSource.
  return {
    operationId,
    transitionType,
    workerId: transition.workerId ?? owner.workerId ?? null,
    companyId: transition.companyId ?? owner.companyId ?? null,
    siteId: trimmedOrNull(transition.projectId),
    siteName: trimmedOrNull(transition.projectName),
    isOnline: true,
    pendingSync: !isVisible,
    triggerSource: transition.triggerSource ?? 'sync_replay',
    outcome: transition.outcome ?? 'success',
    failureMode: transition.failureMode ?? null,
    serverTruthTs: isVisible ? (transition.serverTruthTs ?? phoneTime.now()) : null,
    syncTruthState,
    evidenceRef: `transition:${operationId}:${transitionType}`,
    operationTimelineRef: `operation_timeline:${operationId}`,
    locationDecisionRef: `${operationId}:location_decision`,
    metadata: { syncSource: 'offline_replay', ...transition.metadata },
  };
}
