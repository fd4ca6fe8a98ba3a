/*
 * Pins down which recovery packs, payloads and review decisions the validator takes, and with
 * which code it refuses the others. Most cases start from one valid pack of two records and spoil
 * a single thing, so that the expected rule is the first to break. The limits are tried from both
 * sides, with the largest value that passes and the next one that fails. The last group also
 * follows a decision through the export's row conversion and back to a receipt verdict.
 */
import { isExactAttendanceReviewResolution } from '@/database/offlineV2/reviewRules';
import { restoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import { toPackRow } from '../export/packRow';
import { barrierRecord, buildPack, type RecoveryPackV1, validateRecoveryPack, validateRecoveryReviewEvidence } from '.';

const STREAM = {
  companyId: 'c',
  workerId: 'w',
  projectId: 'p',
  installKeyId: 'k',
  source: 'native',
  epoch: 'e',
} as const;
/**
 * Has the 64 hexadecimal digits of a SHA-256, which is enough where only the form of a hash is
 * checked.
 */
const HASH = 'a'.repeat(64);
/**
 * All four members together mark an interruption; only then are the extra names such as `reason`
 * allowed in a native payload.
 */
const INTERRUPTION = {
  kind: 'attendance_native_commit',
  action: 'session_interrupted',
  sourceContract: 'attendance_core_interruption_v1',
  version: 1,
};

/** One row of the native outbox, and the barrier behind it. */
function packWith(payload: unknown = { notes: 'ok' }): RecoveryPackV1 {
  const scope = { company_id: 'c', worker_id: 'w', project_id: 'p' };
  const record = {
    outbox_id: 'o',
    ...scope,
    operation_id: 'op',
    payload_json: JSON.stringify(payload),
    state: 'pending',
    created_at: 1.5,
  };
  const row = {
    sequence: 1,
    sourceTable: 'attendance_sync_outbox',
    recordId: 'o',
    changeKind: 'upsert',
    record,
  } as const;
  // The barrier at sequence 2 says that it captured through 1, the row before it, and the pack
  // names 2 as its baseline.
  const records = [row, barrierRecord(STREAM, 2)];
  return buildPack(STREAM, { fromSequence: 1, toSequence: 2, baselineCompleteSequence: 2, records }, null);
}

/**
 * Wraps the number 1 in that many arrays: nested(2) is [[1]].
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)]);

// These sit on the limits. The payload is depth 0 and `location` depth 1, so the number inside
// nested(11) lies at depth 12, the deepest allowed. A private name passes while its value is null,
// and a null project id counts as not named.
test.each([
  { manual_photo_uri: null, location: { accessToken: null } },
  { location: nested(11), candidateList: Array(200).fill(1), projectId: null, company_id: 'c' },
  { ...INTERRUPTION, reason: 'x'.repeat(160), originCheckInOperationId: null },
])('a payload within the rules passes (%#)', (payload) => {
  const pack = packWith(payload);
  expect(validateRecoveryPack(pack)).toBe(pack);
});

// One step past the limits above: nested(12) puts its number at depth 13, the list has 201
// elements and the reason 161 characters.
test.each([
  ['recovery_object_required', []],
  ['recovery_payload_version_unsupported', { latitude: 44 }],
  ['recovery_payload_version_unsupported', { reason: 'only for interruptions' }],
  ['recovery_interruption_identity_invalid', { ...INTERRUPTION, reason: 'x'.repeat(161) }],
  ['recovery_private_field', { manual_photo_uri: 'file:///a.jpg' }],
  ['recovery_private_field', { location: [{ accessToken: 'x' }] }],
  ['recovery_payload_depth', { location: nested(12) }],
  ['recovery_payload_array_limit', { candidateList: Array(201).fill(1) }],
  ['recovery_payload_scope_mismatch', { worker_id: 'colleague' }],
])('a payload is refused with %s (%#)', (code, payload) => {
  // An Error as the expectation compares the whole message, where a plain string would also match
  // a part of it.
  expect(() => validateRecoveryPack(packWith(payload))).toThrow(new Error(code));
});

// Each case changes one level: the pack, its first entry, that entry's row or the barrier's row.
// With toSequence 3 the range counts three records but holds two. With the range 2 to 3 the count
// is right, so the refusal comes from the missing previous pack id.
test.each<[string, { pack?: object; entry?: object; row?: object; barrier?: object }]>([
  ['recovery_record_fields', { pack: { extra: 1 } }],
  ['recovery_version_or_source', { pack: { version: 2 } }],
  ['recovery_scope_required', { pack: { epoch: '  ' } }],
  ['recovery_integer_required', { pack: { toSequence: 2.5 } }],
  ['recovery_sequence_gap_or_limit', { pack: { toSequence: 3 } }],
  ['recovery_previous_invalid', { pack: { previousPackId: HASH } }],
  ['recovery_previous_invalid', { pack: { fromSequence: 2, toSequence: 3 } }],
  ['recovery_baseline_unproven', { pack: { baselineCompleteSequence: null } }],
  ['recovery_source_mismatch', { pack: { source: 'offline_v2' } }],
  ['recovery_record_gap', { entry: { sequence: 2 } }],
  ['recovery_table_not_allowed', { entry: { sourceTable: 'constructor' } }],
  ['recovery_record_identity', { entry: { recordId: 'other' } }],
  ['recovery_record_fields', { row: { claim_token: null } }],
  ['recovery_record_scope_mismatch', { row: { worker_id: 'colleague' } }],
  ['recovery_record_value', { row: { state: {} } }],
  ['recovery_payload_invalid', { row: { payload_json: null } }],
  ['recovery_barrier_invalid', { barrier: { captured_through: 0 } }],
])('a pack is refused with %s: %j', (code, changes) => {
  // packWith builds new objects on each call, so changing them in place does not leak into the
  // next case.
  const pack = Object.assign(packWith(), changes.pack);
  Object.assign(pack.records[0]!, changes.entry);
  Object.assign(pack.records[0]!.record, changes.row);
  Object.assign(pack.records[1]!.record, changes.barrier);
  expect(() => validateRecoveryPack(pack)).toThrow(new Error(code));
});

test('a later pack names the baseline that an earlier one proved, and holds no second barrier', () => {
  const [row] = packWith().records;
  // Reuses an entry as the only record of a pack that starts at sequence 3 and names the earlier
  // baseline, 2.
  const later = (entry: typeof row) =>
    buildPack(
      STREAM,
      { fromSequence: 3, toSequence: 3, baselineCompleteSequence: 2, records: [{ ...entry!, sequence: 3 }] },
      HASH,
    );
  expect(validateRecoveryPack(later(row), 2).toSequence).toBe(3);
  // Without the known baseline nothing proves the 2 that the pack names.
  expect(() => validateRecoveryPack(later(row))).toThrow('recovery_baseline_unproven');
  // This barrier is correct in itself, since it captured through 2; it is refused because the
  // baseline is already known.
  expect(() => validateRecoveryPack(later(barrierRecord(STREAM, 3)), 2)).toThrow('recovery_barrier_invalid');
});

describe('the evidence of a review', () => {
  // A resolution in its exact form; each case below lays its own changes over it.
  const resolution = {
    ...{ schemaVersion: 1, revision: 1, status: 'resolved_by_review', decision: 'adopt_phone', operationApplied: true },
    ...{ commandReceiptId: 'r', resolvedAt: 5, actorId: 'a', reason: 'why' },
    ...{ originalOperationFingerprint: HASH, targetFingerprint: HASH },
  };
  // Returns a function, since toThrow has to make the call itself. With null for the changes the
  // column stays null, which stands for a row without a decision.
  const check = (state: string, changes: object | null) => () =>
    validateRecoveryReviewEvidence({
      state,
      review_resolution_json: changes && JSON.stringify({ ...resolution, ...changes }),
    });

  test('stands on a resolved row, and on no other', () => {
    expect(check('resolved_by_review', { officialResultRef: 'entry' })).not.toThrow();
    expect(check('resolved_by_review', null)).toThrow('recovery_review_resolution_required');
    expect(check('done', {})).toThrow('recovery_review_resolution_invalid');
  });

  test('is carried of every decision that the phone takes, however long its explanation', () => {
    // Breaks the exact form in three ways: 7 characters times 400 make a reason of 2800, the
    // target fingerprint is no hash, and `note` is an extra member. The phone's own rule still
    // takes it.
    const told = { ...resolution, reason: 'De ce? '.repeat(400), targetFingerprint: 'entry-7', note: 'also this' };
    expect(isExactAttendanceReviewResolution(told, HASH)).toBe(true);
    const row = { state: 'resolved_by_review', review_resolution_json: JSON.stringify(told), payload_json: '{}' };
    // The conversion for the pack has to bring the decision into the exact form, or the validator
    // would refuse the row.
    const carried = toPackRow(JSON.stringify(row));
    expect(() => validateRecoveryReviewEvidence(carried)).not.toThrow();
    // The answer still holds the decision as it was first told, so the verdict has to recognise
    // the carried form as the same one.
    const asked = { status: 'needs_review', operationFingerprint: HASH, reviewResolutionV1: told };
    expect(restoredReceiptVerdict(carried as never, false, asked).outcome).toBe('resolved_by_review');
  });

  // Differs from the long explanation above in that nothing converts these first: what already
  // stands in a pack must be exact.
  test.each([{ operationApplied: false }, { targetFingerprint: 'short' }, { extra: 1 }, { reason: 'x'.repeat(2001) }])(
    'is refused when it is not exact (%#)',
    (changes) => expect(check('resolved_by_review', changes)).toThrow('recovery_review_resolution_invalid'),
  );
});
