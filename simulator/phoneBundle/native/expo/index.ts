/*
 * Gathers the native modules that the application's JavaScript finds under `expo`, each group
 * built from the same process and, where it needs them, the same object classes. A name asked of
 * `modules` is looked up among the application's own modules first and then in the registry, which
 * prepares a module at its first request and hands out the same one afterwards. Push tasks do not
 * pass through `expo`: their `run` goes back to the caller as `runPushTask`.
 */
import { simulatedRecognitionCore } from '@/platform/simulated/activityRecognitionCore';
import { remoteAttendanceCore } from '@/platform/simulated/attendanceCore';
import { simulatedDocumentPdf } from '@/platform/simulated/documentPdf';
import { countCalls, registryOf } from '../modules';
import type { Members, Process } from '../parts';
import { audioModules } from './audio';
import { cryptoModules } from './crypto';
import { deviceModules } from './device';
import { fileModules } from './files';
import { notificationModules } from './notifications';
import { createExpoObjects } from './objects';
import { positionModules } from './position';
import { sensorModules } from './sensors';
import { sqliteModules } from './sqlite';
import { createTaskManager } from './tasks';

/** Development tools, and what other platforms have. */
const ABSENT = ['ExpoGo', 'NativeModulesProxy'];

export function installExpo(process: Process) {
  const { link } = process;
  const objects = createExpoObjects(process);
  const tasks = createTaskManager(process);
  const modules = {
    ...audioModules(process, objects),
    ...cryptoModules(),
    ...deviceModules(process, objects),
    ...fileModules(process, objects),
    ...notificationModules(process),
    ...positionModules(process),
    ...sensorModules(process),
    ...sqliteModules(process, objects),
    ...tasks.modules,
  };
  // The members become own properties of a fresh `NativeModule`, so a `startObserving` among them
  // hides the empty one of the class. `created` is called last, with that finished object as
  // `this`, and can therefore emit through it.
  const moduleOf = registryOf(modules, ABSENT, process.outside, (members, name) => {
    const module = Object.defineProperties(new objects.NativeModule(), Object.getOwnPropertyDescriptors(members));
    module.__expo_module_name__ = name;
    (members.created as (() => void) | undefined)?.call(module);
    return module as unknown as Members;
  });

  /** They come from outside; the application looks whether they are there, and which members they have. */
  const own: Record<string, object | null> = {
    AttendanceCoreModule: remoteAttendanceCore(() => link).module(),
    ActivityRecognitionCoreModule: simulatedRecognitionCore(() => link).module(),
    DocumentPdf: simulatedDocumentPdf(() => link).module(),
  };
  // The registry counts calls of what it prepares; these modules go past it and are counted here.
  // An entry that is null still answers to `name in own`, so asking for it is not reported as
  // missing.
  for (const module of Object.values(own)) if (module) countCalls(module, process.outside);
  return {
    runPushTask: tasks.run,
    ownModules: Object.keys(own),
    expo: {
      ...objects,
      uuidv4: modules.ExpoCrypto!.randomUUID,
      getViewConfig: () => ({ validAttributes: {}, directEventTypes: {} }),
      reloadAppAsync: () => link.services.updates.reload(),
      modules: new Proxy(
        {},
        { get: (_, name) => (typeof name !== 'string' ? undefined : name in own ? own[name] : moduleOf(name)) },
      ),
    },
  };
}
