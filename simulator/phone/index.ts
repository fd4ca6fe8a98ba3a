import { join, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { NetworkState } from '@/platform/network/network.types';
import { folderAddress } from '@/platform/node/fileStore';
import { StorageFaults } from '@/platform/node/storageFaults';
import type { PhoneState } from '@/platform/simulated/protocol';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { createActivityCore } from './activityCore';
import { createApplication } from './application';
import { ApplicationHost, type ApplicationProcess, type ApplicationSession } from './applicationHost';
import { listBackupFiles } from './backupFiles';
import { createBattery } from './battery';
import { createCamera } from './camera';
import { createCoreOnBoard } from './coreOnBoard';
import { deviceFacts } from './deviceFacts';
import { createDocumentPdf } from './documentPdf';
import { createHandsets } from './handsets';
import { Kept } from './kept';
import { createMapPacks } from './mapPacks';
import { createMotion } from './motion';
import { createNfc } from './nfc';
import { createNotifications } from './notifications';
import type { Keep } from './parts';
import { createPermissions } from './permissions';
import { createPosition } from './position';
import { createRecords } from './records';
import { createRoom } from './room';
import { createSavedFiles } from './savedFiles';
import { createSettingsPages } from './settingsPages';
import { createShareSheet } from './shareSheet';
import { openStorage } from './storage';
import { SimulatedTime } from './time';

export interface PhoneOptions {
  /** The phone's storage: everything that it keeps over a restart. */
  folder: string;
  /** The instant at which a new phone is switched on; the present one when absent. */
  startsAt?: number;
  /** Starts the application for background work while it is closed. Without it such work fails then. */
  startApplication?(): Promise<void>;
}

/** Longer than the core waits between two looks: a skip ends with a fresh position. */
const WATCHED_END_MS = 75_000;

export type Phone = ReturnType<typeof createPhone>;
/** What a worker, the surroundings or a tester do to the phone. */
export type PhoneControl = Phone['control'];

/** What Android and its services do for the application. All of it outlives the application's process. */
export function createPhone({ folder: givenFolder, startsAt, startApplication }: PhoneOptions) {
  const folder = resolve(givenFolder);
  const keep: Keep = (name, initial) => new Kept(join(folder, 'phone', `${name}.json`), initial);
  const time = new SimulatedTime(keep, startsAt);
  const host = new ApplicationHost();
  const application = createApplication(keep, time, host, startApplication);
  const permissions = createPermissions(keep, application);
  const camera = createCamera(keep, folder, time, permissions, application);
  const battery = createBattery(keep, host);
  const room = createRoom(keep, folder);
  const shareSheet = createShareSheet();
  const savedFiles = createSavedFiles(keep, folder, application);
  const documentPdf = createDocumentPdf(keep, folder, host);
  const screenReader = keep('screenReader', false);
  const motion = createMotion(keep, time, permissions, host);
  const activityCore = createActivityCore(keep, folder, time, host);
  const position = createPosition(keep, time, permissions, host, motion);
  const notifications = createNotifications(
    keep,
    time,
    permissions,
    host,
    application,
    () => network.value.isConnected !== false,
  );
  const settingsPages = createSettingsPages(keep, permissions, time, () => device().hardware.manufacturer, application);
  const nfc = createNfc(keep, time, settingsPages.open);
  const records = createRecords(keep);
  const network = keep<NetworkState>('network', {
    isConnected: true,
    isInternetReachable: true,
    type: 'wifi',
    isExpensive: false,
  });
  const mapPacks = createMapPacks(folder, keep, () => network.value.isConnected !== false);
  const changedFacts = keep<Partial<PhoneState['device']>>('device', {});
  const device = () => ({ ...deviceFacts(), ...changedFacts.value });
  let leftToSkip = () => 0;
  const core = createCoreOnBoard(keep, host, {
    folder,
    time,
    permissions,
    position,
    apiLevel: () => device().os.apiLevel ?? 0,
    availableBytes: room.availableBytes,
    openSettings: settingsPages.open,
    wake: application.wake,
    isOnline: () => network.value.isConnected !== false && network.value.isInternetReachable !== false,
    // Nobody sees the screen while hours are skipped, and each look is one more step for the application to follow.
    isInFront: () => application.isInFront && leftToSkip() < WATCHED_END_MS,
  });
  const storageFaults = new StorageFaults(() => void host.end());
  let plannedFaults: StorageFault[] = [];

  time.onChange(() => host.push({ time: time.state }));
  application.onReturn(core.cameToFront);
  const setNetwork = (next: Partial<NetworkState>) => {
    // Another kind of connection has its own price: mobile data is expensive unless said otherwise.
    network.change(next.type ? { isExpensive: next.type === 'cellular', ...next } : next);
    host.push({ network: network.value });
    mapPacks.networkChanged();
    core.networkChanged();
  };

  const services = {
    ...application.services,
    permissions: permissions.service,
    camera: camera.service,
    battery: battery.service,
    nfc: nfc.service,
    storage: room.service,
    share: shareSheet.service,
    savedFiles: savedFiles.service,
    documentPdf: documentPdf.service,
    screenReader: { isOn: async () => screenReader.value },
    location: position.service,
    notifications: notifications.service,
    phoneSettings: settingsPages.service,
    records: records.service,
    activityRecognitionCore: activityCore.service,
    mapPacks: mapPacks.service,
    network: { fetch: async () => network.value },
    updates: {
      check: async () => ({ isAvailable: false }),
      fetch: async () => ({ isNew: false }),
      reload: () => host.endJavaScript(),
    },
  };

  return {
    /** The core's own module, for an application in this process. */
    attendanceCore: () => core.running()?.module() ?? null,

    /** The worker's own documents, for an application in this process. */
    savedFiles: savedFiles.files,

    /** To be told when the simulated time was moved. */
    onTimeMoved: (listener: () => void) => time.onChange(listener),

    /** Starts what runs on a phone that is switched on, application or not. */
    switchOn: () => void core.running(),

    /** Makes room for the next one, which may start in the same process. */
    endRunningApplication: () => host.endRunning(),

    async switchOff() {
      await host.end();
      notifications.switchOff();
      mapPacks.switchOff();
      core.stop();
    },

    attach(process: ApplicationProcess): ApplicationSession {
      application.started(process.hasScreen);
      const storage = openStorage(folder, storageFaults);
      const served = process.isElsewhere ? core.serve() : null;
      const state: PhoneState = {
        time: time.state,
        hasPdfModule: documentPdf.control.isInstalled(),
        appState: application.state,
        network: network.value,
        motion: motion.state(),
        device: device(),
        folders: {
          databases: join(folder, 'databases'),
          documents: folderAddress(join(folder, 'documents')),
          cache: folderAddress(join(folder, 'cache')),
        },
        startupTrail: storage.previousRuns,
        storageFaults: plannedFaults,
        attendanceCore: served?.state ?? null,
        hasActivityRecognitionCore: activityCore.isInstalled(),
      };
      const session = host.attach(process, {
        services: { ...services, ...storage.services, attendanceCore: served?.service ?? {} },
        state,
        release() {
          if (process.hasScreen) notifications.screenEnded(false);
          permissions.closeQuestions();
          position.endWatches();
          nfc.applicationEnded();
          documentPdf.applicationEnded();
          core.applicationEnded();
          served?.release();
        },
        closeStorage() {
          if (process.hasScreen) notifications.screenEnded(true);
          return storage.end();
        },
      });
      // Not before the application has been welcomed: the core may have news for it at once.
      if (process.hasScreen) queueMicrotask(core.cameToFront);
      return session;
    },

    control: {
      time: {
        now: () => time.now(),
        state: () => time.state,
        /** Lets time pass: whatever comes due on the way happens at its own time, background work included. */
        async advance(ms: number) {
          const left = time.countDown(Math.round(ms));
          leftToSkip = left;
          await application.settled();
          // The end is reached by a step, never by waiting: only a step fires at once what is due by then.
          for (let isOver = Math.round(ms) <= 0; !isOver; ) {
            const [rest, untilDue] = [Math.max(1, Math.ceil(left())), time.nextDueIn()];
            isOver = rest <= untilDue;
            time.step(Math.min(rest, untilDue), !isOver);
            await nextTurn();
            await application.settled();
          }
        },
        setWallError: (ms: number) => time.setWallError(ms),
      },
      permissions: permissions.control,
      camera: camera.control,
      battery: battery.control,
      nfc: nfc.control,
      share: shareSheet.control,
      savedFiles: savedFiles.control,
      documentPdf: documentPdf.control,
      screenReader: {
        isOn: () => screenReader.value,
        set(isOn: boolean) {
          screenReader.set(isOn);
          host.emit('screenReaderChanged', isOn);
        },
      },
      position: position.control,
      motion: motion.control,
      notifications: {
        ...notifications.control,
        /**
         * A push message. While the application is not in front, Android shows one with a title by itself, and holds
         * back what has no high priority for as long as the phone sleeps: here nobody wakes it.
         */
        async push(message: { title?: string; body?: string; data?: Record<string, unknown>; priority?: 'high' }) {
          if (notifications.control.state().isPushGivenUp) return;
          const { title = '', body = '', data = {}, priority } = message;
          const { isInFront } = application;
          if (title || isInFront) {
            await notifications.service.post({ content: { title, body, data }, trigger: { type: 'now' } });
          }
          if (isInFront || (!title && priority === 'high')) await application.deliverPush(data);
        },
      },
      settings: settingsPages.control,
      application: application.control,
      attendanceCore: core.control,
      activityCore: activityCore.control,
      mapPacks: mapPacks.control,
      records: { ...records.control, openedLinks: application.openedLinks },
      network: {
        state: () => network.value,
        set: setNetwork,
        disconnect: () => setNetwork({ isConnected: false, isInternetReachable: false, type: 'none' }),
        connect: () => setNetwork({ isConnected: true, isInternetReachable: true, type: 'wifi' }),
      },
      device: {
        state: device,
        set(next: Partial<PhoneState['device']>) {
          changedFacts.change(next);
          host.push({ device: device() });
        },
        /** Switches the phone off and on again. */
        async restart() {
          await host.end();
          time.switchOn();
          core.restart();
        },
      },
      handsets: createHandsets(keep, folder, async (change) => {
        await host.end();
        core.stop();
        change();
        time.switchOn();
        core.restart();
      }),
      storage: {
        ...room.control,
        backupFiles: () => listBackupFiles(folder),
        setFaults(faults: StorageFault[]) {
          plannedFaults = faults;
          storageFaults.set(faults);
          host.push({ storageFaults: faults });
        },
      },
    },
  };
}
