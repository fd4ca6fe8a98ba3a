import { useEffect } from 'react';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { scheduleTimerService, toAutomationSchedule } from '@/services/autoTracking/scheduleTimerService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { useAuthStore } from '@/store/authStore';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import { useIsKioskOpen } from './kiosk/useIsKioskOpen';
import { useOwnQuery } from './useLiveQuery';
import { useMobileSessionBootstrap } from './useMobileSessionBootstrap';
import { usePontajConfig } from './usePontajConfig';
import { useHasToken, useSessionOwner } from './useSessionOwner';

/** Undefined while the server has not said it; null for a worker without a schedule. */
function useWorkerSchedule(isWanted: boolean): WorkerSchedule | null | undefined {
  const { workerId } = useSessionOwner();
  const hasToken = useHasToken();
  const { status, isBootstrapV2, schedule } = useMobileSessionBootstrap({
    enabled: isWanted && hasToken && workerId !== null,
    projectLimit: 100,
    recentEntryLimit: 14,
  });
  const isAsked = isWanted && workerId && (!hasToken || status === 'disabled');
  const { answer } = useOwnQuery<WorkerSchedule | null>(
    'mobileConfig:getWorkerScheduleForMobile',
    isAsked ? { workerId } : null,
  );
  return hasToken && isBootstrapV2 ? schedule : answer;
}

/** Lets the worker's published schedule check him in and out, where his company has it so. */
export function useScheduleAutoTracking(): void {
  const config = usePontajConfig();
  const isKiosk = useIsKioskOpen();
  // The phone stands at a gate, and its manager checks herself in and out there.
  const isEligible = isKiosk === null ? null : config && !isKiosk && scheduledAutoEligible(config);
  const workerSchedule = useWorkerSchedule(isEligible === true);
  const tolerance = config && 'scheduleTolerance' in config ? config.scheduleTolerance : undefined;
  const schedule = workerSchedule && toAutomationSchedule(workerSchedule, tolerance);
  // The reminders say what the worker has to do himself.
  const isConsentAccepted = useAuthStore((state) => state.trackingConsentAccepted);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the server repeats the same schedule in new records
  useEffect(() => {
    // Until the settings are known, the reminders that are planned stay.
    if (isEligible === null) return;
    const follow = async () => {
      if (!isEligible) await scheduleTimerService.stop();
      else if (schedule) await scheduleTimerService.configure(schedule, seamlessTracking);
      else if (schedule === null) await scheduleTimerService.stop({ forgetsSchedule: true });
      else await scheduleTimerService.resume(seamlessTracking);
    };
    follow().catch((error) => console.warn('[ScheduleAutoTracking] The schedule cannot be followed:', error));
    return () => void scheduleTimerService.stop();
  }, [isEligible, isConsentAccepted, buildStableSnapshotSignature(schedule)]);
}
