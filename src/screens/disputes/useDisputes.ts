import { useEffect, useState } from 'react';
import { useLivePages } from '@/hooks/useLivePages';
import { useHasToken } from '@/hooks/useSessionOwner';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { alertService } from '@/services/feedback/alertService';
import { type PendingSubmission, pendingSubmissionsService } from '@/services/submissions';
import { isSameOwner } from '@/store/authStore';
import type { DisputeRow } from './disputeRows';

const PAGE_SIZE = 20;
const NOT_GIVEN_UP = { title: 'A apărut o eroare', message: 'Contestația nu a fost ștearsă. Încearcă din nou.' };

/** The office's disputes, and those that wait on the phone. */
export function useDisputes() {
  const { session: worker } = useWorkerSession();
  const list = useLivePages<DisputeRow>('disputes:listForSessionPage', {}, PAGE_SIZE);
  const [queued, setQueued] = useState<PendingSubmission<'dispute'>[] | 'unreadable'>([]);
  useEffect(() => {
    const read = () => void pendingSubmissionsService.list('dispute').then(setQueued, () => setQueued('unreadable'));
    read();
    return pendingSubmissionsService.subscribe(read);
  }, []);

  const items = queued === 'unreadable' ? [] : queued;
  const own = items.filter(({ owner }) => isSameOwner(owner, worker));
  const refused = own.filter(pendingSubmissionsService.wasRefused);
  return {
    isSignedIn: useHasToken(),
    list,
    isQueueUnreadable: queued === 'unreadable',
    waitingCount: own.length - refused.length,
    refused,
    giveUp: (item: PendingSubmission) =>
      pendingSubmissionsService.giveUp(item).catch(() => void alertService.show(NOT_GIVEN_UP)),
    ownerlessCount: items.filter(({ owner }) => !owner).length,
  };
}
