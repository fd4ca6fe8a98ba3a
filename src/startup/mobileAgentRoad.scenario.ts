/*
 * Registers, as background tasks, the things a worker would do on the screens, so that a test can
 * wake an application without screens and have it do one of them. Each task gets its input as
 * loosely typed data, converts it and calls the same services as the application. Except for
 * `SignIn`, the tasks count on a session stored by an earlier process. The attendance tasks bring
 * up the engine first, while `StayOpen` never ends by itself.
 */
import './entry';
import { backgroundTasks } from '#platform/backgroundTasks';
import { files } from '#platform/files';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { reportTask } from '@/services/fieldWork/tasks/taskChanges';
import { recordDailyLog } from '@/services/fieldWork/workerDailyLogs/queued';
import {
  ensureMobileAgentRelease1Configured,
  getRelease1Session,
  recordMobileAgentRelease1WorkerReply,
  recordMobileAgentRelease1WorkerVoiceNote,
} from '@/services/mobileAgent/bridge';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { waitForStoredSession } from '@/store/storedSession';
import { errorText } from '@/utils/errorText';
import type { ShellView } from './effects/runner';
import { synchronise } from './effects/serviceEffects';

// What the worker does on the screens.

backgroundTasks.register('SignIn', async ({ link }) => {
  const answer = await useAuthStore.getState().loginWithToken(String(link));
  // Stops the task here, so that capabilities are not published for somebody who is not signed in.
  if (!answer.success) throw new Error(answer.error);
  await ensureMobileAgentRelease1Configured().publishCapabilities();
  await ensureMobileAgentRelease1Configured().handleWake();
});

backgroundTasks.register('Write', async ({ projectId, texts }) => {
  // The text is also the message's identifier, so the texts of one call have to differ. Each is
  // awaited before the next, which keeps their order.
  for (const body of texts as string[]) {
    await recordMobileAgentRelease1WorkerReply({ clientMessageId: body, threadId: 'office:primary', body });
  }
  await recordDailyLog({ projectId: String(projectId), workDescription: 'Cofraj' });
});

backgroundTasks.register('ReportTask', async ({ taskId }) => {
  // A freshly woken process has to load its session before `captureSession` can take it.
  await waitForStoredSession();
  await reportTask({ session: captureSession(), taskId: String(taskId) }, { workMinutes: 450, note: 'Gata' });
});

/** Answers why the note was refused. */
backgroundTasks.register('Speak', async ({ words }) => {
  const recordingUri = `${files.cacheDirectory()}recording.m4a`;
  // The words are written as plain text in place of sound, so that a test can look for them in the
  // phone's files and at the office.
  await files.writeText(recordingUri, String(words));
  const worker = (await getRelease1Session())!;
  const note = { worker, recordingUri, durationMs: 2000, threadId: 'office:primary' };
  // A refusal becomes the answer instead of an error: null when the note was taken, otherwise the
  // text of the error.
  return recordMobileAgentRelease1WorkerVoiceNote(note).then(() => null, errorText);
});

backgroundTasks.register('CheckIn', async ({ projectId }) => {
  const { workerId } = (await getRelease1Session())!;
  await startEngine();
  await pontajModeService.initialize(workerId);
  await timeTrackingService.checkIn(String(projectId), 'Șantier', workerId);
});

backgroundTasks.register('CheckOut', async () => {
  await startEngine();
  await timeTrackingService.checkOut();
});

/**
 * Both attendance tasks go through this before they record anything, and a synchronisation pass
 * that is already running is waited out last.
 */
async function startEngine(): Promise<void> {
  await waitForStoredSession();
  await offlineSyncService.initialize();
  await timeTrackingService.initialize();
  await offlineSyncService.waitForRunningPass();
}

/** As with the application open: the process lives on, and synchronises every few minutes. */
backgroundTasks.register('StayOpen', async () => {
  await waitForStoredSession();
  // Only the session is filled in, so `synchronise.start` can rely on nothing else of the view
  // here.
  synchronise.start({ session: useAuthStore.getState() } as ShellView);
  // Never settles, so whoever wakes this task must not wait for its answer but kill the process.
  await new Promise(() => undefined);
});
