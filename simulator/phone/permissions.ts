/*
 * Plays Android's permissions: it keeps a status and a count of refusals for them, along with some
 * settings of the device, and works out what a request leads to. A request that may still be asked
 * runs below the application, and its decision comes from the preset `worker` or from a question
 * that waits for `answerQuestion`. `read` derives its answer from the kept state each time, and
 * `change` tells the listeners after the state is in place.
 */
import type { PermissionAnswer, PermissionName, PermissionsPort } from '@/platform/permissions/permissions.types';
import type { Application } from './application';
import type { Keep } from './parts';

type Status = PermissionAnswer['status'];
type Decision = 'granted' | 'denied';

interface PermissionsState {
  statuses: Record<PermissionName, Status>;
  refusals: Partial<Record<PermissionName, number>>;
  /** It was allowed "only this time": Android says that it may not be asked for any more, and asks all the same. */
  takenBack?: PermissionName;
  exactLocation: boolean;
  locationServices: boolean;
  exactAlarms: boolean;
  batteryOptimized: boolean;
  /** Android takes the permissions back from an application that nobody opens for months. */
  pausesUnusedApp: boolean;
  /** How the worker answers when the application asks; "ask" leaves the question open for whoever plays him. */
  worker: Decision | 'ask';
}

/**
 * After one refusal the application may ask again; after the second, `request` returns the present
 * answer without a dialog.
 */
const REFUSALS_BEFORE_SILENCE = 2;

/** What the worker allows the application. */
export function createPermissions(keep: Keep, application: Pick<Application, 'below'>) {
  const kept = keep<PermissionsState>('permissions', {
    statuses: {
      locationForeground: 'undetermined',
      locationBackground: 'undetermined',
      activityRecognition: 'undetermined',
      notifications: 'undetermined',
      camera: 'undetermined',
      microphone: 'undetermined',
    },
    refusals: {},
    exactLocation: true,
    locationServices: true,
    exactAlarms: false,
    batteryOptimized: true,
    pausesUnusedApp: true,
    worker: 'granted',
  });
  const listeners = new Set<() => void>();
  let questions: { name: PermissionName; decide(decision: Decision): void }[] = [];

  const change = (fields: Partial<PermissionsState>) => {
    kept.change(fields);
    for (const listener of listeners) listener();
  };
  const set = (name: PermissionName, status: Status) => {
    const statuses = { ...kept.value.statuses, [name]: status };
    // The background position rests on the foreground one, so both lose their grant together and
    // end with the same status.
    if (name === 'locationForeground' && status !== 'granted') statuses.locationBackground = status;
    const { [name]: _, ...others } = kept.value.refusals;
    // Going back to 'undetermined' forgets the refusals of this permission, while 'granted' and
    // 'denied' leave the count alone. The mark in `takenBack` is cleared whichever permission is
    // set.
    change({ statuses, takenBack: undefined, ...(status === 'undetermined' && { refusals: others }) });
  };
  const isSilent = (name: PermissionName) => (kept.value.refusals[name] ?? 0) >= REFUSALS_BEFORE_SILENCE;
  const read = (name: PermissionName): PermissionAnswer => {
    const { statuses, takenBack, exactLocation } = kept.value;
    const status = statuses[name];
    const answer: PermissionAnswer = {
      status,
      canAskAgain: status === 'granted' || (takenBack !== name && !isSilent(name)),
    };
    if (!name.startsWith('location')) return answer;
    return { ...answer, accuracy: status !== 'granted' ? 'none' : exactLocation ? 'fine' : 'coarse' };
  };
  const askWorker = async (name: PermissionName): Promise<Decision> => {
    const { worker } = kept.value;
    // With 'ask' the promise stays open until its question is shifted off the queue and decided.
    return worker === 'ask' ? new Promise((decide) => questions.push({ name, decide })) : worker;
  };

  const service: PermissionsPort = {
    get: async (name) => read(name),
    async request(name) {
      const present = read(name);
      // Looks at `isSilent` and not at `canAskAgain`, which would also hold back a permission that
      // was taken back.
      if (present.status === 'granted' || isSilent(name)) return present;
      // Android does not offer "all the time" to an application that may not see the position at all.
      if (name === 'locationBackground' && read('locationForeground').status !== 'granted') return present;
      return application.below(async () => {
        const decision = await askWorker(name);
        if (decision === 'denied') {
          // Written with `kept.change`, which does not tell the listeners. They hear of it once,
          // from `set` below, when count and status agree.
          kept.change({ refusals: { ...kept.value.refusals, [name]: (kept.value.refusals[name] ?? 0) + 1 } });
        }
        set(name, decision);
        // Read after the decision is stored, so a second refusal already comes back with
        // `canAskAgain` false.
        return read(name);
      });
    },
    locationServicesEnabled: async () => kept.value.locationServices,
  };

  return {
    service,
    read,
    change,
    get state() {
      return kept.value;
    },
    onChange(listener: () => void) {
      listeners.add(listener);
    },
    /** The dialogs go with the application that opened them. */
    closeQuestions() {
      // Nothing is decided here: a request that was waiting for one of these questions stays
      // unanswered for good.
      questions = [];
    },
    control: {
      state: () => ({ ...kept.value, questions: questions.map(({ name }) => name) }),
      set,
      takeBack(name: PermissionName) {
        set(name, 'denied');
        // Has to follow `set`, which clears the mark. No refusal is counted, so `request` still
        // opens a dialog unless earlier refusals forbid it.
        change({ takenBack: name });
      },
      setExactLocation: (exactLocation: boolean) => change({ exactLocation }),
      setLocationServices: (locationServices: boolean) => change({ locationServices }),
      setExactAlarms: (exactAlarms: boolean) => change({ exactAlarms }),
      setBatteryOptimized: (batteryOptimized: boolean) => change({ batteryOptimized }),
      setPausesUnusedApp: (pausesUnusedApp: boolean) => change({ pausesUnusedApp }),
      answerRequestsWith: (worker: PermissionsState['worker']) => change({ worker }),
      /** Decides the oldest open question. */
      answerQuestion: (decision: Decision) => questions.shift()?.decide(decision),
    },
  };
}

export type Permissions = ReturnType<typeof createPermissions>;
