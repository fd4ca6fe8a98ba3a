import { setTimeout as wait } from 'node:timers/promises';
import type { AppStateName } from '@/platform/appState/appState.types';
import type { PhoneServices } from '@/platform/simulated/protocol';
import { singleFlight } from '@/utils/async';
import applicationConfig from '../../app.json';
import type { ApplicationHost } from './applicationHost';
import { createMainActivity } from './mainActivity';
import type { Keep } from './parts';
import type { SimulatedTime } from './time';

const OWN_LINK = new RegExp(`^${applicationConfig.expo.scheme}:`, 'i');
const LINKS_OF_OTHERS = /^(https?|tel|mailto|sms|geo|market):/i;
/** Android stops work that has not ended by then. */
const LONGEST_WORK_MS = 600_000;
/**
 * Work that itself waits for time to pass would never end. So moving the time waits for it until the application has
 * answered so many questions, not for a while: a busy machine slows those as it slows the work.
 */
const PATIENCE_IN_LOOKS = 800;
const LOOK_AGAIN_MS = 2;
const KEPT_LINKS = 200;
/** A process that was started for background work alone is ended when it has had none for so long. */
const IDLE_LIMIT_MS = 30_000;
/** One without JavaScript costs little, and is kept for longer. */
const EMPTY_LIMIT_MS = 600_000;
/** The JavaScript that a push has started is ended so long after the push's last task, whatever else it is doing. */
const AFTER_PUSH_MS = 2_000;

/** When the application runs, is in front, and is started: by the worker, by a link, or by the phone for its work. */
export function createApplication(
  keep: Keep,
  time: SimulatedTime,
  host: ApplicationHost,
  startWithoutScreen: (() => Promise<void>) | undefined,
) {
  const pushTasks = keep<string[]>('pushTasks', []);
  const openedLinks = keep<string[]>('openedLinks', []);
  let state: AppStateName = 'background';
  let whenInFront: () => void = () => undefined;
  let isVisible = false;
  let isCovered = false;
  const activity = createMainActivity(keep);
  let isLibraryBound = false;
  let openOverIt = new Set<object>();
  let stateBelow: AppStateName = 'active';
  let idle: object | null = null;
  let runningPushes = 0;
  let isStartedByPush = false;
  const work = new Set<Promise<unknown>>();
  const slowWork = new WeakSet<Promise<unknown>>();

  const setState = (next: AppStateName) => {
    if (next === state) return;
    state = next;
    host.push({ appState: state });
    if (state === 'active') whenInFront();
  };
  const look = () => setState(isVisible && !isCovered ? 'active' : 'background');
  const bringToFront = () => {
    isCovered = false;
    setState('active');
  };
  const startForWork =
    startWithoutScreen &&
    singleFlight(async () => {
      isStartedByPush = false;
      await startWithoutScreen();
    });
  const endWhenIdle = (limitMs = IDLE_LIMIT_MS) => {
    time.clearTimeout(idle);
    idle = time.setTimeout(() => {
      if (work.size === 0 && !host.hasScreen) void host.end();
    }, limitMs);
  };

  const runTask = async (name: string, data: Record<string, unknown>): Promise<unknown> => {
    if (!host.isRunning) {
      const start = startForWork?.();
      isStartedByPush ||= runningPushes > 0;
      await start;
    }
    let limit: object | null = null;
    const stopped = new Promise((_, fail) => {
      limit = time.setTimeout(() => fail(new Error(`"${name}" took too long`)), LONGEST_WORK_MS);
    });
    try {
      return await Promise.race([host.ask('runTask', { name, data }), stopped]);
    } finally {
      time.clearTimeout(limit);
    }
  };
  /** Runs one of the application's tasks, in the process that is there or in a new one without a screen. */
  const wake = async (name: string, data: Record<string, unknown> = {}): Promise<unknown> => {
    const run = runTask(name, data);
    work.add(run);
    try {
      return await run;
    } finally {
      work.delete(run);
      if (!host.hasScreen) endWhenIdle();
    }
  };

  const endAfterPush = () => {
    if (!isStartedByPush || runningPushes > 0 || host.hasScreen) return;
    void host.endJavaScript();
    endWhenIdle(EMPTY_LIMIT_MS);
  };

  /** Opens a link of the application's own; it starts the application where that is closed. */
  const openLink = (url: string) => {
    if (host.hasScreen) {
      activity.onNewIntent(url);
      host.emit('link', url);
    } else {
      activity.openWith(url);
    }
    bringToFront();
  };

  return {
    services: {
      links: {
        initialUrl: async () => activity.link,
        canOpen: async (url) => OWN_LINK.test(url) || LINKS_OF_OTHERS.test(url),
        async open(url) {
          if (OWN_LINK.test(url)) return openLink(url);
          if (!LINKS_OF_OTHERS.test(url)) {
            throw new Error(`Could not open URL '${url}': No Activity found to handle Intent`);
          }
          openedLinks.set([...openedLinks.value, url].slice(-KEPT_LINKS));
        },
      },
      application: {
        async registerPushTask(name) {
          pushTasks.set([...new Set([...pushTasks.value, name])]);
        },
        async setVisible(next) {
          isVisible = next;
          look();
        },
      },
    } satisfies Partial<PhoneServices>,

    get state() {
      return state;
    },
    get isInFront() {
      return host.isRunning && state === 'active';
    },
    /** For the one who has to know when the worker returns to the running application. */
    onReturn(listener: () => void) {
      whenInFront = listener;
    },
    bringToFront,
    /** Whether something else of the phone takes the application's place on the screen. */
    cover(next: boolean) {
      isCovered = next;
      look();
    },
    /** The camera, the gallery and Android's questions have activities of their own: the application is not in front. */
    async below<Answer>(use: () => Promise<Answer>): Promise<Answer> {
      const [own, open] = [{}, openOverIt];
      if (open.size === 0) stateBelow = state;
      open.add(own);
      setState('background');
      try {
        return await use();
      } finally {
        open.delete(own);
        // Another process may have started meanwhile.
        if (open === openOverIt && open.size === 0) setState(stateBelow);
      }
    },
    /** For the camera and the gallery: their library opens them from the activity that it found at the start. */
    assertLibraryIsBound() {
      if (!isLibraryBound) throw new Error('Attempting to launch an unregistered ActivityResultLauncher');
    },
    wake,
    /** Resolves when the work that the phone has started is done and all requests are answered, or it takes too long. */
    async settled() {
      const fresh = [...work].filter((run) => !slowWork.has(run));
      for (let looks = 0; looks < PATIENCE_IN_LOOKS; ) {
        const awaitsAnswers = host.isRunning && (await host.ask('awaitsAnswers', null).catch(() => false));
        if (!awaitsAnswers && !fresh.some((run) => work.has(run))) break;
        // One that still starts has no say yet.
        if (host.isRunning) looks += 1;
        await wait(LOOK_AGAIN_MS, null, { ref: false });
      }
      for (const run of fresh) slowWork.add(run);
    },
    started(hasScreen: boolean) {
      if (hasScreen) activity.start();
      isLibraryBound = hasScreen;
      openOverIt = new Set();
      isVisible = hasScreen;
      isCovered = false;
      state = hasScreen ? 'active' : 'background';
    },
    /** Hands a push message to the tasks that asked for it. */
    async deliverPush(data: Record<string, unknown>) {
      runningPushes += 1;
      await Promise.allSettled(pushTasks.value.map((name) => wake(name, data)));
      runningPushes -= 1;
      time.setTimeout(endAfterPush, AFTER_PUSH_MS);
    },

    control: {
      state: () => state,
      setState,
      /** Android makes the activity anew at once, for a change that it does not take up by itself. */
      remakeActivity() {
        isLibraryBound = false;
      },
      isRunning: () => host.isRunning,
      isPushTask: (name: string) => pushTasks.value.includes(name),
      hasScreen: () => host.hasScreen,
      /** As long as it answers the same number, nothing is under way. Null while an answer or work is still due. */
      async progress(): Promise<number | null> {
        if (work.size > 0) return null;
        if (!host.isRunning) return 0;
        const waits = [host.ask('awaitsAnswers', null), host.ask('isReconnecting', null)];
        return (await Promise.all(waits).catch(() => [true])).includes(true) ? null : host.asked;
      },
      openLink,
      /** Answers whether the application took the key. If it did not, the worker leaves it. */
      async pressBack() {
        if (!host.hasScreen || state !== 'active') return false;
        const isTaken = await host.ask('backKey', null);
        if (!isTaken) setState('background');
        return isTaken;
      },
      wake,
      kill: () => host.end(),
    },
    openedLinks: () => openedLinks.value,
  };
}

export type Application = ReturnType<typeof createApplication>;
