/*
 * Checks how a run is rebuilt from the lines it left, and when it counts as ended during startup.
 * Plain texts and entries are enough for both; no store is needed.
 */
import { BACKGROUND_WORK_STAGE, endedDuringStartup, readStoredRun, type StartupTraceEntry } from './storedRuns';

const entry = (stage: string, level: StartupTraceEntry['level'] = 'info') => ({ stage, level, ts: 1 });

test('lines that were damaged cost only themselves', () => {
  // A line cut off, two that parse but are no records, one whose entry has no stage, and an empty
  // one: none adds anything.
  const lines = ['{"runId":"run_3_1","isReady":false,"en', 'null', '7', '{"entry":5,"early":null}', ''];
  expect(readStoredRun(lines)).toEqual({ runId: '', isReady: false, entries: [] });
  const readable = JSON.stringify({ runId: 'run_3_1', isReady: true, entry: entry('root_layout_render') });
  expect(readStoredRun([...lines, readable])).toEqual({
    runId: 'run_3_1',
    isReady: true,
    entries: [entry('root_layout_render')],
  });
});

// Background work excuses a run only without a first render and without an error, wherever in the
// run these stand.
test.each([
  ['a start that was cut off', [entry('sentry_init_start')], true],
  ['background work alone', [entry(BACKGROUND_WORK_STAGE)], false],
  ['a screen lost after background work', [entry(BACKGROUND_WORK_STAGE), entry('root_layout_render')], true],
  ['background work after a failed start', [entry('x', 'error'), entry(BACKGROUND_WORK_STAGE)], true],
])('%s', (_, entries, expected) => {
  expect(endedDuringStartup({ runId: '', isReady: false, entries })).toBe(expected);
  // Once a run was ready, its entries no longer matter.
  expect(endedDuringStartup({ runId: '', isReady: true, entries })).toBe(false);
});
