/*
 * Runs the application in processes of their own, each over a folder that holds what the phone has
 * stored. One process starts and is killed, throws or gets ready. A later process over the same
 * folder then reports what it finds about that run, so the folder is the link between the two.
 * Tests that must not see each other's runs take a new folder.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';

/**
 * The scenario is named by its path and imported here as a type alone, so its code does not run in
 * the test process.
 */
const application = phoneProcesses<typeof import('./startup.scenario')>(require.resolve('./startup.scenario'));

/**
 * Ends a start right after the given text was written to the trail. Expecting SIGKILL makes sure
 * that the text did turn up, since a start that never wrote it would not kill itself.
 */
async function die(folder: string, ...args: Parameters<typeof import('./startup.scenario').startAndDie>) {
  const process = await application.start(folder, 'startAndDie', args);
  expect(await process.ended).toBe('SIGKILL');
}

/**
 * The order counts: a full start is compared with the whole list, and a start that died with the
 * part up to its last stage.
 */
const STAGES = [
  'index_module_loaded',
  'stage0_bootstrap_start',
  'startup_native_url_guard',
  'stage0_stage1a_require_start',
  'stage1a_logger_ready',
  'stage0_trace_flush_done',
  'stage1b_module_loaded',
  'sentry_init_start',
  'sentry_init_done',
  'stage1b_global_url_snapshot_after_sentry',
  'attendance_core_headless_register_start',
  'attendance_core_headless_register_done',
  'router_entry_import_start',
  'router_entry_import_done',
];

test('a start records every stage, in order, and what stage 0 knew', async () => {
  const { recentEntries, latestRun, previousUncleanRun } = await application.run(newTemporaryPhoneFolder(), 'start');
  expect(recentEntries.map(({ stage }) => stage)).toEqual(STAGES);
  // Index 2 is 'startup_native_url_guard'. Stage 0 recorded its details before there was a logger,
  // so finding them here shows that they survive being handed over. The process already has both
  // URL classes, hence 'existing_global'.
  expect(recentEntries[2]!.details).toMatchObject({
    bootstrapPhase: 'stage0',
    source: 'existing_global',
    applied: true,
  });
  expect(latestRun?.lastStage).toBe('router_entry_import_done');
  expect(previousUncleanRun).toBeNull();
});

test('without screens the same services start in the same order', async () => {
  // After 10 seconds the scenario returns its snapshot even if the application is not ready, and a
  // list cut short then fails the comparison below.
  const { recentEntries } = await application.run(newTemporaryPhoneFolder(), 'startWithoutScreens', 10_000);
  // That storage opens beside the start, and is ready whenever it is.
  const inOrder = recentEntries.filter(({ stage }) => stage !== 'mobile_agent_encrypted_storage_ready');
  expect(inOrder.map(({ stage }) => stage)).toEqual([
    ...STAGES,
    'native_attendance_core_available_at_cold_start',
    'root_layout_nav_mounted',
    'root_layout_nav_state_change',
    'startup_initial_url_resolved',
    'root_layout_nav_state_change',
    'root_layout_ready_to_render_stack',
  ]);
});

test('the application gets ready beside a mobile agent file that it cannot open, and leaves the file alone', async () => {
  const folder = newTemporaryPhoneFolder();
  const file = join(folder, 'databases/mobile_agent_v1.db');
  // Plain ASCII, so the 8192 characters are as many bytes, and reading them back as UTF-8 compares
  // the whole file.
  const unreadable = 'x'.repeat(8192);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, unreadable);
  // The scenario returns once the storage has reported and the application is ready, so this one
  // value proves both.
  expect(await application.run(folder, 'startWithAgentStorage')).toBe('mobile_agent_encrypted_storage_failed');
  expect(readFileSync(file, 'utf8')).toBe(unreadable);
});

// These cases run side by side, so each needs its own folder. For 'startup_native_url_guard', the
// third stage, the expected entries are slice(0, 3): the stages up to and including the one that
// was last written.
test.concurrent.each(STAGES)('the next start names %s when the process died there', async (stage) => {
  const folder = newTemporaryPhoneFolder();
  await die(folder, `"stage":"${stage}"`);
  const { previousUncleanRun, recentEntries } = await application.run(folder, 'readSnapshot');
  expect(previousUncleanRun).toMatchObject({ lastStage: stage, isReady: false });
  expect(recentEntries.map((entry) => entry.stage)).toEqual(STAGES.slice(0, STAGES.indexOf(stage) + 1));
});

test('a death while the logger repeats the first stages hides none of them', async () => {
  const folder = newTemporaryPhoneFolder();
  // The prefix "entry" picks the line in which the logger repeats the stage, not the earlier line
  // of stage 0 itself. By then 'stage1a_logger_ready' is already in the trail, so it must stay the
  // last stage although the repetition has got no further than the second.
  await die(folder, '"entry":{"stage":"stage0_bootstrap_start"');
  const { previousUncleanRun } = await application.run(folder, 'readSnapshot');
  expect(previousUncleanRun?.lastStage).toBe('stage1a_logger_ready');
});

test('a run that got ready is clean, also for the start after an unclean one', async () => {
  const folder = newTemporaryPhoneFolder();
  // Three processes share the folder: one dies, one gets ready, one looks. The last must judge the
  // run just before it and not dig up the older death.
  await die(folder, '"stage":"sentry_init_start"');
  await application.run(folder, 'startAndGetReady');
  const { previousUncleanRun, recentEntries } = await application.run(folder, 'readSnapshot');
  expect(previousUncleanRun).toBeNull();
  expect(recentEntries.map(({ stage }) => stage)).toContain('tabs_layout_mounted');
});

test('a run woken for background work alone is no failed start', async () => {
  const folder = newTemporaryPhoneFolder();
  // Neither of these runs becomes ready, which would otherwise look like a start that failed. Each
  // is followed by its own look at the folder, so one cannot hide the other.
  expect(await application.run(folder, 'startForBackgroundWork')).toBe('synced');
  expect((await application.run(folder, 'readSnapshot')).previousUncleanRun).toBeNull();
  expect(await application.run(folder, 'startForPushMessage')).toBe(true);
  expect((await application.run(folder, 'readSnapshot')).previousUncleanRun).toBeNull();
});

test('an error that nobody caught is the last thing a run tells, without its secrets', async () => {
  const folder = newTemporaryPhoneFolder();
  const process = await application.start(folder, 'startAndThrow', []);
  await process.ended;
  const { previousUncleanRun, recentEntries } = await application.run(folder, 'readSnapshot');
  expect(previousUncleanRun?.lastStage).toBe('uncaught_error');
  // Looks for the last entry of level error, whose message keeps its wording while the value after
  // 'token=' is replaced.
  const error = recentEntries.findLast(({ level }) => level === 'error');
  expect(error?.errorMessage).toBe('screen lost, token=[REDACTED]');
  // Searches the entries as a whole, so the value may not survive in any other field either.
  expect(JSON.stringify(recentEntries)).not.toContain('abc123');
});
