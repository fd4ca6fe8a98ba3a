/*
 * Writes a QA run's truth snapshot and bundle into the run's directory and keeps the run's
 * manifest, events and journals in step. An export marks the manifest as started, takes or builds
 * the snapshot, stages both files, moves them into place, writes out the event log and marks the
 * manifest as written. A failure on the way goes to one catch, which removes both files and hands
 * the failure to reportFailedExport. Exports take turns through a chain, and the caller learns of
 * a failure from the result, not from a rejection.
 */
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { createChain } from '@/utils/async';
import { phoneTime } from '@/utils/time';
import {
  buildQaArtifactExportState,
  buildQaRunManifest,
  type QaArtifactExportState,
  type QaRunManifest,
} from '../qaRunManifest';
import { type QaArtifactName, qaRunStore } from '../qaRunStore';
import { runContextService } from '../runContext/runContextService';
import { runtimeDiagnosticsService } from '../runtimeDiagnosticsService';
import { WAVE_A_BUNDLE_SCHEMA_VERSION } from '../schemas';
import { captureIncidentsOf } from '../truth/incidentRules';
import { readDiagnosticsOwner, withoutForeignRecords } from '../truth/owner';
import type { QaTruthSnapshot } from '../truth/truthSnapshotBuilder';
import { truthSnapshotBuilder } from '../truth/truthSnapshotBuilder';
import type { DiagnosticBundle } from './collect';
import {
  ArtifactExportError,
  type ArtifactExportFailure,
  buildArtifactExportFailure,
  toArtifactExportFailure,
} from './exportFailure';
import { sanitizeDiagnostics } from './sanitise';

const SOURCE = 'diagnostic_bundle_service';
const ARTIFACTS: readonly QaArtifactName[] = ['truth-snapshot.json', 'bundle.json'];

/**
 * The content of bundle.json. Its manifest is the one read after the start was noted, so it says
 * started even in a finished export.
 */
export interface QaRunBundle {
  runId: string;
  schemaVersion: typeof WAVE_A_BUNDLE_SCHEMA_VERSION;
  ts: number;
  source: typeof SOURCE;
  manifest: QaRunManifest;
  truthSnapshot: QaTruthSnapshot;
  bundle: DiagnosticBundle;
}

export interface QaArtifactExportResult {
  artifactExportStatus: 'written' | 'failed' | 'skipped';
  manifestPath: string | null;
  eventLogPath: string | null;
  truthSnapshotPath: string | null;
  bundleArtifactPath: string | null;
  failedStage: string | null;
  errorCode: string | null;
  errorMessage: string | null;
}

export const NO_ARTIFACTS: QaArtifactExportResult = {
  artifactExportStatus: 'skipped',
  manifestPath: null,
  eventLogPath: null,
  truthSnapshotPath: null,
  bundleArtifactPath: null,
  failedStage: null,
  errorCode: null,
  errorMessage: null,
};

/**
 * Spread into a started or written state, so that the failure of an earlier export does not stay
 * in the manifest.
 */
const NO_FAILURE = { failedStage: null, errorCode: null, errorMessage: null };

/** Rejects when the manifest cannot be written. */
export async function updateManifestArtifactExport(
  runId: string,
  change: Partial<QaArtifactExportState>,
): Promise<{ manifestPath: string | null; manifestFound: boolean }> {
  const stored = await qaRunStore.readManifest(runId);
  if (!stored) return { manifestPath: null, manifestFound: false };
  const { blockId, rowId, scenarioId, startedAt, rawUrl, status, endedAt, source } = stored;
  // The change goes over the stored export state, so an end that gives status and endedAt is built
  // with the startedAt noted before.
  const manifest = buildQaRunManifest({
    ...{ runId: stored.runId, blockId, rowId, scenarioId, startedAt, rawUrl, status, endedAt, source },
    artifactExport: buildQaArtifactExportState({ ...stored.artifactExport, ...change }),
  });
  return { manifestPath: await qaRunStore.writeManifest(manifest), manifestFound: true };
}

export interface ExportEvidence {
  runId: string;
  status: 'started' | 'completed' | 'failed';
  stage: string;
  routeId?: string | null;
  failedStage?: string | null;
  errorCode?: string | null;
  errorMessage?: string | null;
}

/** Never rejects. */
export async function recordArtifactExportRuntimeEvidence(evidence: ExportEvidence): Promise<void> {
  const { runId, status, stage, routeId = null } = evidence;
  const { failedStage = null, errorCode = null, errorMessage = null } = evidence;
  const outcome = { stage, failedStage, errorCode, errorMessage };
  runtimeDiagnosticsService.record({
    source: SOURCE,
    event: `artifact_export_${status}`,
    severity: status === 'failed' ? 'error' : 'info',
    category: 'artifact',
    runId,
    routeId,
    details: { status, ...outcome },
  });
  await releaseRuntimeEvidenceService
    .append({ event: `diagnostic_bundle_export_${status}`, runId, ...outcome })
    .catch(() => undefined);
}

/** Tells of a failed export in the run's manifest and events, and in both journals. Never rejects. */
export async function reportFailedExport(
  runId: string,
  failure: ArtifactExportFailure,
  { routeId, manifestPath }: { routeId: string | null; manifestPath: string | null },
): Promise<QaArtifactExportResult> {
  const { failedStage, errorCode, errorMessage } = failure;
  const event = { source: SOURCE, event: 'artifact_export_failed', route: routeId, error: errorMessage };
  // Emitted before the event log is written out, so that the log can hold the failure too. An
  // error here is swallowed, and the steps after it still run.
  await runContextService.emitEvent({ ...event, details: { failedStage, errorCode } }).catch(() => undefined);
  await recordArtifactExportRuntimeEvidence({ runId, status: 'failed', stage: failedStage, routeId, ...failure });
  const eventLogPath = await qaRunStore.materializeEventLog(runId).catch(() => null);
  const update = await updateManifestArtifactExport(runId, {
    status: 'failed',
    endedAt: phoneTime.now(),
    ...failure,
  }).catch(() => null);
  // Artifact paths go back to null because the files have been removed or were not made; the
  // manifest path falls back to the caller's when this update gives none.
  return {
    ...NO_ARTIFACTS,
    artifactExportStatus: 'failed',
    manifestPath: update?.manifestPath ?? manifestPath,
    eventLogPath,
    ...failure,
  };
}

/** The store answers no path where it could not write. */
function written(path: string | null, failedStage: string, errorCode: string): string {
  if (path === null) throw ArtifactExportError.at(failedStage, errorCode);
  return path;
}

async function snapshotOf(runId: string, bundle: DiagnosticBundle): Promise<QaTruthSnapshot> {
  // A carried snapshot is used as it stands, which relies on the caller having sanitised the
  // bundle.
  const carried = bundle.diagnosticData.qaTruthSnapshot;
  if (carried) return carried;
  try {
    const built = await truthSnapshotBuilder.build(runId);
    // The owner is read after the build, so foreign records are judged by who is signed in by
    // then. Incidents are taken from the reduced snapshot, not from the built one.
    const snapshot = sanitizeDiagnostics(withoutForeignRecords(built, readDiagnosticsOwner()));
    // Whoever collected the other one has noted what it shows to be wrong.
    await captureIncidentsOf(runId, snapshot).catch(() => undefined);
    return snapshot;
  } catch (error) {
    // Names the stage here; a bare error would be reported as write_bundle.
    throw new ArtifactExportError(buildArtifactExportFailure('build_truth_snapshot', error));
  }
}

/** Two exports of a run would take away each other's staged files. */
const inTurn = createChain();

/** Puts the sanitised bundle and the truth snapshot into the run's directory: both, or neither. Never rejects. */
export function writeWaveARunArtifacts(runId: string, bundle: DiagnosticBundle): Promise<QaArtifactExportResult> {
  // One chain serves the whole module, so exports of different runs wait for one another as well.
  return inTurn(() => writeArtifacts(runId, bundle));
}

async function writeArtifacts(runId: string, bundle: DiagnosticBundle): Promise<QaArtifactExportResult> {
  const emit = (event: string, route: string | null, details: Record<string, unknown>) =>
    runContextService.emitEvent({ source: SOURCE, event, route, details });
  // Kept outside the try so that a failure can still report the manifest path and the route known
  // by then; the route stays null until the snapshot is there.
  let manifestPath: string | null = null;
  let routeId: string | null = null;
  try {
    const start = { status: 'started', startedAt: phoneTime.now(), endedAt: null, ...NO_FAILURE } as const;
    manifestPath = (await updateManifestArtifactExport(runId, start)).manifestPath;
    await emit('artifact_export_started', null, { status: 'started' });
    await recordArtifactExportRuntimeEvidence({ runId, status: 'started', stage: 'started' });
    // Read again after the update: this is the copy that goes into the bundle, and a run without a
    // manifest ends here.
    const manifest = await qaRunStore.readManifest(runId);
    if (!manifest) throw ArtifactExportError.at('update_manifest', 'qa_manifest_missing');

    const truthSnapshot = await snapshotOf(runId, bundle);
    const { screenId, topDialogId, topModalId } = truthSnapshot.visibleSurface;
    routeId = truthSnapshot.visibleSurface.routeId;
    const runBundle: QaRunBundle = {
      runId,
      schemaVersion: WAVE_A_BUNDLE_SCHEMA_VERSION,
      ts: phoneTime.now(),
      source: SOURCE,
      manifest,
      truthSnapshot,
      bundle,
    };

    // The snapshot may have been made under the id of another run.
    const stagedSnapshot = await qaRunStore.stageTruthSnapshot({ ...truthSnapshot, runId });
    // Both files are staged before either is moved into place. A null path becomes a throw, and
    // the catch then takes both away.
    written(stagedSnapshot, 'write_truth_snapshot', 'truth_snapshot_stage_failed');
    written(await qaRunStore.stageBundle(runBundle), 'write_bundle', 'bundle_stage_failed');
    const truthSnapshotPath = written(
      await qaRunStore.finalizeStagedArtifact(runId, 'truth-snapshot.json'),
      'write_truth_snapshot',
      'truth_snapshot_finalize_failed',
    );
    const bundleArtifactPath = written(
      await qaRunStore.finalizeStagedArtifact(runId, 'bundle.json'),
      'write_bundle',
      'bundle_finalize_failed',
    );

    // The events come before the log is written out, or the log would lack them.
    await emit('truth_snapshot_written', routeId, { screenId, topDialogId, topModalId });
    await emit('bundle_written', routeId, { bundleSchemaVersion: WAVE_A_BUNDLE_SCHEMA_VERSION });
    await emit('artifact_export_completed', routeId, { status: 'written' });
    const eventLogPath = written(
      await qaRunStore.materializeEventLog(runId),
      'finalize_event_log',
      'event_log_materialize_failed',
    );
    const end = { status: 'written', endedAt: phoneTime.now(), ...NO_FAILURE } as const;
    const update = await updateManifestArtifactExport(runId, end);
    // The manifest says written after the files and the log stand. If it cannot be written the
    // export counts as failed, and the finished files are removed too.
    manifestPath = written(update.manifestPath, 'update_manifest', 'manifest_write_failed');
    await recordArtifactExportRuntimeEvidence({ runId, status: 'completed', stage: 'written', routeId });
    return {
      artifactExportStatus: 'written',
      ...{ manifestPath, eventLogPath, truthSnapshotPath, bundleArtifactPath },
      ...NO_FAILURE,
    };
  } catch (error) {
    // Removal goes by name, so a failed export also takes away the files of an earlier successful
    // one in the same run. It happens within this turn, before the next export stages anything.
    await qaRunStore.cleanupStagedArtifacts(runId, ARTIFACTS);
    await qaRunStore.cleanupArtifacts(runId, ARTIFACTS);
    return reportFailedExport(runId, toArtifactExportFailure(error), { routeId, manifestPath });
  }
}
