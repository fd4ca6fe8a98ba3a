/*
 * Works out the overtime state of a running shift from its limit and its check-in time, once a
 * minute.
 */
import { useMemo } from 'react';
import { deriveOvertimeGuard, type OvertimeGuardState, type ShiftLimit } from '@/services/hours/unused/overtimeGuard';
import { phoneTime } from '@/utils/time';
import { useMinuteClock } from '../hours/useMinuteClock';

export function useOvertimeGuard(
  config: ShiftLimit,
  checkInTime: number | null | undefined,
  { enabled = true }: { enabled?: boolean } = {},
): OvertimeGuardState {
  // Without a check-in time there is nothing to count, so the clock is not enabled.
  const minute = useMinuteClock(enabled && typeof checkInTime === 'number');
  // Depending on the number and not on config spares the work when a caller passes a new object
  // with the same limit.
  const maxShiftHours = config?.maxShiftHours;
  // biome-ignore lint/correctness/useExhaustiveDependencies: worked out anew with each minute
  return useMemo(
    () => deriveOvertimeGuard({ maxShiftHours }, checkInTime, phoneTime.now()),
    [maxShiftHours, checkInTime, minute],
  );
}
