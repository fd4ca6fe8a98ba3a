import { useEffect, useState } from 'react';
import { useDecisions } from '@/hooks/fieldWork/useDecisions';
import { useEntered } from '@/hooks/useEntered';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import {
  DECISION_ERRORS,
  type Decision,
  decideRequest,
  loadRequestsToApprove,
  type RequestToApprove,
  SHORTEST_REASON,
} from '@/services/materials/approvals';
import type { NoteList } from '../useMaterialsScreen';

export interface ApprovalsOptions {
  /** Each change reloads the list. */
  refreshKey?: number;
  onState?: NoteList;
  /** Follows each accepted decision. */
  onDecided?(): void;
  loadRows?: typeof loadRequestsToApprove;
  decideRequest?: typeof decideRequest;
}

const DECIDED: Record<Decision, string> = {
  approve: 'Aprobată. {{name}} vede pe telefon că cererea merge mai departe.',
  reject: 'Respinsă. {{name}} vede motivul pe telefon.',
};

export type Approvals = ReturnType<typeof useApprovals>;

export function useApprovals(options: ApprovalsOptions) {
  const { refreshKey, onState, onDecided, loadRows = loadRequestsToApprove } = options;
  const { decideRequest: send = decideRequest } = options;
  const { session } = useWorkerSession();
  const { answer, state, refresh, amend } = useRead(JSON.stringify(session), () => loadRows(session), {
    again: refreshKey,
    isPaused: !usePhoneIsOnline(),
  });
  useEffect(() => onState?.('approvals', state), [onState, state]);
  const [rejectingId, setRejectingId] = useState<string | null>(null);
  const [reason, setReason] = useEntered('request_rejection', rejectingId, '');
  const { busyId, message, setMessage, decide } = useDecisions({
    isOpen: (id) => !!answer?.rows.some(({ requestId }) => requestId === id),
    refresh,
  });

  const act = ({ requestId, updatedAt, requesterName: name }: RequestToApprove, decision: Decision) =>
    decide(requestId, DECISION_ERRORS, async () => {
      await send(session, decision, {
        requestId,
        expectedUpdatedAt: updatedAt,
        ...(decision === 'reject' && { reason: reason.trim() }),
      });
      // The reason that he is writing for another request stays.
      if (requestId === rejectingId) cancelRejection();
      amend((list) => list && { ...list, rows: list.rows.filter((row) => row.requestId !== requestId) });
      onDecided?.();
      return { text: DECIDED[decision], params: { name } };
    });

  function cancelRejection(): void {
    setReason('');
    setRejectingId(null);
  }

  return {
    list: answer,
    outcome: message,
    sendingId: busyId,
    rejectingId,
    reason,
    setReason,
    canReject: reason.trim().length >= SHORTEST_REASON && busyId === null,
    act,
    cancelRejection,
    beginRejection(requestId: string): void {
      setMessage(null);
      setRejectingId(requestId);
    },
  };
}
