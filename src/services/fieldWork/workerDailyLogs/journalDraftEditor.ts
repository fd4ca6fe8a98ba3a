import { createStore } from 'zustand/vanilla';
import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';
import { isCompleteOwner, type SessionOwner } from '@/store/authStore';
import {
  emptyJournalDraft,
  hasJournalDraftEdits,
  type JournalDraft,
  journalDraftService as service,
} from './journalDraftService';

export interface JournalDraftState {
  /** Null while it loads, and when it cannot be read. */
  value: JournalDraft | null;
  status: 'loading' | 'saving' | 'saved' | 'error';
  error: 'read' | 'write' | null;
}

export type JournalDraftPatch = Partial<
  Pick<JournalDraft, 'projectId' | 'weather' | 'temperature' | 'workDescription' | 'issues'>
>;

const LOADING: JournalDraftState = { value: null, status: 'loading', error: null };

/** One worker's journal form while it is open. Every edit is shown and written at once. */
export class JournalDraftEditor {
  readonly store = createStore<JournalDraftState>(() => LOADING);
  private loads = 0;
  private writes = 0;
  private isStarting = false;
  /** While the stored draft is emptied the form still shows the old one: writing that would bring it back. */
  private emptying: Promise<unknown> | null = null;

  constructor(private readonly owner: SessionOwner) {}

  /** Without an owner it stays loading. */
  readonly open = async (): Promise<void> => {
    const turn = ++this.loads;
    this.store.setState(LOADING);
    if (!isCompleteOwner(this.owner)) return;
    const loaded = await service.load(this.owner).then(
      (value) => ({ value, status: 'saved', error: null }) as const,
      () => ({ value: null, status: 'error', error: 'read' }) as const,
    );
    if (turn === this.loads) this.store.setState(loaded);
  };

  /** Writes that are under way still end, and show nothing. */
  readonly close = (): void => {
    this.loads += 1;
  };

  /** Gives a draft that nobody has touched its day and the suggested location. */
  readonly start = async (initialProjectId: string | null, date: number): Promise<void> => {
    const { value } = this.store.getState();
    if (!value || value.submission || hasJournalDraftEdits(value) || this.emptying || this.isStarting) return;
    this.isStarting = true;
    try {
      await this.write({ ...value, date, initialProjectId, projectId: initialProjectId });
    } finally {
      this.isStarting = false;
    }
  };

  readonly update = (patch: JournalDraftPatch): void => {
    const { value } = this.store.getState();
    if (!value || value.submission || this.emptying) return;
    const names = Object.keys(patch) as (keyof JournalDraftPatch)[];
    if (names.every((name) => patch[name] === value[name])) return;
    this.write({ ...value, ...patch, revision: crypto.randomUuid() }).catch(() => undefined);
  };

  /** Ends when the phone holds the latest edit. */
  readonly flush = async (): Promise<JournalDraft> => {
    const { loads } = this;
    for (;;) {
      await this.emptying?.catch(() => undefined);
      const { value } = this.store.getState();
      if (value && loads === this.loads) await this.write(value);
      if (!value || loads !== this.loads) throw new Error('journal_draft_owner_changed');
      if (this.store.getState().value === value) return value;
    }
  };

  /** Freezes the draft. One that is frozen already keeps its first identity. */
  readonly prepare = async (): Promise<JournalDraft> => {
    const draft = await this.flush();
    const { projectId, date, workDescription } = draft;
    if (!projectId || !date || !workDescription.trim()) throw new Error('journal_draft_incomplete');
    const fresh = { operationId: `field_daily_log:${crypto.randomUuid()}`, occurredAt: clock.now() };
    const prepared = { ...draft, submission: draft.submission ?? fresh };
    await this.write(prepared);
    return prepared;
  };

  readonly clearAfterQueue = (revision: string): Promise<void> =>
    this.empty(async (owner) => {
      const stored = await service.clearSubmitted(owner, revision);
      const { value } = this.store.getState();
      return value?.revision === revision ? stored : value;
    });

  /** The one way to write over a draft that cannot be read. */
  readonly discard = async (): Promise<void> => {
    if (!isCompleteOwner(this.owner) || this.emptying) return;
    this.store.setState({ status: 'saving', error: null });
    await this.empty(async (owner) => {
      const empty = emptyJournalDraft();
      await service.save(owner, empty);
      return empty;
    });
  };

  readonly retry = async (): Promise<void> => {
    if (this.store.getState().value) await this.flush();
    else await this.open();
  };

  private write(draft: JournalDraft): Promise<void> {
    this.store.setState({ value: draft, status: 'saving', error: null });
    return this.change((owner) => service.save(owner, draft).then(() => draft));
  }

  private empty(change: (owner: SessionOwner) => Promise<JournalDraft | null>): Promise<void> {
    const emptying = this.change(change).finally(() => {
      this.emptying = null;
    });
    this.emptying = emptying;
    return emptying;
  }

  /** Only the newest change says how it ended. */
  private async change(change: (owner: SessionOwner) => Promise<JournalDraft | null>): Promise<void> {
    if (!isCompleteOwner(this.owner)) throw new Error('journal_draft_not_loaded');
    const [loads, turn] = [this.loads, ++this.writes];
    const isNewest = () => loads === this.loads && turn === this.writes;
    try {
      const value = await change(this.owner);
      if (isNewest()) this.store.setState({ value, status: 'saved', error: null });
    } catch (error) {
      if (isNewest()) this.store.setState({ status: 'error', error: 'write' });
      throw error;
    }
  }
}
