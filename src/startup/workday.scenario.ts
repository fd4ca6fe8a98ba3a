/*
 * Adds to the imported attendance scenario a task by which a test presses the attendance button
 * from outside. A site given to it is passed on to the press, and without one the press gets null.
 */
import './attendanceRoad.scenario';
import { backgroundTasks } from '#platform/backgroundTasks';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { pressAttendance } from '@/services/timeTracking/timeTrackingView/testing';
import { captureSession } from '@/store/signedIn';
import { waitForStoredSession } from '@/store/storedSession';

/** The button of the attendance screen. */
backgroundTasks.register('PressAttendance', async ({ site }) => {
  // Without the stored session there would be no workerId, which the next step takes for granted.
  await waitForStoredSession();
  // As its screen does.
  await pontajModeService.initialize(captureSession().workerId!);
  return pressAttendance(site ? { id: String(site), name: '' } : null);
});
