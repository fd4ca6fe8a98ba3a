import './attendanceRoad.scenario';
import { backgroundTasks } from '#platform/backgroundTasks';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { captureSession } from '@/store/signedIn';
import { waitForStoredSession } from '@/store/storedSession';

/** The button of the attendance screen. */
backgroundTasks.register('PressAttendance', async ({ site }) => {
  await waitForStoredSession();
  // As its screen does.
  await pontajModeService.initialize(captureSession().workerId!);
  await timeTrackingService.refreshActiveSessionFromStorage();
  return site
    ? timeTrackingService.checkIn(String(site), '', captureSession().workerId!)
    : timeTrackingService.checkOut();
});
