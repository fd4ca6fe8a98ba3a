/*
 * Drives RunContextService with QA links on the simulated phone and checks what comes back against
 * what was left behind: the manifests and event logs in the runs folder, the stored session state
 * and the context held by the native core. A fresh service instance plays a new process, because
 * its state lives in the instance while the phone's storage stays. The parsing of links is tested
 * on its own, without a service. Storage is emptied before each test, so a test that needs an
 * earlier run has to make it itself.
 */
import { phone } from '@simulator/testing/phone';
import { afterItsTimeLimits } from '@simulator/testing/until';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { qaRunStore } from '../qaRunStore';
import { parseQaRunInputFromUrl } from './qaLink';
import { RunContextService } from './runContextService';

const RUNS = `${files.documentsDirectory()}diagnostics/qa-runs/`;

/** A new process finds what the earlier one stored. */
const startProcess = () => new RunContextService();
const open = (service: RunContextService, url: string) => service.ensureRunForUrl(url, 'qa_deep_link');

// The faults go first: one left by the test before would make the two removals below fail.
beforeEach(async () => {
  phone.storage.setFaults([]);
  await files.remove(RUNS);
  await keyValue.removeItem('@diagnostics_session_state_v2');
});

test.each([
  ['kestrane://qa?qa_scenario=x&runId=r', { runId: 'r', scenarioId: 'x' }],
  ['kestrane://qa', { runId: expect.stringMatching(/^qa_\d{13}_[0-9a-z]{6}$/), scenarioId: null }],
  ['kestrane://pontaj?scenarioId=y&qa_scenario=%20', { scenarioId: 'y' }],
  ['kestrane://pontaj?qa_scenario=a&qa_scenario=b&blockId=7', { scenarioId: 'a', blockId: '7', rowId: null }],
  ['kestrane://qa/other', null],
  ['kestrane://login?token=secret', null],
  ['%', null],
])('%s asks for %j', (url, run) => {
  const input = parseQaRunInputFromUrl(url);
  if (run) expect(input).toMatchObject(run);
  else expect(input).toBeNull();
});

test('a link that starts the application keeps its run, whatever else the start does', async () => {
  const first = startProcess();
  await open(first, 'kestrane://qa?qa_scenario=x&runId=earlier');
  await first.emitEvent({ source: 'test', event: 'step' });

  // The first service gave `earlier` no verdict, so its session is still in the key-value store
  // when this one loads.
  const next = startProcess();
  // The three calls share one chain. Whichever turn comes first closes `earlier`; the later calls
  // find the window open and only touch it, which must leave the run of the link in place.
  const [run] = await Promise.all([
    open(next, 'kestrane://qa?qa_scenario=x&runId=new'),
    next.hydrate(),
    next.ensureRuntimeSession('app_boot'),
  ]);
  // The same `startedAt` shows that the run was kept, not built a second time.
  expect(await next.getActiveContext()).toMatchObject({ runId: 'new', startedAt: run!.startedAt });
  expect(await attendanceCoreModule.getDiagnosticsRunContext()).toMatchObject({ runId: 'new' });
  expect(await qaRunStore.readManifest('earlier')).toMatchObject({ status: 'abandoned', endedAt: expect.any(Number) });
  expect(await qaRunStore.readManifest('new')).toMatchObject({ status: 'active', deviceClass: expect.any(String) });
});

test('a run is one however often its link comes, and ends with its verdict', async () => {
  const service = startProcess();
  // Without a run the event is dropped. It must not turn up later in the log of `r`, which is why
  // one line is expected at the end.
  expect(await service.emitEvent({ source: 'test', event: 'none' })).toBeNull();
  const window = await service.ensureRuntimeSession();
  const url = 'kestrane://qa?qa_scenario=x&runId=r';
  const { startedAt } = (await open(service, url))!;
  // Same id and same scenario, so the session is touched and not replaced.
  expect(await open(service, url)).toMatchObject({ startedAt });
  await service.emitEvent({ source: 'test', event: 'step' });
  expect(await service.completeRun({ status: 'pass', source: 'runner' })).toMatchObject({ startedAt, status: 'pass' });
  // With the run gone, the current session falls back to the window that was open before it.
  expect([await service.getActiveContext(), (await service.getActiveSession())?.sessionId]).toEqual([
    null,
    window.sessionId,
  ]);
  const log = await files.readText((await qaRunStore.materializeEventLog('r'))!);
  expect(log.trimEnd().split('\n')).toHaveLength(1);
});

test('a link that names no run opens one, which goes on until its verdict', async () => {
  const service = startProcess();
  const url = 'kestrane://pontaj?qa_scenario=x';
  const first = (await open(service, url))!;
  // This reading makes a new id of its own, but an unnamed link with the scenario of the run under
  // way goes on with that run, and the new id is dropped.
  expect(await service.ensureRunForUrl(url, 'qa_route')).toMatchObject({ runId: first.runId });
  await service.completeRun({ status: 'pass', source: 'runner' });
  // After the verdict no run is active, so the id made at this reading is used.
  expect((await open(service, url))!.runId).not.toBe(first.runId);
  expect(await files.list(RUNS)).toHaveLength(2);
});

test('a sign-in link that names a scenario leaves its token nowhere', async () => {
  const service = startProcess();
  await open(service, 'kestrane://login?token=the-secret&scenarioId=x&runId=r');
  // The secret is put into each free-form member of an event: in the path of a link, nested in the
  // details, and as a `token=` pair in the error text.
  const details = { link: 'kestrane://invite/the-secret' };
  await service.emitEvent({
    source: 'test',
    event: 'e',
    url: 'kestrane://invite/the-secret',
    details,
    error: 'token=the-secret',
  });
  const log = await files.readText((await qaRunStore.materializeEventLog('r'))!);
  // The log, the manifest and the stored state each get the link or the event by a separate write,
  // so each is checked.
  const kept = [log, await qaRunStore.readManifest('r'), await keyValue.getItem('@diagnostics_session_state_v2')];
  // Shows that the event did reach the log; an empty log would pass the next check too.
  expect(log).toContain('[REDACTED]');
  expect(JSON.stringify(kept)).not.toContain('the-secret');
});

test.each(['..', '.', '../../x', 'a/b', '%2F..%2F', 'șantier nou'])(
  'the run id %s stays a folder among the runs',
  async (runId) => {
    const service = startProcess();
    // Encoded so that the id arrives as written: `%2F..%2F` travels as `%252F..%252F` and is
    // decoded once.
    await open(service, `kestrane://qa?runId=${encodeURIComponent(runId)}`);
    expect(await files.list(RUNS)).toHaveLength(1);
    const [name] = await files.list(RUNS);
    // One folder alone would not prove enough: `a/b` as two levels also gives one entry, `a`, but
    // that would hold `b` and not the manifest.
    expect(await files.list(`${RUNS}${encodeURIComponent(name!)}`)).toEqual(['manifest.json']);
    expect(await qaRunStore.readManifest(runId)).toMatchObject({ runId });
    // An id of `..` taken literally would have put its manifest here, one level above the runs.
    expect((await files.list(`${RUNS}../`)).filter((one) => one === 'manifest.json')).toEqual([]);
  },
);

test('the 24 runs that began last are kept, and none is removed while a manifest cannot be read', async () => {
  const service = startProcess();
  const now = jest.spyOn(Date, 'now');
  const begin = async (from: number, to: number) => {
    for (let run = from; run <= to; run += 1) {
      // Run number n begins at 1e12 + n, so the order of the starts is the order of the numbers.
      now.mockReturnValue(1e12 + run);
      await open(service, `kestrane://qa?runId=${run}`);
    }
  };
  await begin(1, 24);
  // With the manifest of run 7 unreadable, its start is unknown and nobody can tell which runs are
  // the oldest. All 25 must then stay.
  phone.storage.setFaults([{ store: 'files', operation: 'read', matching: 'qa-runs/7/', effect: 'fail' }]);
  await begin(25, 25);
  expect(await files.list(RUNS)).toHaveLength(25);
  phone.storage.setFaults([]);
  // The next start with readable manifests catches up: of 26 runs the two oldest go, which leaves
  // 3 to 26.
  await begin(26, 26);
  now.mockRestore();
  // Sorted as numbers, since as text `10` would come before `3`.
  expect((await files.list(RUNS)).map(Number).sort((a, b) => a - b)).toEqual(
    Array.from({ length: 24 }, (_, at) => at + 3),
  );
});

test('a core that never answers keeps nobody from the current session', async () => {
  // Neither resolves nor rejects, so only a time limit can end the wait.
  const silent = () => new Promise<never>(() => undefined);
  jest.spyOn(attendanceCoreModule, 'getDiagnosticsRunContext').mockImplementation(silent);
  jest.spyOn(attendanceCoreModule, 'setDiagnosticsRunContext').mockImplementation(silent);
  const service = startProcess();
  // Not awaited: it takes the first turn and sits through the limits for reading and for setting
  // the core's context, while the question below waits behind it.
  void service.ensureRuntimeSession();
  expect(await afterItsTimeLimits(service.getActiveSession())).toMatchObject({ sessionType: 'runtime_window' });
  jest.restoreAllMocks();
});

test('a phone whose storage fails still has its window', async () => {
  phone.storage.setFaults([
    { store: 'files', operation: 'write', effect: 'fail' },
    { store: 'keyValue', operation: 'write', effect: 'fail' },
    { store: 'keyValue', operation: 'read', effect: 'fail' },
  ]);
  const service = startProcess();
  // The failed load and the failed write of the state are both swallowed, and the session is
  // answered from memory.
  expect(await service.ensureRuntimeSession()).toMatchObject({ sessionType: 'runtime_window', trigger: 'app_boot' });
});
