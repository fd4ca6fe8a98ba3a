import type { NativeProviderState } from '#platform/attendanceCore';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import type { FallbackStepId } from '@/services/foundation/reliability/retryPolicies';
import type {
  SessionAuthorityResolution,
  SessionAuthoritySource,
} from '@/services/sessionAuthority/sessionAuthorityResolver';
import type { ActivitySummary } from './partners';

export type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
export type { ServerOpenEntry } from '@/services/sessionAuthority/sessionAuthorityResolver';

export interface GeoPoint {
  latitude: number;
  longitude: number;
}

export type SessionListener = (session: ActiveSession | null) => void;

/** Where the held session came from, and what stood against it when it was looked for. */
export interface AuthoritySnapshot
  extends Pick<
    SessionAuthorityResolution,
    | 'conflicts'
    | 'degradedState'
    | 'staleNativeProjection'
    | 'bootstrappedFromServer'
    | 'bootstrapDecision'
    | 'serverConflictRelation'
    | 'serverConflictProjectId'
    | 'serverConflictProjectName'
    | 'nativeMaterializationState'
    | 'recoverableNativeCheckout'
    | 'recoverableCheckoutSource'
  > {
  /** "legacy": the pointer of a phone without the attendance ledger. */
  source: SessionAuthoritySource | 'legacy';
  updatedAt: number;
}

/** One attendance entry as screens show it. */
export interface TimeEntry {
  id: string;
  /** The server's id. */
  convexId?: string;
  workerId: string;
  projectId: string;
  projectName?: string;
  /** Romania day, "YYYY-MM-DD". */
  date: string;
  /** ISO 8601. */
  checkIn: string;
  checkOut?: string;
  hoursWorked: number;
  status: 'pending' | 'approved' | 'rejected';
  location?: GeoPoint;
  notes?: string;
  /** The server has not confirmed it yet. */
  isDirty: boolean;
}

/** The answer of every check-in. Screens read `success` first. */
export interface CheckInResult {
  success: boolean;
  /** For the worker, or the native core's own reason. */
  error?: string;
  /** "native_core_failed" when the core broke off: the error is in its own words, and the visit may be recorded. */
  errorCode?: 'not_saved_storage_full' | 'local_storage_write_failed' | 'native_core_failed' | 'already_checked_in';
  entry?: TimeEntry;
  replicationStatus?: 'queued_for_sync' | 'local_saved_not_replicated';
  /** "D" waits for a supervisor. */
  fallbackStep?: FallbackStepId;
  needsReview?: boolean;
  /** "progress_unknown:..." while the native core has not said what became of it. */
  fallbackReason?: string;
  operationId?: string;
  localMaterializationState?: 'pending' | 'progress_unknown' | 'done';
}

export interface CheckOutResult extends CheckInResult {
  /** By the visit's clock, as the native core has it. */
  leftAt?: number;
  hoursWorked?: number;
  activitySummary?: ActivitySummary | null;
}

export interface CheckInOptions {
  /** Decided by the phone, not by the worker. */
  automatic?: boolean;
  allowDuringTransition?: boolean;
  /** Becomes the check-in time. */
  decisionTimestampMs?: number;
  policyFlag?: string | null;
  policyBehavior?: 'block' | 'flag_not_block' | null;
  supervisorReviewRequired?: boolean;
  manualSource?: 'manual_no_gps' | null;
  manualOverride?: boolean;
  manualPhotoUri?: string | null;
  /** Metres. */
  gpsAccuracyAtCheckin?: number | null;
  missingGps?: boolean;
  locationUnavailableReason?: string | null;
}

export type CheckOutOptions = Pick<CheckInOptions, 'automatic' | 'allowDuringTransition' | 'decisionTimestampMs'> & {
  /** As the worker's own hand always does. */
  endsDuty?: boolean;
  /** He left long ago, and nobody knows when: the end is the office's to tell. Only where the ledger is, and no core. */
  leavesEndToOffice?: boolean;
};

export type TransitionOptions = Pick<
  CheckInOptions,
  'policyFlag' | 'policyBehavior' | 'supervisorReviewRequired' | 'decisionTimestampMs'
>;

/** An open visit of which the server told. */
export interface ServerCheckIn {
  serverEntryId?: string | null;
  checkInTs: number;
  operationId?: string;
}

/** Which visit a native check-out was about, as far as the caller knows. */
export interface NativeCheckoutRequest {
  workerId?: string | null;
  projectId?: string | null;
  checkInTime?: number | null;
  localEntryId?: string | null;
  offlineV2EntryId?: string | null;
  nativeProjectionCleared?: boolean | null;
}

export interface NativeCheckoutReconciliation {
  /** Nothing is held any more, and no native check-out still waits for the ledger. */
  cleared: boolean;
  outcome: 'stale_callback_ignored' | 'canonical_session_still_open' | 'no_session_context' | 'checkout_committed';
  /** What is held now. */
  canonicalSession: ActiveSession | null;
  attemptedSession: ActiveSession | null;
  nativeProviderState: NativeProviderState | null;
}
