/*
 * Builds the ledger's check-in command from a normalized native payload and the identifiers that
 * the caller has settled. The essentials appear twice, as fields of the command and again under
 * the backend's names in its nested payload. Details about the place are collected from the
 * payload first and, for a restored receipt, narrowed to the fields which that receipt recorded.
 * Missing identity or a receipt that does not fit throws, so no half-built command is returned.
 */
import type { CheckInCommand } from '@/database/offlineV2';
import { dropUndefined } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { byOffice } from '@/utils/time/captureSkew';
import type { NativeAttendancePayload } from './nativePayload';

/** What a check-in tells of the place where it happened, in the order in which receipts name it. */
export const NATIVE_CHECKIN_CONTEXT_FIELDS_V1 = [
  'locationProofState',
  'requiresReview',
  'reviewReason',
  'runtimeCandidateKey',
  'candidateId',
  'candidateRole',
  'automationLifecycleKind',
  'boundaryPhase',
] as const;

type ContextField = (typeof NATIVE_CHECKIN_CONTEXT_FIELDS_V1)[number];
/**
 * The value true but not false is allowed, because a context records only what is present; a
 * review flag of false is simply absent.
 */
type CheckInContext = Partial<Record<ContextField, string | true>>;

export interface NativeCheckInCommand extends CheckInCommand {
  fallbackStep: 'D';
}

/**
 * Identity, operation and time come from these arguments even where the payload has fields of the
 * same name; the project and the payload hash are read from the payload.
 */
export interface NativeCheckInArguments {
  payload: NativeAttendancePayload;
  companyId: string;
  workerId: string;
  sessionGeneration: number | null;
  operationId: string;
  idempotencyKey: string;
  checkInTs: number;
  /** The context fields that a restored receipt recorded: the rebuilt check-in carries exactly these. */
  receiptNativeCheckInContextFieldsV1?: readonly string[];
}

/** The check-in that the attendance ledger commits for one that the native core has recorded. */
export function buildNativeCheckInCommand(args: NativeCheckInArguments): NativeCheckInCommand {
  const { payload, companyId, workerId, sessionGeneration, operationId, idempotencyKey, checkInTs } = args;
  const { projectId, projectName } = payload;
  // A timestamp of 0 passes, as it is finite. An empty company also passes: the command keeps the
  // empty text, while the nested payload leaves the company out.
  if (!projectId || !projectName || !Number.isFinite(checkInTs)) {
    throw new Error('native_outbox_missing_identity_fields');
  }
  const captured = checkInContextOf(payload);
  const receipted = args.receiptNativeCheckInContextFieldsV1;
  // Undefined means that there is no receipt, so everything captured is used. An empty list is a
  // receipt that recorded no context, and the command then carries none.
  const context = receipted === undefined ? captured : pickReceipted(captured, receipted);
  // Any kind other than this one, null included, is labelled as a manual fallback in the source
  // below.
  const isNativeCommit = payload.kind === 'attendance_native_commit';
  return {
    companyId,
    workerId,
    projectId,
    projectName,
    checkInTs,
    // The office and every screen have the visit on this day, whatever day the core's clock showed.
    dateKey: toRomaniaDateKey(byOffice(checkInTs, payload.deviceClockOffsetMs)),
    operationId,
    idempotencyKey,
    payloadHash: payload.payloadHash,
    sessionGeneration,
    fallbackStep: 'D',
    payload: dropUndefined({
      companyId: companyId || undefined,
      worker_id: workerId,
      company_id: companyId || undefined,
      project_id: projectId,
      check_in: checkInTs,
      fix_confidence_class: payload.fixConfidenceClass ?? undefined,
      health_counters: payload.healthCounters ?? undefined,
      device_clock_offset_ms: payload.deviceClockOffsetMs ?? undefined,
      timeTrust: payload.timeTrust ?? undefined,
      bootCount: payload.bootCount ?? undefined,
      capturedElapsedRealtimeMs: payload.capturedElapsedRealtimeMs ?? undefined,
      serverTimeAnchorAgeMs: payload.serverTimeAnchorAgeMs ?? undefined,
      ...payload.integrityProof,
      source: isNativeCommit ? 'attendance_core_native_commit' : 'attendance_core_manual_fallback',
      sessionGeneration: sessionGeneration ?? undefined,
      session_generation: sessionGeneration ?? undefined,
      notes: payload.reasonMessage ?? undefined,
      operation_id: operationId,
      fallback_reason_code: payload.reasonCode,
      ...context,
    }),
  };
}

function checkInContextOf(payload: NativeAttendancePayload): CheckInContext {
  const context: CheckInContext = {};
  for (const field of NATIVE_CHECKIN_CONTEXT_FIELDS_V1) {
    // Null, empty text and false are all skipped: candidateRole 'x' with requiresReview false
    // gives only { candidateRole: 'x' }.
    const value = payload[field];
    if (value) context[field] = value;
  }
  return context;
}

function pickReceipted(captured: CheckInContext, receipted: readonly string[]): CheckInContext {
  const known: readonly string[] = NATIVE_CHECKIN_CONTEXT_FIELDS_V1;
  // The list is restored data, so its type proves nothing at run time. Checking for an array comes
  // first, since building a Set from a non-iterable value would throw a different error. A
  // repeated name fails too: two entries but a Set of one.
  const isValid =
    Array.isArray(receipted) &&
    new Set(receipted).size === receipted.length &&
    receipted.every((field) => known.includes(field));
  if (!isValid) throw new Error('native_checkin_context_metadata_invalid');

  const context: CheckInContext = {};
  // Walks the fixed list and not the receipt, so the fields come out in the same order however the
  // receipt listed them.
  for (const field of NATIVE_CHECKIN_CONTEXT_FIELDS_V1) {
    if (!receipted.includes(field)) continue;
    // A field that the receipt names but the payload lacks is an error, whereas one that was
    // captured but not named is left out without complaint.
    if (!captured[field]) throw new Error('native_checkin_context_capture_mismatch');
    context[field] = captured[field];
  }
  return context;
}
