import type { PermissionAnswer, PermissionName, PermissionsPort } from '../../src/platform/permissions.types';
import type { Keep } from './parts';

type Status = PermissionAnswer['status'];

interface PermissionsState {
  statuses: Record<PermissionName, Status>;
  refusals: Partial<Record<PermissionName, number>>;
  exactLocation: boolean;
  locationServices: boolean;
  /** How the worker answers when the application asks. */
  answers: 'granted' | 'denied';
}

const REFUSALS_BEFORE_SILENCE = 2;

export function createPermissions(keep: Keep) {
  const kept = keep<PermissionsState>('permissions', {
    statuses: {
      locationForeground: 'undetermined',
      locationBackground: 'undetermined',
      activityRecognition: 'undetermined',
      notifications: 'undetermined',
      camera: 'undetermined',
      mediaLibrary: 'undetermined',
      microphone: 'undetermined',
    },
    refusals: {},
    exactLocation: true,
    locationServices: true,
    answers: 'granted',
  });

  const set = (name: PermissionName, status: Status) => {
    const statuses = { ...kept.value.statuses, [name]: status };
    if (name === 'locationForeground' && status !== 'granted') statuses.locationBackground = status;
    kept.change({ statuses });
  };
  const read = (name: PermissionName): PermissionAnswer => {
    const { statuses, refusals, exactLocation } = kept.value;
    const status = statuses[name];
    const answer: PermissionAnswer = {
      status,
      canAskAgain: status === 'granted' || (refusals[name] ?? 0) < REFUSALS_BEFORE_SILENCE,
    };
    if (!name.startsWith('location')) return answer;
    return { ...answer, accuracy: status !== 'granted' ? 'none' : exactLocation ? 'fine' : 'coarse' };
  };

  const service: PermissionsPort = {
    get: async (name) => read(name),
    async request(name) {
      const present = read(name);
      if (present.status === 'granted' || !present.canAskAgain) return present;
      // Android does not offer "all the time" to an application that may not see the position at all.
      if (name === 'locationBackground' && read('locationForeground').status !== 'granted') return present;
      if (kept.value.answers === 'denied') {
        kept.change({ refusals: { ...kept.value.refusals, [name]: (kept.value.refusals[name] ?? 0) + 1 } });
      }
      set(name, kept.value.answers);
      return read(name);
    },
    locationServicesEnabled: async () => kept.value.locationServices,
  };

  return {
    service,
    read,
    get locationServices() {
      return kept.value.locationServices;
    },
    control: {
      state: () => kept.value,
      set,
      setExactLocation: (exactLocation: boolean) => kept.change({ exactLocation }),
      setLocationServices: (locationServices: boolean) => kept.change({ locationServices }),
      answerRequestsWith: (answers: 'granted' | 'denied') => kept.change({ answers }),
    },
  };
}

export type Permissions = ReturnType<typeof createPermissions>;
