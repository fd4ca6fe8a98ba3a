import { join } from 'node:path';
import type { AttendanceCoreNativeModule } from '@/platform/attendanceCore/attendanceCore.types';
import type { Position } from '@/platform/location/location.types';
import type { ServerTimeAnchor } from '@/platform/simulated/clockReading';
import { Attendance } from './attendance';
import { BackgroundSync } from './backgroundSync';
import { HeldConfiguration } from './configuration';
import { Continuations } from './continuations';
import { DeviceKey } from './deviceKey';
import { Evidence } from './evidence';
import { IntegrityChain } from './integrity';
import { Journal } from './journal';
import { Lookout } from './lookout';
import { ManualCommands } from './manualCommands';
import { attendanceMembers } from './members/attendanceMembers';
import { diagnosticMembers } from './members/diagnosticMembers';
import { evidenceMembers } from './members/evidenceMembers';
import { recoveryMembers } from './members/recoveryMembers';
import { systemMembers } from './members/systemMembers';
import { type Misbehaviour, type Misbehaviours, withMisbehaviours } from './misbehaviour';
import { AttendanceOutbox } from './outbox';
import type { CoreParts } from './parts';
import { Reconciliation } from './reconciliation';
import { Recovery } from './recovery';
import { Sensing } from './sensing';
import type { Surroundings } from './surroundings';
import { TrustedTime } from './trustedTime';

export { SYNC_TASK } from './backgroundSync';
export type { Misbehaviour } from './misbehaviour';
export type { PermissionsOfCore, Surroundings } from './surroundings';

export interface AttendanceCore {
  /** The native module "AttendanceCoreModule", as an application finds it that starts now. */
  module(): AttendanceCoreNativeModule;
  /** A fix of the phone's location provider; what the core may not look at leaves no trace in it. */
  positionFix(position: Position): void;
  /** With it, `readClocks` answers the clock members at once for an application in another process. */
  serverTimeAnchor(): ServerTimeAnchor | null;
  /** Permissions, location services or the phone's clocks have changed. */
  surroundingsChanged(): void;
  networkChanged(): void;
  /** Resolves when the recovery upload that is under way has ended, well or badly. */
  uploadsSettled(): Promise<void>;
  /** The application's process is gone: what it had claimed is free again. */
  applicationEnded(): void;
  /** How many rows of a worker each evidence queue holds. */
  waitingEvidence(workerId: string): ReturnType<Evidence['countsOf']>;
  /** Makes one member of the module misbehave, or behave again. */
  misbehave(member: keyof AttendanceCoreNativeModule, how: Misbehaviour | null): void;
  /** Ends the core's own process. Its state stays in its folder. */
  stop(): void;
}

/** Decides attendance from the phone's position alone, and keeps it until the application has taken it over. */
export function createAttendanceCore(surroundings: Surroundings): AttendanceCore {
  const journal = new Journal(join(surroundings.folder, 'core.journal'));
  const key = new DeviceKey(join(surroundings.folder, 'device.key'));
  const time = new TrustedTime(surroundings, journal);
  const configuration = new HeldConfiguration(journal);
  const outbox = new AttendanceOutbox(surroundings, journal);
  const attendance = new Attendance(journal, time, outbox, new IntegrityChain(journal, key));
  const sensing = new Sensing(journal, surroundings, configuration, time, attendance);
  const evidence = new Evidence(journal, time);
  const recovery = new Recovery({ surroundings, journal, time, outbox, attendance }, key);
  const continuations = new Continuations(configuration, time, attendance, sensing);
  const backgroundSync = new BackgroundSync(surroundings, () => outbox.unresolved().length > 0);
  const isHeld = () => recovery.holds.isHeld();
  const lookout = new Lookout(
    { surroundings, journal, configuration, time, attendance, sensing, evidence, isHeld },
    () => {
      backgroundSync.request('attendance_recorded');
      recovery.upload.request();
    },
  );
  const core: CoreParts = {
    surroundings,
    journal,
    time,
    configuration,
    outbox,
    attendance,
    sensing,
    evidence,
    lookout,
    commands: new ManualCommands(journal, configuration, time, attendance, continuations, isHeld),
    reconciliation: new Reconciliation(journal, configuration, time, attendance, outbox),
    continuations,
    backgroundSync,
    recovery,
  };
  const members: AttendanceCoreNativeModule = {
    ...attendanceMembers(core),
    ...diagnosticMembers(core),
    ...evidenceMembers(core),
    ...systemMembers(core),
    ...recoveryMembers(core),
  };
  let misbehaviours: Misbehaviours = {};

  // Whoever held claims when this process ended is gone as well.
  outbox.releaseClaims();
  lookout.look();
  backgroundSync.start();
  recovery.upload.request();

  return {
    module: () => withMisbehaviours(members, () => misbehaviours, surroundings.clock),
    positionFix: (position) => lookout.positionFix(position),
    serverTimeAnchor: () => time.getAnchor(),
    surroundingsChanged: () => lookout.look(),
    networkChanged: () => recovery.upload.request(),
    uploadsSettled: () => recovery.upload.settled(),
    applicationEnded: () => outbox.releaseClaims(),
    waitingEvidence: (workerId) => evidence.countsOf(workerId),
    misbehave(member, how) {
      misbehaviours = { ...misbehaviours, [member]: how ?? undefined };
    },
    stop() {
      lookout.stop();
      backgroundSync.stop();
      recovery.upload.stop();
    },
  };
}
