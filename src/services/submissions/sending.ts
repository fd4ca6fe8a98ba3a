import { callAs } from '@/services/foundation/callAs';
import { networkLoss, readCallFailure } from '@/services/foundation/callFailure';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { captureSession, maySend } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { withTimeLimit } from '@/utils/timeLimit';
import { pendingSubmissionsService } from './pendingSubmissionsService';
import { type PendingSubmission, SubmissionRefusedError } from './types';

const MUTATIONS = {
  dispute: { name: 'disputes:createDisputeForSession', idField: 'submissionOperationId' },
  leave_request: { name: 'absences:createForWorkerSession', idField: 'requestOperationId' },
  leave_withdrawal: { name: 'absences:withdrawForWorkerSession', idField: 'withdrawalOperationId' },
} as const;

const ANSWER_LIMIT_MS = 30_000;

type OfficeSubmission = PendingSubmission<keyof typeof MUTATIONS>;

export const maySendSubmission = ({ owner }: PendingSubmission) => maySend(owner);

/** Resolves when the office has the item. */
export async function sendToOffice(item: OfficeSubmission): Promise<void> {
  // The client would keep the call and send it later, when another worker may hold the phone.
  if (!(await phoneIsOnline())) throw networkLoss('offline', 'ENETDOWN');
  if (!maySendSubmission(item)) throw new Error('no_session');
  const { name, idField } = MUTATIONS[item.type];
  const call = callAs(captureSession(), name, { ...item.payload, [idField]: item.id });
  // A call that nobody answers would hold up all that is queued behind it. Should it arrive after all, it counts once.
  const silence = () => networkLoss('submission_timeout', 'ETIMEDOUT');
  const answer = await withTimeLimit(call, ANSWER_LIMIT_MS, silence).catch((error) => {
    const { code } = readCallFailure(error);
    throw code && !code.includes('session') ? new SubmissionRefusedError(code) : error;
  });
  // Only a dispute is promised a `success`.
  const success = isRecord(answer) ? answer.success : undefined;
  if (item.type === 'dispute' ? success !== true : success === false) {
    throw new SubmissionRefusedError('submission_not_accepted');
  }
}

/** For the screen that has just queued the item. Answers whether it has left the queue; if not, the drain sends it. */
export async function sendAtOnce(item: OfficeSubmission): Promise<boolean> {
  try {
    await sendToOffice(item);
    await pendingSubmissionsService.acknowledge(item.id);
    return true;
  } catch (error) {
    if (error instanceof SubmissionRefusedError) pendingSubmissionsService.noteRefused(item);
    return false;
  }
}
