import { router } from 'expo-router';
import { useAuthStore } from '../../store/authStore';

/** Which wording of the choice the worker has answered. */
export const DISCLOSURE_VERSION = '1.0';

/** Leads to attendance by hand; whatever became of the refusal, nobody has to agree in order to get on. */
export async function declineTracking(isCurrent: () => boolean): Promise<void> {
  try {
    await useAuthStore.getState().setTrackingConsent(false, DISCLOSURE_VERSION);
  } catch (error) {
    console.warn('[TrackingConsent] The refusal could not be kept:', error);
  }
  if (isCurrent()) router.replace('/(tabs)');
}
