/*
 * Gives a task's page its steps: start, pause, block and report. Text, hours, photos and ticks
 * come from useTaskWork, and every step ends in record, which passes a task event to the detail. A
 * report first has to pass mayReport, and takes hours and photos along. The hook also notes that
 * the task was seen, and asks for news while the report waits for review.
 */
import { useEffect } from 'react';
import { REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { wakeThen } from '@/hooks/fieldWork/useFieldStoreRead';
import { useTaskWork } from '@/hooks/fieldWork/useTaskWork';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { fieldSubjectStatus } from '@/services/fieldWork/fieldSubjects';
import { mayReport, type Obstacle, REPORT_OBSTACLES } from '@/services/fieldWork/tasks/reportChecks';
import { recordTaskSeen, type TaskReport } from '@/services/fieldWork/tasks/taskChanges';
import type { TaskStep } from './detailRules';
import { useReviewWaitPull } from './useReviewWaitPull';
import type { SubjectDetail } from './useSubjectDetail';

const SAVED = 'Acțiunea este salvată pe telefon.';

export type TaskActions = ReturnType<typeof useTaskActions>;

/** Does nothing for a subject that is no task. */
export function useTaskActions(detail: SubjectDetail) {
  const taskId = detail.subjectType === 'task' ? detail.subjectId : null;
  const task = taskId ? detail.snapshot : null;
  const work = useTaskWork(taskId, task?.subject.projectId);
  const { note, hours, photos, steps } = work;
  // The checks and the hours of a report are awaited before the detail becomes busy, so this part
  // has a busy state of its own.
  const reporting = useOneAtATime();
  const requiresPhoto = task?.payload.requiresPhoto === true;

  const { setMessage } = detail;
  const { photos: taken } = photos;
  // Compared by identity: a message that carries photos goes as soon as the list of photos is
  // another object. Messages without photos stay.
  useEffect(() => {
    setMessage((told) => (told?.photos && told.photos !== taken ? null : told));
  }, [taken, setMessage]);

  const { companyId, workerId } = task ?? {};
  // Depends on the ids and not on the snapshot, so reading the same task again does not record it
  // as seen again.
  useEffect(() => {
    if (companyId && workerId && taskId) void recordTaskSeen({ companyId, workerId }, taskId);
  }, [companyId, workerId, taskId]);
  useReviewWaitPull(!!task && fieldSubjectStatus(task) === 'completion_submitted', () =>
    wakeThen(detail.reloadSubject),
  );

  /** What he has written goes with a press beside it alone: a start leaves it for the report. */
  const written = { note: note.trim() || undefined };
  async function record(eventType: string, successText: string, told?: TaskReport): Promise<void> {
    if (work.blocked) return;
    const isReport = eventType === REPORT_EVENT;
    await detail.recordSubjectAction('task_event', { eventType, ...told }, successText, {
      collectEvidence: isReport,
      meant: isReport ? hours.meant : undefined,
      // A report clears all that belonged to it, a pause or a block clears the note that went
      // along, and a step sent without `told` keeps the note.
      onRecorded() {
        if (isReport) work.clearReport();
        else if (told) work.setNote('');
        // Of what he starts today, the report is of today.
        else work.makeNoteTodays();
        return work.transitions.refresh();
      },
    });
  }

  return {
    ...work,
    isReporting: reporting.isBusy,
    requiresPhoto,
    pause: () => record('paused', 'Pauza este salvată pe telefon.', written),
    block: () => record('blocked', 'Blocajul este salvat pe telefon.', written),
    async submitPrimaryTaskAction({ eventType }: TaskStep): Promise<void> {
      // Sent without the note, which is what makes record treat it as a start.
      if (eventType !== REPORT_EVENT) return record(eventType, SAVED);
      const complain = (obstacle: Obstacle) =>
        setMessage({
          kind: 'error',
          text: obstacle.message,
          photos: obstacle === REPORT_OBSTACLES.noPhoto ? taken : undefined,
        });
      await reporting.run(async () => {
        // mayReport tells the obstacle itself through `complain`, so a refusal needs no further
        // message here.
        if (!(await mayReport({ hours, photos, steps, requiresPhoto }, complain))) return;
        const evidenceRefs = photos.readyEvidenceIds.length > 0 ? photos.readyEvidenceIds : undefined;
        await record(eventType, SAVED, { ...written, ...(await hours.toHandIn()), evidenceRefs });
      });
    },
  };
}
