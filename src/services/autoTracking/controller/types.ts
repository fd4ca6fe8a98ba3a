import type { AttendanceCoreHealthSnapshot, AttendanceCoreUiProjection } from '#platform/attendanceCore';
import type { PontajConfigSnapshot } from '@/services/attendanceMode/pontajConfigSnapshot';
import type { PontajMode } from '@/services/attendanceMode/pontajModeService';
import type { BootstrapProject, ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import type { TrackingOwner } from './owner';

/** The worker's picture of the day, as far as the tracking needs it. */
export interface TrackingBootstrap {
  isBootstrapV2: boolean;
  isFallback: boolean;
  isLoading: boolean;
  projects: readonly BootstrapProject[];
  schedule: WorkerSchedule | null | undefined;
  todayEntry: ServerTimeEntry | null | undefined;
}

/** Everything that is known at one moment, all of it of one worker. */
export interface TrackingInputs {
  owner: TrackingOwner;
  config: PontajConfigSnapshot | null;
  bootstrap: TrackingBootstrap;
}

export type AssignmentScopeStatus = 'loading' | 'ready' | 'empty';

export type ScopeTruth =
  | 'loading_without_local_scope'
  | 'loading_with_local_scope'
  | 'hydrated_ready'
  | 'confirmed_empty'
  | 'mismatch_native_vs_js';

export type ScopeSource =
  | 'none'
  | 'assigned_projects_loading'
  | 'assigned_projects'
  | 'all_projects'
  | 'cached_worksites'
  | 'native_shadow_only'
  | 'confirmed_empty';

/** Where the list of work sites came from, and how far it can be trusted. */
export interface ScopeLabels {
  scopeTruth: ScopeTruth;
  scopeSource: ScopeSource;
  /** The native core watches sites that the application does not know. */
  scopeMismatch: boolean;
  confirmedEmptySource: 'assignment_scope' | 'missing_geometry' | 'runtime_sites' | null;
  localGeofencedScopeCount: number;
  projectsMissingGeometryCount: number;
  nativeSiteCacheCount: number;
  nativeArmedGeofenceCount: number;
}

/** How far the tracking of this worker has come. */
export interface SeamlessScopeState extends ScopeLabels {
  hasLocationPermission: boolean;
  hasBackgroundPermission: boolean;
  configLoaded: boolean;
  sitesCount: number;
  runtimeWorksitesCount: number;
  pontajMode: PontajMode | null;
  assignmentScopeStatus: AssignmentScopeStatus | 'error';
  assignmentScopeEmpty: boolean;
  assignmentScopeCount: number | null;
  /** For the worker. */
  lastError: string | null;
}

/** What the native core last said of itself. */
export interface NativeShadow {
  health: AttendanceCoreHealthSnapshot | null;
  projection: AttendanceCoreUiProjection | null;
}
