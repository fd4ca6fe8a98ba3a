import { useCallback, useEffect, useState } from 'react';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { type PendingSubmission, pendingSubmissionsService } from '@/services/submissions';
import { isSameOwner } from '@/store/authStore';

interface QueuedLeave {
  loaded: boolean;
  error: boolean;
  requests: PendingSubmission<'leave_request'>[];
  withdrawals: PendingSubmission<'leave_withdrawal'>[];
}

const NOT_READ: QueuedLeave = { loaded: false, error: false, requests: [], withdrawals: [] };

async function readQueuedLeave(): Promise<QueuedLeave> {
  try {
    const [requests, withdrawals] = await Promise.all([
      pendingSubmissionsService.list('leave_request'),
      pendingSubmissionsService.list('leave_withdrawal'),
    ]);
    return { loaded: true, error: false, requests, withdrawals };
  } catch {
    return { ...NOT_READ, error: true };
  }
}

/** The worker's leave requests and withdrawals that still wait on the phone. */
export function usePendingLeaveSubmissions(companyId: string | null, workerId: string | null) {
  const [queued, setQueued] = useState(NOT_READ);
  const beginRead = useNewestTurn();
  const refresh = useCallback(async () => {
    const isNewest = beginRead();
    const read = await readQueuedLeave();
    if (isNewest()) setQueued(read);
  }, [beginRead]);
  useEffect(() => {
    void refresh();
    return pendingSubmissionsService.subscribe(refresh);
  }, [refresh]);

  const isOwn = ({ owner }: PendingSubmission) => isSameOwner(owner, { companyId, workerId });
  return { ...queued, requests: queued.requests.filter(isOwn), withdrawals: queued.withdrawals.filter(isOwn), refresh };
}
