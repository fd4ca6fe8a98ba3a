import { createStore } from 'zustand/vanilla';
import type { DraftStore } from './draftStore';
import { type Meant, type Opening, openedWith } from './meant';

export interface DraftState<Draft> {
  /** Null while it loads, and when it cannot be read. */
  value: Draft | null;
  status: 'loading' | 'saving' | 'saved' | 'error';
  error: 'read' | 'write' | null;
}

const LOADING = { value: null, status: 'loading', error: null } as const;
const UNREADABLE = { value: null, status: 'error', error: 'read' } as const;

export const changes = <Draft extends object>(draft: Draft, patch: Partial<Draft>): boolean =>
  (Object.keys(patch) as (keyof Draft)[]).some((name) => patch[name] !== draft[name]);

/** A draft while its form is open: each edit is shown at once and stored at once. */
export abstract class OpenDraft<Scope, Draft extends object> {
  readonly store = createStore<DraftState<Draft> & { empty?: Draft }>(() => LOADING);
  private loads = 0;
  private writes = 0;
  /** While the stored draft is emptied the form still shows the old one: writing that would bring it back. */
  private emptying: Promise<void> | null = null;
  private isDiscarding = false;
  private inHand: Draft | null = null;

  /** Without a scope it stays loading. */
  constructor(
    protected readonly drafts: DraftStore<Scope, Draft>,
    protected readonly scope: Scope | null,
  ) {}

  readonly meantOf = (draft: Draft): Meant | undefined => this.drafts.meantOf(draft);

  /** As its worker sees it: what he is at stays under his hands, whatever it was opened for. */
  get value(): Draft | null {
    const { value, empty } = this.store.getState();
    return value && empty && value !== this.inHand ? this.drafts.found(value, empty) : value;
  }

  /** What cannot be read yet may be. */
  get isBegun(): boolean {
    return !this.value || this.drafts.isBegun(this.value, this.drafts.empty(this.ownScope()));
  }

  get isUnsaved(): boolean {
    return this.value !== null && this.store.getState().status !== 'saved';
  }

  readonly load = async (): Promise<void> => {
    const turn = ++this.loads;
    this.store.setState(LOADING);
    if (!this.scope) return;
    const loaded = await this.drafts.load(this.scope).then(
      (value) => ({ value, status: 'saved', error: null }) as const,
      () => UNREADABLE,
    );
    if (turn === this.loads) this.store.setState(loaded);
  };

  /** With what was written elsewhere since. */
  readonly catchUp = (): void => {
    if (this.store.getState().status === 'saved') void this.load();
  };

  /** Answers its end. */
  readonly watch = (): (() => void) => this.drafts.onRefill(this.catchUp);

  /** Writes that are under way still end, and show nothing. */
  readonly close = (): void => {
    this.loads += 1;
  };

  /** To be told whenever that is something else: also on another day. */
  readonly openFor = (opening: Opening): void => {
    this.inHand = null;
    if (this.scope) this.store.setState({ empty: openedWith(this.drafts.empty(this.scope), opening) });
  };

  /** The form was closed, and its screen goes on. */
  readonly leave = (): void => {
    const { value } = this.store.getState();
    if (value && this.scope) this.store.setState({ value: this.drafts.left(this.scope, value) });
  };

  /** Ends when the phone holds the latest edit. */
  readonly flush = async (): Promise<Draft> => {
    const { loads } = this;
    for (;;) {
      await this.emptying?.catch(() => undefined);
      if (loads !== this.loads) throw this.failure('owner_changed');
      const held = this.loaded();
      await this.write(held);
      if (loads === this.loads && this.value === held) return held;
    }
  };

  /**
   * Before Android may end the application. What is stored already is left alone: the same form, open on a second
   * screen, may have been sent since, and its text must not come back.
   */
  readonly keep = async (): Promise<void> => {
    if (this.isUnsaved) await this.flush().catch(() => undefined);
  };

  readonly retry = async (): Promise<void> => {
    if (this.value) await this.flush().catch(() => undefined);
    else await this.load();
  };

  /** What was written after the sent draft stays. */
  readonly clearAfterQueue = async (id: string): Promise<void> => {
    const { drafts } = this;
    const cleared = drafts.clearSubmitted(this.ownScope(), id);
    await this.empty(cleared.then((stored) => (this.value && drafts.idOf(this.value) === id ? stored : null)));
  };

  /** The one way to write over a draft that cannot be read. */
  readonly discard = async (): Promise<void> => {
    const { scope, drafts } = this;
    if (!scope || this.emptying) return;
    const empty = drafts.empty(scope);
    this.isDiscarding = true;
    this.writes += 1;
    this.store.setState({ status: 'saving', error: null });
    try {
      await this.empty(drafts.save(scope, empty).then(() => empty));
    } finally {
      this.isDiscarding = false;
    }
  };

  /** What an edit can build on. */
  protected get editable(): Draft | null {
    return this.isDiscarding ? null : this.value;
  }

  protected loaded(): Draft {
    if (!this.value) throw this.failure('not_loaded');
    return this.value;
  }

  protected ownScope(): Scope {
    if (!this.scope) throw this.failure('not_loaded');
    return this.scope;
  }

  /** A failure shows in the state only. */
  protected edit(draft: Draft): void {
    this.inHand = this.drafts.edited(draft);
    this.write(this.inHand).catch(() => undefined);
  }

  protected async write(draft: Draft): Promise<void> {
    const scope = this.ownScope();
    this.writes += 1;
    this.store.setState({ value: draft, status: 'saving', error: null });
    await this.follow(this.drafts.save(scope, draft).then(() => draft));
  }

  private failure = (reason: string) => new Error(`${this.drafts.code}_${reason}`);

  private empty(change: Promise<Draft | null>): Promise<void> {
    const emptying = this.follow(change).finally(() => {
      this.emptying = null;
    });
    this.emptying = emptying;
    return emptying;
  }

  /** Shows how a change ended, unless a newer one has begun. Null leaves the form as it is. */
  private async follow(change: Promise<Draft | null>): Promise<void> {
    const { loads, writes } = this;
    const isNewest = () => loads === this.loads && writes === this.writes;
    try {
      const value = await change;
      if (value && isNewest()) this.store.setState({ value, status: 'saved', error: null });
    } catch (error) {
      if (isNewest()) this.store.setState({ status: 'error', error: 'write' });
      throw error;
    }
  }
}
