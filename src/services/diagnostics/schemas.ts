// Each stored or uploaded record carries its version, so that whoever reads it later knows its members.

export const QA_RUN_MANIFEST_SCHEMA_VERSION = 'qa_run_manifest_v1';
export const QA_EVENT_LOG_SCHEMA_VERSION = 'qa_event_log_v1';
export const QA_TRUTH_SNAPSHOT_SCHEMA_VERSION = 'qa_truth_snapshot_v1';
export const WAVE_A_BUNDLE_SCHEMA_VERSION = 'wave_a_bundle_v1';
export const RUNTIME_DIAGNOSTICS_EVENT_SCHEMA_VERSION = 'runtime_diagnostics_event_v1';
export const DIAGNOSTICS_EVENT_SCHEMA_VERSION = 'diagnostics_event_v2';
export const DIAGNOSTICS_SESSION_SCHEMA_VERSION = 'diagnostics_session_v2';
export const DIAGNOSTICS_SNAPSHOT_SCHEMA_VERSION = 'diagnostics_snapshot_v1';
export const DIAGNOSTICS_SNAPSHOT_DIGEST_SCHEMA_VERSION = 'diagnostics_snapshot_digest_v1';
export const DIAGNOSTICS_INCIDENT_SCHEMA_VERSION = 'diagnostics_incident_v1';
export const DIAGNOSTICS_UPLOAD_ENVELOPE_SCHEMA_VERSION = 'diagnostics_upload_envelope_v1';

/** What the phone showed and believed at one moment, at a glance. Plain values only: it is sent to the office. */
export interface DiagnosticsSnapshotDigest {
  schemaVersion: typeof DIAGNOSTICS_SNAPSHOT_DIGEST_SCHEMA_VERSION;
  routeId: string | null;
  screenId: string | null;
  topModalId: string | null;
  topDialogId: string | null;
  bannerId: string | null;
  authoritySource: string | null;
  authorityConflictCode: string | null;
  scopeTruth: string | null;
  assignmentScopeStatus: string | null;
  localScopeCount: number | null;
  nativeScopeCount: number | null;
  outboxDepth: number | null;
  syncBlockerClass: string | null;
  lifecycleStage: string | null;
  stallClass: string | null;
  supportSurfaceCode: string | null;
  nativeProjectionState: string | null;
  deviceBuild: string | null;
  capturedAt: number;
}
