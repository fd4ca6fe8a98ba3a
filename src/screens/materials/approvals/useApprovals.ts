import { useEffect, useRef, useState } from 'react';
import { useEntered } from '@/hooks/useEntered';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { copy } from '@/i18n';
import { NOT_CONFIRMED } from '@/services/fieldWork/onlineCall';
import { wasUnheard } from '@/services/foundation/callFailure';
import { refusalReason } from '@/services/foundation/refusalReason';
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
  const { decideRequest: decide = decideRequest } = options;
  const { session } = useWorkerSession();
  const { answer, state, refresh, amend } = useRead(JSON.stringify(session), () => loadRows(session), {
    again: refreshKey,
    isPaused: !usePhoneIsOnline(),
  });
  useEffect(() => onState?.('approvals', state), [onState, state]);
  const [rejectingId, setRejectingId] = useState<string | null>(null);
  const [reason, setReason] = useEntered('request_rejection', rejectingId, '');
  const [sendingId, setSendingId] = useState<string | null>(null);
  const isSending = useRef(false);
  const [outcome, setOutcome] = useState<{ kind: 'done' | 'error'; text: string; unheardId?: string } | null>(null);

  async function act({ requestId, updatedAt, requesterName: name }: RequestToApprove, decision: Decision) {
    if (isSending.current) return;
    isSending.current = true;
    setSendingId(requestId);
    setOutcome(null);
    try {
      await decide(session, decision, {
        requestId,
        expectedUpdatedAt: updatedAt,
        ...(decision === 'reject' && { reason: reason.trim() }),
      });
      // The reason that he is writing for another request stays.
      if (requestId === rejectingId) cancelRejection();
      amend((list) => list && { ...list, rows: list.rows.filter((row) => row.requestId !== requestId) });
      setOutcome({ kind: 'done', text: copy(DECIDED[decision], { name }) });
      onDecided?.();
    } catch (failure) {
      if (wasUnheard(failure)) {
        return setOutcome({ kind: 'error', text: copy(NOT_CONFIRMED), unheardId: requestId });
      }
      const reason = refusalReason(failure);
      const text = (reason && DECISION_ERRORS[reason]) ?? 'Serverul nu a confirmat. Încearcă din nou.';
      setOutcome({ kind: 'error', text: copy(text) });
    } finally {
      isSending.current = false;
      setSendingId(null);
      void refresh();
    }
  }

  function cancelRejection(): void {
    setReason('');
    setRejectingId(null);
  }

  const unheardId = outcome?.unheardId;
  // Gone from the list, it has arrived, and there is nothing left to press.
  const hasArrived = unheardId !== undefined && !answer?.rows.some(({ requestId }) => requestId === unheardId);

  return {
    list: answer,
    outcome: hasArrived ? null : outcome,
    sendingId,
    rejectingId,
    reason,
    setReason,
    canReject: reason.trim().length >= SHORTEST_REASON && sendingId === null,
    act,
    cancelRejection,
    beginRejection(requestId: string): void {
      setOutcome(null);
      setRejectingId(requestId);
    },
  };
}
