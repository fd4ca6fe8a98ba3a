/*
 * Builds one attendance core out of the phone's parts and holds it until it is stopped. The core
 * gets functions for readings such as permissions and battery, so it can ask for the present
 * value, while moves and changes of permission or wall clock are passed on to it as they happen.
 * For an application in another process, its module is split into callable operations and plain
 * state.
 */
import { join } from 'node:path';
import type { AttendanceCoreNativeModule } from '@/platform/attendanceCore/attendanceCore.types';
import type { PhoneServices, PhoneState } from '@/platform/simulated/protocol';
import type { ApplicationHost } from './applicationHost';
import { type AttendanceCore, createAttendanceCore, type Misbehaviour } from './attendanceCore';
import type { Keep } from './parts';
import type { Permissions } from './permissions';
import type { PositionPart } from './position';
import type { SimulatedTime } from './time';

interface Around {
  folder: string;
  time: SimulatedTime;
  permissions: Permissions;
  position: PositionPart;
  apiLevel(): number;
  availableBytes(): number;
  isInFront(): boolean;
  isOnline(): boolean;
  openSettings(action: string): void;
  wake(taskName: string, data: Record<string, unknown>): Promise<unknown>;
}

/** The native attendance core, as this phone carries it. It starts when it is first looked for. */
export function createCoreOnBoard(keep: Keep, host: ApplicationHost, around: Around) {
  const { time, permissions, position } = around;
  const installed = keep('attendanceCore', { isInstalled: true });
  // Null until running builds a core, and again after stop. What uses this variable directly never
  // starts one.
  let core: AttendanceCore | null = null;

  const running = (): AttendanceCore | null => {
    if (!installed.value.isInstalled) return null;
    // Later calls get the same core until stop clears it, so two never work on the one folder at a
    // time.
    core ??= createAttendanceCore({
      folder: join(around.folder, 'attendanceCore'),
      clock: {
        wallClock: () => time.wallClock(),
        elapsedRealtime: () => time.elapsedRealtime(),
        setTimeout: time.setTimeout,
        clearTimeout: time.clearTimeout,
      },
      bootCount: () => time.state.bootCount,
      apiLevel: around.apiLevel,
      availableBytes: around.availableBytes,
      permissions: () => ({
        foreground: permissions.read('locationForeground').status === 'granted',
        background: permissions.read('locationBackground').status === 'granted',
        precise: permissions.state.exactLocation,
        locationServices: permissions.state.locationServices,
      }),
      battery: () => ({
        optimized: permissions.state.batteryOptimized,
        backgroundRestricted: false,
        pausesUnusedApp: permissions.state.pausesUnusedApp,
      }),
      exactAlarms: () => permissions.state.exactAlarms,
      openSettings: around.openSettings,
      measure: position.measure,
      wake: around.wake,
      isInFront: around.isInFront,
      isOnline: around.isOnline,
    });
    return core;
  };
  const stop = () => {
    core?.stop();
    core = null;
  };
  // Registered once for all cores: each listener looks up the current one when it is called, so it
  // reaches the new core after a restart and does nothing while there is none.
  position.onMove((fix) => core?.positionFix(fix));
  permissions.onChange(() => core?.surroundingsChanged());
  time.onWallClockChange(() => core?.surroundingsChanged());

  return {
    running,
    stop,
    // Where the core is not installed, this only stops: running then builds nothing.
    restart() {
      stop();
      running();
    },
    /** The worker sees the screen, and with it the core's last position. */
    cameToFront: () => core?.surroundingsChanged(),
    networkChanged: () => core?.networkChanged(),
    applicationEnded: () => core?.applicationEnded(),
    /** The core for an application in another process. */
    serve(): {
      service: PhoneServices['attendanceCore'];
      state: PhoneState['attendanceCore'];
      release(): void;
    } {
      // This starts the core if need be. Without an installed one, the caller still gets an empty
      // service and a release that it can call.
      const module = running()?.module();
      if (!module) return { service: {}, state: null, release() {} };
      const members = Object.entries(module);
      // Functions go into the service, and the state carries their names beside the values of the
      // other members. Object.entries sees own enumerable members only, so a method inherited from
      // a prototype would be left out.
      const operations = members.filter(([, member]) => typeof member === 'function');
      const listening = module.addListener?.('onAttendancePrivacyChanged', (permission) =>
        host.emit('attendancePrivacyChanged', permission),
      );
      return {
        service: Object.fromEntries(operations) as PhoneServices['attendanceCore'],
        state: {
          constants: Object.fromEntries(members.filter(([, member]) => typeof member !== 'function')),
          operations: operations.map(([name]) => name),
          anchor: core?.serverTimeAnchor() ?? null,
        },
        // Without this, each application served by the same core would leave its listener behind,
        // and one privacy change would be emitted several times.
        release: () => listening?.remove(),
      };
    },
    control: {
      /** A phone whose build came without the core; an application that starts afterwards finds none. */
      setInstalled(isInstalled: boolean) {
        // Installing only stores the fact; the core starts at the next call of running.
        installed.change({ isInstalled });
        if (!isInstalled) stop();
      },
      misbehave: (member: keyof AttendanceCoreNativeModule, how: Misbehaviour | null) =>
        running()?.misbehave(member, how),
      // Asks only a core that already runs, unlike its neighbours, which start one through
      // running.
      uploadsSettled: async () => core?.uploadsSettled(),
      projection: () => running()?.module().getUiProjection(),
      waitingEvidence: (workerId: string) => running()?.waitingEvidence(workerId),
      outbox: () => running()?.module().listUnresolvedAttendanceOutbox(100, null),
    },
  };
}
