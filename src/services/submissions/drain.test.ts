/*
 * Checks which queued items reach a simulated office, which stay waiting, and what happens when a
 * pass is disturbed. A test puts items into the queue under a worker's name, brings about a fault
 * or a change of session, runs a pass, and compares what the office recorded with what still
 * waits. Queue, session and office outlast a single test, so each one starts by emptying the first
 * and the last and signing ANDREI in again.
 */
import type { Fault } from '@simulator/backend/faults';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { ANDREI, COMPANY, ION, signIn, startApplication, withBackend } from '@/store/testing';
import { noonOfDay } from '@/utils/calendarMonth';
import { timers } from '@/utils/time';
import { drainPendingSubmissions, type LeaveType, pendingSubmissionsService as queue, sendAtOnce } from '.';

const CREATE_DISPUTE = 'disputes:createDisputeForSession';

afterAll(() => useAuthStore.setState({ sessionToken: null }));
const backend = withBackend();
const office = () => backend().controls;
const owner = (workerId: string) => ({ companyId: COMPANY, workerId });
/**
 * Changes only the session: what the worker before him queued stays on the phone under its own
 * owner.
 */
const become = async (workerId: string) => signInAs(owner(workerId), await signIn(await startApplication(), workerId));

/**
 * The date is the same for all of these, so the tests tell disputes apart by their message alone.
 */
const dispute = (message: string, workerId: string = ANDREI) =>
  queue.enqueue('dispute', { type: 'missing_hours', date: 1000, message }, owner(workerId));
const arrived = (workerId: string = ANDREI) =>
  office()
    .listDisputes({ workerId })
    .map(({ message }) => message);
const waiting = async () => (await queue.list('dispute')).map(({ payload }) => payload.message);

/**
 * Sends the request at once, because a withdrawal needs the id that the office gave the leave. It
 * relies on the office listing the leave just sent first.
 */
async function askForLeave(first: string, last: string, type: LeaveType = 'CO') {
  const item = await queue.enqueue(
    'leave_request',
    { type, startDate: noonOfDay(first), endDate: noonOfDay(last) },
    owner(ANDREI),
  );
  expect(await sendAtOnce(item)).toBe(true);
  return { item, absenceId: office().listLeave({ workerId: ANDREI })[0]!._id };
}

/**
 * The withdrawal names the revision it was made for: 0 for a leave that was only asked for, which
 * becomes 1 once it is withdrawn.
 */
const withdraw = (absenceId: string, workerId: string = ANDREI) =>
  queue.enqueue('leave_withdrawal', { absenceId, expectedRevision: 0 }, owner(workerId));

// Gives the event loop one turn after another until the store has finished loading; only then do
// the tests set sessions in it.
beforeAll(async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
});

// The sender resolves without asking the office, so the queue lets its items go. No filter is
// passed, as the items of both workers have to go.
beforeEach(async () => {
  for (const type of ['dispute', 'leave_request', 'leave_withdrawal'] as const)
    await queue.drain(type, async () => undefined);
  backend().change((db) => {
    for (const table of ['disputes', 'absences'] as const) for (const { _id } of db.all(table)) db.remove(table, _id);
  });
  await become(ANDREI);
});

// Being offline keeps both items. Once online, the pass takes Andrei's and leaves Ion's, which
// goes only after Ion has signed in.
test("only the signed-in worker's items leave the phone, and none while it is offline", async () => {
  await dispute('al lui Ion', ION);
  await dispute('al lui Andrei');
  phone.network.disconnect();
  await drainPendingSubmissions();
  expect(await waiting()).toHaveLength(2);

  phone.network.connect();
  await drainPendingSubmissions();
  expect([arrived(), arrived(ION), await waiting()]).toEqual([['al lui Andrei'], [], ['al lui Ion']]);
  await become(ION);
  await drainPendingSubmissions();
  expect([arrived(ION), await waiting()]).toEqual([['al lui Ion'], []]);
});

// The queue tells its subscribers when 'prima' leaves it, and the session changes at that moment.
// A pass that checked the owner only at its start would send 'a doua' as well. The token is
// fetched beforehand, so that the listener has no request to wait for.
test('a worker who takes the phone in the middle of a pass sends nothing of the first one', async () => {
  await dispute('prima');
  await dispute('a doua');
  const tokenOfIon = await signIn(await startApplication(), ION);
  const stop = queue.subscribe(() => signInAs(owner(ION), tokenOfIon));
  await drainPendingSubmissions();
  stop();
  expect([arrived(), arrived(ION), await waiting()]).toEqual([['prima'], [], ['a doua']]);
});

// The pass ends quietly and the item waits on; an update must not cost the worker what he wrote
// before it.
test('nothing leaves a version that the office no longer takes, until it is updated', async () => {
  await dispute('de pe versiunea veche');
  useAuthStore.setState({ upgradeRequired: true });
  await drainPendingSubmissions();
  expect([arrived(), await waiting()]).toEqual([[], ['de pe versiunea veche']]);
  useAuthStore.setState({ upgradeRequired: false });
  await drainPendingSubmissions();
  expect([arrived(), await waiting()]).toEqual([['de pe versiunea veche'], []]);
});

// The last column is what waits after the first pass. Four of the answers concern 'prima' alone,
// so 'a doua' still goes. An ended session would meet the next item too, so both stay. The fault
// is used up after one request, and the second pass sends the rest.
test.each<[string, Fault, string[]]>([
  ['no success', { do: 'answer', body: { success: false } }, ['prima']],
  ['an empty answer', { do: 'answer', body: null }, ['prima']],
  ['a refusal', { do: 'fail', data: { code: 'month_locked' } }, ['prima']],
  ['an ended session', { do: 'fail', data: { code: 'invalid_session' } }, ['prima', 'a doua']],
  ['a server error', { do: 'fail', message: 'Server Error' }, ['prima']],
])('a dispute that meets %s is kept, and sent by the next pass', async (_, fault, left) => {
  await dispute('prima');
  await dispute('a doua');
  office().addFault({ target: CREATE_DISPUTE, fault, times: 1 });
  await drainPendingSubmissions();
  expect(await waiting()).toEqual(left);
  await drainPendingSubmissions();
  expect([arrived().sort(), await waiting()]).toEqual([['a doua', 'prima'], []]);
});

// Without a count the fault lasts until it is lifted, but it hits only requests that mention
// 'stricată'. A server error says nothing about the dispute itself, so it must not be marked as
// refused.
test('a dispute that the server fails on stops no other, and is not called refused', async () => {
  const spoilt = await dispute('stricată');
  office().addFault({ target: CREATE_DISPUTE, fault: { do: 'fail', message: 'Server Error' }, mentioning: 'stricată' });
  await dispute('bună');
  await drainPendingSubmissions();
  expect([arrived(), queue.wasRefused(spoilt)]).toEqual([['bună'], false]);
  office().liftFault();
  await drainPendingSubmissions();
  expect(await waiting()).toEqual([]);
});

test('a dispute that nobody answers holds up neither the next pass nor what was made after it', async () => {
  await dispute('prima');
  await dispute('a doua');
  office().addFault({ target: CREATE_DISPUTE, fault: { do: 'drop', lost: 'request' }, times: 1 });
  // The spy finds the 15-second limit of the request, and the test fires its callback by hand
  // instead of waiting.
  const limits = jest.spyOn(timers, 'setTimeout');
  const asked = () =>
    office()
      .readJournal()
      .filter(({ name }) => name === CREATE_DISPUTE).length;
  const before = asked();
  const pass = drainPendingSubmissions();
  // The limit may be fired only once the request has gone out. The count is compared with the one
  // before, since the journal may hold requests of earlier tests.
  await until(() => expect(asked()).toBe(before + 1));
  limits.mock.calls.find(([, limitMs]) => limitMs === 15_000)![0]();
  await pass;
  await drainPendingSubmissions();
  expect([arrived().sort(), await waiting()]).toEqual([['a doua', 'prima'], []]);
});

test('what the worker gives up during a pass is not sent by it', async () => {
  await dispute('prima');
  const second = await dispute('a doua');
  // Stopping first keeps the listener to one call, although the acknowledgement changes the queue
  // again. Nobody awaits it: the pass itself has to notice that the second item is gone.
  const stop = queue.subscribe(() => {
    stop();
    void queue.acknowledge(second.id);
  });
  await drainPendingSubmissions();
  expect([arrived(), await waiting()]).toEqual([['prima'], []]);
});

test('what is sent twice is recorded once, also after the office has decided; the same id of another worker is his own', async () => {
  const item = await dispute('o dată');
  // Both ways of sending run at once on the same item, and the office must still record one
  // dispute.
  await Promise.all([sendAtOnce(item), drainPendingSubmissions()]);
  expect(arrived()).toEqual(['o dată']);

  const { item: request, absenceId } = await askForLeave('2031-03-03', '2031-03-04');
  const withdrawal = await withdraw(absenceId);
  // The repeated request comes after the withdrawal. It counts as sent, yet neither opens the
  // leave again nor adds another: one entry remains, withdrawn, at revision 1.
  expect([await sendAtOnce(withdrawal), await sendAtOnce(withdrawal), await sendAtOnce(request)]).toEqual([
    true,
    true,
    true,
  ]);
  expect(office().listLeave({ workerId: ANDREI })).toMatchObject([{ status: 'withdrawn', revision: 1, days: 2 }]);

  await become(ION);
  // An id is unique only within its worker, so Ion's dispute with Andrei's id is recorded as a new
  // one.
  await sendAtOnce({ ...item, owner: owner(ION) });
  expect(arrived(ION)).toEqual(['o dată']);
});

test("a withdrawal of what was approved meanwhile, or of another worker's, stays and holds back no other", async () => {
  const approved = await askForLeave('2031-03-03', '2031-03-04');
  const pending = await askForLeave('2031-04-03', '2031-04-04');
  office().decideLeave({ absenceId: approved.absenceId, status: 'approved' });
  await become(ION);
  const foreign = await withdraw(pending.absenceId, ION);
  expect(await sendAtOnce(foreign)).toBe(false);

  await become(ANDREI);
  const late = await withdraw(approved.absenceId);
  await withdraw(pending.absenceId);
  await drainPendingSubmissions();
  // The April leave was asked for last and is listed first. It is withdrawn although the refused
  // withdrawal was ahead of it in the queue.
  expect(
    office()
      .listLeave({ workerId: ANDREI })
      .map(({ status }) => status),
  ).toEqual(['withdrawn', 'approved']);
  // Ion's item stays because Andrei's pass does not take it, the late one because the office had
  // already approved that leave.
  expect(await queue.list('leave_withdrawal')).toEqual([foreign, late]);
});

// Of the first approved leave, 1 and 2 January fall into 2031; the March one adds three days, its
// weekend included. That makes 5 of 20 and leaves 15. The May leave is not approved, and the June
// one is of another type.
test('the balance counts the approved days of annual leave that fall into its year', async () => {
  office().setLeaveBalance({ workerId: ANDREI, year: 2031, days: 20 });
  await askForLeave('2031-05-05', '2031-05-09');
  for (const [first, last, type] of [
    ['2030-12-30', '2031-01-02', 'CO'],
    ['2031-03-29', '2031-03-31', 'CO'],
    ['2031-06-02', '2031-06-06', 'CM'],
  ] as const) {
    office().decideLeave({ absenceId: (await askForLeave(first, last, type)).absenceId, status: 'approved' });
  }
  expect(office().readLeaveBalance({ workerId: ANDREI, year: 2031 })).toMatchObject({ daysUsed: 5, daysRemaining: 15 });
});
