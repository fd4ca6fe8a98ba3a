import { useEffect, useMemo, useRef, useState } from 'react';
import { type MapStatusFacts, resolveMapStatus } from '@/components/pontaj/mapStatus';
import { useTicking } from '@/hooks/useTicking';
import { getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { finiteOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

/** The line over the map, counting down; and a key that grows whenever a countdown has ended in a check-in. */
export function useMapStatus(facts: MapStatusFacts, isFocused: boolean) {
  const { pendingCheckIn, pendingCheckOut, isCheckedIn } = facts;
  useTicking(isFocused && Boolean(pendingCheckIn || pendingCheckOut), () => Math.floor(phoneTime.now() / 1000));
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is the moment at which that record came
  const readAt = useMemo(() => phoneTime.monotonic(), [pendingCheckOut]);

  const [celebrationKey, setCelebrationKey] = useState(0);
  const sawPendingCheckIn = useRef(false);
  const isArriving = pendingCheckIn !== null;
  useEffect(() => {
    if (sawPendingCheckIn.current && isCheckedIn) setCelebrationKey((key) => key + 1);
    sawPendingCheckIn.current = isArriving;
  }, [isArriving, isCheckedIn]);

  // The core counts by the server's time, whatever the phone's clock says.
  const now = finiteOrNull(getAttendancePrivacyNow()) ?? phoneTime.now();
  return { status: resolveMapStatus(facts, { now, sinceReadMs: phoneTime.monotonic() - readAt }), celebrationKey };
}
