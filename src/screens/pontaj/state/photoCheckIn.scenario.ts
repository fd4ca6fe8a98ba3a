import '@simulator/testing/buildSettings';
import { MINUTE, SITE_A, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { camera } from '#platform/camera';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { alertService } from '@/services/feedback/alertService';
import { visitsInLedger } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerStateRecoveryPartners } from '@/services/sessionAuthority/stateRecoveryService';
import { pendingSubmissionsService } from '@/services/submissions';
import { replaceTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService';
import { TimeTrackingView } from '@/services/timeTracking/timeTrackingView';
import { captureSession } from '@/store/signedIn';
import { checkInWithPhoto, finishPhotoCheckIn } from './photoCheckIn';

type Worker = Parameters<typeof signIn>[0];

async function start(worker?: Worker): Promise<void> {
  await sessionStoreStarted();
  signIn(worker);
  replaceTimeTrackingPartners({ offlineSyncService });
  registerStateRecoveryPartners(() => ({ offlineSyncService }));
}

/** The worker uses the camera or closes it, and the application does not live to see it. */
export async function dieBehindCamera(isUsed: boolean): Promise<void> {
  await attendanceCoreModule.configure({ ...workerConfiguration([]), privacyPolicy: null }, [SITE_A]);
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

/** Answers what he is told, since how many minutes he is recorded, and what the office is asked to verify. */
export async function startAgain(minutesLater: number, worker?: Worker) {
  await phone.time.advance(minutesLater * MINUTE);
  await start(worker);
  const told: string[] = [];
  alertService.subscribe(() => {
    const alert = alertService.current();
    if (!alert) return;
    told.push(alert.title);
    setImmediate(() => alert.answer((alert.buttons?.length ?? 1) - 1));
  });
  // The tabs may be made anew meanwhile.
  await Promise.all([finishPhotoCheckIn(), finishPhotoCheckIn()]);
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  const disputes = await pendingSubmissionsService.list('dispute');
  return {
    told,
    recorded: (await visitsInLedger()).map(({ checkIn }) => Math.floor((phone.time.now() - checkIn) / MINUTE)),
    asked: disputes.map(({ payload }) => payload.claimedProjectId),
  };
}
