/*
 * Holds the JSON texts inside a pack's rows to their rules: an operation's payload and a person's
 * review decision. A payload is parsed, its top-level names are held against the allowed ones, and
 * the whole tree is then searched for private names and excess nesting. Last, the ids that it
 * names are compared with the pack's. A decision is judged together with the row's state, because
 * each requires the other.
 */
import {
  isExactAttendanceReviewResolution,
  type ReviewResolutionV1,
  resolutionForCopy,
} from '@/database/offlineV2/reviewRules';
import { demand, importObject } from '@/utils/importValues';
import type { PlainRecord } from '@/utils/plainData';
import { MAX_PACK_BYTES, NATIVE_OUTBOX_TABLE, type RecoveryStream } from './pack';
import { NATIVE_INTERRUPTION_MEMBERS, PAYLOAD_MEMBERS } from './payloadMembers';
import { agreeIn, hasExactly, isAbsent, isFilledText, parsedOrNothing } from './values';

const MAX_DEPTH = 12;
const MAX_ARRAY_LENGTH = 200;
const MAX_EVIDENCE_LENGTH = 16_384;
/**
 * Matches anywhere in a name and in either case, so `manual_photo_uri` and `accessToken` are both
 * caught.
 */
const PRIVATE_NAME =
  /token|password|credential|authorization|cookie|secret|photo|portrait|gpsSamples|locationSamples|rawReplay/i;
/** Refuses what a copy must never carry, and nesting without bounds. */
export function privateFields(value: unknown, depth = 0): void {
  // Checked before going down, so the recursion ends at the first level past the limit.
  demand(depth <= MAX_DEPTH, 'recovery_payload_depth');
  if (Array.isArray(value)) {
    demand(value.length <= MAX_ARRAY_LENGTH, 'recovery_payload_array_limit');
    for (const element of value) privateFields(element, depth + 1);
  } else if (importObject(value)) {
    for (const [name, member] of Object.entries(value)) {
      // A private member may stay as null, which keeps the name without its content.
      demand(member === null || !PRIVATE_NAME.test(name), 'recovery_private_field');
      privateFields(member, depth + 1);
    }
  }
}

export function validatePayload(text: unknown, table: string, pack: RecoveryStream): void {
  // The length is tested before parsing, so an oversized text is never parsed. Undefined stands
  // for all text that can't be used; JSON itself has no such value, so a parsed null is told apart
  // and fails as a non-object.
  const payload = typeof text === 'string' && text.length <= MAX_PACK_BYTES ? parsedOrNothing(text) : undefined;
  demand(payload !== undefined, 'recovery_payload_invalid');
  demand(importObject(payload), 'recovery_object_required');
  const isInterruption = table === NATIVE_OUTBOX_TABLE && isNativeInterruption(payload);
  // Covers the top-level names only; deeper ones meet just the private-name rule. The
  // interruption's extra names pass only in the native outbox.
  demand(
    Object.keys(payload).every(
      (name) => PAYLOAD_MEMBERS.has(name) || (isInterruption && NATIVE_INTERRUPTION_MEMBERS.includes(name)),
    ),
    'recovery_payload_version_unsupported',
  );
  if (isInterruption) {
    const { reason, originCheckInOperationId: origin } = payload;
    demand(
      isFilledText(reason) && reason.length <= 160 && (isAbsent(origin) || isFilledText(origin)),
      'recovery_interruption_identity_invalid',
    );
  }
  privateFields(payload);
  const scope = [
    [pack.companyId, payload.companyId, payload.company_id],
    [pack.workerId, payload.workerId, payload.worker_id],
    [pack.projectId, payload.projectId, payload.project_id],
  ];
  // An id may be missing or null, but one that is named in either spelling must equal the pack's.
  // In a pack for worker `w`, `worker_id: 'colleague'` fails even if `workerId` is right.
  demand(
    scope.every(([expected, ...named]) => named.every((name) => (name ?? expected) === expected)),
    'recovery_payload_scope_mismatch',
  );
}

function isNativeInterruption({ kind, action, sourceContract, version }: PlainRecord): boolean {
  return (
    kind === 'attendance_native_commit' &&
    action === 'session_interrupted' &&
    sourceContract === 'attendance_core_interruption_v1' &&
    version === 1
  );
}

/** An outbox row that a person settled carries the decision, and no other row carries one. */
export function validateRecoveryReviewEvidence({ state, review_resolution_json: text }: PlainRecord): void {
  const isResolved = state === 'resolved_by_review';
  if (isAbsent(text)) {
    demand(!isResolved, 'recovery_review_resolution_required');
    return;
  }
  // A text that is too long or not a string gives false here, which then fails as a non-object.
  const evidence = typeof text === 'string' && text.length <= MAX_EVIDENCE_LENGTH && parsedOrNothing(text);
  demand(isResolved && importObject(evidence) && isResolution(evidence), 'recovery_review_resolution_invalid');
}

function isResolution(evidence: PlainRecord): boolean {
  const resolution = evidence as unknown as ReviewResolutionV1;
  // Only the state and the text are given here, so the resolution's own fingerprint serves as the
  // expected one, and the call tests the rest of its form.
  if (!isExactAttendanceReviewResolution(resolution, resolution.originalOperationFingerprint)) return false;
  // The evidence must equal its own copy in names and values, so a decision that copying would
  // still shorten or strip is refused.
  const copied = resolutionForCopy(resolution);
  return hasExactly(evidence, Object.keys(copied)) && agreeIn(evidence, copied, Object.keys(copied));
}
