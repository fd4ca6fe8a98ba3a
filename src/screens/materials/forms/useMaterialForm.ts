import { useEffect, useRef, useState } from 'react';
import { useEntryPlace } from '@/hooks/fieldWork/useEntryPlace';
import type { OpenMaterialDraft } from '@/hooks/materials/useMaterialDraft';
import { useSiteNames } from '@/hooks/sites/useSiteNames';
import { useLatest } from '@/hooks/useLatest';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { feedback } from '@/services/feedback';
import { type AssignedProjectsState, withSiteOfEntry } from '@/services/fieldWork/assignedProjects';
import type { Place } from '@/services/foundation/drafts/meant';
import type { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft } from '@/services/materials/drafts/draftService';
import { offeredTasks } from './formRules';

/** What a screen gives to each of its forms. */
export interface MaterialFormProps {
  isOpen: boolean;
  sites: AssignedProjectsState;
  /** Null when the worker opened the form by himself. A new object is a new opening. */
  preset: Place | null;
  /** After the phone has it. */
  onSaved(): void;
}

interface MaterialFormOptions<Draft extends MaterialDraft> extends MaterialFormProps {
  draft: Pick<OpenMaterialDraft<Draft>, 'value' | 'meant'> & {
    editor: Pick<MaterialDraftEditor<MaterialDraft>, 'openFor' | 'update' | 'makeTodays' | 'send' | 'leave'>;
  };
  isReady(draft: Draft, siteId: string | null): boolean;
}

/** What asking for material and declaring its use share: the site, the task, and the way to the phone's outbox. */
export function useMaterialForm<Draft extends MaterialDraft>(options: MaterialFormOptions<Draft>) {
  const { sites, isOpen, preset, isReady, onSaved } = options;
  const { value, editor } = options.draft;
  const { session, isCurrent } = useWorkerSession();
  const todaysSite = sites.projects[0]?.id ?? null;
  const from = preset?.projectId ? preset : null;
  const opened = { isOpen, from, todaysSite, sites };
  const place = useEntryPlace<Partial<Omit<Draft, 'submission'>>>(options.draft, editor, opened);
  const { siteId, taskChoices } = place;
  const nameOfSite = useSiteNames(taskChoices.tasks[0]);
  const sending = useOneAtATime();
  const [isSaved, setSaved] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new one is a new opening
  useEffect(() => {
    if (!isOpen) return editor.leave();
    setSaved(false);
    setFailed(false);
  }, [isOpen, preset, editor]);

  /** Answers whether the phone has it, while the screen is there to say so. */
  async function send(): Promise<boolean> {
    if (!siteId || !isCurrent()) return false;
    setFailed(false);
    try {
      // Also when the worker leaves the screen at once: he has sent it.
      if (!(await editor.send(siteId, () => session.isCurrent())) || !isCurrent()) return false;
      onSaved();
      return true;
    } catch {
      if (isCurrent()) setFailed(true);
      return false;
    }
  }

  async function sendAndTell(): Promise<void> {
    if (!(await send())) return;
    feedback('success');
    setSaved(true);
  }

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
    sites: withSiteOfEntry(sites, siteId, nameOfSite),
    ...place,
    tasks: offeredTasks(taskChoices, preset?.taskId ?? null),
    isSaved,
    hasFailed,
    isSending: sending.isBusy,
    canSend,
    send: () => sending.run(sendAndTell),
  };
}
