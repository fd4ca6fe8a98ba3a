import { router } from 'expo-router';
import { useCallback, useEffect, useRef } from 'react';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerPrivateSessionCurrent';
import { mustChooseAttendance } from '@/startup/entryRoute';
import { useAuthStore } from '@/store/authStore';

/**
 * Takes the worker on who was asked again only because his earlier answer took too long to load. To be told when he
 * answers anew: that leads on by itself.
 */
export function useLateConsent(): () => void {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const isGiven = useAuthStore(
    ({ hasTrackingConsent, workerNotice }) =>
      !mustChooseAttendance({ hasTrackingConsent, workerNoticeState: workerNotice?.state ?? null }),
  );
  const mayComeLate = useRef(!isGiven);
  useEffect(() => {
    if (isGiven && mayComeLate.current && isCurrent()) router.replace('/');
  }, [isGiven, isCurrent]);
  return useCallback(() => {
    mayComeLate.current = false;
  }, []);
}
