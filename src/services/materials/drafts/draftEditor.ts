import { createStore } from 'zustand/vanilla';
import { clock } from '#platform/clock';
import { recordMobileAgentRelease1FieldAction } from '@/services/mobileAgent/bridge';
import { type CompleteSessionOwner, isCompleteOwner, type SessionOwner } from '@/store/authStore';
import type { MaterialDraft, MaterialDraftService } from './draftService';

export interface MaterialDraftState<Draft> {
  /** Null while it loads, and when it cannot be read. */
  value: Draft | null;
  status: 'loading' | 'saving' | 'saved' | 'error';
  error: 'read' | 'write' | null;
}

const LOADING = { value: null, status: 'loading', error: null } as const;

/** One worker's form while it is open: every edit is shown at once and stored at once. */
export class MaterialDraftEditor<Draft extends MaterialDraft> {
  readonly store = createStore<MaterialDraftState<Draft>>(() => LOADING);
  private loads = 0;
  private writes = 0;
  /** While the stored draft is emptied the form still shows the old one: writing that would bring it back. */
  private isClearing = false;
  private isOpen = false;

  constructor(
    private readonly service: MaterialDraftService<Draft>,
    private readonly owner: SessionOwner,
  ) {}

  /** Without an owner it stays loading. */
  readonly open = async (): Promise<void> => {
    this.isOpen = true;
    const turn = ++this.loads;
    this.store.setState(LOADING);
    if (!isCompleteOwner(this.owner)) return;
    const loaded = await this.service.load(this.owner).then(
      (value) => ({ value, status: 'saved', error: null }) as const,
      () => ({ value: null, status: 'error', error: 'read' }) as const,
    );
    if (turn === this.loads) this.store.setState(loaded);
  };

  /** Writes that are under way still end, and show nothing. */
  readonly close = (): void => {
    this.isOpen = false;
    this.loads += 1;
  };

  readonly update = (patch: Partial<Omit<Draft, 'submission'>>): void => {
    const { value } = this.store.getState();
    if (!value || value.submission) return;
    const names = Object.keys(patch) as (keyof typeof patch)[];
    if (names.every((name) => patch[name] === value[name])) return;
    this.write({ ...value, ...patch }).catch(() => undefined);
  };

  /** Ends when the store holds the latest edit. */
  readonly flush = async (): Promise<Draft> => {
    for (;;) {
      const held = this.loaded();
      await this.write(held);
      if (this.store.getState().value === held) return held;
    }
  };

  readonly prepare = async (projectId: string): Promise<Draft> =>
    this.write(this.service.frozen(this.loaded(), projectId, clock.now()));

  readonly clearAfterQueue = async (operationId: string): Promise<void> => {
    const owner = this.completeOwner();
    this.isClearing = true;
    try {
      await this.changeStored(() => this.service.clearSubmitted(owner, operationId));
    } finally {
      this.isClearing = false;
    }
  };

  /**
   * Freeze, record, empty the form. Wherever the process ends on this way, the next try records the frozen id again,
   * which the outbox and the server each take once. A form that is closed meanwhile stops nothing, another session does:
   * then it answers false.
   */
  readonly send = async (projectId: string, isCurrent: () => boolean): Promise<boolean> => {
    const draft = await this.prepare(projectId);
    if (!isCurrent()) return false;
    const input = this.service.inputOf(this.completeOwner(), draft);
    const answer = await recordMobileAgentRelease1FieldAction(input);
    if (!isCurrent()) return false;
    if (answer.status !== 'recorded' || answer.id !== input.operationId) throw new Error(this.service.receiptMismatch);
    await this.clearAfterQueue(input.operationId);
    return isCurrent();
  };

  readonly retry = async (): Promise<void> => {
    if (this.store.getState().value) await this.flush().catch(() => undefined);
    else await this.open();
  };

  /**
   * Before Android may end the application. What is stored already is left alone: the same form, open on a second
   * screen, may have been sent since, and its text must not come back.
   */
  readonly keep = async (): Promise<void> => {
    const { value, status } = this.store.getState();
    if (value && status !== 'saved') await this.flush().catch(() => undefined);
  };

  /** When its screen comes back to the front. */
  readonly catchUp = (): void => {
    if (this.store.getState().status === 'saved') void this.open();
  };

  private notLoaded = () => new Error(`${this.service.code}_not_loaded`);

  private completeOwner(): CompleteSessionOwner {
    if (!isCompleteOwner(this.owner)) throw this.notLoaded();
    return this.owner;
  }

  private loaded(): Draft {
    const { value } = this.store.getState();
    if (!value) throw this.notLoaded();
    return value;
  }

  private async write(draft: Draft): Promise<Draft> {
    const owner = this.completeOwner();
    if (!this.isOpen || this.isClearing) throw this.notLoaded();
    this.store.setState({ value: draft, status: 'saving', error: null });
    await this.changeStored(() => this.service.save(owner, draft).then(() => draft));
    return draft;
  }

  /** Only the newest change says how it ended. */
  private async changeStored(change: () => Promise<Draft>): Promise<void> {
    const [loads, turn] = [this.loads, ++this.writes];
    const isNewest = () => loads === this.loads && turn === this.writes;
    try {
      const value = await change();
      if (isNewest()) this.store.setState({ value, status: 'saved', error: null });
    } catch (error) {
      if (isNewest()) this.store.setState({ status: 'error', error: 'write' });
      throw error;
    }
  }
}
