/*
 * Furnishes the global object on which the application's bundle runs, with its modules, renderer,
 * timers and clock. `install` has to finish before the bundle runs, and `start` comes after it,
 * since it calls what the bundle has registered. Work that goes into the application passes
 * through `enter`, which drops it once the process is ending and reports its errors. `tasks` ties
 * background work to the timers: they may run while the application is active or an entry is left
 * there.
 */
import { followPhone } from '@/platform/simulated/followPhone';
import { PhoneLink } from '@/platform/simulated/phoneLink';
import { simulatedClock as clock } from '@/platform/simulated/time';
import { decode, encode } from '@/platform/simulated/wire';
import { setPageToRomaniaTime } from '@/platform/web/timeZone';
import { installExpo } from './expo';
import { nothing, type Outside, type Process } from './parts';
import { createReactNative } from './reactNative';
import { createRenderer, SURFACE } from './renderer';
import { createTimers } from './timers';

interface ErrorReports {
  reportFatalError(error: unknown): void;
}
interface Callables {
  RCTDeviceEventEmitter: { emit(event: string, data: unknown): void };
  AppRegistry: {
    runApplication(name: string, settings: object): void;
    startHeadlessTask(id: number, name: string, data: unknown): void;
  };
}
type World = typeof globalThis & { ErrorUtils?: ErrorReports };

export type Application = Awaited<ReturnType<typeof install>>;

/** Date and clocks as the application knows them: those of the simulated phone. */
function ownDate(EngineDate: DateConstructor): DateConstructor {
  // `new Date()` takes the simulated time, while `new Date(0)` keeps its argument. `Date()`
  // without `new` gives the present as text, as the language has it. Passing `kind` on keeps
  // subclasses of Date what they are.
  return new Proxy(EngineDate, {
    construct: (target, parts, kind) => Reflect.construct(target, parts.length > 0 ? parts : [clock.now()], kind),
    apply: () => new EngineDate(clock.now()).toString(),
    get: (target, name) => (name === 'now' ? clock.now : Reflect.get(target, name)),
  });
}

type Define = (evaluate: (...scope: unknown[]) => void, ...rest: unknown[]) => void;

/** The bundle sets this function, and then hands it all its modules, of which each is evaluated when it is first needed. */
function countModules(world: World, outside: Outside): void {
  let define: Define;
  // `define` is read only when a module is handed over, so this wrapper can exist before the
  // bundle has set its function. The count rises when a module is evaluated, not when it is
  // defined.
  const counting: Define = (evaluate, ...rest) =>
    define(
      (...scope) => {
        outside.count('modules');
        evaluate(...scope);
      },
      ...rest,
    );
  // Whoever reads `__d` gets the counting function, also after the bundle has set its own.
  Object.defineProperty(world, '__d', {
    get: () => counting,
    set(given: Define) {
      define = given;
    },
  });
}

/** The native half of an Android application, in an engine that has nothing but the language. `world` is what it shows. */
export async function install(world: World, outside: Outside) {
  const link = new PhoneLink((message) => outside.send(encode(message)), decode(outside.state), true);
  followPhone(link);
  const receive = (message: string) => link.receive(decode(message));
  // Listening starts before the first wait below, so that messages sent in the meantime reach the
  // link.
  outside.listen(receive);

  const enter: Process['enter'] =
    (work) =>
    (...args) => {
      // After the end, late callbacks do nothing and answer undefined, so callers cannot count on
      // a result.
      if (outside.ending.aborted) return undefined;
      try {
        return work(...args);
      } catch (error) {
        // Until `ErrorUtils` is there, an error goes on to the caller; later it is reported and
        // the call answers undefined.
        if (!world.ErrorUtils) throw error;
        world.ErrorUtils.reportFatalError(error);
        return undefined;
      }
    };
  const callables = new Map<string, () => unknown>();
  // The name must have been registered already. What was registered is a function that gives the
  // object, and it is called at each use.
  const callable = <Name extends keyof Callables>(name: Name) => callables.get(name)!() as Callables[Name];
  const emit = enter((event: string, data?: unknown) => {
    // Nobody can have listened before.
    if (callables.has('RCTDeviceEventEmitter')) callable('RCTDeviceEventEmitter').emit(event, data);
  });

  const tasks = new Map<number, () => void>();
  // The condition is a function because both the state and the number of tasks change while timers
  // wait.
  const timers = createTimers(clock, () => link.state.appState === 'active' || tasks.size > 0);
  link.onState('appState', (state) => state === 'active' && timers.resume());
  const launch = {
    url: await link.services.links.initialUrl(),
    tap: await link.services.notifications.launchTap(),
  };
  const process: Process = { outside, link, launch, clock, timers, enter, emit };
  const renderer = createRenderer(process);
  const { expo, ownModules, runPushTask } = installExpo(process);
  const moduleOf = createReactNative(process, ownModules, (id) => tasks.get(id)?.());

  let lastTask = 0;
  /** Android lets timers run as long as one of its tasks does. */
  const during = async <Answer>(work: (id: number) => Promise<Answer>): Promise<Answer> => {
    lastTask += 1;
    const id = lastTask;
    // The entry alone lets timers run, and so comes before `resume`. `runHeadlessTask` later puts
    // its real ending under the same id.
    tasks.set(id, nothing);
    timers.resume();
    try {
      return await work(id);
    } finally {
      // Taken out after a failure too; an entry left behind would let timers run on in the
      // background.
      tasks.delete(id);
    }
  };
  const runHeadlessTask = (id: number, name: string, data: unknown) =>
    new Promise<void>((finished, fail) => {
      // True only during the call below. An ending that comes within it therefore fails the
      // promise, and one that comes later fulfils it.
      let isStarting = true;
      // Only a task that nobody has registered ends at once.
      tasks.set(id, () => (isStarting ? fail(new Error(`No task registered for key ${name}`)) : finished()));
      enter(() => callable('AppRegistry').startHeadlessTask(id, name, data))();
      isStarting = false;
    });
  /**
   * For a push, Expo's task manager has a headless task of its own run meanwhile, and ends that with the push: timers go on
   * as long as the JavaScript has not ended it before.
   */
  const runPush = async (name: string, data: unknown) => {
    lastTask += 1;
    const id = lastTask;
    // If JavaScript ends the headless task first, the entry goes then, and removing it again below
    // does no harm.
    tasks.set(id, () => tasks.delete(id));
    timers.resume();
    enter(() => callable('AppRegistry').startHeadlessTask(id, 'expo-task-manager', {}))();
    try {
      // A push task that gives undefined is answered with null, as other tasks are.
      return (await runPushTask(name, data)) ?? null;
    } finally {
      tasks.delete(id);
    }
  };
  // Arguments after the delay are kept for the run: `setTimeout(f, 50, 1, 2)` calls `f(1, 2)`,
  // within `enter`.
  const timing =
    (start: (run: () => void, delayMs?: number) => number) =>
    (run: (...args: unknown[]) => void, delayMs?: number, ...args: unknown[]) =>
      start(
        enter(() => run(...args)),
        delayMs,
      );

  setPageToRomaniaTime(world);
  // Has to be in place before the bundle sets `__d`, or its modules would go uncounted.
  countModules(world, outside);
  Object.assign(world, {
    window: world,
    global: world,
    self: world,
    Date: ownDate(world.Date),
    TextEncoder: class {
      encode(text = '') {
        // Copied into a plain Uint8Array, so that the application does not get a Buffer with its
        // additional methods.
        return new Uint8Array(Buffer.from(text));
      }
    },
    atob: (text: string) => atob(text),
    btoa: (text: string) => btoa(text),
    HermesInternal: { hasPromise: () => true },
    RN$Bridgeless: true,
    // Keeps only the function that makes the object; nothing is made at registration.
    RN$registerCallableModule: (name: string, make: () => unknown) => callables.set(name, make),
    RN$LegacyInterop_UIManager_getConstants: () => ({}),
    RN$LegacyInterop_UIManager_getConstantsForViewManager: () => ({ NativeProps: {}, Commands: {} }),
    RN$LegacyInterop_UIManager_getDefaultEventTypes: () => ({}),
    __nativeComponentRegistry__hasComponent: () => true,
    __turboModuleProxy: moduleOf,
    nativeModuleProxy: new Proxy({}, { get: (_, name) => (typeof name === 'string' ? moduleOf(name) : undefined) }),
    nativeFabricUIManager: renderer.uiManager,
    nativePerformanceNow: clock.monotonic,
    nativeLoggingHook: outside.log,
    expo,
    setTimeout: timing(timers.setTimeout),
    setInterval: timing(timers.setInterval),
    clearTimeout: timers.clear,
    clearInterval: timers.clear,
    requestAnimationFrame: (run: (now: number) => void) => timers.requestFrame(enter(run)),
    cancelAnimationFrame: timers.clear,
  });

  return {
    /** Once the bundle has run: shows its screens, if the process has any, and takes work. */
    start(hasScreen: boolean) {
      // A process without a screen skips this and still takes tasks.
      if (hasScreen) {
        const settings = { rootTag: SURFACE, initialProps: {}, fabric: true };
        enter(() => callable('AppRegistry').runApplication('main', settings))();
      }
      // Tasks are answered only from here on, when the bundle has had its chance to register
      // `AppRegistry`.
      link.answer('runTask', ({ name, data }) =>
        outside.isPushTask(name)
          ? runPush(name, data)
          : during(async (id) => {
              await runHeadlessTask(id, name, data);
              return null;
            }),
      );
    },
    screen: renderer.screen,
  };
}
