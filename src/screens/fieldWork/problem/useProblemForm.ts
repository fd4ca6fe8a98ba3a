/*
 * Joins the stored draft, the choice of site and task, and the sending of a problem report into
 * one state for the form. An edit goes through the place to the draft; a save identifies the
 * submission, prepares it in the draft, records it with the mobile agent and only then clears the
 * draft. The same one-at-a-time runner locks the fields and holds the leave guard during a save.
 */
import { useState } from 'react';
import { useEntryPlace } from '@/hooks/fieldWork/useEntryPlace';
import { useFieldIssueDraft } from '@/hooks/fieldWork/useFieldIssueDraft';
import { useAssignedProjects } from '@/hooks/sites/useAssignedProjects';
import { useSiteNames } from '@/hooks/sites/useSiteNames';
import { useLatest } from '@/hooks/useLatest';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { withSiteOfEntry } from '@/services/fieldWork/assignedProjects';
import { type FieldIssueFields, fieldIssueDraftSubmissionInput, saysEnough } from '@/services/fieldWork/issues/draft';
import {
  getMobileAgentRelease1VerifiedEvidence,
  handleMobileAgentRelease1Wake,
  recordMobileAgentRelease1FieldAction,
} from '@/services/mobileAgent/bridge';
import { isCompleteOwner } from '@/store/authStore';
import type { ReportEntry } from './problemRules';
import { useLeaveGuard } from './useLeaveGuard';

const NOT_SAVED = 'Problema nu a putut fi salvată pe telefon. Verifică sesiunea și spațiul liber.';
const NOT_CLEARED =
  'Raportul este salvat pe telefon. Ciorna nu a putut fi curățată; reîncercarea păstrează aceeași raportare.';

export type ProblemForm = ReturnType<typeof useProblemForm>;

/** For one worker and one way in: its form is made anew for any other. */
export function useProblemForm(entry: ReportEntry) {
  const { session } = useWorkerSession();
  const draft = useFieldIssueDraft(session.companyId, session.workerId, entry.entryProjectId, entry.entryCategory);
  const { value } = draft;
  const assigned = useAssignedProjects();
  const { entryProjectId: projectId } = entry;
  const place = useEntryPlace<Partial<FieldIssueFields>>(draft, draft.editor, {
    from: projectId ? { projectId, taskId: null } : null,
    todaysSite: assigned.projects[0]?.id ?? null,
    sites: assigned,
  });
  const { siteId, taskId, taskChoices } = place;
  const sites = withSiteOfEntry(assigned, siteId, useSiteNames(taskChoices.tasks[0]));
  // No task at all counts as confirmed; a chosen one must be among the tasks now listed for the
  // site.
  const isTaskConfirmed = !taskId || taskChoices.tasks.some(({ id }) => id === taskId);

  const [isSaved, setSaved] = useState(false);
  const [message, setMessage] = useState<string | null>(null);
  const saving = useOneAtATime();
  // Once a submission is attached the fields stay locked even when idle, so a retry sends the same
  // data.
  const isLocked = !value || value.submission !== null || saving.isBusy;
  // They come above the button, and would move it from under his finger.
  const areTasksShown = taskChoices.state !== 'loading';
  const isComplete = !!value && siteId !== null && areTasksShown && isTaskConfirmed && saysEnough(value);
  // Null while the form is incomplete, so a save under way stops not only when the site changes
  // but also when the form ceases to be complete.
  const latestSite = useLatest(isComplete ? siteId : null);

  async function save(): Promise<void> {
    if (!isComplete || !isCompleteOwner(session)) return;
    const { companyId, workerId } = session;
    // Asked again after each wait that comes before recording, since the session or the site may
    // have changed meanwhile.
    const stillHolds = () => session.isCurrent() && latestSite.current === siteId;
    let failure = NOT_SAVED;
    setMessage(null);
    try {
      // A submission left by an earlier attempt is used again, and fresh evidence is fetched only
      // when there is none.
      const submission = value.submission ?? draft.editor.identify(await getMobileAgentRelease1VerifiedEvidence());
      if (!stillHolds()) return;
      const prepared = await draft.editor.prepareSubmission(value.revision, siteId, submission);
      if (!stillHolds()) return;
      const input = fieldIssueDraftSubmissionInput({ companyId, workerId, ...entry }, prepared);
      const { status } = await recordMobileAgentRelease1FieldAction(input);
      if (status !== 'recorded') throw new Error(status);
      // The report is already recorded by now, so a failed wake must not show as a failed save.
      handleMobileAgentRelease1Wake().catch(() => undefined);
      // From here on an error means only that the draft was not cleared, and the worker must not
      // be told that his report is missing.
      failure = NOT_CLEARED;
      await draft.editor.clearAfterQueue(prepared.revision);
      setSaved(true);
    } catch {
      setMessage(failure);
    }
  }

  return {
    draft,
    hasContent: !!value && draft.editor.isBegun,
    sites,
    isTaskConfirmed,
    isSaved,
    message,
    isLocked,
    isBusy: saving.isBusy,
    isComplete,
    leave: useLeaveGuard({ draft, saving }),
    ...place,
    edit(patch: Partial<FieldIssueFields>): void {
      if (!isLocked) place.edit(patch);
    },
    save: () => saving.run(save),
    discard(): void {
      setMessage(null);
      place.startAnew();
      draft.editor.discard().catch(() => undefined);
    },
  };
}
