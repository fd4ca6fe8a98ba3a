/*
 * Brings up the application in a fixed order: error reporting, services, background tasks, and the
 * router last. Modules are required only when their step is reached, so one that fails to load is
 * caught and logged with the name of that step. Nearly every step can be replaced through the
 * options, in which case its real module is mostly not loaded at all. An error is logged and
 * thrown on, so the start does not continue half done.
 */
import type { BackgroundTask, BackgroundTasksPort } from '#platform/backgroundTasks';
import type { DevicePort } from '#platform/device';
import { BACKGROUND_WORK_STAGE } from '@/services/foundation/startupCrashLogger/storedRuns';
import type { StartupLogger } from './stage1a';
import { describeGlobalConstructor } from './urlGlobals';

export interface Stage1bOptions {
  startupLogger?: Pick<StartupLogger, 'logStartupStage' | 'logStartupError'>;
  initSentry?: () => void;
  platform?: { os: DevicePort['os']; registerTask: BackgroundTasksPort['register'] };
  connectServices?: () => void;
  attendanceCoreSyncTaskName?: string;
  runAttendanceCoreSyncHeadlessTask?: BackgroundTask;
  registerAttendanceWakeTask?: (onWake: () => void) => Promise<void>;
  importRouterEntry?: () => void;
}

function describeUrlGlobals() {
  return { URL: describeGlobalConstructor('URL'), URLSearchParams: describeGlobalConstructor('URLSearchParams') };
}

function loadPlatform(): NonNullable<Stage1bOptions['platform']> {
  const { device } = require('#platform/device') as typeof import('#platform/device');
  const { backgroundTasks } = require('#platform/backgroundTasks') as typeof import('#platform/backgroundTasks');
  // Wrapped in functions so that both are called on their own objects, and the system is asked
  // only when needed.
  return { os: () => device.os(), registerTask: (name, task) => backgroundTasks.register(name, task) };
}

function loadBackgroundSyncTask() {
  return require('@/services/attendanceCore/backgroundSyncTask') as typeof import('@/services/attendanceCore/backgroundSyncTask');
}

function registerWakeTask(onWake: () => void): Promise<void> {
  const handler =
    require('@/services/notifications/attendanceWakeHandler') as typeof import('@/services/notifications/attendanceWakeHandler');
  return handler.registerAttendanceWakeTask(onWake);
}

function connectAllServices(): void {
  (require('./connectServices') as typeof import('./connectServices')).connectServices();
}

/**
 * Hands the router the function that it asks about each address.
 */
function loadRouterEntry(): void {
  const { screens } = require('#platform/screens') as typeof import('#platform/screens');
  screens.register((require('./routerLinks') as typeof import('./routerLinks')).redirectSystemPath);
}

export function runStage1bAppBootstrap(options: Stage1bOptions = {}): void {
  const logger = options.startupLogger ?? (require('@/services/foundation/startupCrashLogger') as StartupLogger);
  // Names the step under way. It has to be set before the step begins, or a failure would be
  // logged under the one before.
  let stage1bStep = 'module_loaded';
  try {
    logger.logStartupStage('stage1b_module_loaded');

    stage1bStep = 'resolve_sentry';
    const initSentry =
      options.initSentry ?? (require('@/config/sentry') as typeof import('@/config/sentry')).initSentry;
    logger.logStartupStage('sentry_init_start');
    stage1bStep = 'init_sentry';
    initSentry();
    logger.logStartupStage('sentry_init_done');
    // Taken after error reporting has started, to show which URL constructors are in place from
    // then on.
    logger.logStartupStage('stage1b_global_url_snapshot_after_sentry', describeUrlGlobals());

    stage1bStep = 'connect_services';
    // Services are connected before the tasks are registered and the router is loaded, so that
    // neither finds them unconnected.
    (options.connectServices ?? connectAllServices)();

    const noteBackgroundWork = () => logger.logStartupStage(BACKGROUND_WORK_STAGE);
    stage1bStep = 'load_platform';
    const platform = options.platform ?? loadPlatform();
    if (platform.os().name === 'android') {
      stage1bStep = 'attendance_core_headless_register';
      logger.logStartupStage('attendance_core_headless_register_start');
      // Loaded even when the options give both name and function, as either may be missing.
      const task = loadBackgroundSyncTask();
      const taskName = options.attendanceCoreSyncTaskName ?? task.ATTENDANCE_CORE_SYNC_HEADLESS_TASK;
      const runTask = options.runAttendanceCoreSyncHeadlessTask ?? task.runAttendanceCoreSyncHeadlessTask;
      // The note is written when the task runs, not when it is registered, so the log tells a run
      // with background work from one without.
      platform.registerTask(taskName, (data) => {
        noteBackgroundWork();
        return runTask(data);
      });
      logger.logStartupStage('attendance_core_headless_register_done');
    }

    // Not awaited, so the router does not wait for it. A rejected promise is dropped, but an error
    // thrown while the handler is loaded still ends the start.
    stage1bStep = 'attendance_wake_register';
    // A phone that cannot be woken by push messages still records attendance.
    (options.registerAttendanceWakeTask ?? registerWakeTask)(noteBackgroundWork).catch(() => undefined);

    stage1bStep = 'router_entry_import';
    logger.logStartupStage('router_entry_import_start');
    (options.importRouterEntry ?? loadRouterEntry)();
    logger.logStartupStage('router_entry_import_done');
  } catch (error) {
    logger.logStartupError('stage1b_bootstrap_failed', error, {
      bootstrapPhase: 'stage1b',
      stage1bStep,
      ...describeUrlGlobals(),
    });
    // Thrown on to the stage before, which records it too.
    throw error;
  }
}
