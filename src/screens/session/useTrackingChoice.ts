/*
 * Turns the worker's yes or no to automatic tracking into stored consent, a permission request and
 * a move to another screen. Accepting with the box ticked and declining both go through `run`,
 * which reports the answer and then lets only one task work at a time. Consent is stored before
 * permissions are asked for, and tracking is enabled only when that request reports location
 * access. After each wait the session is checked again, because the worker may have changed
 * meanwhile.
 */
import { router } from 'expo-router';
import { useEffect } from 'react';
import { haptics } from '#platform/haptics';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import { copy } from '@/i18n';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { alertService } from '@/services/feedback/alertService';
import { isEndToEndAutomationEnabled } from '@/services/workerSession/permissionState';
import { useAuthStore } from '@/store/authStore';
import { DISCLOSURE_VERSION, declineTracking } from './declineTracking';
import { recordConsentStep } from './setupJournal';

const acceptTracking = () => useAuthStore.getState().setTrackingConsent(true, DISCLOSURE_VERSION);

/** The worker's answer to whether the phone may record attendance by itself. */
export function useTrackingChoice(onAnswer: () => void) {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const { isBusy, isRunning, run: runAlone } = useOneAtATime();

  const run = (answer: () => Promise<void>) => {
    onAnswer();
    return runAlone(answer);
  };

  async function startTracking(): Promise<void> {
    haptics.impact('medium');
    try {
      await acceptTracking();
      if (!isCurrent()) return;
      recordConsentStep({
        event: 'tracking_consent_accept_request_permissions',
        details: { consent: 'accepted', tracking: 'enabled_requested' },
      });
      const hasLocation = await seamlessTracking.requestPermissions();
      // The worker may have withdrawn the consent elsewhere meanwhile.
      if (!isCurrent() || useAuthStore.getState().trackingConsentAccepted !== true) return;
      if (hasLocation) {
        await seamlessTracking.enable();
        if (!isCurrent()) return;
        haptics.notification('success');
      } else {
        // Not awaited, so the move below happens while the alert is up; a refused location leaves
        // the consent stored.
        void alertService.show({
          title: copy('Permisiuni necesare'),
          message: copy('Pentru Orvanta, avem nevoie de acces la locație. Poți activa din Setări.'),
        });
      }
      router.replace('/');
    } catch (error) {
      if (!isCurrent()) return;
      const message = (error instanceof Error && error.message) || 'A apărut o eroare. Te rugăm să încerci din nou.';
      void alertService.show({ title: copy('Eroare'), message: copy(message) });
    }
  }

  // Under end-to-end automation this gives the yes by itself, without `run` or a permission
  // request. A failed health refresh still leads to the tabs, while a failed consent ends quietly
  // on this screen.
  useEffect(() => {
    if (!isEndToEndAutomationEnabled() || !isCurrent()) return;
    acceptTracking()
      .then(() => seamlessTracking.refreshTrackingHealthStateV2().catch(() => undefined))
      .then(() => {
        if (isCurrent()) router.replace('/(tabs)');
      })
      .catch(() => undefined);
  }, [isCurrent]);

  return {
    isBusy,
    async accept({ hasRead }: { hasRead: boolean }): Promise<void> {
      // `run` calls `onAnswer` before `runAlone`, so a second tap must be turned away here or it
      // would be reported as another answer.
      if (!isCurrent() || isRunning.current) return;
      if (hasRead) return run(startTracking);
      haptics.notification('warning');
      void alertService.show({
        title: copy('Citește termenii'),
        message: copy('Te rugăm să bifezi că ai înțeles înainte de a continua.'),
      });
    },
    async decline(): Promise<void> {
      if (!isCurrent() || isRunning.current) return;
      haptics.impact('light');
      await run(() => declineTracking(isCurrent));
    },
  };
}
