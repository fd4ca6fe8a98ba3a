/*
 * Turns stored incidents into envelopes for the office and reads the phone's present health for
 * the same purpose. Both paths are bound to an owner: incidents are selected by the normalized
 * owner, health by a session captured at the start and checked again after the slow reads. Sending
 * is left to the caller, who reports back through markSynced.
 */
import { battery } from '#platform/battery';
import { device } from '#platform/device';
import { assertStillSignedIn, readOwnedNativeDiagnostics } from '@/services/evidence/ownedDiagnostics';
import type { DiagnosticsSource, RuntimeSyncSummary } from '@/services/evidence/telemetry/types';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { type DiagnosticsIncident, normalizeDiagnosticsIncidentOwner } from '../incidents/incident';
import { diagnosticsIncidentStore } from '../incidents/store';
import { DIAGNOSTICS_UPLOAD_ENVELOPE_SCHEMA_VERSION } from '../schemas';
import { buildRuntimeHealthSnapshot, type RuntimeHealthSnapshot } from './runtimeHealth';

/**
 * Copies the incident so that a change to the envelope's top level doesn't reach the stored one.
 * Hardware and system are read separately and may be null, so a phone that withholds them still
 * gets its envelope.
 */
function toEnvelope(incident: DiagnosticsIncident) {
  const { appVersion, nativeBuildVersion, fingerprint } = getAppBuildInfo();
  const hardware = attempt(() => device.hardware());
  const os = attempt(() => device.os());
  return {
    schemaVersion: DIAGNOSTICS_UPLOAD_ENVELOPE_SCHEMA_VERSION,
    incident: { ...incident },
    snapshotDigest: incident.latestSnapshotDigest,
    // The journal names no owner, and nobody's events are sent as this worker's.
    recentEvents: [],
    deviceContext: {
      manufacturer: hardware?.manufacturer ?? null,
      modelName: hardware?.modelName ?? null,
      osName: os?.name ?? null,
      osVersion: os?.version ?? null,
      buildFingerprint: fingerprint,
    },
    appVersion,
    buildNumber: nativeBuildVersion,
    sanitizationLevel: 'incident_only',
  };
}

/** Prepares what the office is told of a phone's faults and health. The evidence passes send it. */
export const diagnosticsUploadService = {
  async getUnsyncedEnvelopes(limit: number | undefined, owner: unknown) {
    const of = normalizeDiagnosticsIncidentOwner(owner);
    // An owner that can't be normalized gets empty lists and not an error, and the store isn't
    // even opened.
    if (!of) return { envelopes: [], localIncidentKeys: [] };
    // Must precede the query, which is synchronous and so can't wait for the store to load.
    await diagnosticsIncidentStore.initialize();
    const envelopes = diagnosticsIncidentStore.getUnsyncedIncidents(limit, of).map(toEnvelope);
    // The keys stand in the same order as the envelopes.
    return { envelopes, localIncidentKeys: envelopes.map(({ incident }) => incident.localIncidentKey) };
  },

  // Calls through the store object so that its method keeps its this. The types are taken from the
  // store, so both signatures change together.
  markSynced: (
    ...sent: Parameters<typeof diagnosticsIncidentStore.markSynced>
  ): ReturnType<typeof diagnosticsIncidentStore.markSynced> => diagnosticsIncidentStore.markSynced(...sent),

  /** Rejects without a signed-in worker, and when another one signs in meanwhile. */
  async getRuntimeHealthSnapshot(
    input: RuntimeSyncSummary = {},
    scope: CompleteSession | null = captureCompleteSession(),
  ): Promise<RuntimeHealthSnapshot> {
    // The scope is captured when the call begins, before any await. Without one there is nobody to
    // attribute the health to, so nothing is read.
    if (!scope) throw new Error('runtime_health_capture_scope_unavailable');
    const native = await readOwnedNativeDiagnostics(scope);
    // A battery that can't be read costs just its own member, not the snapshot.
    const batteryLevel = await battery.level().catch(() => null);
    // Both reads take time in which another worker may sign in. The check has to follow the last
    // await; the snapshot is then built without a further pause.
    assertStillSignedIn(scope);
    return buildRuntimeHealthSnapshot({ scope, native, input, batteryLevel });
  },
} satisfies DiagnosticsSource;
