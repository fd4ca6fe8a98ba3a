/*
 * Supplies the two halves of a scenario that runs in separate processes. tapAndDie makes a tap and
 * kills its own process around the core's command; lookAgain starts anew, reads what the screens
 * say, taps if needed and returns the recorded result. Both open the screen in the same way, and
 * only what the first process left on the phone connects them.
 */
import '@simulator/testing/buildSettings';
import '@simulator/testing/phone';
import { SITE_A, workerConfiguration } from '@simulator/testing/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { visitsInLedger } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerStateRecoveryPartners } from '@/services/sessionAuthority/stateRecoveryService';
import { replaceTimeTrackingPartners, timeTrackingService } from '../timeTrackingService';
import type { TimeTrackingView } from './index';
import type { ManualAction } from './nativeManualCommand';
import { openAttendanceScreen, whatScreensSay } from './testing';

async function openScreen(): Promise<TimeTrackingView> {
  await sessionStoreStarted();
  signIn();
  replaceTimeTrackingPartners({ offlineSyncService });
  registerStateRecoveryPartners(() => ({ offlineSyncService }));
  return (await openAttendanceScreen()).view;
}

const tap = (view: TimeTrackingView, action: ManualAction) =>
  action === 'checkin' ? view.checkIn(SITE_A.id, SITE_A.name) : view.checkOut(undefined, view.store.getState().session);

/** Dies around the command to the core: 0 is right before it, 1 right after its answer. */
export async function tapAndDie(action: ManualAction, deadlyStep: number): Promise<void> {
  await attendanceCoreModule.configure({ ...workerConfiguration([]), privacyPolicy: null }, [SITE_A]);
  const view = await openScreen();
  // A check-out needs a visit to end. This check-in runs before the method is replaced, so it does
  // not kill the process.
  if (action === 'checkout') await tap(view, 'checkin');
  // The real method is kept here, because the replacement has to call it.
  const { submitManualFallback } = attendanceCoreModule;
  // SIGKILL cannot be caught: no finally block and no pending write gets another turn.
  const die = () => process.kill(process.pid, 'SIGKILL');
  Object.assign(attendanceCoreModule, {
    async submitManualFallback(command: Parameters<typeof submitManualFallback>[0]) {
      // At step 0 the core never receives the command. At step 1 it has answered, but the view
      // does not learn of it.
      if (deadlyStep === 0) die();
      await submitManualFallback(command);
      die();
    },
  });
  await tap(view, action);
}

/** The worker looks at the phone, and taps again where it does not show what he wanted. */
export async function lookAgain(action: ManualAction) {
  const view = await openScreen();
  const { isCheckedIn: wasCheckedIn } = await whatScreensSay();
  // After a check-out that was recorded, false equals false and wasDone is true. If the visit is
  // still open, true differs from false and he taps again.
  const wasDone = wasCheckedIn === (action === 'checkin');
  if (!wasDone) await tap(view, action);
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  const { isCheckedIn, at } = await whatScreensSay();
  const operations = (await visitsInLedger()).map((visit) => visit.operations);
  return { wasDone, isHeld: timeTrackingService.isCheckedIn(), isCheckedIn, at, operations };
}
