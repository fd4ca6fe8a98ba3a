import { findEarlierShift } from '@/services/hours/earlierShift';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import type { OfficeTime } from '@/utils/time';
import { onForeground, useRead } from '../useRead';
import { useSessionOwner } from '../useSessionOwner';
import { useOfficeToday } from '../useTicking';

/** His visits of the shift in which he began an entry; null where that is the present one, and undefined until it is known. */
export function useEarlierShift(begunAt: OfficeTime | undefined): DisplayTimeEntry[] | null | undefined {
  const { companyId, workerId } = useSessionOwner();
  const today = useOfficeToday();
  const isInDoubt = begunAt !== undefined && toRomaniaDateKey(begunAt) < today;
  const key = isInDoubt ? JSON.stringify([companyId, workerId, begunAt, today]) : null;
  const { answer } = useRead(key, () => findEarlierShift(begunAt!), { follow: onForeground });
  return key === null ? null : answer;
}
