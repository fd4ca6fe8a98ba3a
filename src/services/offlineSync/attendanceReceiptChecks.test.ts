/*
 * Builds one stored check-in row for a worker and runs it through the three steps of restoring
 * attendance: rebuilding the operation, pairing the server's receipts with it, and deciding what
 * becomes of the row. The cases change one thing at a time in an otherwise acceptable row, receipt
 * or verdict input. The operation captured from the unchanged row is shared by the receipt tests,
 * so its identity and hash are computed rather than written out. Failures are told apart by their
 * error codes, while a verdict is checked by its outcome and local conflict together.
 */
import { capturedReceiptOperation, checkedRestoreReceipts, restoredReceiptVerdict } from './attendanceReceiptChecks';
import type { AttendanceReceiptResult } from './receiptWire';

/**
 * The same ids as in the default row, so that a case fails only through what it changes.
 */
const OWNER = { companyId: 'firma', workerId: 'ana' };
/**
 * Nine in the morning in Romania, which is three hours ahead of UTC in June.
 */
const NINE = Date.parse('2026-06-15T06:00:00Z');

/**
 * The first argument replaces columns, the second replaces fields inside the payload text. Columns
 * are spread last, so they win over the defaults.
 */
function row(changes: object = {}, payload: object = {}) {
  return {
    outbox_id: 'outbox',
    operation_id: 'op',
    idempotency_key: 'key',
    company_id: 'firma',
    worker_id: 'ana',
    project_id: 'bloc',
    entry_id: 'entry',
    session_id: 'session',
    session_generation: null,
    event_type: 'checkin_create',
    payload_json: JSON.stringify({ check_in: NINE, project_id: 'bloc', ...payload }),
    payload_hash: null,
    created_at: NINE,
    updated_at: NINE + 5,
    ...changes,
  };
}

const capture = (...args: Parameters<typeof row>) => capturedReceiptOperation(row(...args), OWNER);

// The payload for another site gets past the identity comparison, which does not look at the
// project, and is refused when the outbound project is compared with the row's. In the last case
// the notes alone reach the size limit, so the rest of the operation takes it over.
test.each<[string, object, object]>([
  ['another worker’s row', { worker_id: 'ion' }, {}],
  ['a payload of another company', {}, { company_id: 'alta' }],
  ['a payload of another entry', {}, { entryId: 'other' }],
  ['a payload of another sign-in', { session_generation: 4 }, { sessionGeneration: 3 }],
  ['a check-in without its time', {}, { check_in: 0 }],
  ['a check-out without its time', { event_type: 'checkout_update' }, {}],
  ['a payload for another site', {}, { project_id: 'other', projectId: 'other' }],
  ['an event that is no attendance', { event_type: 'note' }, {}],
  ['more than can be sent', {}, { notes: 'x'.repeat(1_048_576) }],
])('%s is not taken for an operation that was sent', (_name, changes, payload) => {
  expect(() => capture(changes, payload)).toThrow('recovery_restore_operation_identity');
});

// A null company id in the payload contradicts nothing, and generation 3 comes from the payload
// because the row has none. A later attempt changes the update time and the retry count, and the
// operation must still come out equal.
test('an operation is rebuilt from what was captured, whenever it is asked for', () => {
  const operation = capture({}, { company_id: null, sessionGeneration: 3 });
  expect(operation).toMatchObject({ operationId: 'op', mobileSegmentId: 'entry', sessionGeneration: 3 });
  expect(capture({ updated_at: 1, retry_count: 9 }, { company_id: null, sessionGeneration: 3 })).toEqual(operation);
  expect(capture({ payload_hash: ' kept ' }).payloadHash).toBe('kept');
});

/**
 * The plain receipt is accepted with no more than its identity and status. A success also needs a
 * receipt id, an entry id and a time, which the applied one adds.
 */
const operation = capture();
const { operationId, idempotencyKey, eventType, payloadHash } = operation;
const receipt = { operationId, idempotencyKey, eventType, payloadHash, status: 'retry_later' };
const applied = { ...receipt, status: 'applied', receiptId: 'r', serverEntryId: 'e', acceptedAt: 1 };

test.each<[string, AttendanceReceiptResult[]]>([
  ['none', []],
  ['two for one operation', [receipt, receipt]],
  ['one for another operation', [{ ...receipt, operationId: 'other' }]],
  ['one for another content', [{ ...receipt, payloadHash: 'other' }]],
  ['an unknown word', [{ ...receipt, status: 'perhaps' }]],
  ['an acceptance without an entry', [{ ...applied, serverEntryId: 'pending_reconciliation' }]],
  ['an acceptance without a time', [{ ...applied, acceptedAt: 0 }]],
])('an answer with %s is refused whole', (_name, results) => {
  expect(() => checkedRestoreReceipts([operation], { results })).toThrow('recovery_restore_receipt_mismatch');
});

test('what an answer does not say stays unknown', () => {
  expect(checkedRestoreReceipts([operation], { results: [receipt] })).toEqual([
    { ...receipt, receiptId: null, serverEntryId: null, acceptedAt: null, errorCode: null },
  ]);
  expect(checkedRestoreReceipts([operation], { results: [applied] })).toMatchObject([{ serverEntryId: 'e' }]);
});

// Rows have no receipt id of their own unless a case gives one, while the evidence always has
// "receipt". So only the row with "other" can disagree about the receipt.
describe('the verdict on a restored row', () => {
  const fingerprint = 'f'.repeat(64);
  const resolution = {
    ...{ schemaVersion: 1, status: 'resolved_by_review', revision: 1, resolvedAt: NINE, decision: 'keep_official' },
    ...{ originalOperationFingerprint: fingerprint, operationApplied: false },
    ...{ commandReceiptId: 'c', actorId: 'a', targetFingerprint: 't', reason: 'r' },
  };
  const settled = { status: 'needs_review', operationFingerprint: fingerprint, reviewResolutionV1: resolution };
  const resolved = (text: string) => ({ state: 'resolved_by_review', review_resolution_json: text });

  // The resolution stored with indentation still matches, because it is parsed and written again
  // before the comparison. The text "{" cannot be parsed and counts as changed.
  test.each<[object, AttendanceReceiptResult, string, string?]>([
    [{ state: 'pending' }, { status: 'applied' }, 'accepted'],
    [{ state: 'done', server_receipt_id: 'other' }, { status: 'duplicate' }, 'review', 'receipt_changed'],
    [{ state: 'pending' }, { status: 'retry_later' }, 'pending'],
    [{ state: 'done' }, { status: 'retry_later' }, 'review'],
    [{ state: 'dead_letter' }, { status: 'retry_later' }, 'review'],
    [{ state: 'pending' }, { status: 'needs_review' }, 'review'],
    [{ state: 'pending' }, settled, 'resolved_by_review'],
    [resolved(JSON.stringify(resolution, null, 1)), settled, 'resolved_by_review'],
    [resolved('{'), settled, 'review', 'resolution_changed'],
    [{ state: 'done' }, settled, 'review', 'resolution_changed'],
    [resolved(JSON.stringify(resolution)), { status: 'applied' }, 'review', 'resolution_missing'],
  ])('case %#', (columns, evidence, outcome, conflict = undefined) => {
    const verdict = restoredReceiptVerdict(row(columns), false, { ...evidence, receiptId: 'receipt' });
    expect([verdict.outcome, verdict.evidence.localConflict]).toEqual([
      outcome,
      conflict && `recovery_restore_${conflict}`,
    ]);
  });

  test('a row that the old phone had deleted is never sent', () => {
    expect(restoredReceiptVerdict(row({ state: 'pending' }), true, { status: 'retry_later' }).outcome).toBe('review');
  });
});
