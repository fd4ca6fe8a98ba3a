/*
 * Reads both queues of leave submissions together and again whenever the service reports a change.
 * The read key is the same for every worker, so the owner filter is what keeps another's
 * submissions out. Before the first answer both lists are empty, and only the state tells that
 * from having none.
 */
import { type PendingSubmission, pendingSubmissionsService } from '@/services/submissions';
import { isSameOwner } from '@/store/authStore';
import { useRead } from '../useRead';

const readQueuedLeave = () =>
  Promise.all([pendingSubmissionsService.list('leave_request'), pendingSubmissionsService.list('leave_withdrawal')]);

/** The worker's leave requests and withdrawals that still wait on the phone. */
export function usePendingLeaveSubmissions(companyId: string | null, workerId: string | null) {
  const { answer, state, refresh } = useRead('leave', readQueuedLeave, { follow: pendingSubmissionsService.subscribe });
  const [requests = [], withdrawals = []] = answer ?? [];
  const isOwn = ({ owner }: PendingSubmission) => isSameOwner(owner, { companyId, workerId });
  return { state, requests: requests.filter(isOwn), withdrawals: withdrawals.filter(isOwn), refresh };
}
