/*
 * Builds the record that describes one QA run: its identifiers and times, the app build and kind
 * of device it ran on, and how far its export has come. The caller supplies what belongs to the
 * run, the builder reads build and device facts at the moment of the call, and absent optional
 * values become explicit defaults or nulls. Nothing is stored here.
 */
import { device } from '#platform/device';
import { resolvePublicEnvValue } from '@/config/buildSettings';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { attempt } from '@/utils/attempt';
import { phoneTime } from '@/utils/time';
import { QA_RUN_MANIFEST_SCHEMA_VERSION } from './schemas';

/** How far the run's files have been brought together for whoever examines it. */
export interface QaArtifactExportState {
  status: 'pending' | 'started' | 'written' | 'failed';
  startedAt: number | null;
  endedAt: number | null;
  failedStage: string | null;
  errorCode: string | null;
  errorMessage: string | null;
}

export type QaRunStatus = 'active' | 'pass' | 'fail' | 'abandoned';

export interface QaRunManifest {
  runId: string;
  schemaVersion: typeof QA_RUN_MANIFEST_SCHEMA_VERSION;
  /**
   * The time of the manifest itself, taken from the clock if the caller gives none; `startedAt` is
   * always the caller's.
   */
  ts: number;
  source: string;
  blockId: string | null;
  rowId: string | null;
  scenarioId: string | null;
  startedAt: number;
  endedAt: number | null;
  status: QaRunStatus;
  /** Without its secrets. */
  rawUrl: string | null;
  appVersion: string | null;
  buildNumber: string | null;
  gitSha: string | null;
  deviceClass: 'emulator' | 'physical_or_managed' | 'unknown';
  artifactExport: QaArtifactExportState;
}

export interface QaRunManifestInput
  extends Pick<QaRunManifest, 'runId' | 'blockId' | 'rowId' | 'scenarioId' | 'startedAt' | 'rawUrl'>,
    Partial<Pick<QaRunManifest, 'ts' | 'source' | 'endedAt' | 'status'>> {
  artifactExport?: Partial<QaArtifactExportState> | null;
}

/**
 * Keyed by the answer of `device.isPhysical()`; without an answer the class is `unknown`.
 */
const DEVICE_CLASSES = new Map([
  [true, 'physical_or_managed'],
  [false, 'emulator'],
] as const);

/**
 * Without a state the result is `pending` with five nulls. Only null and undefined are replaced,
 * so a time of 0 is kept.
 */
export function buildQaArtifactExportState(state?: Partial<QaArtifactExportState> | null): QaArtifactExportState {
  return {
    status: state?.status ?? 'pending',
    startedAt: state?.startedAt ?? null,
    endedAt: state?.endedAt ?? null,
    failedStage: state?.failedStage ?? null,
    errorCode: state?.errorCode ?? null,
    errorMessage: state?.errorMessage ?? null,
  };
}

export function buildQaRunManifest(input: QaRunManifestInput): QaRunManifest {
  // Empty strings count as missing for these two and end up as null in the manifest.
  const { appVersion, nativeBuildVersion } = getAppBuildInfo();
  // Null stands for no answer and must stay distinct from `false`: `false` looks up `emulator`,
  // whereas null skips the lookup and gives `unknown`.
  const isPhysical = attempt(() => device.isPhysical()) ?? null;
  return {
    runId: input.runId,
    schemaVersion: QA_RUN_MANIFEST_SCHEMA_VERSION,
    ts: input.ts ?? phoneTime.now(),
    source: input.source ?? 'qa_route',
    blockId: input.blockId,
    rowId: input.rowId,
    scenarioId: input.scenarioId,
    startedAt: input.startedAt,
    endedAt: input.endedAt ?? null,
    status: input.status ?? 'active',
    rawUrl: input.rawUrl,
    appVersion: appVersion || null,
    buildNumber: nativeBuildVersion || null,
    gitSha: resolvePublicEnvValue('GIT_SHA') ?? null,
    deviceClass: (isPhysical !== null && DEVICE_CLASSES.get(isPhysical)) || 'unknown',
    artifactExport: buildQaArtifactExportState(input.artifactExport),
  };
}
