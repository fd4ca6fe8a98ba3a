import { type AttendanceStart, resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { useAuthStore } from '@/store/authStore';
import { usePontajConfig } from './usePontajConfig';

/** Null also for a worker whom only a kiosk or his chief may clock in. */
export function useAttendanceStart(): AttendanceStart | null {
  const config = usePontajConfig();
  const isConsentAccepted = useAuthStore((session) => session.trackingConsentAccepted);
  const start = resolveAttendanceStart(config, isConsentAccepted);
  return start !== 'alone' && config?.canSelfClock === false ? null : start;
}
