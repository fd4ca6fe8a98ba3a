import '@simulator/testing/buildSettings';
import { MINUTE, SITE_A, WORKER, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { camera } from '#platform/camera';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { submitNativeAuthorityCheckIn, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { visitsInLedger } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerStateRecoveryPartners } from '@/services/sessionAuthority/stateRecoveryService';
import { pendingSubmissionsService } from '@/services/submissions';
import { replaceTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService';
import { TimeTrackingView } from '@/services/timeTracking/timeTrackingView';
import { captureSession } from '@/store/signedIn';
import { type ActionFacts, PontajActions } from './actions';
import { checkInWithPhoto, finishBegunCheckIn } from './photoCheckIn';
import { answerAlerts, dieOncePressIsNoted } from './testing';

type Worker = Parameters<typeof signIn>[0];

async function start(worker?: Worker): Promise<void> {
  await sessionStoreStarted();
  signIn(worker);
  replaceTimeTrackingPartners({ offlineSyncService });
  registerStateRecoveryPartners(() => ({ offlineSyncService }));
}

async function configureCore(): Promise<void> {
  await attendanceCoreModule.configure({ ...workerConfiguration([]), privacyPolicy: null }, [SITE_A]);
}

/** The worker uses the camera or closes it, and the application does not live to see it. */
export async function dieBehindCamera(isUsed: boolean): Promise<void> {
  await configureCore();
  await start();
  phone.permissions.set('camera', 'granted');
  Object.assign(camera, {
    async takePhoto() {
      if (isUsed) await phone.camera.leavePicture();
      process.kill(process.pid, 'SIGKILL');
    },
  });
  const asked = { projectId: SITE_A.id, projectName: SITE_A.name, gpsAccuracy: 150 };
  await checkInWithPhoto(captureSession().workerId, asked, new TimeTrackingView().checkIn);
}

/** He presses, and takes a call while the phone looks where he is. */
export async function dieLookingForHim(): Promise<void> {
  await configureCore();
  await start();
  const facts = {
    owner: WORKER,
    tracking: { hasHydratedSession: true },
    isHistoryReady: true,
    isLookedFor: true,
    readFix: () => null,
    askCore: dieOncePressIsNoted,
  };
  await new PontajActions(() => facts as unknown as ActionFacts).handleCheckIn();
}

/** The core has seen him come, and perhaps leave, and nobody has asked it yet. */
export async function beSeen(hasLeft: boolean): Promise<void> {
  await start();
  const visit = { ...WORKER, projectId: SITE_A.id, projectName: SITE_A.name, reasonCode: 'manual' };
  await phone.time.advance(MINUTE);
  await submitNativeAuthorityCheckIn(visit);
  await phone.time.advance(60 * MINUTE);
  if (hasLeft) await submitNativeAuthorityCheckOut(visit);
}

/** Answers what he is told, since how many minutes he is recorded, and what the office is asked to verify. */
export async function startAgain(minutesLater: number, worker?: Worker) {
  await phone.time.advance(minutesLater * MINUTE);
  await start(worker);
  const told = answerAlerts('last');
  // The tabs may be made anew meanwhile.
  await Promise.all([finishBegunCheckIn(), finishBegunCheckIn()]);
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  const disputes = await pendingSubmissionsService.list('dispute');
  return {
    told,
    recorded: (await visitsInLedger()).map(({ checkIn }) => Math.floor((phone.time.now() - checkIn) / MINUTE)),
    asked: disputes.map(({ payload }) => payload.claimedProjectId),
  };
}
