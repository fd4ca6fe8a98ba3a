/*
 * Reads the list of finished tasks that wait for a decision and sends that decision back. Both
 * calls go out under the session handed in, and the row that was read supplies the task id and
 * token for the review.
 */
import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';
import { decideOnce } from '../onlineCall';

export interface SiteReviewQueueRow {
  taskId: string;
  title: string;
  siteName?: string;
  doerName?: string;
  submittedAt?: number;
  note?: string;
  photoUrls: string[];
  requiresPhoto: boolean;
  /** Goes back with the decision, which is refused when the task has changed since. */
  mutationToken: string;
}

export interface SiteReviewQueue {
  rows: SiteReviewQueueRow[];
  /** "partial" when the backend holds more. */
  coverage: string;
}

export type ReviewDecision = 'approved' | 'rework_requested';

export async function readSiteReviewQueue(session: CapturedSession): Promise<SiteReviewQueue> {
  const { rows, coverage } = await callNow<SiteReviewQueue>(
    session,
    'tasks:listSiteReviewQueueForSession',
    {},
    'query',
  );
  return { rows: recordsOf(rows), coverage };
}

/**
 * The decision is part of the key prefix, so an approval and a request for rework of one task do
 * not share a key.
 */
export const reviewTask = (
  session: CapturedSession,
  { taskId, mutationToken }: SiteReviewQueueRow,
  decision: ReviewDecision,
  reviewNote: string,
): Promise<void> =>
  decideOnce(session, 'tasks:reviewTaskCompletionForSession', `phone-review-${decision}`, {
    taskId,
    decision,
    reviewNote,
    expectedTaskMutationToken: mutationToken,
  });
