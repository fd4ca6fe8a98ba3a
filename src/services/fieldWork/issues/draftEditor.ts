import { crypto } from '#platform/crypto';
import {
  emptyFieldIssueDraft,
  type FieldIssueDraft,
  type FieldIssueDraftScope,
  type FieldIssueFields,
  type FieldIssueSubmission,
} from './draft';
import { fieldIssueDraftService as service } from './fieldIssueDraftService';

export interface FieldIssueDraftState {
  /** Null while it loads, and when it cannot be read. */
  value: FieldIssueDraft | null;
  status: 'loading' | 'saving' | 'saved' | 'error';
  error: 'read' | 'write' | null;
}

const LOADING: FieldIssueDraftState = { value: null, status: 'loading', error: null };
const saved = (value: FieldIssueDraft): FieldIssueDraftState => ({ value, status: 'saved', error: null });

/** One draft while its form is open. Every edit is written at once; one that cannot be read is never written over. */
export class DraftEditor {
  private state = LOADING;
  private loads = 0;
  private writes = 0;
  /** While the stored draft is replaced by an empty one, the form still shows the old: writing that would bring it back. */
  private emptying: Promise<unknown> | null = null;
  private readonly listeners = new Set<() => void>();

  /** Without a scope it stays loading. */
  constructor(private readonly scope: FieldIssueDraftScope | null) {}

  readonly current = () => this.state;

  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  readonly load = async (): Promise<void> => {
    const turn = ++this.loads;
    this.show(LOADING);
    if (!this.scope) return;
    const loaded = await service
      .load(this.scope)
      .then(saved, (): FieldIssueDraftState => ({ value: null, status: 'error', error: 'read' }));
    if (turn === this.loads) this.show(loaded);
  };

  /** Writes that are under way still end; their answers change nothing. */
  readonly close = (): void => {
    this.loads += 1;
  };

  readonly update = (patch: Partial<FieldIssueFields>): void => {
    const held = this.state.value;
    if (!held || held.submission || this.emptying) return;
    if (Object.entries(patch).every(([name, value]) => held[name as keyof FieldIssueFields] === value)) return;
    const leavesSite = patch.projectId !== undefined && patch.projectId !== held.projectId;
    const relatedTaskId = leavesSite ? null : held.relatedTaskId;
    this.write({ ...held, relatedTaskId, ...patch, revision: crypto.randomUuid() }).catch(() => undefined);
  };

  /** Ends when the store holds the latest edit. */
  readonly flush = async (): Promise<FieldIssueDraft> => {
    const { loads } = this;
    for (;;) {
      if (this.emptying) await this.emptying.catch(() => undefined);
      const held = this.state.value;
      if (held && loads === this.loads) await this.write(held);
      if (!held || loads !== this.loads) throw new Error('field_issue_draft_owner_changed');
      if (this.state.value === held) return held;
    }
  };

  /** Freezes the draft. One that is frozen already keeps its first identity. */
  readonly prepareSubmission = async (revision: string, projectId: string, submission: FieldIssueSubmission) => {
    const held = this.state.value;
    if (held?.revision !== revision || (held.projectId ?? projectId) !== projectId || this.emptying) {
      throw new Error('field_issue_draft_changed_before_submit');
    }
    const prepared = { ...held, projectId, submission: held.submission ?? submission };
    await this.write(prepared);
    return prepared;
  };

  readonly clearAfterQueue = (revision: string): Promise<void> =>
    this.empty(async (scope) => {
      const stored = await service.clearSubmitted(scope, revision);
      const held = this.state.value;
      return !held || held.revision === revision || held.revision === stored.revision ? stored : held;
    });

  /** Also one that is frozen or cannot be read. */
  readonly discard = async (): Promise<void> => {
    if (!this.scope || this.emptying) return;
    this.show({ value: this.state.value, status: 'saving', error: null });
    await this.empty(async (scope) => {
      const empty = emptyFieldIssueDraft(scope);
      await service.save(scope, empty);
      return empty;
    });
  };

  readonly retry = async (): Promise<void> => {
    if (this.state.value) await this.flush().catch(() => undefined);
    else await this.load();
  };

  private write(draft: FieldIssueDraft): Promise<void> {
    this.show({ value: draft, status: 'saving', error: null });
    return this.store((scope) => service.save(scope, draft).then(() => draft));
  }

  private empty(change: (scope: FieldIssueDraftScope) => Promise<FieldIssueDraft>): Promise<void> {
    const emptying = this.store(change).finally(() => {
      this.emptying = null;
    });
    this.emptying = emptying;
    return emptying;
  }

  /** Only the newest write decides what the form says. */
  private async store(change: (scope: FieldIssueDraftScope) => Promise<FieldIssueDraft>): Promise<void> {
    if (!this.scope) throw new Error('field_issue_draft_not_loaded');
    const [loads, turn] = [this.loads, ++this.writes];
    const isNewest = () => loads === this.loads && turn === this.writes;
    try {
      const stored = await change(this.scope);
      if (isNewest()) this.show(saved(stored));
    } catch (error) {
      if (isNewest()) this.show({ value: this.state.value, status: 'error', error: 'write' });
      throw error;
    }
  }

  private show(state: FieldIssueDraftState): void {
    this.state = state;
    for (const listener of this.listeners) listener();
  }
}
