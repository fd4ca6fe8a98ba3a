/*
 * Checks the journal of runtime events from recording to reading back, on the simulated phone's
 * files. Events wait in memory, a timer or a flush writes them as chunks, and a new instance,
 * standing for the next process, reads those chunks again. The folder is removed and the journal
 * replaced before each test.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { RuntimeDiagnosticsService } from './runtimeDiagnosticsService';

const FOLDER = `${files.documentsDirectory()}diagnostics/runtime-events/`;

let journal: RuntimeDiagnosticsService;
/**
 * Looks up `journal` at each call, so it follows a test that puts a new instance in its place.
 */
const record = (event: string | number, more = {}) => journal.record({ source: 'test', event: String(event), ...more });
const recordMany = (count: number) => Array.from({ length: count }, (_, at) => record(at + 1));
const recent = async (filter = {}) => (await journal.getRecent(filter)).map(({ event }) => event);

beforeEach(async () => {
  phone.storage.setFaults([]);
  await files.remove(FOLDER);
  journal = new RuntimeDiagnosticsService();
});

test('recording touches no file; a burst is written once, when it has been quiet for a while', async () => {
  // Only the timers are faked. The three left out stay real, so that asynchronous file work can
  // still go on.
  jest.useFakeTimers({ doNotFake: ['nextTick', 'setImmediate', 'queueMicrotask'] });
  const write = jest.spyOn(files, 'writeText');
  const touched = (['exists', 'list', 'readText', 'makeDirectory'] as const).map((name) => jest.spyOn(files, name));
  recordMany(401);
  // One millisecond short of the delay of 1200.
  jest.advanceTimersByTime(1199);
  for (const call of [write, ...touched]) expect(call).not.toHaveBeenCalled();
  jest.advanceTimersByTime(1);
  jest.useRealTimers();
  await journal.flush('test');
  // The chunk, and what it was folded into.
  expect(write).toHaveBeenCalledTimes(2);
  jest.restoreAllMocks();
  // The limit lies above what was recorded, so the cut to 400 comes from the stored log: of 401
  // events the first has gone.
  const kept = await recent({ limit: 1000 });
  expect([kept.length, kept[0], kept.at(-1)]).toEqual([400, '2', '401']);
});

test('the next process reads what came before, without the secrets and without a spoilt line', async () => {
  record('link', { details: { rawUrl: 'kestrane://invite/abc123', token: 'abc123' }, routeId: '/invite/abc123' });
  await journal.flush('test');
  // Half a JSON object, as an interrupted write would leave it. It has to be skipped without
  // costing the events of other chunks.
  await files.writeText(`${FOLDER}runtime_0.jsonl`, '{"event":"cut of\n');
  journal = new RuntimeDiagnosticsService();
  record('later', { runId: 'run', sessionId: 'session' });
  const [link, later] = await journal.getRecent();
  expect(link).toMatchObject({ details: { rawUrl: 'kestrane://invite/[REDACTED]', token: '[REDACTED]' } });
  expect(JSON.stringify(link)).not.toContain('abc123');
  expect(later).toMatchObject({ event: 'later', severity: 'info', runId: 'run' });
  // A limit of 0 is raised to 1, so the newest event still comes.
  expect([await recent({ runId: 'run' }), await recent({ sessionId: 'other' }), await recent({ limit: 0 })]).toEqual([
    ['later'],
    [],
    ['later'],
  ]);
});

test.each(['read', 'write'] as const)('files without %s access cost new events only', async (operation) => {
  record('earlier');
  await journal.flush('test');
  phone.storage.setFaults([{ store: 'files', operation, effect: 'fail' }]);
  record('lost');
  await journal.flush('test');
  phone.storage.setFaults([]);
  record('new');
  await journal.flush('test');
  // Whether `lost` survives is left open, as it may differ between the two faults. What came
  // before and after must be there, in order.
  expect((await recent()).filter((event) => event !== 'lost')).toEqual(['earlier', 'new']);
});
