/*
 * Joins the live, paged list from the server with the queue on the phone, which is read again when
 * the queue reports a change. Queued disputes are narrowed to the signed-in worker's own, then
 * split into refused and waiting.
 */
import { useLivePages } from '@/hooks/useLivePages';
import { useRead } from '@/hooks/useRead';
import { useReportedRefusal } from '@/hooks/useReportedRefusal';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { pendingSubmissionsService } from '@/services/submissions';
import { isSameOwner } from '@/store/authStore';
import type { DisputeRow } from './disputeRows';

const PAGE_SIZE = 20;

/** The office's disputes, and those that wait on the phone. */
export function useDisputes() {
  const { key, session: worker } = useWorkerSession();
  const list = useLivePages<DisputeRow>('disputes:listForSessionPage', {}, PAGE_SIZE);
  useReportedRefusal(list.error?.cause, 'ContestatiiScreen');
  const queue = useRead('disputes', () => pendingSubmissionsService.list('dispute'), {
    follow: pendingSubmissionsService.subscribe,
  });
  // Undefined means that the queue has not been read yet. Without a signed-in worker the result is
  // an empty list.
  const own = queue.answer?.filter(({ owner }) => key && isSameOwner(owner, worker));
  const refused = own?.filter(pendingSubmissionsService.wasRefused);
  // Ownerless entries are counted across the whole queue, since they cannot be matched to a
  // worker.
  return {
    isSignedIn: key !== null,
    list,
    isQueueUnreadable: queue.error !== undefined,
    waitingCount: own && refused && own.length - refused.length,
    refused,
    ownerlessCount: queue.answer?.filter(({ owner }) => !owner).length,
  };
}
