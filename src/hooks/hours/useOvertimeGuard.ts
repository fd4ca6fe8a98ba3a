/*
 * Works out the overtime state from the shift limit and the check-in time. The minute clock serves
 * only to make the memo run again; the time itself comes from the platform clock. Without a
 * numeric check-in nothing ticks.
 */
import { useMemo } from 'react';
import { clock } from '#platform/clock';
import { deriveOvertimeGuard, type OvertimeGuardState, type ShiftLimit } from '@/services/hours/overtimeGuard';
import { useMinuteClock } from './useMinuteClock';

export function useOvertimeGuard(
  config: ShiftLimit,
  checkInTime: number | null | undefined,
  { enabled = true }: { enabled?: boolean } = {},
): OvertimeGuardState {
  const minute = useMinuteClock(enabled && typeof checkInTime === 'number');
  const maxShiftHours = config?.maxShiftHours;
  // biome-ignore lint/correctness/useExhaustiveDependencies: worked out anew with each minute
  return useMemo(
    () => deriveOvertimeGuard({ maxShiftHours }, checkInTime, clock.now()),
    [maxShiftHours, checkInTime, minute],
  );
}
