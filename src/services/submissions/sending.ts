/*
 * Sends a queued item to the office by the mutation of its type and turns the outcome into what
 * the queue understands: success, a refusal, or another error. The drain and the screen share this
 * path; the screen's version also removes or marks the item itself and answers with a boolean.
 */
import { failureCode, SessionLeft, wasJudged } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import { captureSession, maySend } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { pendingSubmissionsService } from './pendingSubmissionsService';
import { type PendingSubmission, SubmissionRefusedError } from './types';

const MUTATIONS = {
  dispute: { name: 'disputes:createDisputeForSession', idField: 'submissionOperationId' },
  leave_request: { name: 'absences:createForWorkerSession', idField: 'requestOperationId' },
  leave_withdrawal: { name: 'absences:withdrawForWorkerSession', idField: 'withdrawalOperationId' },
} as const;

type OfficeSubmission = PendingSubmission<keyof typeof MUTATIONS>;

export const maySendSubmission = ({ owner }: PendingSubmission) => maySend(owner);

/** Resolves when the office has the item. */
export async function sendToOffice(item: OfficeSubmission): Promise<void> {
  // Not a refusal: the item is fine and merely belongs to another session, so it is not marked.
  if (!maySendSubmission(item)) throw new SessionLeft();
  const { name, idField } = MUTATIONS[item.type];
  const call = callNow(captureSession(), name, { ...item.payload, [idField]: item.id });
  const answer = await call.catch((error) => {
    throw wasJudged(error) ? new SubmissionRefusedError(failureCode(error)) : error;
  });
  // Only a dispute is promised a `success`.
  const success = isRecord(answer) ? answer.success : undefined;
  // An answer without `success` refuses a dispute but lets a leave request or withdrawal pass;
  // those fail only on an explicit false.
  if (item.type === 'dispute' ? success !== true : success === false) {
    throw new SubmissionRefusedError('submission_not_accepted');
  }
}

/** For the screen that has just queued the item. Answers whether it has left the queue; if not, the drain sends it. */
export async function sendAtOnce(item: OfficeSubmission): Promise<boolean> {
  try {
    await sendToOffice(item);
    // If this fails, the answer is false although the office has the item; it then goes out again
    // under the same id.
    await pendingSubmissionsService.acknowledge(item.id);
    return true;
  } catch (error) {
    if (error instanceof SubmissionRefusedError) pendingSubmissionsService.noteRefused(item);
    return false;
  }
}
