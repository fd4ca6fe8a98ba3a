/*
 * Keeps the state behind the approvals list: it reads the requests, sends one decision at a time
 * through useDecisions and remembers what was decided here. An accepted decision clears the draft
 * of its reason, closes its form, marks the row as decided and then tells the caller. Decided rows
 * stay in rows, while waitingCount and isWaiting leave them out, so whoever draws the list must
 * ask isWaiting for each row.
 */
import { useEffect, useState } from 'react';
import { useDecisions } from '@/hooks/fieldWork/useDecisions';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import {
  DECISION_ERRORS,
  type Decision,
  decideRequest,
  loadRequestsToApprove,
  type RequestToApprove,
} from '@/services/materials/approvals';
import { isCompleteOwner } from '@/store/authStore';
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

/** Of the reason, one for each request. */
export const REJECTION_FORM = 'request_rejection';

const DECIDED: Record<Decision, string> = {
  approve: 'Aprobată. {{name}} vede pe telefon că cererea merge mai departe.',
  reject: 'Respinsă. {{name}} vede motivul pe telefon.',
};

/**
 * One shared empty list, so that rows keeps its identity between drawings while there is no
 * answer.
 */
const NONE: never[] = [];

export type Approvals = ReturnType<typeof useApprovals>;

export function useApprovals(options: ApprovalsOptions) {
  const { refreshKey, onState, onDecided, loadRows = loadRequestsToApprove } = options;
  const { decideRequest: send = decideRequest } = options;
  const { session } = useWorkerSession();
  // Read under the session, so another session means another read. While the phone is offline the
  // read is paused.
  const { answer, state, refresh } = useRead(JSON.stringify(session), () => loadRows(session), {
    again: refreshKey,
    isPaused: !usePhoneIsOnline(),
  });
  useEffect(() => onState?.('approvals', state), [onState, state]);
  const [rejectingId, setRejectingId] = useState<string | null>(null);
  // Compared by requestId and updatedAt together: a row decided at version 1 stays hidden in a
  // late list that still has version 1, but counts as waiting again if it returns with version 2.
  const [decided, setDecided] = useState<readonly RequestToApprove[]>([]);
  // A list that was asked for before the decision may arrive after it.
  const isWaiting = ({ requestId, updatedAt }: RequestToApprove) =>
    !decided.some((row) => row.requestId === requestId && row.updatedAt === updatedAt);
  const waiting = answer?.rows.filter(isWaiting) ?? [];
  const { busyId, message, setMessage, decide } = useDecisions({
    isOpen: (id) => waiting.some(({ requestId }) => requestId === id),
    refresh,
  });

  /** Without a reason it is approved. */
  const act = (row: RequestToApprove, reason?: string) => {
    const { requestId, updatedAt, requesterName: name } = row;
    // Only undefined means approval; an empty string would still be a rejection.
    const decision: Decision = reason === undefined ? 'approve' : 'reject';
    return decide(requestId, DECISION_ERRORS, async () => {
      // Comes before all the bookkeeping: if it throws, the draft, the open form and the row stay
      // as they were. expectedUpdatedAt tells the server which version the worker saw.
      await send(session, decision, { requestId, expectedUpdatedAt: updatedAt, ...(reason && { reason }) });
      // The reason that he is writing for another request stays.
      if (isCompleteOwner(session)) {
        const { companyId, workerId } = session;
        EnteredDraft.of({ companyId, workerId, form: REJECTION_FORM, subject: requestId }).clear();
      }
      // Closes the form only if it belongs to this request; the worker may have opened another
      // while this one was being sent.
      setRejectingId((id) => (id === requestId ? null : id));
      setDecided((rows) => [...rows, row]);
      onDecided?.();
      return { text: DECIDED[decision], params: { name } };
    });
  };

  return {
    /** With those that he has decided since: a list whose rows change places has to measure all of them anew. */
    rows: answer?.rows ?? NONE,
    waitingCount: waiting.length,
    isPartial: answer?.partial ?? false,
    isWaiting,
    outcome: message,
    sendingId: busyId,
    rejectingId,
    act,
    cancelRejection: () => setRejectingId(null),
    // Takes away the message of the decision before, which would otherwise stand above a new one.
    beginRejection(requestId: string): void {
      setMessage(null);
      setRejectingId(requestId);
    },
  };
}
