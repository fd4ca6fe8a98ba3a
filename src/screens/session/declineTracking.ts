import { router } from 'expo-router';
import { useAuthStore } from '@/store/authStore';
import { errorText } from '@/utils/errorText';
import { answerWithin } from '@/utils/timeLimit';
import { recordConsentStep } from './setupJournal';

/** Which wording of the choice the worker has answered. */
export const DISCLOSURE_VERSION = '1.0';

/** The refusal counts on the phone at once; only the server has to be told, and that can wait for a better network. */
const SENDING_LIMIT_MS = 2000;

/** Leads to attendance by hand; whatever became of the refusal, nobody has to agree in order to get on. */
export async function declineTracking(isCurrent: () => boolean): Promise<void> {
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
