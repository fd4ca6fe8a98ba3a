import { useEffect, useRef, useState } from 'react';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { useSiteTaskChoices } from '@/hooks/fieldWork/useSiteTaskChoices';
import { useLatest } from '@/hooks/useLatest';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { feedback } from '@/services/feedback';
import { type AssignedProjectsState, selectedAssignedWorkerProjectId } from '@/services/fieldWork/assignedProjects';
import type { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft } from '@/services/materials/drafts/draftService';
import { isUntouched, type MaterialPreset, offeredTasks } from './formRules';

/** What a screen gives to each of its forms. */
export interface MaterialFormProps {
  isOpen: boolean;
  sites: AssignedProjectsState;
  /** Null when the worker opened the form by himself. A new object is a new opening. */
  preset: MaterialPreset | null;
  /** After the phone has it. */
  onSaved(): void;
}

interface MaterialFormOptions<Draft extends MaterialDraft> extends MaterialFormProps {
  draft: { value: Draft | null; editor: Pick<MaterialDraftEditor<MaterialDraft>, 'update' | 'send'> };
  isReady(draft: Draft, siteId: string | null): boolean;
}

/** What asking for material and declaring its use share: the site, the task, and the way to the phone's outbox. */
export function useMaterialForm<Draft extends MaterialDraft>(options: MaterialFormOptions<Draft>) {
  const { sites, isOpen, preset, isReady, onSaved } = options;
  const { value, editor } = options.draft;
  const { session, isCurrent } = useWorkerSession();
  const siteId = selectedAssignedWorkerProjectId(sites.projects, value?.projectId);
  const taskChoices = useSiteTaskChoices(isOpen ? siteId : null);
  const sending = useOneAtATime();
  const [isSaved, setSaved] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  // Once for each opening: after a send the form is empty again, and what comes next may be for another task.
  const wanted = useRef<MaterialPreset | null>(null);
  /** Chosen as soon as it is known to be an open task of that site. */
  const wantedTask = useRef<MaterialPreset | null>(null);
  useEffect(() => {
    if (!isOpen) return;
    wanted.current = preset;
    wantedTask.current = null;
    setSaved(false);
    setFailed(false);
  }, [isOpen, preset]);
  useEffect(() => {
    const place = wanted.current;
    // What is frozen leaves the form soon, and the place is for what comes after it.
    if (!isOpen || !value || value.submission || !place) return;
    wanted.current = null;
    if (!place.projectId || !isUntouched(value)) return;
    wantedTask.current = place;
    editor.update({ projectId: place.projectId, taskId: null });
  }, [isOpen, value, editor]);
  useEffect(() => {
    const place = wantedTask.current;
    if (!place || place.projectId !== siteId || taskChoices.state !== 'ready') return;
    wantedTask.current = null;
    if (taskChoices.tasks.some(({ id }) => id === place.taskId)) editor.update(place);
  }, [siteId, taskChoices, editor]);

  // The next opening then says something else, and what was refused still waits for its correction.
  const isGivenUp = !isOpen && !!value?.correctsId && isUntouched(value);
  useEffect(() => {
    if (isGivenUp) editor.update({ correctsId: null });
  }, [isGivenUp, editor]);

  /** Answers whether the phone has it, while the screen is there to say so. */
  async function send(): Promise<boolean> {
    const projectId = siteId ?? value?.projectId;
    if (!projectId || !isCurrent()) return false;
    setFailed(false);
    try {
      // Also when the worker leaves the screen at once: he has sent it.
      if (!(await editor.send(projectId, () => session.isCurrent())) || !isCurrent()) return false;
      onSaved();
      return true;
    } catch {
      if (isCurrent()) setFailed(true);
      return false;
    }
  }

  async function sendAndTell(): Promise<void> {
    wanted.current = null;
    if (!(await send())) return;
    feedback('success');
    setSaved(true);
  }

  /** Pins the site that the worker saw: the list may come anew under his hands, in another order. */
  const edit = (changes: Partial<Omit<Draft, 'submission'>> | Pick<MaterialDraft, 'taskId'>) =>
    editor.update({ projectId: value?.projectId ?? siteId, ...changes });

  const canSend = !!value && !sending.isBusy && isReady(value, siteId);
  const sendLatest = useLatest(() => sending.run(send));
  // What was being sent when the process ended goes on by itself: the worker may not look into the form again.
  const isLeftOver = useRef<boolean | null>(null);
  useEffect(() => {
    if (!value) return;
    isLeftOver.current ??= value.submission !== null;
    if (!isLeftOver.current || !canSend) return;
    isLeftOver.current = false;
    void sendLatest.current();
  }, [value, canSend, sendLatest]);

  return {
    sites,
    siteId,
    tasks: offeredTasks(taskChoices, preset?.taskId ?? null),
    isSaved,
    hasFailed,
    isSending: sending.isBusy,
    canSend,
    chooseSite(projectId: string): void {
      wantedTask.current = null;
      if (projectId !== value?.projectId) editor.update({ projectId, taskId: null });
    },
    edit,
    chooseTask(taskId: string | null): void {
      wantedTask.current = null;
      edit({ taskId });
    },
    send: () => sending.run(sendAndTell),
  };
}
