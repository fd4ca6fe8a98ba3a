/*
 * Holds the review queue, the one open decision and its note, and sends that decision to the
 * server. Choosing a task opens a decision; deciding checks the note, sends it, then resets the
 * note, closes the selection and takes the row off the list. The queue read is keyed by the
 * session, and the decision runner asks the queue whether a task is still open.
 */
import { useState } from 'react';
import { useDecisions } from '@/hooks/fieldWork/useDecisions';
import { useEntered } from '@/hooks/useEntered';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { copy } from '@/i18n';
import {
  type ReviewDecision,
  readSiteReviewQueue,
  reviewTask,
  type SiteReviewQueueRow,
} from '@/services/fieldWork/tasks/reviewQueue';

/**
 * The keys must match the values of ReviewDecision, as the selection is looked up here directly.
 * The placeholder for acceptance also serves as the note proposed for it.
 */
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
const REFUSALS = {
  changed: 'Lucrarea s-a schimbat între timp. Am reîncărcat lista.',
  own: 'Nu poți verifica o lucrare făcută de tine.',
  otherwise: 'Decizia nu s-a trimis. Ai nevoie de semnal; încearcă din nou.',
};

export type Review = ReturnType<typeof useReview>;

/** For one reviewer: its screen is made anew for the next. */
export function useReview() {
  const { session } = useWorkerSession();
  const queue = useRead(JSON.stringify(session), () => readSiteReviewQueue(session));
  const refreshing = useOneAtATime();
  const [selection, setSelection] = useState<{ taskId: string; decision: ReviewDecision } | null>(null);
  // Acceptance starts with a ready note and can be confirmed as it stands. Sending back starts
  // empty, so the chief has to write what must be redone.
  const proposed = selection?.decision === 'approved' ? copy(DECISIONS.approved.placeholder) : '';
  const [note, setNote] = useEntered(`review_${selection?.decision}`, selection?.taskId ?? null, proposed);
  const { busyId, message, setMessage, decide } = useDecisions({
    // A task counts as open only while the latest answer lists it; with no answer yet, none does.
    isOpen: (id) => !!queue.answer?.rows.some(({ taskId }) => taskId === id),
    refresh: queue.refresh,
  });

  function cancel(): void {
    setNote(proposed);
    setSelection(null);
  }

  return {
    queue,
    isRefreshing: refreshing.isBusy,
    selection,
    note,
    setNote,
    message,
    isBusy: busyId !== null,
    cancel,
    refresh: () => refreshing.run(queue.refresh),
    choose(taskId: string, decision: ReviewDecision): void {
      setMessage(null);
      setSelection({ taskId, decision });
    },
    decide(row: SiteReviewQueueRow): unknown {
      if (!selection) return;
      const { withoutNote, applied } = DECISIONS[selection.decision];
      // A note of spaces alone is refused here, before anything is sent.
      if (!note.trim()) return setMessage({ kind: 'error', text: withoutNote });
      return decide(row.taskId, REFUSALS, async () => {
        // If this throws, the lines below are skipped, so the note, the selection and the row all
        // stay for another attempt.
        await reviewTask(session, row, selection.decision, note.trim());
        setNote(proposed);
        // What he is writing about another task stays.
        setSelection((open) => (open?.taskId === row.taskId ? null : open));
        // The row leaves the list at once, without waiting for the queue to be read again.
        queue.amend((list) => ({ ...list, rows: list.rows.filter(({ taskId }) => taskId !== row.taskId) }));
        return { text: applied };
      });
    },
  };
}
