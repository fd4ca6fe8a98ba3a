import {
  assertStillSignedIn,
  type OwnedNativeDiagnostics,
  readOwnedNativeDiagnostics,
  readOwnedOutboxHealth,
} from '@/services/evidence/ownedDiagnostics';
import { getAppBuildFingerprint } from '@/services/foundation/buildInfo';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { finiteOrNull, isRecord, type PlainRecord, textOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { DIAGNOSTICS_SNAPSHOT_DIGEST_SCHEMA_VERSION } from '../schemas';
import type { IncidentCapture, IncidentDigest, IncidentOwner } from './incident';
import { diagnosticsIncidentStore } from './store';

const BLOCKING_PREFIX = /^(?:permission|provider)_/;
const BLOCKING_REASONS = [
  'location_services_disabled',
  'consent_missing',
  'play_services_unavailable',
  'coverage_deficit',
  'foreground_service_location_failed',
  'background_restricted',
];

/** What is looked for, and what it is about. */
const NATIVE_RUNTIME = { class: 'tracking_engine_blocked', entityType: 'surface', entityId: 'fresh_native_runtime' };
const LOCAL_OUTBOX = { class: 'offline_sync_stall', entityType: 'sync_operation', entityId: 'fresh_offline_v2_outbox' };

type Subject = Pick<IncidentCapture, 'class' | 'entityType' | 'entityId'>;

const reasonsOf = (health: PlainRecord) => (Array.isArray(health.reasonCodes) ? (health.reasonCodes as string[]) : []);

/** Why the phone cannot record attendance by itself; null when nothing speaks against it. */
function findBlockingReason(health: PlainRecord): string | null {
  const reason = reasonsOf(health).find((code) => BLOCKING_PREFIX.test(code) || BLOCKING_REASONS.includes(code));
  return reason ?? (health.effectiveState === 'blocked' ? 'native_runtime_blocked' : null);
}

function buildDigest(native: OwnedNativeDiagnostics | null, outboxDepth: number | null): IncidentDigest {
  const { worksitesLoaded } = native?.health ?? {};
  return {
    schemaVersion: DIAGNOSTICS_SNAPSHOT_DIGEST_SCHEMA_VERSION,
    routeId: null,
    screenId: null,
    authoritySource: 'fresh_owned_runtime',
    deviceBuild: getAppBuildFingerprint() || null,
    capturedAt: phoneTime.now(),
    outboxDepth,
    nativeScopeCount: isRecord(worksitesLoaded) ? finiteOrNull(worksitesLoaded.count) : null,
    nativeProjectionState: textOrNull(native?.projection.activeSessionState),
  };
}

const resolve = ({ class: className, ...entity }: Subject, captureOwner: IncidentOwner) =>
  diagnosticsIncidentStore.resolveMatchingIncidents({ ...entity, className, captureOwner, reasonCode: 'healthy' });

/** Decides which incidents there are. Keeps nothing itself. */
export class DiagnosticsIncidentEngine {
  /** A slow look at the phone would otherwise have the last word over a later one. */
  private readonly inTurn = createChain();

  /** Judges the phone as it is now, for whoever is signed in. Rejects when the worker changes meanwhile. */
  async evaluateFreshRuntime(
    sessionId: string,
    scope: CompleteSession | null = captureCompleteSession(),
  ): Promise<void> {
    if (scope) await this.inTurn(() => this.judge(scope, sessionId));
  }

  /** Nobody's incident: the link may have come while nobody was signed in. */
  async recordRouteHandoffFailure(failure: {
    sessionId: string;
    routeId: string | null;
    reasonCode: string;
  }): Promise<void> {
    await diagnosticsIncidentStore.captureIncident({
      class: 'route_handoff_failed',
      severity: 'medium',
      entityType: 'route',
      entityId: failure.routeId ?? 'unknown_route',
      reasonCode: failure.reasonCode,
      sessionId: failure.sessionId,
      event: 'deep_link_transport',
    });
  }

  private async judge(scope: CompleteSession, sessionId: string): Promise<void> {
    const [native, outbox] = await Promise.all([readOwnedNativeDiagnostics(scope), readOwnedOutboxHealth(scope)]);
    assertStillSignedIn(scope);
    const captureOwner = { companyId: scope.companyId, workerId: scope.workerId };
    const snapshotDigest = buildDigest(native, outbox?.activeCount ?? null);
    const capture = (subject: Subject, found: Pick<IncidentCapture, 'severity' | 'reasonCode'>) =>
      diagnosticsIncidentStore.captureIncident({
        ...subject,
        ...found,
        captureOwner,
        sessionId,
        snapshotDigest,
        event: 'fresh_owned_runtime',
        // A fault that comes back is open again.
        status: 'open',
      });

    // Outside the authorised hours the core senses nothing, which says nothing about the phone.
    if (native?.health.sensingPermitted === true) {
      const { health } = native;
      const reasonCode = findBlockingReason(health);
      if (reasonCode) {
        await capture(NATIVE_RUNTIME, {
          severity: health.effectiveState === 'blocked' ? 'high' : 'medium',
          reasonCode,
        });
      } else if (health.providerHealthy === true && !reasonsOf(health).includes('user_stopped_app_suspected')) {
        await resolve(NATIVE_RUNTIME, captureOwner);
      }
    }
    if (outbox) {
      assertStillSignedIn(scope);
      if (outbox.highRetryCount > 0 || outbox.hasGivenUp) {
        await capture(LOCAL_OUTBOX, { severity: 'medium', reasonCode: 'retry_count_at_least_10' });
      } else {
        await resolve(LOCAL_OUTBOX, captureOwner);
      }
    }
  }
}

export const diagnosticsIncidentEngine = new DiagnosticsIncidentEngine();
