import { useEffect, useRef, useState } from 'react';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { useSiteTaskChoices } from '@/hooks/fieldWork/useSiteTaskChoices';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerPrivateSessionCurrent';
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
  const isCurrent = useWorkerPrivateSessionCurrent();
  const siteId = selectedAssignedWorkerProjectId(sites.projects, value?.projectId);
  const taskChoices = useSiteTaskChoices(isOpen ? siteId : null);
  const sending = useOneAtATime();
  const [isSaved, setSaved] = useState(false);
  const [hasFailed, setFailed] = useState(false);

  // Once for each opening: after a send the form is empty again, and what comes next may be for another task.
  const waiting = useRef<{ preset: MaterialPreset | null; taskId: string | null }>({ preset: null, taskId: null });
  useEffect(() => {
    if (!isOpen) return;
    waiting.current = { preset, taskId: null };
    setSaved(false);
    setFailed(false);
  }, [isOpen, preset]);
  useEffect(() => {
    const wanted = waiting.current.preset;
    if (!isOpen || !value || !wanted) return;
    const isTaken = !!wanted.projectId && isUntouched(value);
    waiting.current = { preset: null, taskId: isTaken ? wanted.taskId : null };
    if (isTaken) editor.update({ projectId: wanted.projectId, taskId: null });
  }, [isOpen, value, editor]);
  useEffect(() => {
    const { taskId } = waiting.current;
    if (!taskId || !siteId || taskChoices.state !== 'ready') return;
    waiting.current.taskId = null;
    if (taskChoices.tasks.some(({ id }) => id === taskId)) editor.update({ projectId: siteId, taskId });
  }, [siteId, taskChoices, editor]);

  async function send(): Promise<void> {
    const projectId = siteId ?? value?.projectId;
    if (!projectId || !isCurrent()) return;
    setFailed(false);
    try {
      if (!(await editor.send(projectId, isCurrent))) return;
      feedback('success');
      setSaved(true);
      onSaved();
    } catch {
      if (isCurrent()) setFailed(true);
    }
  }

  return {
    sites,
    siteId,
    tasks: offeredTasks(taskChoices, preset?.taskId ?? null),
    isSaved,
    hasFailed,
    isSending: sending.isBusy,
    canSend: !!value && !sending.isBusy && isReady(value, siteId),
    chooseSite(projectId: string): void {
      waiting.current.taskId = null;
      if (projectId !== value?.projectId) editor.update({ projectId, taskId: null });
    },
    /** Pins the site that the worker saw, so that a task never goes out with another one's site. */
    chooseTask(taskId: string | null): void {
      waiting.current.taskId = null;
      editor.update({ taskId, projectId: value?.projectId ?? siteId });
    },
    send: () => sending.run(send),
  };
}
