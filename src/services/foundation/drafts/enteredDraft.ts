import { createStore } from 'zustand/vanilla';
import { keyValue } from '#platform/keyValue';
import type { CompleteSessionOwner } from '@/store/authStore';
import { isRecord } from '@/utils/plainData';
import { sleep } from '@/utils/timeLimit';
import { createDraftStore } from './draftStore';
import type { Meant, Opening, Place } from './meant';

export interface EnteredScope extends CompleteSessionOwner {
  /** The field or form. */
  form: string;
  /** What it is about. */
  subject: string;
}

interface Entered<Value> {
  /** Absent as long as the worker has entered nothing: what he has only looked at is no draft. */
  value?: Value;
  /** Of a form without words. */
  tapped?: Partial<Value>;
  opening?: Opening;
  meant?: Meant;
}

const keyOf = ({ companyId, workerId, form, subject }: EnteredScope) =>
  `@entered_draft_v1:${[companyId, workerId, form, subject].map(encodeURIComponent).join(':')}`;

/** For forms that need no rules of their own. */
export const enteredDrafts = createDraftStore<EnteredScope, Entered<unknown>>({
  code: 'entered_draft',
  // A delivery may have hundreds of lines. Android reads back about 2 MB of one entry.
  mostCharacters: 500_000,
  keyOf,
  empty: () => ({}),
  checked(value) {
    if (!isRecord(value)) throw new Error('entered_draft_unreadable');
    return value;
  },
  idOf: (draft) => JSON.stringify(draft),
  hasContent: ({ value }) => value !== undefined,
});

/** What he has entered something about in this form. */
export async function listEntered(owner: CompleteSessionOwner, form: string): Promise<string[]> {
  const beginning = keyOf({ ...owner, form, subject: '' });
  const keys = await keyValue.getAllKeys();
  return keys.flatMap((key) => (key.startsWith(beginning) ? decodeURIComponent(key.slice(beginning.length)) : []));
}

/** Nobody has typed anything by then. */
const UNREAD_PAUSE_MS = 300;

const inUse = new Map<string, unknown>();

/** One value while it is in use: on a screen, on a second one, and by what goes on after both were left. */
export class EnteredDraft<Value> {
  readonly store = createStore<Entered<Value>>(() => ({}));
  private users = 0;
  private loading: Promise<void> | null = null;

  private constructor(private readonly scope: EnteredScope | null) {}

  /** Without a scope nothing is stored. */
  static of<Value>(scope: EnteredScope | null): EnteredDraft<Value> {
    return ((scope && inUse.get(keyOf(scope))) as EnteredDraft<Value> | null) ?? new EnteredDraft(scope);
  }

  /** Answers the end of it. */
  readonly use = (): (() => void) => {
    const key = this.scope && keyOf(this.scope);
    this.users += 1;
    if (key) inUse.set(key, this);
    void this.load();
    return () => {
      this.users -= 1;
      if (key && this.users === 0) inUse.delete(key);
    };
  };

  /** Somebody has it in use beside the one who asks, who has it in use, too. */
  get isShared(): boolean {
    return this.users > 1;
  }

  /** What was entered before is there. Never rejects. */
  readonly load = (): Promise<void> => {
    this.loading ??= this.read();
    return this.loading;
  };

  /** Undefined empties the form. Each change is shown at once and stored at once. */
  readonly set = (value: Value | undefined, here?: Place): void =>
    this.enter({ ...this.store.getState(), value }, here);

  readonly enter = (entered: Entered<Value>, here?: Place): void => {
    const next = enteredDrafts.edited(entered, here) as Entered<Value>;
    if (this.hasWords() || next.value !== undefined) this.keep(next);
    else this.keepUnlessWritten(next);
  };

  /** As if it had been entered only now. */
  readonly makeTodays = (): void => this.enter({ value: this.store.getState().value });

  /** It was sent. */
  readonly clear = (): void => this.keep({});

  /** Words that the worker sees. */
  private hasWords(): boolean {
    return this.store.getState().value !== undefined;
  }

  private keep(entered: Entered<Value>): void {
    this.store.setState(entered, true);
    if (this.scope) enteredDrafts.save(this.scope, entered).catch(() => undefined);
  }

  /** The phone may have yet to read the words of a form that looks empty, or could not read them. */
  private keepUnlessWritten(tapped: Entered<Value>): void {
    this.store.setState(tapped, true);
    const next = (stored: Entered<unknown>) => (stored.value === undefined ? tapped : stored);
    if (this.scope) enteredDrafts.change(this.scope, next).catch(() => undefined);
  }

  private async read(): Promise<void> {
    const { scope } = this;
    if (!scope) return;
    const load = () => enteredDrafts.load(scope);
    // Taken for empty, the first letter would be stored over it.
    const loadAgain = () => sleep(UNREAD_PAUSE_MS).then(load);
    const stored = await load()
      .catch(loadAgain)
      .catch((): Entered<unknown> => ({}));
    const isAnything = stored.value !== undefined || (stored.tapped && !this.store.getState().tapped);
    if (!this.hasWords() && isAnything) this.store.setState(stored as Entered<Value>, true);
  }
}

/** As if the worker had entered it, unless he has begun something there. */
export async function enterUnlessBegun<Value>(scope: EnteredScope, value: Value, meant?: Meant): Promise<void> {
  const draft = EnteredDraft.of<Value>(scope);
  const end = draft.use();
  await draft.load();
  if (draft.store.getState().value === undefined) draft.enter({ value, meant });
  end();
}
