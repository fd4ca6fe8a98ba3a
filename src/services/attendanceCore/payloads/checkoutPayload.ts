/*
 * Shapes a completed check-out for the backend out of two inputs: evidence, whose fields may be
 * absent or unusable, and a context that the caller has already settled. Most evidence is checked
 * and left out when unusable, while the context is copied as given. The label of whoever completes
 * the check-out decides two output fields together, the source and the recovery origin.
 */
import { dropUndefined, finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';
import type { NativeIntegrityProof } from './integrityProof';

/** The sources that the backend knows. */
export const SERVER_SAFE_ATTENDANCE_SOURCES: readonly string[] = [
  'app',
  'auto',
  'attendance_core_manual_fallback',
  'attendance_core_native_commit',
  'mobile',
  'native',
];

/** How a check-out was seen: the part of the native evidence that travels on to the backend. */
export interface NativeCheckoutEvidence {
  deviceClockOffsetMs?: number | null;
  timeTrust?: string | null;
  bootCount?: number | null;
  capturedElapsedRealtimeMs?: number | null;
  serverTimeAnchorAgeMs?: number | null;
  fixConfidenceClass?: string | null;
  healthCounters?: Record<string, unknown> | null;
  integrityProof?: NativeIntegrityProof | null;
  reasonCode?: string | null;
  reasonMessage?: string | null;
  locationProofState?: string | null;
  /**
   * Only true travels on; false and null are both left out, so the backend sees the flag or
   * nothing.
   */
  requiresReview?: boolean | null;
  reviewReason?: string | null;
  /**
   * This id and the outbox id below are sent as an explicit null when they have no usable text,
   * unlike the other evidence, which is dropped.
   */
  nativeTransitionId?: string | null;
  nativeOutboxId?: string | null;
  /** Who completes the check-out; a name that the backend does not know is kept as the recovery's origin. */
  sourceLabel?: string | null;
}

/**
 * Nothing here is validated or recalculated. In particular hoursWorked is not derived from the two
 * timestamps, so the caller must keep the three in agreement.
 */
export interface NativeCheckoutContext {
  companyId: string;
  workerId: string;
  projectId: string;
  checkInTs: number;
  checkOutTs: number;
  hoursWorked: number;
  operationId: string;
  sessionGeneration?: number | null;
  /**
   * Goes out as claim_key, and the owner beside it as completion_owner.
   */
  claimKey: string;
  claimOwner: string;
}

/**
 * Follows the builder's return value, so a field added there changes this type as well.
 */
export type NativeCheckoutPayload = ReturnType<typeof buildNativeCheckoutPayload>;

/** The check-out as the backend wants it. */
export function buildNativeCheckoutPayload(source: NativeCheckoutEvidence, context: NativeCheckoutContext) {
  const { companyId, checkInTs, checkOutTs, claimKey, claimOwner } = context;
  // Null becomes undefined so that both spellings of the generation are dropped together; a
  // generation of 0 is kept.
  const sessionGeneration = context.sessionGeneration ?? undefined;
  // Compared with null further down and not tested for truth, so a count of 0 survives. A fraction
  // is cut off: 7.9 is sent as 7.
  const bootCount = finiteOrNull(source.bootCount);
  const sourceLabel = source.sourceLabel || undefined;
  // The match is exact. 'mobile' is sent as the source with no recovery origin, while 'boot_sweep'
  // gives the source 'attendance_core_native_commit' and the recovery origin 'boot_sweep'. Without
  // a label, or with an empty one, that same default source is used and no origin is sent.
  const isServerSafe = sourceLabel !== undefined && SERVER_SAFE_ATTENDANCE_SOURCES.includes(sourceLabel);
  return dropUndefined({
    companyId,
    company_id: companyId,
    worker_id: context.workerId,
    project_id: context.projectId,
    check_out: checkOutTs,
    check_in: checkInTs,
    sessionGeneration,
    session_generation: sessionGeneration,
    device_clock_offset_ms: finiteOrNull(source.deviceClockOffsetMs) ?? undefined,
    timeTrust: trimmedOrNull(source.timeTrust) ?? undefined,
    bootCount: bootCount === null ? undefined : Math.trunc(bootCount),
    capturedElapsedRealtimeMs: finiteOrNull(source.capturedElapsedRealtimeMs) ?? undefined,
    serverTimeAnchorAgeMs: finiteOrNull(source.serverTimeAnchorAgeMs) ?? undefined,
    fix_confidence_class: source.fixConfidenceClass || undefined,
    health_counters: isRecord(source.healthCounters) ? source.healthCounters : undefined,
    ...source.integrityProof,
    hours_worked: context.hoursWorked,
    source: isServerSafe ? sourceLabel : 'attendance_core_native_commit',
    recovery_origin: isServerSafe ? undefined : sourceLabel,
    notes: source.reasonMessage || undefined,
    operation_id: context.operationId,
    fallback_reason_code: source.reasonCode || undefined,
    locationProofState: trimmedOrNull(source.locationProofState) ?? undefined,
    requiresReview: source.requiresReview === true || undefined,
    reviewReason: trimmedOrNull(source.reviewReason) ?? undefined,
    native_transition_id: trimmedOrNull(source.nativeTransitionId),
    native_outbox_id: trimmedOrNull(source.nativeOutboxId),
    claim_key: claimKey,
    completion_owner: claimOwner,
  });
}
