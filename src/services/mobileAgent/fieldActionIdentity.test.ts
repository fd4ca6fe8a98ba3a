/*
 * Pins the exact text that is hashed for a field action, by hashing a handwritten string with Node
 * and comparing the digests. The other tests cover key order under another language, values that
 * must be refused, and the form of an operation id.
 */
import { createHash } from 'node:crypto';
import {
  createMobileFieldOperationId,
  type FieldActionContent,
  computeMobileFieldActionPayloadHash as hashOf,
} from './fieldActionIdentity';

const ACTION = {
  actionType: 'task_event',
  subject: { subjectType: 'task', subjectId: 't1' },
  occurredAt: 1000,
} as const;
const EVIDENCE = { capturedAt: 5, locationState: 'exact', mockState: 'unknown' } as const;

// Row one drops the undefined key and writes -0 as 0. In row two a null latitude takes the
// longitude of 3 with it, and the empty provider goes too. In row three latitude 0 counts as
// present, so the null longitude stays.
test.each<[Partial<FieldActionContent>, evidence: string, payload: string]>([
  [
    { payload: { requestId: 'ș\n', gone: undefined, requestedAt: [null, -0] } },
    'null',
    '{"requestedAt":[null,0],"requestId":"ș\\n"}',
  ],
  [
    { payload: {}, evidence: { ...EVIDENCE, latitude: null, longitude: 3, accuracyM: null, provider: '' } },
    '{"capturedAt":5,"locationState":"exact","mockState":"unknown"}',
    '{}',
  ],
  [
    { payload: {}, evidence: { ...EVIDENCE, latitude: 0, longitude: null, accuracyM: 0, provider: 'gps' } },
    '{"accuracyM":0,"capturedAt":5,"latitude":0,"locationState":"exact","longitude":null,"mockState":"unknown","provider":"gps"}',
    '{}',
  ],
])('the hash of %j is that of its canonical text', async (content, evidence, payload) => {
  const subject = '{"projectId":null,"subjectId":"t1","subjectType":"task"}';
  const text = `{"actionType":"task_event","evidence":${evidence},"occurredAt":1000,"payload":${payload},"subject":${subject},"version":1}`;
  expect(await hashOf({ ...ACTION, ...content })).toBe(createHash('sha256').update(text).digest('hex'));
});

test('a phone set to Czech, where "ch" comes after "h", hashes as the backend does', async () => {
  const czech = new Intl.Collator('cs');
  const action = { ...ACTION, payload: { hours: 8, checked: true } };
  const expected = await hashOf(action);
  // Czech puts "checked" after "hours", so a sort by `localeCompare` would now give another hash.
  jest.spyOn(String.prototype, 'localeCompare').mockImplementation(function (this: string, other) {
    return czech.compare(this, other);
  });
  expect(await hashOf(action)).toBe(expected);
  jest.restoreAllMocks();
});

// The array with a hole must fail like the one that holds undefined.
test.each([[Number.NaN], [Number.POSITIVE_INFINITY], [[undefined]], [new Array(1)], [() => 1]])(
  '%p cannot be hashed',
  (value) => expect(hashOf({ ...ACTION, payload: { value } })).rejects.toThrow('field action hash input is invalid'),
);

test('an operation id carries its time', () => {
  // 1000 is "rs" in base 36: 27 × 36 + 28.
  expect(createMobileFieldOperationId(1000)).toMatch(/^field:rs:[0-9a-f-]{36}$/);
});
