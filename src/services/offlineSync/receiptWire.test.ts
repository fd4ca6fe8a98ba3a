/*
 * Pins down how a stored outbox row and its payload become the operation sent to the backend, and
 * which receipts are accepted as the answer to it. One base row is shared, and each test spreads
 * its own changes over a copy, so the cases do not affect each other. The first tests cover the
 * hash, the next ones the project, generation, order and session, and the last group the matching
 * of receipts.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import {
  type AttendanceReceiptResult,
  buildAttendanceMobileReceiptOperation,
  buildOfflineV2TransitionSeq,
  buildOutboundAttendanceReceiptPayload,
  buildReceiptPayloadHash,
  doesReceiptMatchOutboxIdentity,
  resolvePayloadHash,
  resolveReceiptSessionGeneration,
} from './receiptWire';

/**
 * Has no payload hash, so the contents decide unless a test adds one. The two times differ, which
 * shows which of them a fallback took.
 */
const ROW = {
  outboxId: 'ob_b',
  operationId: 'op_a',
  idempotencyKey: 'key',
  companyId: 'company',
  workerId: 'worker',
  projectId: 'P1',
  entryId: 'en_c',
  sessionId: 'session',
  sessionGeneration: 4,
  eventType: 'checkin_create',
  payloadHash: null,
  createdAt: 1000,
  updatedAt: 2000,
} as OutboxRowV2;
const OWNER = { effectiveWorkerId: 'worker', effectiveCompanyId: 'company' };

/**
 * The hash is given, so these operations do not depend on how hashing works.
 */
const build = (row: OutboxRowV2, payload: Record<string, unknown>) =>
  buildAttendanceMobileReceiptOperation({ item: row, payload, ...OWNER, payloadHash: 'hash' });

// Fixed results, because comparing two fresh hashes would not notice a change that altered both.
// In the third value JavaScript itself lists the keys as 9, 10, b, whatever order they were
// written in; the last has a letter outside ASCII.
test.each([
  [{ a: 1 }, 'fnv1a32:8b9e4511'],
  [{ b: [1, { d: null, c: 'x' }], a: true }, 'fnv1a32:a17ad455'],
  [{ b: 1, '10': 2, '9': 3 }, 'fnv1a32:a5d8709b'],
  [{ a: 'ă' }, 'fnv1a32:106c5351'],
])('the hash of %j is %s on every phone', (value, hash) => {
  expect(buildReceiptPayloadHash(value)).toBe(hash);
});

test('what holds nothing is hashed as null, and a member is never taken for a prototype', () => {
  expect(buildReceiptPayloadHash({ a: undefined })).toBe(buildReceiptPayloadHash({ a: null }));
  // Parsed from text on purpose: `JSON.parse` makes `__proto__` an ordinary own member, while an
  // object literal would set the prototype and leave nothing to hash.
  const hostile = JSON.parse('{"__proto__":{"a":1}}');
  expect(buildReceiptPayloadHash(hostile)).not.toBe(buildReceiptPayloadHash({}));
});

test('a stored hash stands, trimmed; without one the contents decide', () => {
  const outbound = buildOutboundAttendanceReceiptPayload(ROW, {});
  expect(resolvePayloadHash({ ...ROW, payloadHash: ' native ' }, OWNER, outbound, 4)).toBe('native');
  const hash = (row: OutboxRowV2, generation: number | null) => resolvePayloadHash(row, OWNER, outbound, generation);
  // A hash of spaces counts as none, so both rows are hashed from their contents.
  expect(hash(ROW, 4)).toBe(hash({ ...ROW, payloadHash: ' ' }, 4));
  expect(hash(ROW, 4)).not.toBe(hash(ROW, null));
  // A trailing space in the session id changes the hash, so ids must reach it exactly as stored.
  expect(hash(ROW, 4)).not.toBe(hash({ ...ROW, sessionId: 'session ' }, 4));
});

test('the project goes out as the server knows it, and a second time changes nothing', () => {
  const row = { ...ROW, projectId: 'P1:worksite' };
  const once = buildOutboundAttendanceReceiptPayload(row, { project_id: 'P1:worksite', projectId: 'P1:worksite' });
  // The suffix is cut from both spellings of the field, and the full value survives as
  // `runtimeCandidateKey`.
  expect(once).toEqual({
    projectId: 'P1',
    payload: { project_id: 'P1', projectId: 'P1', runtimeCandidateKey: 'P1:worksite' },
  });
  // Feeding the result back in must not lose that key, although the project in it is already the
  // short one.
  expect(buildOutboundAttendanceReceiptPayload(row, once.payload)).toEqual(once);
  expect(build(row, once.payload)).toMatchObject({ projectId: 'P1', payload: once.payload });
});

test('a boundary is no project', () => {
  const payload = { project_id: 'P1:boundary_start' };
  const operation = build(ROW, payload);
  // The row itself has the project P1, yet the boundary in the payload wins and no project is sent
  // at all.
  expect(operation).not.toHaveProperty('projectId');
  expect(operation.payload).toEqual(payload);
});

// Fractions are cut off, so 7.9 gives 7. A zero is passed over for the other spelling, where the
// text '6' is accepted, and then for the row's own 4. A true is not read as 1.
test.each([
  [{ session_generation: 7.9 }, 7],
  [{ session_generation: 0, sessionGeneration: '6' }, 6],
  [{ session_generation: 0 }, 4],
  [{ session_generation: true }, 4],
])('the generation with %j is %s', (payload, generation) => {
  expect(resolveReceiptSessionGeneration(ROW, payload)).toBe(generation);
});

// Each event takes its own time: a checkout uses `check_out` rather than `check_in`, without the
// fraction, and an interruption uses `interruptedAt`. A check-in ignores `check_out` and falls
// back to the row's `updatedAt`, 2000. With no usable time the number must still be the same on
// each run.
test.each([
  ['checkout_update', { check_in: 5, check_out: 1_700_000_000_123.9 }, {}, 1_700_000_000_123],
  ['session_interrupted', { check_in: 5, interruptedAt: 9 }, {}, 9],
  ['checkin_create', { check_out: 5 }, {}, 2000],
  ['checkin_create', {}, { updatedAt: 0, createdAt: Number.NaN }, 1_254_647_563],
])('the place of a %s with %j in the visit', (eventType, payload, changes, seq) => {
  expect(buildOfflineV2TransitionSeq({ ...ROW, ...changes, eventType } as OutboxRowV2, payload)).toBe(seq);
});

test('a row without a session names its own operation', () => {
  // Ids of spaces count as missing. The operation id then stands in for the session, but nothing
  // stands in for the segment.
  expect(build({ ...ROW, sessionId: ' ', entryId: ' ' }, {})).toMatchObject({ mobileSessionId: 'op_a' });
  expect(build({ ...ROW, sessionId: ' ', entryId: ' ' }, {})).not.toHaveProperty('mobileSegmentId');
  // The payload's session id, trimmed, comes before the operation id.
  expect(build({ ...ROW, sessionId: '' }, { sessionId: ' s1 ' }).mobileSessionId).toBe('s1');
});

describe('a receipt', () => {
  // Matches the base row although the event is written with spaces, capitals and no `_create`, so
  // events are compared by kind and not by spelling.
  const applied: AttendanceReceiptResult = {
    operationId: 'op_a',
    idempotencyKey: 'key',
    eventType: ' CheckIn ',
    status: 'applied',
    receiptId: 'r1',
    acceptedAt: 5,
    payloadHash: 'hash',
  };
  // Has no receipt id, time or hash. A receipt that only puts off need not prove those, but must
  // still name the right operation and key.
  const later = { operationId: 'op_a', idempotencyKey: 'key', status: 'retry_later' };

  // The refused variants of the full receipt each spoil a single field, so a failure points to the
  // one check that is missing. With a blank `eventType` the event is taken from `action`.
  test.each<[string, AttendanceReceiptResult | null, boolean]>([
    ['that proves everything', applied, true],
    ['that names the event as older backends do', { ...applied, eventType: ' ', action: 'check_in' }, true],
    ['of another operation', { ...applied, operationId: 'op_b' }, false],
    ['of another key', { ...applied, idempotencyKey: 'other' }, false],
    ['of another event', { ...applied, eventType: 'checkout' }, false],
    ['of another content', { ...applied, payloadHash: 'other' }, false],
    ['without its id', { ...applied, receiptId: ' ' }, false],
    ['without its time', { ...applied, acceptedAt: undefined }, false],
    ['that puts off', later, true],
    ['that puts off another event', { ...later, eventType: 'checkout' }, false],
    ['that is none', null, false],
  ])('%s', (_, receipt, matches) => {
    // The hash to compare with is the third argument, since the row has none of its own.
    expect(doesReceiptMatchOutboxIdentity(receipt, ROW, 'hash')).toBe(matches);
  });
});
