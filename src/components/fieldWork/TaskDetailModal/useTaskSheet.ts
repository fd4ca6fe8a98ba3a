/*
 * Holds the state and the actions of a task sheet: starting the task, opening and sending its
 * report, and closing. Starting and reporting share `submit`, which checks the session, runs the
 * change, shows the alert that fits the outcome and closes the sheet. `useOneAtATime` supplies the
 * lock that `submit` and `close` both consult, so the sheet can't be closed by hand in the middle
 * of a change. The notes, hours, photos and steps come from `useTaskWork` and are passed on to the
 * caller together with the actions.
 */
import { useEffect, useState } from 'react';
import { useTaskWork } from '@/hooks/fieldWork/useTaskWork';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { hapticService } from '@/services/feedback';
import { alertService } from '@/services/feedback/alertService';
import { askToGiveUp } from '@/services/feedback/askToGiveUp';
import { workerTaskStatus } from '@/services/fieldWork/fieldSubjects';
import { mayReport } from '@/services/fieldWork/tasks/reportChecks';
import { recordTaskSeen, reportTask, startTask, type TaskOfWorker } from '@/services/fieldWork/tasks/taskChanges';
import { isStrictTaskMutationNetworkError } from '@/services/fieldWork/tasks/taskMutation';
import { handedIn } from '@/services/foundation/drafts/meant';
import { isCompleteOwner } from '@/store/authStore';
import type { WorkerTaskRow } from './taskFacts';

export interface TaskSheetProps {
  task: WorkerTaskRow;
  onClose(): void;
  /** After a change that the backend applied online. */
  onTaskUpdated?(): void;
}

const BEHIND_STEPS = 'Se trimite automat.';
/**
 * `canonical`, `saved_local` and `behind_steps` are looked up by the status that a change resolves
 * to, so they must match it by name. `submit` picks the other three itself.
 */
const START = {
  noSession: { title: 'Sesiune expirată', message: 'Autentifică-te din nou pentru a porni lucrarea.' },
  canonical: { title: 'Lucrare pornită', message: 'Lucrarea este acum în lucru.' },
  saved_local: {
    title: 'Pornire salvată pe telefon',
    message: 'Nu avem conexiune acum. Acțiunea va fi trimisă automat când telefonul revine online.',
  },
  behind_steps: { title: 'Pornire salvată pe telefon', message: BEHIND_STEPS },
  notSaved: { title: 'Fără conexiune', message: 'Nu am putut salva pornirea nici pe telefon. Încearcă din nou.' },
  failed: { title: 'Eroare', message: 'Nu am putut porni lucrarea.' },
};
/**
 * `submit` also compares against this very object to know that a report was sent, so pass it on as
 * it is and not as a copy.
 */
const REPORT: typeof START = {
  noSession: { title: 'Sesiune expirată', message: 'Autentifică-te din nou pentru a trimite raportul.' },
  canonical: {
    title: 'Raport trimis',
    message: 'Lucrarea a fost trimisă spre verificare. Șeful de șantier o poate aproba sau cere clarificări.',
  },
  saved_local: {
    title: 'Raport salvat pe telefon',
    message: 'Nu avem conexiune acum. Notele și orele vor fi trimise automat când telefonul revine online.',
  },
  behind_steps: { title: 'Raport salvat pe telefon', message: BEHIND_STEPS },
  notSaved: { title: 'Fără conexiune', message: 'Nu am putut salva raportul nici pe telefon. Încearcă din nou.' },
  failed: { title: 'Eroare', message: 'Nu am putut trimite raportul lucrării.' },
};
export type TaskSheetState = ReturnType<typeof useTaskSheet>;

export function useTaskSheet({ task, onClose, onTaskUpdated }: TaskSheetProps) {
  const { session } = useWorkerSession();
  const taskId = task._id;
  const work = useTaskWork(taskId, task.projectId);
  const { note, hours, photos, steps, transitions } = work;
  const { isBusy, isRunning, run } = useOneAtATime();
  const [isReporting, setReporting] = useState(false);
  // Only a literal true demands a photo; null or a missing field does not.
  const requiresPhoto = task.requiresPhoto === true;

  // Runs again when the session or the task changes. Nothing waits for the result, and an
  // incomplete session records nothing.
  useEffect(() => {
    if (isCompleteOwner(session)) void recordTaskSeen(session, taskId);
  }, [session, taskId]);

  // Runs one change from check to alert. `mayGo` can stop it without a message of its own, so a
  // check that refuses has to tell the worker why. A start passes no check and goes straight on.
  function submit(
    alerts: typeof START,
    change: (task: TaskOfWorker) => ReturnType<typeof startTask>,
    mayGo = async () => true,
  ): void {
    if (work.blocked || isRunning.current) return;
    if (!session.token()) return void alertService.show(alerts.noSession);
    hapticService.medium();
    void run(async () => {
      if (!(await mayGo())) return;
      try {
        const { status } = await change({ session, taskId });
        // The report is cleared for each status that `change` resolves to, also when it was only
        // saved on the phone. After an error it stays, so the worker can try again.
        if (alerts === REPORT) work.clearReport();
        hapticService.success();
        void alertService.show(alerts[status]);
        // Changes still waiting on the phone don't notify the parent, as the backend has not
        // applied them yet.
        if (status === 'canonical') onTaskUpdated?.();
        // Calls `onClose` directly, since `close` returns early while a change is running.
        onClose();
      } catch (error) {
        hapticService.error();
        void alertService.show(isStrictTaskMutationNetworkError(error) ? alerts.notSaved : alerts.failed);
        // `status` is worked out from these transitions, so they are read again after a failure
        // and the sheet stays open.
        await transitions.refresh();
      }
    });
  }

  function giveUp(): void {
    work.clearReport();
    onClose();
  }

  return {
    ...work,
    status: workerTaskStatus(task, transitions.progressForTask(taskId)),
    requiresPhoto,
    isBusy,
    isReporting,
    start: () => submit(START, startTask),
    openReport(): void {
      hapticService.light();
      setReporting(true);
      work.refreshContext();
    },
    sendReport(): void {
      // No ready photos gives undefined rather than an empty list, just as a blank note does in
      // the next line.
      const evidenceRefs = photos.readyEvidenceIds.length > 0 ? photos.readyEvidenceIds : undefined;
      const report = { note: note.trim() || undefined, evidenceRefs };
      const mayGo = () =>
        mayReport({ hours, photos, steps, requiresPhoto }, (obstacle) => void alertService.show(obstacle));
      // Read at the press, before the checks and the wait for `toHandIn`, so the time spent on
      // those doesn't change it.
      const begunAt = hours.meant && handedIn(hours.meant).at;
      submit(REPORT, async (task) => reportTask(task, { ...report, ...(await hours.toHandIn()) }, begunAt), mayGo);
    },
    close(): void {
      // Asks first only if the report form is open and holds a note or typed hours. A note of
      // spaces alone doesn't count, and photos by themselves don't either.
      if (isRunning.current) return;
      // With the form closed, what his page of the task keeps was not entered here.
      if (isReporting && (note.trim() || hours.isTyped)) void askToGiveUp(() => session.isCurrent(), giveUp);
      else onClose();
    },
  };
}
