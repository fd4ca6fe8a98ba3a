/*
 * Plays a tap whose process is killed around the command to the core, and the restart after it, in
 * which the worker taps again if needed. The two halves run in different processes on one phone
 * folder, so what passes between them is what was stored there. Each start signs in, registers the
 * partners and takes in what the core has before anything is tapped.
 */
import '../../../simulator/testing/buildSettings';
import '../../../simulator/testing/phone';
import { SITE_A, WORKER, workerConfiguration } from '../../../simulator/testing/attendanceCore';
import { attendanceCoreModule } from '../attendanceCore';
import { sessionStoreStarted, signIn } from '../attendanceCore/testing';
import { visitsInLedger } from '../offlineSync/nativeRoad/testing';
import { offlineSyncService } from '../offlineSyncService';
import { registerStateRecoveryPartners } from '../stateRecoveryService';
import { registerTimeTrackingPartners, TimeTrackingService } from '.';

export type Action = 'checkIn' | 'checkOut';

async function startApplication(): Promise<TimeTrackingService> {
  await sessionStoreStarted();
  signIn();
  registerTimeTrackingPartners({ offlineSyncService });
  registerStateRecoveryPartners({ offlineSyncService });
  const service = new TimeTrackingService();
  await service.initialize();
  await takeInWhatTheCoreHas(service);
  return service;
}

async function takeInWhatTheCoreHas(service: TimeTrackingService): Promise<void> {
  // The order matters: the core's outbox goes into the local store first, so that the session the
  // service then rereads can show what the core did before the kill.
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  await service.refreshActiveSessionFromStorage();
}

const tap = (service: TimeTrackingService, action: Action) =>
  action === 'checkIn' ? service.checkIn(SITE_A.id, SITE_A.name, WORKER.workerId) : service.checkOut();

/** Dies around the command to the core: 0 is right before it, 1 right after its answer. */
export async function tapAndDie(action: Action, deadlyStep: number): Promise<void> {
  const configuration = workerConfiguration([]);
  await attendanceCoreModule.configure({ ...configuration, privacyPolicy: null }, [SITE_A]);
  const service = await startApplication();
  // A check-out needs an open visit. It is made before the command is replaced below, or the kill
  // would strike at this check-in.
  if (action === 'checkOut') {
    await tap(service, 'checkIn');
    await takeInWhatTheCoreHas(service);
  }
  const { submitManualFallback } = attendanceCoreModule;
  // SIGKILL cannot be caught, so no finally block or exit handler gets to tidy up.
  const die = () => process.kill(process.pid, 'SIGKILL');
  Object.assign(attendanceCoreModule, {
    async submitManualFallback(command: Parameters<typeof submitManualFallback>[0]) {
      // At step 0 the core is not given the command; at step 1 it has answered, but the service
      // does not hear of it.
      if (deadlyStep === 0) die();
      await submitManualFallback(command);
      die();
    },
  });
  await tap(service, action);
}

/** The worker looks at the phone, and taps again where it does not show what he wanted. */
export async function startAgain(action: Action) {
  const service = await startApplication();
  // For 'checkOut' the right side is false, so a phone that shows nobody checked in counts as
  // done.
  const wasDone = service.isCheckedIn() === (action === 'checkIn');
  if (!wasDone) {
    await tap(service, action);
    await takeInWhatTheCoreHas(service);
  }
  const operations = (await visitsInLedger()).map((visit) => visit.operations);
  return { wasDone, isCheckedIn: service.isCheckedIn(), operations };
}
