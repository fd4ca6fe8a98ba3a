import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import { isCompleteOwner } from '@/store/authStore';
import { useSessionOwner } from './useSessionOwner';
import { useStateOf } from './useStateOf';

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
  return [value, set, meant] as const;
}

/**
 * For a form that is handed in as a whole: it keeps what it is about. `site` is the one that the worker sees. Of what he has
 * only chosen it keeps the choices that it names: neither a day nor a task.
 */
export function useEnteredForm<Form extends object>(
  form: string,
  subject: string | null,
  initial: Form,
  says: (form: Form) => boolean,
  site: string | null = null,
  choicesOf?: (form: Form) => Partial<Form>,
) {
  const draft = useEnteredDraft<Form>(form, subject);
  const { value, chosen: kept, meant } = useStore(draft.store);
  const [chosen, choose] = useStateOf<Partial<Form>>(`${form} ${subject}`, {});
  const shown = value ?? { ...initial, ...kept, ...chosen };
  const here = { projectId: site, taskId: null };
  return {
    value: shown,
    meant,
    edit(change: Partial<Form>): void {
      const next = { ...shown, ...change };
      // What he has not touched, such as the day, may have become another since.
      choose(value ? next : { ...chosen, ...change });
      if (says(next)) draft.set(next, here);
      else draft.set(undefined, here, undefined, choicesOf?.(next));
    },
    makeTodays(change: Partial<Form> = {}): void {
      const next = { ...shown, ...change };
      choose(next);
      draft.clear();
      if (says(next)) draft.set(next, here);
    },
    /** It was sent. */
    clear(): void {
      choose({});
      draft.clear();
    },
  };
}
