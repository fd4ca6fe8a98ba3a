/*
 * Runs the incident runtime against a fresh outbox database, with a fake detector, a fake visit
 * lookup and a fake server call. Before each test one cycle starts the detector and one drain
 * finishes, so a test begins with a watched worker and nothing waiting to be sent. Tests then play
 * the detector by calling the report callback it was given, and read the outbox rows to see what
 * became of the fall. Sending goes on in the background, which is why row states are mostly polled
 * for.
 */
import '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import type { SqliteConnection } from '#platform/sqlite';
import { SafetyIncidentOutboxRepository } from '@/database/offlineV2';
import { receiptFor } from '@/database/offlineV2/safetyOutbox/testing';
import { openFreshLedger } from '@/database/offlineV2/testing/freshLedger';
import type { CompleteSession } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import type { DetectedSafetyIncident, ReportIncident } from '../fallDetection/alarm';
import { SafetyIncidentRuntime, type SafetyRuntimeDependencies } from './runtime';
import { backOffMs } from './sendErrors';

/**
 * The generation tells one sign-in of a worker from the next.
 */
const signIn = (sessionGeneration: number, workerId = 'ion'): CompleteSession => ({
  ...{ companyId: 'firm', workerId, sessionGeneration },
  isCurrent: () => true,
  token: () => 'the-secret-token',
});
const ION = signIn(1);
const VISIT = { companyId: 'firm', workerId: 'ion', projectId: 'site:worksite' };

const fall = (name: string): DetectedSafetyIncident => ({
  phase: 'detected',
  type: 'fall_detected',
  localAlertId: `the-alert-${name}`,
  occurredAt: 1,
  workerId: 'ion',
  projectId: 'site',
});
/**
 * Answers as the server does on success, with a receipt made from the very report that was sent.
 */
const accept = async (_: CompleteSession, { v2 }: PlainRecord) => receiptFor(v2 as Parameters<typeof receiptFor>[0]);

let ledger: SqliteConnection;
let outbox: SafetyIncidentOutboxRepository;
let runtime: SafetyIncidentRuntime;
/**
 * What the fake detector was last told: the site and callback while it runs, null once stopped.
 */
let watched: { projectId: string; report: ReportIncident } | null;
const sendReport = jest.fn<Promise<unknown>, [CompleteSession, PlainRecord]>();
const getOpenSession = jest.fn<ReturnType<SafetyRuntimeDependencies['getOpenSession']>, []>();
const rows = () => outbox.listAllForWorker('firm', 'ion');
const expectRows = (...expected: object[]) => until(async () => expect(await rows()).toMatchObject(expected));

beforeEach(async () => {
  ledger = await openFreshLedger();
  outbox = new SafetyIncidentOutboxRepository(ledger);
  // The reset also drops one-time answers that an earlier test left unused.
  sendReport.mockReset().mockImplementation(accept);
  getOpenSession.mockReset().mockResolvedValue(VISIT);
  runtime = new SafetyIncidentRuntime({
    getOutbox: async () => outbox,
    getOpenSession,
    sendReport,
    detector: {
      async startMonitoring(_, projectId, report) {
        watched = { projectId, report };
      },
      stopMonitoring() {
        watched = null;
      },
    },
  });
  await runtime.reconcile(ION, true);
  // Waits for the pass that the cycle started, so that its wake-up is settled before a test counts
  // calls.
  await runtime.drain(ION);
});
afterEach(() => {
  // Cancels the wake timer too, which could otherwise start a pass in the middle of the next test.
  runtime.clearAuthenticatedContext();
  jest.restoreAllMocks();
  jest.useRealTimers();
});

test('a fall is stored while the next cycle reads the visit, and while that read keeps failing', async () => {
  const { report, projectId } = watched!;
  expect(projectId).toBe('site');
  // The first read never ends and the later ones fail, so no new callback is handed out. The one
  // from the setup must go on working although the cycle's generation has moved.
  getOpenSession.mockReturnValueOnce(new Promise(() => undefined)).mockRejectedValue(new Error('database is locked'));
  void runtime.reconcile(ION, true);
  await report(fall('a'));
  await expect(runtime.reconcile(ION, true)).rejects.toThrow('database is locked');
  await report(fall('b'));
  // The same alert id gives the same outbox identities, so the repeat adds neither a row nor a
  // send.
  await report(fall('b'));
  await expectRows({ state: 'accepted' }, { state: 'accepted' });
  expect(sendReport).toHaveBeenCalledTimes(2);
});

test('a fall is reported at the server’s time by a phone whose clock is a day ahead', async () => {
  const now = clock.now();
  serverTimeOffsetService.setServerTime(now - 86_400_000);
  // The offset is shared by all tests, so it is put back even when the report fails.
  await watched!.report({ ...fall('a'), occurredAt: now }).finally(() => serverTimeOffsetService.reset());
  const [row] = await rows();
  // The corrected time is about now less 86,400,000 ms; the bound leaves 400 seconds of slack.
  expect(row!.occurredAt).toBeLessThan(now - 86_000_000);
});

test('the cycles of a quiet hour leave the outbox alone, until something is written', async () => {
  const claim = jest.spyOn(outbox, 'claimNextDue');
  for (let cycle = 0; cycle < 3; cycle += 1) await runtime.reconcile(ION, true);
  expect(claim).not.toHaveBeenCalled();
  const ids = { outboxId: 'another-way:outbox', operationId: 'another-way:op', idempotencyKey: 'another-way:key' };
  // Written past the runtime, which learns of it only because the count of database writes has
  // changed.
  await outbox.enqueueReport({ ...fall('by-another-way'), ...ids, companyId: 'firm', occurredAt: officeTime.now() });
  await runtime.reconcile(ION, true);
  await expectRows({ state: 'accepted' });
});

test('nothing is stored for another worker, after a stop or under another session', async () => {
  const { report } = watched!;
  await expect(report({ ...fall('a'), workerId: 'mihai' })).rejects.toThrow('safety_incident_context_mismatch');
  runtime.stopMonitoring();
  // Detection runs again for the same sign-in, yet the callback from before the stop stays dead,
  // because it carries the old count of stops.
  await runtime.reconcile(ION, true);
  await expect(report(fall('a'))).rejects.toThrow('safety_incident_context_stale');
  const later = watched!.report;
  await runtime.reconcile(signIn(2), true);
  // This callback has seen no stop; it is stale because it belongs to the first sign-in and the
  // second is now current.
  await expect(later(fall('a'))).rejects.toThrow('safety_incident_context_stale');
  expect(await rows()).toEqual([]);
});

test.each([
  ['without consent', false, VISIT],
  ['without a visit', true, null],
  ["with another's visit", true, { ...VISIT, workerId: 'mihai' }],
])('the detector stops %s', async (_, mayDetect, visit) => {
  getOpenSession.mockResolvedValue(visit);
  await runtime.reconcile(ION, mayDetect);
  // The setup had started the detector, so null here proves a stop and not merely a missing start.
  expect(watched).toBeNull();
});

test('a stop during the read of the visit is not undone by it', async () => {
  const reconciling = runtime.reconcile(ION, true);
  // The cycle is still waiting for the visit. The stop moves the generation on, and the cycle
  // gives up when it compares the two afterwards.
  runtime.stopMonitoring();
  await reconciling;
  expect(watched).toBeNull();
});

test('a report refused for its session keeps no token, and goes as soon as its own worker has signed in again', async () => {
  // Repeated three times to make the text longer than the 500 characters that are kept, with the
  // token inside it.
  sendReport.mockImplementationOnce((worker, report) =>
    Promise.reject(new Error(`UNAUTHORIZED ${JSON.stringify({ sessionToken: worker.token(), ...report }).repeat(3)}`)),
  );
  await watched!.report(fall('a'));
  await expectRows({ state: 'retrying', lastErrorCode: 'blocked_auth' });
  const message = (await rows())[0]!.lastErrorMessage;
  expect(message).toHaveLength(500);
  expect(message).not.toContain('the-secret-token');

  const colleague = signIn(2, 'mihai');
  await runtime.reconcile(colleague, true);
  await runtime.drain(colleague);
  // A pass claims rows of its own worker only, so the colleague's sign-in must not send this one.
  expect(sendReport).toHaveBeenCalledTimes(1);
  // The first retry would be 30 seconds away. A new sign-in releases the row at once, so the clock
  // need not move.
  await runtime.reconcile(signIn(3), true);
  await expectRows({ state: 'accepted' });
  const [[, first], [, second]] = sendReport.mock.calls as [[unknown, PlainRecord], [unknown, PlainRecord]];
  // Both attempts carry the same report, identities included, so that the server can tell a repeat
  // from a second fall.
  expect(second).toEqual(first);
});

test('reports that an earlier version gave up for their site or session leave with the next start, or a cycle later', async () => {
  sendReport.mockRejectedValueOnce(new Error('semantic_conflict'));
  await watched!.report(fall('a'));
  await expectRows({ state: 'needs_review' });
  // Such a row cannot be made by sending any more, since a refused site is now left out and the
  // report sent again. It is therefore written by hand.
  await ledger.run("UPDATE safety_incident_outbox_v1 SET last_error_code = 'project_unavailable'");
  sendReport.mockRejectedValueOnce(new Error('semantic_conflict'));
  await watched!.report(fall('b'));
  await expectRows({ state: 'needs_review' }, { state: 'needs_review' });
  await ledger.run(
    "UPDATE safety_incident_outbox_v1 SET state = 'blocked_auth' WHERE last_error_code = 'semantic_conflict'",
  );
  // The pass that sent the last one may not be over yet.
  await runtime.drain(ION);
  // The release fails once. It must not count as done, or the old rows would wait until the next
  // sign-in.
  jest.spyOn(outbox, 'releaseBlockedAuth').mockRejectedValueOnce(new Error('database is locked'));
  const drain = jest.spyOn(runtime, 'drain');
  // Forgets that this worker's old rows were already looked for, as a new start of the app would.
  runtime.clearAuthenticatedContext();
  await runtime.reconcile(ION, true);
  // This is the pass the cycle started in the background; its failure did not reach the cycle
  // itself.
  await expect(drain.mock.results[0]!.value).rejects.toThrow('database is locked');
  await runtime.reconcile(ION, true);
  await expectRows({ state: 'accepted' }, { state: 'accepted' });
});

test('a report that fell due while the phone slept, and its timers with it, leaves with the next cycle', async () => {
  sendReport.mockRejectedValueOnce(new Error('Network request failed'));
  await watched!.report(fall('a'));
  await expectRows({ state: 'retrying' });
  await runtime.drain(ION);
  const drain = jest.spyOn(runtime, 'drain');
  // Only the clock moves on, by the 30 seconds of the first back-off. The wake timer has not
  // fired, so the cycle has to notice that its time is past.
  jest.spyOn(clock, 'now').mockReturnValue(clock.now() + 30_000);
  await runtime.reconcile(ION, true);
  await drain.mock.results[0]?.value;
  expect(await rows()).toMatchObject([{ state: 'accepted' }]);
});

test('a fall of a worker who has been moved meanwhile is reported without the site, also when that answer is lost', async () => {
  const booked: PlainRecord[] = [];
  const answers = [() => Promise.reject(new Error('Network request failed')), accept];
  sendReport.mockImplementation(async (worker, args) => {
    // The reason stands in the error's data and not in its message, so both have to be read.
    if (args.projectId) throw Object.assign(new Error('Uncaught'), { data: { message: 'Project not assigned' } });
    booked.push(args);
    return answers.shift()!(worker, args);
  });
  await watched!.report(fall('a'));
  await expectRows({ state: 'retrying' });
  jest.spyOn(clock, 'now').mockReturnValue(clock.now() + 30_000);
  await runtime.reconcile(ION, true);
  await expectRows({ state: 'accepted' });
  expect(booked).toEqual([booked[0], booked[0]]);
  // One call with the site, refused; one without it, whose answer is lost; one more without it
  // after the wait. The site is not tried again, because its removal was stored.
  expect(sendReport).toHaveBeenCalledTimes(3);
});

test('a report that needs a person holds up none of the twelve behind it', async () => {
  sendReport.mockRejectedValueOnce(Object.assign(new Error('Server Error'), { data: { code: 'semantic_conflict' } }));
  await watched!.report(fall('refused'));
  // With the refused one that makes thirteen, more than the ten rows a single pass handles, so the
  // rest depend on a further pass.
  await Promise.all(Array.from({ length: 12 }, (_, name) => watched!.report(fall(`${name}`))));
  await until(async () => expect((await rows()).filter(({ state }) => state === 'accepted')).toHaveLength(12));
  expect((await rows()).filter(({ state }) => state === 'needs_review')).toMatchObject([
    { lastErrorCode: 'semantic_conflict' },
  ]);
});

test('a send without an answer is given up after 20 s and comes back by itself, ever more slowly', async () => {
  // These two stay real, so that the database work can go on while the timers stand still.
  jest.useFakeTimers({ doNotFake: ['setImmediate', 'nextTick'] });
  // The first send never answers, and the second answers with a receipt that does not fit the
  // report. Both have to count as failures.
  sendReport.mockReturnValueOnce(new Promise(() => undefined)).mockResolvedValueOnce({ receiptId: 'of nothing' });
  await watched!.report(fall('a'));
  // The 20 seconds begin with the send, so the time must not be moved before it.
  while (sendReport.mock.calls.length === 0) await new Promise(setImmediate);
  const pass = (ms: number) => {
    jest.advanceTimersByTime(ms);
    return runtime.drain(ION);
  };
  await pass(20_000);
  expect(await rows()).toMatchObject([{ retryCount: 1, nextRetryAt: clock.now() + 30_000 }]);
  await pass(30_000);
  expect(await rows()).toMatchObject([{ retryCount: 2, nextRetryAt: clock.now() + 60_000 }]);
  // No drain is called this time: the wake timer alone has to bring the report back.
  jest.advanceTimersByTime(60_000);
  while ((await rows())[0]!.state !== 'accepted') await new Promise(setImmediate);
  // 30,000 × 2^4 is 480,000. From five failures on it would be 960,000, which is cut to 900,000.
  expect([4, 5, 9].map(backOffMs)).toEqual([480_000, 900_000, 900_000]);
});
