import { useState } from 'react';
import type { DetailMessage } from '@/components/fieldWork/pieces';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { useEntered } from '@/hooks/useEntered';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { copy } from '@/i18n';
import { NOT_CONFIRMED } from '@/services/fieldWork/onlineCall';
import {
  type ReviewDecision,
  readSiteReviewQueue,
  reviewTask,
  type SiteReviewQueueRow,
} from '@/services/fieldWork/tasks/reviewQueue';

export const DECISIONS = {
  approved: {
    label: 'Notă la acceptare',
    placeholder: 'Verificat pe șantier.',
    button: 'Acceptă lucrarea',
    withoutNote: 'Scrie o notă scurtă la acceptare.',
    applied: 'Lucrarea e acceptată.',
  },
  rework_requested: {
    label: 'Ce trebuie refăcut?',
    placeholder: 'ex. colțul din nord nu e drept',
    button: 'Trimite înapoi',
    withoutNote: 'Spune clar ce trebuie refăcut.',
    applied: 'Lucrarea e trimisă înapoi, cu motivul tău.',
  },
};
const FAILURES = {
  changed: 'Lucrarea s-a schimbat între timp. Am reîncărcat lista.',
  own: 'Nu poți verifica o lucrare făcută de tine.',
  unheard: NOT_CONFIRMED,
  failed: 'Decizia nu s-a trimis. Ai nevoie de semnal; încearcă din nou.',
};

export type Review = ReturnType<typeof useReview>;

/** For one reviewer: its screen is made anew for the next. */
export function useReview() {
  const { session } = useWorkerSession();
  const queue = useRead(JSON.stringify(session), () => readSiteReviewQueue(session));
  const [isRefreshing, setRefreshing] = useState(false);
  const [selection, setSelection] = useState<{ taskId: string; decision: ReviewDecision } | null>(null);
  const proposed = selection?.decision === 'approved' ? copy(DECISIONS.approved.placeholder) : '';
  const [note, setNote] = useEntered(`review_${selection?.decision}`, selection?.taskId ?? null, proposed);
  const [message, setMessage] = useState<(DetailMessage & { unheardId?: string }) | null>(null);
  const { isBusy, run } = useOneAtATime();

  function cancel(): void {
    setNote(proposed);
    setSelection(null);
  }

  const unheardId = message?.unheardId;
  // Gone from the list, it has arrived, and there is nothing left to press.
  const hasArrived = unheardId !== undefined && !queue.answer?.rows.some(({ taskId }) => taskId === unheardId);

  return {
    queue,
    isRefreshing,
    selection,
    note,
    setNote,
    message: hasArrived ? null : message,
    isBusy,
    cancel,
    async refresh(): Promise<void> {
      setRefreshing(true);
      await queue.refresh();
      setRefreshing(false);
    },
    choose(taskId: string, decision: ReviewDecision): void {
      setMessage(null);
      setSelection({ taskId, decision });
    },
    decide: (row: SiteReviewQueueRow) =>
      run(async () => {
        if (!selection) return;
        const { withoutNote, applied } = DECISIONS[selection.decision];
        if (!note.trim()) return setMessage({ kind: 'error', text: withoutNote });
        const outcome = await reviewTask(session, row, selection.decision, note.trim());
        const { taskId } = row;
        if (outcome === 'applied') {
          setMessage({ kind: 'success', text: applied });
          cancel();
          queue.amend((list) => ({ ...list, rows: list.rows.filter((one) => one.taskId !== taskId) }));
        } else {
          setMessage({ kind: 'error', text: FAILURES[outcome], ...(outcome === 'unheard' && { unheardId: taskId }) });
        }
        // Not awaited: on a silent network the next press would be lost meanwhile.
        void queue.refresh();
      }),
  };
}
