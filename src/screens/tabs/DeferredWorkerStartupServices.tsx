import { useEffect, useState } from 'react';
import { useMapOfflineSync } from '@/hooks/sites/useMapOfflineSync';
import { useScheduleAutoTracking } from '@/hooks/useScheduleAutoTracking';
import { useSeamlessTracking } from '@/hooks/useSeamlessTracking';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { useAuthStore } from '@/store/authStore';
import { timers } from '@/utils/time';

const DELAY_MS = 8000;

/** What runs for a signed-in worker beside the screens. It shows nothing. */
export function DeferredWorkerStartupServices() {
  useSeamlessTracking();
  useScheduleAutoTracking();
  useMapOfflineSync();
  return null;
}

/** Whether it is time for it: not before the first screen has had the phone to itself. */
export function useIsTimeForWorkerServices(): boolean {
  const { workerId } = useSessionOwner();
  const isSignedIn = useAuthStore(({ isAuthenticated, needsReLogin }) => isAuthenticated && !needsReLogin);
  const [isTime, setIsTime] = useState(false);
  const hasWorker = isSignedIn && workerId !== null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another worker begins anew
  useEffect(() => {
    if (!hasWorker) {
      setIsTime(false);
      return;
    }
    logStartupStage('tabs_deferred_worker_services_scheduled', { delayMs: DELAY_MS });
    const timer = timers.setTimeout(() => {
      logStartupStage('tabs_deferred_worker_services_mount');
      setIsTime(true);
    }, DELAY_MS);
    return () => timers.clearTimeout(timer);
  }, [hasWorker, workerId]);

  return isTime && hasWorker;
}
