import { useEffect, useState } from 'react';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { readShifts } from '@/services/hours/knownShifts';
import { watchLedger } from '@/services/hours/localAttendanceHistory';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { officeTime } from '@/utils/time';
import { useIsScreenFocused } from './useIsScreenFocused';
import { useRead } from './useRead';
import { useSessionOwner } from './useSessionOwner';

async function readLastSite(): Promise<string | null> {
  const [latest] = (await readShifts()).visitsWith(officeTime.now());
  return latest?.projectId ?? null;
}

/** Where the worker is at work, else where he was last in this shift, or null. Undefined until his visits are read. */
export function useCurrentShiftProjectId(): string | null | undefined {
  const [heldId, setHeldId] = useState<string | null>(null);
  useEffect(
    () =>
      timeTrackingService.subscribe((session) =>
        // Without the ledger nothing else tells where he was.
        setHeldId((earlier) => session?.projectId || (isOfflineV2Enabled() ? null : earlier)),
      ),
    [],
  );
  const { companyId, workerId } = useSessionOwner();
  const { answer: lastId } = useRead(JSON.stringify([companyId, workerId]), readLastSite, {
    follow: watchLedger,
    isPaused: !useIsScreenFocused(),
  });
  return heldId ?? lastId;
}
