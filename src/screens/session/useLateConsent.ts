import { router } from 'expo-router';
import { useCallback, useEffect, useRef } from 'react';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import { whenOnline } from '@/services/foundation/phoneOnline';
import { mustChooseAttendance } from '@/startup/entryRoute';
import { useAuthStore } from '@/store/authStore';

/**
 * Takes the worker on who was asked again only because his earlier answer took too long to load. Where a colleague has had
 * the phone since, the server alone knows that answer, and until it is loaded nobody sees him leave: so the server is asked
 * whenever there may be a network. To be told when he answers anew: that leads on by itself.
 */
export function useLateConsent(): () => void {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const isGiven = useAuthStore(
    ({ hasTrackingConsent, workerNotice }) =>
      !mustChooseAttendance({ hasTrackingConsent, workerNoticeState: workerNotice?.state ?? null }),
  );
  const mayComeLate = useRef(!isGiven);
  useEffect(() => {
    if (isGiven) return undefined;
    return whenOnline(() => {
      // What he answered without a network has led nowhere.
      mayComeLate.current = true;
      useAuthStore
        .getState()
        .loadTrackingConsent()
        .catch(() => undefined);
    });
  }, [isGiven]);
  useEffect(() => {
    if (isGiven && mayComeLate.current && isCurrent()) router.replace('/');
  }, [isGiven, isCurrent]);
  return useCallback(() => {
    mayComeLate.current = false;
  }, []);
}
