import { fieldSubjectNeedsAction } from '@/services/fieldWork/fieldSubjects';
import { sendLeftPhotos } from '@/services/fieldWork/photoSending';
import { listEntered } from '@/services/foundation/drafts/enteredDraft';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { getMobileAgentRelease1FieldSubject } from '@/services/mobileAgent/bridge';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { drainWorksiteQuantities } from '@/services/worksiteQuantities/quantityRuntime';
import { captureCompleteSession } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { handToMobileAgent } from './oldMaterialRequests';
import { pendingSubmissionsService } from './pendingSubmissionsService';
import { maySendSubmission, sendToOffice } from './sending';

/**
 * Sends what waits of the signed-in worker. Rejects only when the queue cannot be read. Forced, it takes also quantities
 * that have just failed: on a weak network their photos begin anew each time.
 */
export async function drainPendingSubmissions({ force = true } = {}): Promise<void> {
  try {
    await pendingSubmissionsService.drain('material_request', handToMobileAgent, maySendSubmission);
    for (const type of ['dispute', 'leave_request', 'leave_withdrawal'] as const) {
      await pendingSubmissionsService.drain(type, sendToOffice, maySendSubmission);
    }
  } finally {
    // Only a site chief has any. They wait in a store of their own: neither queue's failure is the other's.
    await drainWorksiteQuantities({ force }).catch(() => undefined);
  }
}

/** Those of tasks stay: the office sees none before the report that asks for them. */
export const sendLeftProblemPhotos = runOnceMoreWhenAsked(async () => {
  const session = captureCompleteSession();
  if (!session || !(await phoneIsOnline())) return;
  for (const subjectId of await listEntered(session, 'photos')) {
    const issue = await getMobileAgentRelease1FieldSubject('issue', subjectId);
    if (!issue || issue.deletedAt || !fieldSubjectNeedsAction(issue)) continue;
    // On a slow network a photo takes all of it.
    if (await offlineSyncService.hasAttendanceWorkBeforeMedia(session)) await offlineSyncService.startAndForceSync();
    await sendLeftPhotos(subjectId, session);
  }
});
