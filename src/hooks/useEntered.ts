import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { EnteredDraft, enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { isCompleteOwner } from '@/store/authStore';
import { isOver, TASK_CHOICES_SHOWN, useSiteTaskChoices } from './fieldWork/useSiteTaskChoices';
import { useOpening } from './useOpening';
import { useSessionOwner } from './useSessionOwner';

export function useEnteredDraft<Value>(form: string, subject: string | null): EnteredDraft<Value> {
  const { companyId, workerId } = useSessionOwner();
  const draft = useMemo(() => {
    const owner = { companyId, workerId };
    return EnteredDraft.of<Value>(subject !== null && isCompleteOwner(owner) ? { ...owner, form, subject } : null);
  }, [companyId, workerId, form, subject]);
  useEffect(() => draft.use(), [draft]);
  return draft;
}

/**
 * As `useState`, for what a worker enters: it is there again when he opens the same form of the same subject, also after
 * Android has ended the application. Setting it back to what the form begins with empties it.
 */
export function useEntered<Value>(form: string, subject: string | null, initial: Value) {
  const draft = useEnteredDraft<Value>(form, subject);
  const { value = initial, meant } = useStore(draft.store);
  const set = (next: Value) => draft.set(JSON.stringify(next) === JSON.stringify(initial) ? undefined : next);
  return [value, set, meant, draft.makeTodays] as const;
}

/** For a form that is handed in as a whole: it keeps what it is about. `site` is the one that the worker sees. */
export function useEnteredForm<Form extends object>(
  form: string,
  subject: string | null,
  initial: Form & { taskId?: string | null },
  says: (form: Form) => boolean,
  site: string | null = null,
) {
  const draft = useEnteredDraft<Form>(form, subject);
  const stored = useStore(draft.store);
  const here = { projectId: site, taskId: null };
  const { opening, touch, startAnew } = useOpening(here, `${form} ${subject}`);
  const entered = enteredDrafts.found(stored, { opening }) as typeof stored;
  const { value, tapped, meant } = entered;
  // The machine may have moved since: the entry stays with the site where it was.
  const taskChoices = useSiteTaskChoices(initial.taskId === undefined ? null : (meant?.projectId ?? site));
  const unwritten = { ...initial, ...tapped };
  const shown: Form = value ?? { ...unwritten, ...(isOver(taskChoices, unwritten.taskId) && { taskId: null }) };
  function enter(earlier: typeof stored, next: Form, tappedNow: Partial<Form> = next): void {
    touch(entered.opening);
    draft.enter({ ...earlier, ...(says(next) ? { value: next } : { value: undefined, tapped: tappedNow }) }, here);
  }
  return {
    value: shown,
    meant,
    tasks: taskChoices.tasks.slice(0, TASK_CHOICES_SHOWN),
    edit(change: Partial<Form>): void {
      // What he has not touched, such as the day, may have become another since.
      enter(entered, { ...shown, ...change }, { ...(value ?? tapped), ...change });
    },
    makeTodays: (change: Partial<Form> = {}) => enter({ opening }, { ...shown, ...change }),
    /** Words that the phone has yet to read stay. */
    untap: () => draft.enter({}),
    /** It was sent. */
    clear(): void {
      startAnew();
      draft.clear();
    },
  };
}
