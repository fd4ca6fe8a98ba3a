import type { WorkSite } from '#platform/attendanceCore';
import type { WorkSiteScope } from '@/services/attendanceCore/trackingHealthState';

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
