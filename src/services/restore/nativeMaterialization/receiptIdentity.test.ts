/*
 * Tests both directions of the identity exchange: the answer of the server, checked against the
 * requests, and a stored record, turned into a request. Each half starts from one sound example,
 * and the refused cases change a detail of it, so that a failure points to the rule concerned.
 * Refusals are expected as a throw, since neither function returns a partial result.
 */
import type { RestoreScope } from '@/services/recovery/formats';
import type { NativeReceiptIdentity } from '../types';
import { capturedNativeReceiptIdentity, checkedNativeReceiptIdentityHints } from './receiptIdentity';

const REFUSED = 'recovery_restore_native_identity';
const OWNER = { companyId: 'c', workerId: 'w' };
/**
 * Serves as the request and as the base of the hints, which have to repeat its members.
 */
const CHECK_IN: NativeReceiptIdentity = {
  ...OWNER,
  projectId: 'p',
  operationId: 'op',
  idempotencyKey: 'key',
  sessionGeneration: 3,
  eventType: 'checkin_create',
};
const AVAILABLE = { ...CHECK_IN, status: 'identity_available', mobileSessionId: 's', mobileSegmentId: 'e' };
const DEPENDENCY = { operationId: 'i', idempotencyKey: 'i', mobileSessionId: 's0', mobileSegmentId: 'e0' };

const check = (...identityHints: unknown[]) => checkedNativeReceiptIdentityHints([CHECK_IN], { identityHints });

test('hints come back in the order of the requests, with nothing that was not asked for', () => {
  const other = { ...CHECK_IN, operationId: 'other', idempotencyKey: 'other' };
  const materialization = {
    version: 1,
    nativeCheckInContextFieldsV1: ['candidateId'],
    dependsOnInterruption: DEPENDENCY,
  };
  // The hints are given in reverse order and one carries an extra note, to show that the order is
  // restored and the note dropped.
  const identityHints = [
    { ...other, status: 'not_found' },
    { ...AVAILABLE, materialization, note: 'x' },
  ];
  expect(checkedNativeReceiptIdentityHints([CHECK_IN, other], { identityHints })).toEqual([
    { ...AVAILABLE, materialization },
    { ...other, status: 'not_found' },
  ]);
});

// Two hints for one request already fail on the count. One hint for another operation passes the
// count and fails because the request finds no hint of its own.
test.each<[string, unknown[]]>([
  ['two for one operation', [AVAILABLE, AVAILABLE]],
  ['one for another operation', [{ ...AVAILABLE, operationId: 'other' }]],
  ['another idempotency key', [{ ...AVAILABLE, idempotencyKey: 'other' }]],
  ['the fate of the operation', [{ ...AVAILABLE, receiptId: 'r' }]],
  ['an id with blanks around it', [{ ...AVAILABLE, mobileSessionId: ' s' }]],
  ['ids of an operation that is not known', [{ ...AVAILABLE, status: 'not_found' }]],
  ['a review without its reason', [{ ...CHECK_IN, status: 'needs_review' }]],
  ['a check-out’s fact on a check-in', [{ ...AVAILABLE, materialization: { version: 1, completionOwner: 'sync' } }]],
  ['an unknown fact', [{ ...AVAILABLE, materialization: { version: 1, hours: 8 } }]],
  [
    'a dependency with a fifth field',
    [{ ...AVAILABLE, materialization: { version: 1, dependsOnInterruption: { ...DEPENDENCY, more: 1 } } }],
  ],
])('an answer with %s is refused whole', (_, hints) => {
  expect(() => check(...hints)).toThrow(REFUSED);
});

/**
 * An interruption is the strictest kind: it also needs the right source contract and version.
 */
const PAYLOAD = {
  ...OWNER,
  kind: 'attendance_native_commit',
  action: 'session_interrupted',
  projectId: 'p',
  nativeTransitionId: 'op',
  idempotencyKey: 'key',
  sessionGeneration: 3,
  sourceContract: 'attendance_core_interruption_v1',
  version: 1,
};

/**
 * The changes reach only the payload while the row's columns stay fixed, which is how a
 * contradiction between the two arises.
 */
const identityWith = (changes: object) => {
  const payload_json = JSON.stringify({ ...PAYLOAD, ...changes });
  const row = { company_id: 'c', worker_id: 'w', project_id: 'p', operation_id: 'op', payload_json };
  return capturedNativeReceiptIdentity(row, OWNER as RestoreScope);
};

test('a record of the native core names the operation that the server knows', () => {
  // The payload has no operationId here, so this also covers that the member may be left out.
  expect(identityWith({})).toEqual({ ...CHECK_IN, eventType: 'session_interrupted' });
});

// The action 'constructor' guards against a lookup that finds inherited object members. The manual
// fallback is refused here because the payload is an interruption, which that kind may not carry.
test.each([
  { workerId: 'colleague' },
  { projectId: 'other' },
  { nativeTransitionId: 'other' },
  { operationId: 'other' },
  { idempotencyKey: ' key' },
  { sessionGeneration: null },
  { action: 'constructor' },
  { kind: 'attendance_manual_fallback' },
])('a record that contradicts itself names none: %j', (changes) => {
  expect(() => identityWith(changes)).toThrow(REFUSED);
});
