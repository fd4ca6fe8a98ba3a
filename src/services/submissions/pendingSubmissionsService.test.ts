/*
 * Exercises the queue of pending submissions on the phone's simulated storage: ids, duplicates,
 * damaged or failing storage, and passes that send. A second service instance stands for a
 * restart, since it shares nothing with the first but the stored text. The sending itself is
 * replaced by small functions, so only the queue's own order and bookkeeping are at work.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { networkLoss } from '@/services/foundation/callFailure';
import { PENDING_SUBMISSIONS_KEY, PendingSubmissionsService } from './pendingSubmissionsService';
import { type DisputeSubmission, type LeaveRequestSubmission, SubmissionRefusedError } from './types';

const ION = { companyId: 'firma', workerId: 'ion' };
const ANA = { companyId: 'firma', workerId: 'ana' };
const ID = 'leave_request:a-1';
const LEAVE: LeaveRequestSubmission = { type: 'CO', startDate: 1000, endDate: 2000, notes: 'Nuntă' };
const dispute = (message: string): DisputeSubmission => ({ type: 'missing_hours', date: 1000, message });

let queue: PendingSubmissionsService;
const stored = () => keyValue.getItem(PENDING_SUBMISSIONS_KEY);

// Faults are lifted first, because removing the key goes through the same storage. The service is
// made anew because it keeps the queue in memory after its first read.
beforeEach(async () => {
  phone.storage.setFaults([]);
  await keyValue.removeItem(PENDING_SUBMISSIONS_KEY);
  queue = new PendingSubmissionsService();
});

test('items added at the same moment are all there after a restart, in order and under ids of their own', async () => {
  const added = await Promise.all(['a', 'a', 'b'].map((text) => queue.enqueue('dispute', dispute(text), ION)));
  // The thirteen digits are the time in milliseconds. The two equal texts get numbers 1 and 2:
  // disputes are not merged as leave requests are.
  expect(added.map(({ id }) => id.replace(/\d{13}/, 'now'))).toEqual([1, 2, 3].map((n) => `dispute-now-${n}`));
  expect(await new PendingSubmissionsService().list('dispute')).toEqual(added);
});

test('a dispute after a restart takes no id that still waits, also when the clock was set back', async () => {
  // With the time held still, the new instance counts from 1 again, finds
  // `dispute-1750000000000-1` taken and goes on to `-2`.
  const now = jest.spyOn(clock, 'now').mockReturnValue(1_750_000_000_000);
  const ofIon = await queue.enqueue('dispute', dispute('a'), ION);
  const afterRestart = new PendingSubmissionsService();
  const ofAna = await afterRestart.enqueue('dispute', dispute('b'), ANA);
  now.mockRestore();
  // Items are removed by id, so with a shared id this would take the first worker's dispute away
  // too.
  await afterRestart.acknowledge(ofAna.id);
  expect(await afterRestart.list('dispute')).toEqual([ofIon]);
});

// The first text is valid JSON but no array, the second is cut off. Both fail while reading, which
// each of the three methods does before it writes.
test.each(['{"items":[]}', '[{"id":'])('the unreadable queue %s is never written over', async (text) => {
  await keyValue.setItem(PENDING_SUBMISSIONS_KEY, text);
  await expect(queue.enqueue('dispute', dispute('a'), ION)).rejects.toThrow();
  await expect(queue.acknowledge('any')).rejects.toThrow();
  await expect(queue.drain('dispute', jest.fn())).rejects.toThrow();
  expect(await stored()).toBe(text);
});

test('a write that failed has added nothing, and tells nobody', async () => {
  const told = jest.fn();
  queue.subscribe(told);
  // One write fails and the next succeeds, so the later dispute also shows that the queue goes on
  // working after an error.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full', times: 1 }]);
  await expect(queue.enqueue('dispute', dispute('a'), ION)).rejects.toThrow();
  expect([await queue.list('dispute'), told.mock.calls]).toEqual([[], []]);
  await queue.enqueue('dispute', dispute('b'), ION);
  expect(told).toHaveBeenCalledTimes(1);
});

test('one id names one leave request', async () => {
  const again = (change: object, owner = ION, id = ID) =>
    queue.enqueue('leave_request', { ...LEAVE, ...change }, owner, undefined, id);
  const first = await again({});
  // Only the spaces around the notes differ, so this is the same request, and `toBe` asks for the
  // very item that waits.
  expect(await again({ notes: '  Nuntă ' })).toBe(first);
  await expect(again({ endDate: 3000 })).rejects.toThrow('leave_request_identity_conflict');
  await expect(again({}, ANA)).rejects.toThrow('leave_request_identity_conflict');
  // The end, 999, lies before the start, 1000, so the payload is rejected before it is compared
  // with the queue.
  await expect(again({ endDate: 999 })).rejects.toThrow('invalid_leave_request_payload');
  await expect(again({}, ION, 'leave_request:a b')).rejects.toThrow('invalid_leave_request_identity');
  await expect(queue.enqueue('dispute', dispute('a'), ION, undefined, ID)).rejects.toThrow('request_identity');
  expect(await queue.list('leave_request')).toEqual([first]);
});

test('an absence is withdrawn once by its owner, whatever the revision', async () => {
  const withdraw = (absenceId: string, expectedRevision: number) =>
    queue.enqueue('leave_withdrawal', { absenceId, expectedRevision }, ION, LEAVE);
  const first = await withdraw('a1', 0);
  expect(first).toMatchObject({ id: 'leave_withdrawal:firma:ion:a1:0', leavePeriod: LEAVE });
  expect(await withdraw('a1', 3)).toBe(first);
  await expect(withdraw('a2', -1)).rejects.toThrow('invalid_leave_withdrawal');
  // The absence id alone already fills the 180 characters allowed for the whole id.
  await expect(withdraw('a'.repeat(180), 0)).rejects.toThrow('invalid_leave_withdrawal_identity');
  expect(await queue.list('leave_withdrawal')).toEqual([first]);
});

// 'a' is sent in both cases. After a refusal 'c' still gets its turn, giving 2 sent and 1 left;
// after a lost network it does not, giving 1 and 2.
test.each([
  ['a refusal passes it over', new SubmissionRefusedError('no'), ['b']],
  ['a lost network ends the pass', networkLoss('no', 'ETIMEDOUT'), ['b', 'c']],
])('of three items the second fails: %s', async (_, failure, left) => {
  for (const text of ['a', 'b', 'c']) await queue.enqueue('dispute', dispute(text), ION);
  const result = await queue.drain('dispute', async ({ payload }) => {
    if (payload.message === 'b') throw failure;
  });
  expect(result).toEqual({ sent: 3 - left.length, remaining: left.length });
  expect((await queue.list('dispute')).map(({ payload }) => payload.message)).toEqual(left);
});

test('two passes of one type never send side by side, and hold up no other type', async () => {
  await queue.enqueue('dispute', dispute('a'), ION);
  await queue.enqueue('leave_request', LEAVE, ION);
  const neverAnswered = jest.fn(() => new Promise<void>(() => undefined));
  // Not awaited, as it never ends. The type is marked as draining before the first await inside,
  // so the next call already finds it busy.
  void queue.drain('dispute', neverAnswered);
  expect(await queue.drain('dispute', neverAnswered)).toEqual({ sent: 0, remaining: 1 });
  expect(await queue.drain('leave_request', async () => undefined)).toEqual({ sent: 1, remaining: 0 });
  expect(neverAnswered).toHaveBeenCalledTimes(1);
});
