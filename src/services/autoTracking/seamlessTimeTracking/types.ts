import type { WorkSite } from '#platform/attendanceCore';
import type { TrackingHealthStateV2, WorkSiteScope } from '@/services/attendanceCore/trackingHealthState';

/** How long the native core waits before it decides; sent with every configuration. */
export interface SeamlessRuntimeProfile {
  checkInDwellMs: number;
  outsideMinDurationMs: number;
  outsideConsecutiveThreshold: number;
  siteSwitchCooldownMs: number;
  postCheckoutConfirmationMs: number;
  geofenceCandidatePolicy: string;
  outsideScheduleBehavior: string;
}

export interface WorkSiteScopeOptions extends WorkSiteScope {
  /** The core keeps the configuration that it accepted before. */
  retainAcceptedNativeRuntime?: boolean;
  /** An empty list means that nothing is known yet. */
  preserveExistingOnEmpty?: boolean;
  transientLoading?: boolean;
  /** "loading", "ready" or "empty". */
  assignmentScopeStatus?: string | null;
}

export interface TrackingCommandResult {
  success: boolean;
  accepted: boolean;
  persisted: boolean;
  error?: string;
}

type CallbackAnswer = Partial<TrackingCommandResult> | boolean | null | undefined;

interface CommandContext {
  operationId: string;
  triggerReason: string;
  /** When the visit ended, where that was earlier. */
  decisionTimestampMs?: number;
}

/** They put attendance on record; where none is installed, a command counts as recorded. */
export interface SeamlessTrackingCallbacks {
  onManualCheckIn?(
    site: WorkSite,
    context: Pick<CommandContext, 'operationId'>,
  ): Promise<CallbackAnswer> | CallbackAnswer;
  onAutoCheckIn?(site: WorkSite, context: CommandContext): Promise<CallbackAnswer> | CallbackAnswer;
  onAutoCheckOut?(
    site: WorkSite,
    hoursWorked: number,
    context: CommandContext,
  ): Promise<CallbackAnswer> | CallbackAnswer;
  onEnter?: unknown;
  onExit?: unknown;
  onActivityConfirmed?: unknown;
  isAlreadyCheckedIn?: unknown;
}

export interface SuppressedCheckInConflictInput {
  kind?: 'same_project' | 'other_project';
  key?: string;
  attemptedSiteId?: string | null;
  conflictInfo?: unknown;
  [field: string]: unknown;
}

export interface SuppressedCheckInConflict extends SuppressedCheckInConflictInput {
  kind: 'same_project' | 'other_project';
  key: string;
  suppressedAt: number;
}

/** What others read. The fields that never change stand for decisions that the native core takes alone. */
export interface SeamlessTrackingState {
  isEnabled: boolean;
  currentSiteId: string | null;
  currentSiteName: string | null;
  currentRuntimeCandidateKey: string | null;
  checkInTime: number | null;
  isActivityDetected: boolean;
  lastActivityTime: number | null;
  isManualCheckIn: boolean;
  pendingExitTimestamp: number;
  attendanceState: 'idle' | 'checked_in';
  activeSessionSiteId: string | null;
  activeSessionSiteName: string | null;
  activeSessionRuntimeCandidateKey: string | null;
  liveGpsCandidateSiteId: string | null;
  liveGpsCandidateSiteName: string | null;
  liveGpsRuntimeCandidateKey: string | null;
  activeSessionMismatch: boolean;
  mismatchStartedAt: number | null;
  mismatchReason: string | null;
  mismatchDistanceMeters: number | null;
  lastGpsEvidenceAt: number | null;
  lastLocationDecisionAt: number | null;
  assignmentScopeStatus: string | null;
  pendingEntrySiteId: string | null;
  pendingEntrySiteName: string | null;
  pendingEntryOperationId: string | null;
  pendingEntryStartedAt: number;
  pendingEntryDwellMs: number;
  pendingEntryKind: string | null;
  pendingEntryFromSiteId: string | null;
  pendingEntryFromSiteName: string | null;
  suppressedCheckInConflict: SuppressedCheckInConflict | null;
  automationLifecycleKind: string;
  boundaryPhase: string;
  workerScheduleState: 'pending' | 'configured' | 'none';
}

export interface LocationDecisionEnvelope {
  operationId: string;
  workerId: null;
  siteCandidates: string[];
  selectedSiteId: string | null;
  reasonCode: 'inside' | 'unknown';
  topologyKind: 'single_site' | 'multi_nearby' | 'unknown';
  ambiguityAction: 'auto_resolve';
  ambiguityReason: 'clear';
  provider: 'native_core';
  latencyMs: 0;
  fallbackStep: null;
}

export interface CurrentLocation {
  state: 'inside' | 'unknown';
  site: WorkSite | null;
  accuracy: null;
  location: null;
  nearbySites: WorkSite[];
}

/** What the attendance screens show of automatic attendance. */
export interface AutomationUiState {
  mode: 'full_auto';
  automationLifecycleKind: string;
  boundaryPhase: string;
  trackingEnabled: boolean;
  blockingReasonCode: string | null;
  blockingReasonMessage: string | null;
  triageClass: string;
  triageSeverity: 'P1' | 'P2';
  triageSummary: string;
  triageConfidence: number;
  health: TrackingHealthStateV2;
  isCheckedIn: boolean;
  currentSiteId: string | null;
  currentSiteName: string | null;
  activeSessionSiteId: string | null;
  activeSessionSiteName: string | null;
  liveGpsCandidateSiteId: string | null;
  liveGpsCandidateSiteName: string | null;
  activeSessionMismatch: boolean;
  mismatchStartedAt: number | null;
  mismatchDurationMs: number | null;
  mismatchReason: string | null;
  mismatchDistanceMeters: number | null;
  assignmentScopeStatus: string | null;
  scopeTruth: string;
  scopeSource: string;
  scopeMismatch: boolean;
  /** The same for the same set of sites, whatever their order. */
  siteSetFingerprint: string;
  runtimeVersionLabel: string;
  decisionRuntime: 'native_core';
  pendingCheckIn: null;
  pendingCheckOut: null;
  pendingCheckoutVerification: null;
}
