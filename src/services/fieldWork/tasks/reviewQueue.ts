import { wasUnheard } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import { refusalReason } from '@/services/foundation/refusalReason';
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

/** Never rejects. */
export async function reviewTask(
  session: CapturedSession,
  { taskId, mutationToken }: SiteReviewQueueRow,
  decision: ReviewDecision,
  reviewNote: string,
): Promise<'applied' | 'changed' | 'own' | 'unheard' | 'failed'> {
  try {
    await decideOnce(session, 'tasks:reviewTaskCompletionForSession', {
      taskId,
      decision,
      reviewNote,
      expectedTaskMutationToken: mutationToken,
    });
    return 'applied';
  } catch (error) {
    if (wasUnheard(error)) return 'unheard';
    const reason = refusalReason(error);
    return reason === 'changed' || reason === 'own' ? reason : 'failed';
  }
}
