import { memo, useMemo } from 'react';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { DisputeModal, type DisputeModalProps } from '../disputes/DisputeModal';

interface DayDisputeModalProps extends Omit<DisputeModalProps, 'workerId' | 'companyId' | 'weekEntries'> {
  /** As the page that opens the form tells them: the office hears the same hours of the day. */
  visits: readonly DisplayTimeEntry[];
}

/** The dispute form for the signed-in worker. */
export const DayDisputeModal = memo(({ visits, ...form }: DayDisputeModalProps) => {
  const { companyId, workerId } = useSessionOwner();
  const weekEntries = useMemo(
    () =>
      visits
        .filter(({ hoursExcludedFromTotals, isRefused }) => !hoursExcludedFromTotals && !isRefused)
        .map((visit) => ({ ...visit, date: toRomaniaDateKey(visit.date) })),
    [visits],
  );
  if (!workerId) return null;
  return <DisputeModal {...form} {...{ companyId, workerId, weekEntries }} />;
});
