import { useEffect, useState } from 'react';
import { useLivePages } from '@/hooks/useLivePages';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { type PendingSubmission, pendingSubmissionsService } from '@/services/submissions';
import { isSameOwner } from '@/store/authStore';
import type { DisputeRow } from './disputeRows';

const PAGE_SIZE = 20;

/** The office's disputes, followed; and those that waited on the phone when the screen was opened. */
export function useDisputes() {
  const { companyId, workerId, sessionToken } = useSessionOwner();
  const list = useLivePages<DisputeRow>(
    'disputes:listForSessionPage',
    sessionToken ? { sessionToken } : null,
    PAGE_SIZE,
  );
  const [queued, setQueued] = useState<PendingSubmission[] | 'unreadable'>([]);
  useEffect(() => {
    pendingSubmissionsService.list('dispute').then(setQueued, () => setQueued('unreadable'));
  }, []);

  const items = queued === 'unreadable' ? [] : queued;
  const own = items.filter(({ owner }) => isSameOwner(owner, { companyId, workerId }));
  const refusedCount = own.filter(pendingSubmissionsService.wasRefused).length;
  return {
    isSignedIn: Boolean(sessionToken),
    list,
    isQueueUnreadable: queued === 'unreadable',
    waitingCount: own.length - refusedCount,
    refusedCount,
    ownerlessCount: items.filter(({ owner }) => !owner).length,
  };
}
