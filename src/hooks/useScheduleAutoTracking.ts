import { useEffect } from 'react';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { scheduleTimerService } from '@/services/autoTracking/scheduleTimerService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { useIsKioskOpen } from './kiosk/useIsKioskOpen';
import { usePontajConfig } from './usePontajConfig';

/** Lets the worker's published schedule check him in and out, where his company has it so. */
export function useScheduleAutoTracking(): void {
  const config = usePontajConfig();
  const isKiosk = useIsKioskOpen();
  // The phone stands at a gate, and its manager checks herself in and out there.
  const isEligible = isKiosk === null ? null : config && !isKiosk && scheduledAutoEligible(config);

  useEffect(() => {
    if (isEligible) void scheduleTimerService.follow(seamlessTracking);
    // Whom his schedule does not record may have reminders all the same. Until the settings are known, those planned stay.
    else if (isEligible === false) void scheduleTimerService.scheduleBackgroundNotifications();
    return () => scheduleTimerService.leave();
  }, [isEligible]);
}
