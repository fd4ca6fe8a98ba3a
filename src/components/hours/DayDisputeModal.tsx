import { memo, useMemo } from 'react';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { withoutShadowed } from '@/services/hours/entryStatus';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { DisputeModal, type DisputeModalProps } from '../disputes/DisputeModal';

interface DayDisputeModalProps extends Omit<DisputeModalProps, 'workerId' | 'companyId' | 'weekEntries'> {
  /** As the server sends them. */
  entries: readonly ServerTimeEntry[];
}

/** The dispute form for the signed-in worker. It tells the office the sum of a day's entries, so each counts once. */
export const DayDisputeModal = memo(({ entries, ...form }: DayDisputeModalProps) => {
  const { companyId, workerId } = useSessionOwner();
  const weekEntries = useMemo(
    () => withoutShadowed(entries).map((entry) => ({ ...entry, date: toRomaniaDateKey(entry.date) })),
    [entries],
  );
  if (!workerId) return null;
  return <DisputeModal {...form} {...{ companyId, workerId, weekEntries }} />;
});
