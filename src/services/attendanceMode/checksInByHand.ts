import { useAuthStore } from '@/store/authStore';
import { resolveAttendanceStart } from './attendanceStart';
import { pontajModeService } from './pontajModeService';

/**
 * Whether the signed-in worker is known to begin and end his visits himself: his phone needs no permission for that. A
 * withdrawal leaves him as one who has yet to choose.
 */
export function checksInByHand(): boolean {
  const { hasTrackingConsent, trackingConsentAccepted } = useAuthStore.getState();
  return (
    hasTrackingConsent === false ||
    resolveAttendanceStart(pontajModeService.getConfig(), trackingConsentAccepted) === 'by_hand'
  );
}
