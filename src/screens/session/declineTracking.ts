import { router } from 'expo-router';
import { copy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { useAuthStore } from '@/store/authStore';
import { errorText } from '@/utils/errorText';
import { answerWithin } from '@/utils/timeLimit';
import { recordConsentStep } from './setupJournal';

/** Which wording of the choice the worker has answered. */
export const DISCLOSURE_VERSION = '1.0';

/** The refusal counts on the phone at once; only the server has to be told, and that can wait for a better network. */
const SENDING_LIMIT_MS = 2000;

/** Whoever has agreed is paid by what his phone records from then on: he may have taken the button for the way back. */
export async function isSureToGoByHand(): Promise<boolean> {
  if (useAuthStore.getState().trackingConsentAccepted !== true) return true;
  const answer = await alertService.show({
    title: copy('Retrage consimțământul'),
    message: copy(
      'Ceri oprirea urmăririi locației pe acest telefon. O tură deschisă nu se închide automat, iar pontajele existente se păstrează.',
    ),
    buttons: [copy('Anulează'), copy('Retrage acordul')],
    destructive: true,
  });
  return answer === 1;
}

/** Leads to attendance by hand; whatever became of the refusal, nobody has to agree in order to get on. */
export async function declineTracking(isCurrent: () => boolean): Promise<void> {
  if (!(await isSureToGoByHand()) || !isCurrent()) return;
  try {
    await answerWithin(useAuthStore.getState().setTrackingConsent(false, DISCLOSURE_VERSION), SENDING_LIMIT_MS);
    recordConsentStep({
      event: 'tracking_consent_declined_manual_mode',
      severity: 'warning',
      details: { consent: 'declined', permissionMode: 'manual_degraded', tracking: 'disabled_by_consent' },
    });
  } catch (error) {
    console.warn('[TrackingConsent] The refusal could not be kept:', error);
    const outcome = { consent: 'decline_failed', permissionMode: 'manual_degraded', tracking: 'unknown' };
    recordConsentStep({
      event: 'tracking_consent_decline_failed_route_manual',
      severity: 'error',
      details: { ...outcome, message: errorText(error) },
    });
  }
  if (isCurrent()) router.replace('/');
}
