/*
 * Simulates the settings pages that an application sends the worker to. Opening a page covers the
 * application, and then the worker's mood in `permissions.state.worker` decides: the page waits
 * for `leave`, or closes by itself after a short look, with or without the wish granted. Leaving
 * uncovers the application and lets a waiting service call go on. One page is in front at a time,
 * held in `page`.
 */
import type { PermissionName } from '@/platform/permissions/permissions.types';
import type { LockAnswer } from '@/platform/phoneSettings/phoneSettings.types';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Application } from './application';
import type { Keep } from './parts';
import type { Permissions } from './permissions';
import type { SimulatedTime } from './time';

export interface SettingsPage {
  action: string;
  data?: string;
}

const APPLICATION_PAGE = 'android.settings.APPLICATION_DETAILS_SETTINGS';
/**
 * Counted on the simulated clock, so advancing the phone's time can end the visit.
 */
const LOOK_MS = 500;

/** What a worker switches on, whom the application has sent to a page. */
const WISHES: Record<string, (permissions: Permissions) => void> = {
  [APPLICATION_PAGE]({ state, control }) {
    // Only refused permissions are granted; one with another status, such as never asked for,
    // stays as it is.
    for (const [name, status] of Object.entries(state.statuses)) {
      if (status === 'denied') control.set(name as PermissionName, 'granted');
    }
    control.setExactLocation(true);
    control.setPausesUnusedApp(false);
  },
  'android.settings.LOCATION_SOURCE_SETTINGS': ({ control }) => control.setLocationServices(true),
  'android.settings.REQUEST_SCHEDULE_EXACT_ALARM': ({ control }) => control.setExactAlarms(true),
  'android.settings.REQUEST_IGNORE_BATTERY_OPTIMIZATIONS': ({ control }) => control.setBatteryOptimized(false),
  'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS': ({ control }) => control.setBatteryOptimized(false),
};

/** The phone's settings pages, which take the application's place on the screen. */
export function createSettingsPages(
  keep: Keep,
  permissions: Permissions,
  time: SimulatedTime,
  manufacturer: () => string | null,
  application: Pick<Application, 'below' | 'cover'>,
) {
  const lock = keep<LockAnswer>('lock', 'none');
  let page: SettingsPage | null = null;
  let visit: object | null = null;
  let returned = () => {};

  // Serves the timer and the control alike. Whoever waits for the return goes on only after this
  // function has run through, since a promise's continuation comes later; by then the application
  // is uncovered.
  const leave = () => {
    time.clearTimeout(visit);
    page = null;
    returned();
    application.cover(false);
  };
  const show = (action: string, data?: string) => {
    page = { action, data };
    application.cover(true);
    // No timer is set here: the page stays in front until `leave` is called from the controls.
    if (permissions.state.worker === 'ask') return;
    visit = time.setTimeout(() => {
      // The wish comes before `leave`, so an application that looks again on its return sees the
      // new state. An action without a wish changes nothing.
      if (permissions.state.worker === 'granted') WISHES[action]?.(permissions);
      leave();
    }, LOOK_MS);
  };

  const open = (action: string, data?: string) => {
    if (!action.startsWith('android.settings.')) throw new Error(`No activity answers to "${action}"`);
    show(action, data);
  };

  // Call it right after showing the page: the resolver is stored synchronously, before a timer can
  // fire.
  const untilLeft = () =>
    new Promise<void>((back) => {
      returned = back;
    });

  const service: PhoneServices['phoneSettings'] = {
    // Resolves as soon as the page is shown, whereas the two calls below wait until it has been
    // left.
    openApplicationPage: async () => open(APPLICATION_PAGE),
    async openActivity(action, data) {
      open(action, data);
      await untilLeft();
    },
    async openMakersPage(packageName, className) {
      const maker = manufacturer()?.toLowerCase();
      // For the maker "Acme", "com.acme.power" is found and "com.other.power" is not. Without a
      // known maker, no such page exists.
      if (!maker || !packageName.includes(maker))
        throw new Error(`Unable to find activity ${packageName}/${className}`);
      // Goes past `open`, whose demand for the prefix "android.settings." a maker's page can't
      // meet.
      show(`${packageName}/${className}`);
      await untilLeft();
    },
    askForLock: () => application.below(async () => lock.value),
  };
  return {
    service,
    open,
    control: {
      /** The page in front, or null. */
      page: () => page,
      leave,
      lock: () => lock.value,
      /** Whether the screen has a lock, and whether whoever is asked for it can open it. */
      setLock: (answer: LockAnswer) => lock.set(answer),
    },
  };
}
