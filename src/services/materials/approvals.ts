import { decideRequestOnce } from '@/services/fieldWork/onlineCall';
import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';

export interface RequestToApprove {
  requestId: string;
  /** Goes back with the decision, which is refused when the request has changed since. */
  updatedAt: number;
  requesterName: string;
  projectName?: string;
  taskTitle?: string;
  urgency: string;
  lines: { materialName: string; quantity: number; unit: string }[];
  moreLines?: number;
  /** The worker made it, and so does not decide it. */
  yours: boolean;
}

export interface RequestsToApprove {
  rows: RequestToApprove[];
  /** Only the first requests of each site were sent. */
  partial: boolean;
}

export type Decision = 'approve' | 'reject';

interface DecisionArguments {
  requestId: string;
  expectedUpdatedAt: number;
  reason?: string;
}

export const SHORTEST_REASON = 3;
export const LONGEST_REASON = 500;

export const isUrgent = (urgency: string) => urgency === 'urgent' || urgency === 'critical';

/** Null when the server has no such list for the worker. */
export async function loadRequestsToApprove(session: CapturedSession): Promise<RequestsToApprove | null> {
  const answer = await callNow<{ kind?: string; rows?: RequestToApprove[]; partial?: boolean } | null>(
    session,
    'materialPhone:listRequestsToApproveForSession',
    {},
    'query',
  );
  return answer?.kind === 'ready' ? { rows: recordsOf(answer.rows), partial: answer.partial === true } : null;
}

export const decideRequest = (session: CapturedSession, decision: Decision, args: DecisionArguments): Promise<void> =>
  decideRequestOnce(session, `materialPhone:${decision}RequestForSession`, args);

/** Why a decision was not taken. */
export const DECISION_ERRORS = {
  changed: 'Cererea s-a schimbat între timp. Am citit lista din nou.',
  own: 'Cererea ta o aprobă altcineva.',
  access: 'Nu mai poți aproba cererile acestui șantier de pe telefon.',
  unsent: 'Decizia nu s-a trimis. Ai nevoie de semnal; încearcă din nou.',
  otherwise: 'Serverul nu a confirmat. Încearcă din nou.',
};
