import './entry';
import { backgroundTasks } from '#platform/backgroundTasks';
import { files } from '#platform/files';
import { QueuedDailyLogs } from '@/services/fieldWork/workerDailyLogs/queued';
import {
  ensureMobileAgentRelease1Configured,
  getRelease1Session,
  recordMobileAgentRelease1WorkerReply,
  recordMobileAgentRelease1WorkerVoiceNote,
} from '@/services/mobileAgent/bridge';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';

// What the worker does on the screens.

backgroundTasks.register('SignIn', async ({ link }) => {
  const answer = await useAuthStore.getState().loginWithToken(String(link));
  if (!answer.success) throw new Error(answer.error);
  await ensureMobileAgentRelease1Configured().publishCapabilities();
  await ensureMobileAgentRelease1Configured().handleWake();
});

backgroundTasks.register('Write', async ({ projectId, texts }) => {
  for (const body of texts as string[]) {
    await recordMobileAgentRelease1WorkerReply({ clientMessageId: body, threadId: 'office:primary', body });
  }
  await new QueuedDailyLogs().create({ projectId: String(projectId), workDescription: 'Cofraj' });
});

backgroundTasks.register('Speak', async ({ words }) => {
  const recordingUri = `${files.cacheDirectory()}recording.m4a`;
  await files.writeText(recordingUri, String(words));
  const expectedSessionToken = (await getRelease1Session())!.sessionToken;
  await recordMobileAgentRelease1WorkerVoiceNote({
    expectedSessionToken,
    recordingUri,
    durationMs: 2000,
    threadId: 'office:primary',
  });
});

/** As with the application open: the process lives on after the pass that the engine's start begins. */
backgroundTasks.register('StayOpen', async () => {
  await offlineSyncService.initialize();
  await new Promise(() => undefined);
});
