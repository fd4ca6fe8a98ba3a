import { useAuthStore } from '@/store/authStore';
import { resolveAttendanceStart } from './attendanceStart';
import { pontajModeService } from './pontajModeService';

/** Whether the signed-in worker is known to begin and end his visits himself: his phone needs no permission for that. */
export function checksInByHand(): boolean {
  const { trackingConsentAccepted } = useAuthStore.getState();
  return resolveAttendanceStart(pontajModeService.getConfig(), trackingConsentAccepted) === 'by_hand';
}
