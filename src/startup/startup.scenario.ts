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

function readSnapshot() {
  const { getStartupTraceSnapshot } =
    require('../services/startupCrashLogger') as typeof import('../services/startupCrashLogger');
  return getStartupTraceSnapshot();
}

export async function start() {
  require('./headless');
  return readSnapshot();
}

export async function startAndDie(lastLine: string) {
  dieAt((line) => line.includes(lastLine));
  return start();
}

export async function startAndGetReady() {
  await start();
  const logger = require('../services/startupCrashLogger') as typeof import('../services/startupCrashLogger');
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
