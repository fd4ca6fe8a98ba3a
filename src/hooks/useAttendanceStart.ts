import { type AttendanceStart, resolveAttendanceStart } from '@/services/attendanceMode/attendanceStart';
import { useAuthStore } from '@/store/authStore';
import { usePontajConfig } from './usePontajConfig';

export function useAttendanceStart(): AttendanceStart | null {
  const config = usePontajConfig();
  const isConsentAccepted = useAuthStore((session) => session.trackingConsentAccepted);
  return resolveAttendanceStart(config, isConsentAccepted);
}
