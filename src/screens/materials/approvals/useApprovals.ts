import { useCallback, useEffect, useRef, useState } from 'react';
import { useEntered } from '@/hooks/useEntered';
import { useLatest } from '@/hooks/useLatest';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { copy } from '@/i18n';
import { failureCode } from '@/services/foundation/callFailure';
import {
  type Decision,
  decideRequest,
  decisionErrorText,
  loadRequestsToApprove,
  type RequestsToApprove,
  type RequestToApprove,
  SHORTEST_REASON,
} from '@/services/materials/approvals';

export interface ApprovalsOptions {
  /** Each change reloads the list. */
  refreshKey?: number;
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
  const { refreshKey, onDecided, loadRows = loadRequestsToApprove } = options;
  const { decideRequest: decide = decideRequest } = options;
  const { session } = useWorkerSession();
  const [list, setList] = useState<RequestsToApprove | null>(null);
  const [rejectingId, setRejectingId] = useState<string | null>(null);
  const [reason, setReason] = useEntered('request_rejection', rejectingId, '');
  const [sendingId, setSendingId] = useState<string | null>(null);
  const isSending = useRef(false);
  const [outcome, setOutcome] = useState<{ kind: 'done' | 'error'; text: string } | null>(null);

  const beginRead = useNewestTurn();
  const load = useCallback(async () => {
    const isNewest = beginRead();
    // What was read stays until somebody answers: the chief may press again.
    const answer = await loadRows(session).catch(() => undefined);
    if (answer !== undefined && isNewest()) setList(answer);
  }, [session, loadRows, beginRead]);
  const latestLoad = useLatest(load);
  const isPhoneOnline = usePhoneIsOnline();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key asks anew
  useEffect(() => {
    if (isPhoneOnline) void load();
  }, [load, refreshKey, isPhoneOnline]);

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
      setOutcome({ kind: 'done', text: copy(DECIDED[decision], { name }) });
      onDecided?.();
    } catch (failure) {
      setOutcome({ kind: 'error', text: copy(decisionErrorText(failureCode(failure))) });
    } finally {
      isSending.current = false;
      setSendingId(null);
      void latestLoad.current();
    }
  }

  function cancelRejection(): void {
    setReason('');
    setRejectingId(null);
  }

  return {
    list,
    outcome,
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
