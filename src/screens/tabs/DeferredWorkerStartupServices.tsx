import { useEffect, useState } from 'react';
import { useMapOfflineSync } from '@/hooks/sites/useMapOfflineSync';
import { useAttendanceStart } from '@/hooks/useAttendanceStart';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useScheduleAutoTracking } from '@/hooks/useScheduleAutoTracking';
import { useSeamlessTracking } from '@/hooks/useSeamlessTracking';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { syncScheduleAlarms } from '@/services/autoTracking/scheduleAlarms';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { useAuthStore } from '@/store/authStore';
import { timers } from '@/utils/time';

const DELAY_MS = 8000;

/** What runs for a signed-in worker beside the screens. It shows nothing. */
export function DeferredWorkerStartupServices() {
  useSeamlessTracking();
  useScheduleAutoTracking();
  useScheduleAlarms();
  useMapOfflineSync();
  return null;
}

/** Whoever signs out takes the alarms along, whatever this component still hears. */
function useScheduleAlarms(): void {
  const { status, schedule } = useMobileSessionBootstrap({ recentEntryLimit: 5, projectLimit: 10 });
  const startsAlone = useAttendanceStart() === 'alone';
  useEffect(() => {
    if (status !== 'loading' && useAuthStore.getState().isAuthenticated) {
      void syncScheduleAlarms(schedule, startsAlone);
    }
  }, [status, schedule, startsAlone]);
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
