/*
 * Nests the three bootstrap stages as a real start does: stage 0 gets a loader for stage 1a, and
 * stage 1a one for stage 1b, so an error thrown innermost travels outwards through them all.
 * Whatever reaches the logger lands in one array in the order of the calls, so a test can compare
 * whole sequences. What the logger does not receive is looked up in the bootstrap trace. Both the
 * array and the trace outlive a test and are emptied before each one.
 */
import { consumeBootstrapTrace, getBootstrapTraceSnapshot, recordBootstrapError } from './bootstrapTrace';
import { runStage0Bootstrap } from './stage0';
import { runStage1aBootstrap } from './stage1a';
import { runStage1bAppBootstrap, type Stage1bOptions } from './stage1b';

const records: [stage: string, ...rest: unknown[]][] = [];
const stages = () => records.map(([stage]) => stage);
const startupLogger = {
  // The details stay in second place even when they are undefined, so an error is found at index
  // 2.
  logStartupStage: (stage: string, details?: object) => void records.push([stage, details]),
  logStartupError: (stage: string, error: unknown, details?: object) => void records.push([stage, details, error]),
  installStartupCrashHandlers: () => void records.push(['handlers installed']),
  dumpPreviousRunIfUnclean: () => void records.push(['previous run dumped']),
};

const registered = jest.fn();
/**
 * Rejects on purpose: the first test still expects the router entry to load after this
 * registration has failed.
 */
const registerAttendanceWakeTask = jest.fn(() => Promise.reject(new Error('no push messages here')));
const platformOf = (name: 'android' | 'ios') => ({
  os: () => ({ name, version: null, apiLevel: null }),
  registerTask: registered,
});

function start(options: Stage1bOptions) {
  runStage0Bootstrap(() => ({
    runStage1aBootstrap: () =>
      runStage1aBootstrap({
        startupLogger,
        loadStage1b: () => ({
          // Later spreads win: what stage 1a hands over replaces these defaults, and the options
          // of a test replace both.
          runStage1bAppBootstrap: (given) =>
            runStage1bAppBootstrap({
              initSentry() {},
              connectServices() {},
              platform: platformOf('android'),
              attendanceCoreSyncTaskName: 'AttendanceCoreSyncTask',
              runAttendanceCoreSyncHeadlessTask: async () => 'done',
              registerAttendanceWakeTask,
              importRouterEntry() {},
              ...given,
              ...options,
            }),
        }),
      }),
  }));
}

beforeEach(() => {
  records.length = 0;
  registered.mockClear();
  consumeBootstrapTrace();
  for (const level of ['log', 'warn', 'error'] as const) jest.spyOn(console, level).mockImplementation();
});

test('Android registers the background work before the screens are loaded, iOS registers none', async () => {
  // The expectations run inside the import itself, which is what proves the order. Placed after
  // the start they would pass even if the registrations came last.
  const importRouterEntry = jest.fn(() => {
    expect(registered).toHaveBeenCalledTimes(1);
    expect(registerAttendanceWakeTask).toHaveBeenCalledTimes(1);
  });
  start({ importRouterEntry });
  expect(importRouterEntry).toHaveBeenCalled();
  // The registered function is run by hand here, after the start has returned. That is why
  // 'background_work_started' closes the list below.
  const [name, run] = registered.mock.calls[0]!;
  expect([name, await run({})]).toEqual(['AttendanceCoreSyncTask', 'done']);
  expect(stages()).toEqual([
    'index_module_loaded',
    'stage0_bootstrap_start',
    'startup_native_url_guard',
    'stage0_stage1a_require_start',
    'stage1a_logger_ready',
    'stage0_trace_flush_done',
    'handlers installed',
    'previous run dumped',
    'stage1b_module_loaded',
    'sentry_init_start',
    'sentry_init_done',
    'stage1b_global_url_snapshot_after_sentry',
    'attendance_core_headless_register_start',
    'attendance_core_headless_register_done',
    'router_entry_import_start',
    'router_entry_import_done',
    'background_work_started',
  ]);
  // Recorded after stage 1a had already passed the trace on to the logger, so this stage stays in
  // the trace and is absent from the records above.
  expect(getBootstrapTraceSnapshot().map(({ stage }) => stage)).toEqual(['stage0_stage1a_require_done']);

  registered.mockClear();
  start({ platform: platformOf('ios') });
  expect(registered).not.toHaveBeenCalled();
});

test('a failure is recorded by every stage it passes, and goes on to the phone', () => {
  const failure = new Error('no screens');
  const importRouterEntry = () => {
    throw failure;
  };
  expect(() => start({ importRouterEntry })).toThrow(failure);
  // The innermost stage reports first. Both records carry the same error object, and stage 1b adds
  // the step it was in and the state of the URL globals.
  expect(records.slice(-2)).toEqual([
    [
      'stage1b_bootstrap_failed',
      {
        bootstrapPhase: 'stage1b',
        stage1bStep: 'router_entry_import',
        URL: expect.objectContaining({ hasOwnProperty: true, configurable: false, valueType: 'function' }),
        URLSearchParams: expect.objectContaining({ configurable: false }),
      },
      failure,
    ],
    ['stage1a_bootstrap_failed', { bootstrapPhase: 'stage1a' }, failure],
  ]);
  // An array given to toMatchObject must also match in length, so nothing but these two failures
  // is left in the trace. The stage 'stage0_stage1a_require_done' is not reached when the loading
  // throws.
  expect(getBootstrapTraceSnapshot()).toMatchObject([
    { stage: 'stage1a_bootstrap_failed', errorMessage: 'no screens' },
    { stage: 'stage0_bootstrap_failed', level: 'error' },
  ]);
});

// Columns: what is thrown, then the message and the name in the trace. A value that is no Error is
// named 'NonError' and turned into text, so undefined becomes 'null' and an object its JSON.
test.each([
  ['', '', 'NonError'],
  [undefined, 'null', 'NonError'],
  [{ code: 5 }, '{"code":5}', 'NonError'],
  [new TypeError(''), 'Unknown error', 'TypeError'],
])('the thrown value %p is kept and repeated to the logger', (thrown, errorMessage, errorName) => {
  recordBootstrapError('early_failure', thrown);
  expect(getBootstrapTraceSnapshot()[0]).toMatchObject({ errorMessage, errorName });
  // Stage 0 does not run here, so the early failure is the first thing that stage 1a repeats to
  // the logger.
  runStage1aBootstrap({ startupLogger, loadStage1b: () => ({ runStage1bAppBootstrap() {} }) });
  const [stage, , error] = records[0]!;
  expect(stage).toBe('early_failure');
  // An empty message gives way to the stage name: the thrown '' reaches the logger as
  // 'early_failure'.
  expect(error).toMatchObject({ name: errorName, message: errorMessage || 'early_failure' });
});
