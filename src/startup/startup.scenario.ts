import { startupTrail } from '#platform/startupTrail';

// The test reads what is stored, not what is printed.
console.log = console.warn = () => undefined;

function dieAt(isLastLine: (line: string) => boolean): void {
  const { append } = startupTrail;
  startupTrail.append = (line) => {
    append(line);
    if (isLastLine(line)) process.kill(process.pid, 'SIGKILL');
  };
}

/** What the logger of a next process finds, without the rest of a start. */
export async function readSnapshot() {
  const { getStartupTraceSnapshot } =
    require('@/services/foundation/startupCrashLogger') as typeof import('@/services/foundation/startupCrashLogger');
  return getStartupTraceSnapshot();
}

export async function start() {
  require('./entry');
  return readSnapshot();
}

/** Everything but the screens, until the application counts as ready or the time is over. */
export async function startWithoutScreens(limitMs: number) {
  process.env.EXPO_PUBLIC_CONVEX_URL = 'https://backend.invalid';
  require('./headless');
  const until = Date.now() + limitMs;
  for (;;) {
    const snapshot = await readSnapshot();
    if (snapshot.latestRun?.isReady || Date.now() > until) return snapshot;
    await new Promise((look) => setTimeout(look, 20));
  }
}

/** Until the application is ready and has said what became of the mobile agent's storage. */
export async function startWithAgentStorage() {
  for (;;) {
    const { latestRun, recentEntries } = await startWithoutScreens(10_000);
    const outcome = recentEntries.find(({ stage }) => stage.startsWith('mobile_agent_encrypted_storage'));
    if (outcome && latestRun?.isReady) return outcome.stage;
    await new Promise((look) => setTimeout(look, 20));
  }
}

export async function startAndDie(lastLine: string) {
  dieAt((line) => line.includes(lastLine));
  return start();
}

export async function startAndGetReady() {
  await start();
  const logger =
    require('@/services/foundation/startupCrashLogger') as typeof import('@/services/foundation/startupCrashLogger');
  logger.markStartupReady();
  logger.markStartupReady();
  logger.logStartupStage('tabs_layout_mounted');
}

export async function startAndThrow() {
  await start();
  setTimeout(() => {
    throw new Error('screen lost, token=abc123');
  });
  await new Promise(() => undefined);
}

export async function startForBackgroundWork() {
  const { runStage1bAppBootstrap } = require('./stage1b') as typeof import('./stage1b');
  const { backgroundTasks } = require('#platform/backgroundTasks') as typeof import('#platform/backgroundTasks');
  let run: (() => unknown) | null = null;
  backgroundTasks.register = (_, task) => {
    run = () => task({});
  };
  runStage1bAppBootstrap({
    attendanceCoreSyncTaskName: 'sync',
    runAttendanceCoreSyncHeadlessTask: async () => 'synced',
  });
  return (run as (() => unknown) | null)?.();
}

/** A push message starts the process, which has no screen. */
export async function startForPushMessage() {
  const { runStage1bAppBootstrap } = require('./stage1b') as typeof import('./stage1b');
  const { phone } = require('@simulator/testing/phone') as typeof import('@simulator/testing/phone');
  runStage1bAppBootstrap({ importRouterEntry() {} });
  phone.application.setState('background');
  return (await phone.application.wake('ATTENDANCE_WAKE_BACKGROUND_TASK', { type: 'attendance_wake' })) as boolean;
}
