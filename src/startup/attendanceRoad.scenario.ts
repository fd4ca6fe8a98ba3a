// A process that Android wakes has no screens, and so none of the effects that start with them.
import './entry';
import { backgroundTasks } from '#platform/backgroundTasks';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';

/** What the worker does on the screens: signs in, agrees to automatic attendance, and lets the sites be watched. */
backgroundTasks.register('BeginWork', async ({ link }) => {
  const { loginWithToken, setTrackingConsent } = useAuthStore.getState();
  const answer = await loginWithToken(String(link));
  if (!answer.success) throw new Error(answer.error);
  await setTrackingConsent(true, '1');

  const { workerId, user, sessionGeneration } = useAuthStore.getState();
  await pontajModeService.initialize(workerId!);
  const { privacyPolicy, siteSnapshot } = pontajModeService.getConfig();
  const hasConsent = { autoEnabled: true, consentEnabled: true, trackingConsent: true };
  const owner = { companyId: user!.companyId, workerId: workerId!, sessionGeneration: sessionGeneration! };
  await attendanceCoreModule.configure({ ...owner, ...hasConsent, mode: 'full_auto', privacyPolicy }, siteSnapshot!);
  await seamlessTracking.setWorkSites(siteSnapshot!);
  await seamlessTracking.enable();
  await synchronised();
});

function synchronised(): Promise<void> {
  return new Promise((done) => {
    offlineSyncService.subscribe(({ lastSyncAt, isSyncing }) => {
      if (lastSyncAt !== null && !isSyncing) done();
    });
  });
}
