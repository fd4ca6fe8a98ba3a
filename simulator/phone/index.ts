import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import applicationConfig from '../../app.json';
import type { AppStateName } from '../../src/platform/appState.types';
import type { CrashEvent } from '../../src/platform/crashReporting.types';
import type { NetworkState } from '../../src/platform/network.types';
import { StorageFaults } from '../../src/platform/node/storageFaults';
import type { HapticEntry, PhoneServices, PhoneState } from '../../src/platform/simulated/protocol';
import type { StorageFault } from '../../src/platform/simulated/storageFault.types';
import { ApplicationHost, type ApplicationProcess, type ApplicationSession } from './applicationHost';
import { Kept } from './kept';
import { createNotifications } from './notifications';
import type { Keep } from './parts';
import { createPermissions } from './permissions';
import { createPosition } from './position';
import { openStorage } from './storage';
import { SimulatedTime, type SimulatedTimeState } from './time';

const KEPT_RECORDS = 200;
const OWN_SCHEMES = /^(https?|tel|mailto|sms|geo):/i;

export interface PhoneOptions {
  /** The phone's storage: everything that it keeps over a restart. */
  folder: string;
}

export type Phone = ReturnType<typeof createPhone>;

/** A phone without a screen: what Android and its services do for the application. */
export function createPhone(options: PhoneOptions) {
  const folder = resolve(options.folder);
  const documentsAddress = `${pathToFileURL(join(folder, 'documents')).href}/`;
  const keep: Keep = (name, initial) => new Kept(join(folder, 'phone', `${name}.json`), initial);
  const time = new SimulatedTime(keep<SimulatedTimeState>('time', { aheadMs: 0, wallErrorMs: 0 }));
  const host = new ApplicationHost();
  let plannedFaults: StorageFault[] = [];
  const storageFaults = new StorageFaults(() => void host.end());

  let appState: AppStateName = 'active';
  const setAppState = (next: AppStateName) => {
    if (next === appState) return;
    appState = next;
    host.push({ appState });
  };

  const permissions = createPermissions(keep);
  const position = createPosition(keep, time, permissions, host);
  const notifications = createNotifications(
    keep,
    time,
    permissions,
    host,
    () => host.isRunning && appState === 'active',
  );

  const network = keep<NetworkState>('network', { isConnected: true, isInternetReachable: true, type: 'wifi' });
  const device = keep<PhoneState['device']>('device', {
    os: { name: 'android', version: '14', apiLevel: 34 },
    hardware: {
      brand: 'google',
      manufacturer: 'Google',
      modelName: 'Simulated phone',
      deviceName: 'Simulated phone',
      totalMemoryBytes: 4 * 1024 ** 3,
    },
    build: {
      applicationName: applicationConfig.expo.name,
      applicationId: applicationConfig.expo.android.package,
      version: applicationConfig.expo.version,
      nativeBuildVersion: String(applicationConfig.expo.android.versionCode),
    },
    update: { isEnabled: false, updateId: null, channel: null, runtimeVersion: null, requestHeaders: {} },
    configurationExtras: [applicationConfig.expo.extra],
    environment: {},
    languages: ['ro'],
  });
  const crashes = keep<CrashEvent[]>('crashReports', []);
  const haptics: HapticEntry[] = [];
  const openedLinks: string[] = [];
  const pushTasks = keep<string[]>('pushTasks', []);
  let launchLink: string | null = null;
  let settingsPage: { action: string; data?: string } | null = null;

  const openSettings = async (action: string, data?: string) => {
    if (!action.startsWith('android.settings.')) throw new Error(`No activity answers to "${action}"`);
    settingsPage = { action, data };
    setAppState('background');
  };

  const services = {
    permissions: permissions.service,
    location: position.service,
    notifications: notifications.service,
    phoneSettings: {
      openApplicationPage: () => openSettings('android.settings.APPLICATION_DETAILS_SETTINGS'),
      openActivity: openSettings,
    },
    links: {
      initialUrl: async () => launchLink,
      canOpen: async (url) => OWN_SCHEMES.test(url),
      async open(url) {
        if (!OWN_SCHEMES.test(url)) throw new Error(`Could not open URL '${url}': No Activity found to handle Intent`);
        openedLinks.push(url);
      },
    },
    updates: {
      check: async () => ({ isAvailable: false }),
      fetch: async () => ({ isNew: false }),
      async reload() {
        await host.end();
      },
    },
    network: { fetch: async () => network.value },
    application: {
      async registerPushTask(name) {
        pushTasks.set([...new Set([...pushTasks.value, name])]);
      },
      async setVisible(visible) {
        setAppState(visible ? 'active' : 'background');
      },
    },
    records: {
      async crash(event) {
        crashes.set([...crashes.value, event].slice(-KEPT_RECORDS));
      },
      async haptic(entry) {
        haptics.push(entry);
        if (haptics.length > KEPT_RECORDS) haptics.shift();
      },
    },
  } satisfies Partial<PhoneServices>;

  const state = (): Omit<PhoneState, 'startupTrail'> => ({
    time: time.state,
    appState,
    network: network.value,
    device: device.value,
    folders: { databases: join(folder, 'databases'), documents: documentsAddress },
    storageFaults: plannedFaults,
  });
  time.onChange(() => host.push({ time: time.state }));

  return {
    attach(process: ApplicationProcess): ApplicationSession {
      appState = process.hasScreen ? 'active' : 'background';
      const storage = openStorage(folder, storageFaults);
      return host.attach(process, {
        services: { ...services, ...storage.services },
        state: { ...state(), startupTrail: storage.previousRuns },
        async release() {
          position.endWatches();
          await storage.end();
        },
      });
    },

    /** What a worker, the surroundings or a tester do to the phone. */
    control: {
      time: {
        now: () => time.now(),
        advance: (ms: number) => time.advance(ms),
        setWallError: (ms: number) => time.setWallError(ms),
      },
      permissions: permissions.control,
      position: position.control,
      notifications: notifications.control,
      network: {
        state: () => network.value,
        set(next: Partial<NetworkState>) {
          network.change(next);
          host.push({ network: network.value });
        },
        disconnect() {
          this.set({ isConnected: false, isInternetReachable: false, type: 'none' });
        },
        connect() {
          this.set({ isConnected: true, isInternetReachable: true, type: 'wifi' });
        },
      },
      device: {
        state: () => device.value,
        set(next: Partial<PhoneState['device']>) {
          device.change(next);
          host.push({ device: device.value });
        },
      },
      application: {
        state: () => appState,
        setState: setAppState,
        openLink(url: string) {
          if (host.isRunning) host.emit('link', url);
          else launchLink = url;
          setAppState('active');
        },
        /** Runs work of the application by name, as the native side does. */
        wake: (name: string, data: Record<string, unknown> = {}) => host.ask('runTask', { name, data }),
        kill: () => host.end(),
      },
      settings: {
        /** The settings page in front, or null. */
        page: () => settingsPage,
        leave() {
          settingsPage = null;
          setAppState('active');
        },
      },
      records: {
        crashReports: () => crashes.value,
        haptics: () => [...haptics],
        openedLinks: () => [...openedLinks],
      },
      storage: {
        setFaults(faults: StorageFault[]) {
          plannedFaults = faults;
          storageFaults.set(faults);
          host.push({ storageFaults: faults });
        },
      },
    },
  };
}
