import { createStore } from 'zustand/vanilla';
import { isCompleteOwner, type SessionOwner } from '@/store/authStore';
import {
  emptyLeaveDraft,
  type LeaveDraft,
  leaveDraftService,
  newLeaveDraftOperationId,
  periodOf,
} from './leaveDraftService';
import { pendingSubmissionsService } from './pendingSubmissionsService';
import type { PendingSubmission } from './types';

export interface LeaveDraftState {
  value: LeaveDraft | null;
  status: 'loading' | 'saving' | 'saved' | 'error';
  error: 'read' | 'write' | null;
}

export type LeaveDraftPatch = Partial<Pick<LeaveDraft, 'type' | 'startDate' | 'endDate' | 'notes' | 'showNotes'>>;

const LOADING: LeaveDraftState = { value: null, status: 'loading', error: null };

/** One worker's leave form while it is open: shows each change at once, and says whether the phone has it. */
export class LeaveDraftEditor {
  readonly store = createStore<LeaveDraftState>(() => LOADING);
  /** Counts loads and saves: only the newest one's outcome is shown. */
  private turn = 0;
  private isDiscarding = false;

  constructor(private readonly owner: SessionOwner) {}

  async load(): Promise<void> {
    if (!isCompleteOwner(this.owner)) return;
    const show = this.begin(LOADING);
    try {
      show({ value: await leaveDraftService.load(this.owner), status: 'saved' });
    } catch {
      show({ status: 'error', error: 'read' });
    }
  }

  update(patch: LeaveDraftPatch): void {
    const { value } = this.store.getState();
    if (value?.phase !== 'editing' || this.isDiscarding) return;
    const names = Object.keys(patch) as (keyof LeaveDraftPatch)[];
    if (names.every((name) => patch[name] === value[name])) return;
    const operationId = names.some((name) => name !== 'showNotes') ? newLeaveDraftOperationId() : value.operationId;
    const draft = { ...value, ...patch, operationId };
    this.save(draft, draft).catch(() => undefined);
  }

  /** Ends when what is shown is what is stored. */
  async flush(): Promise<LeaveDraft> {
    for (;;) {
      const draft = this.loaded();
      await this.save(draft, draft);
      if (this.store.getState().value === draft) return draft;
    }
  }

  async prepareSubmission(expectedOperationId?: string): Promise<LeaveDraft> {
    const draft: LeaveDraft = { ...this.loaded(), phase: 'submitting' };
    if (expectedOperationId !== undefined && expectedOperationId !== draft.operationId) {
      throw new Error('leave_draft_changed_before_submit');
    }
    if (!periodOf(draft)) throw new Error('leave_draft_invalid_period');
    await this.save(draft, draft);
    return draft;
  }

  async resetAfterQueue(): Promise<void> {
    await this.save(emptyLeaveDraft(), this.loaded());
  }

  /**
   * Freeze, queue, empty the form. Wherever the process ends on this way, what is left is either no request or one
   * under the frozen id, which the queue and the backend each take once.
   */
  async queueRequest(expectedOperationId: string): Promise<PendingSubmission<'leave_request'>> {
    const { owner } = this;
    if (!isCompleteOwner(owner)) throw new Error('leave_draft_not_loaded');
    const draft = await this.prepareSubmission(expectedOperationId);
    const notes = draft.notes.trim();
    const request = { type: draft.type, ...periodOf(draft)!, ...(notes && { notes }) };
    const item = await pendingSubmissionsService.enqueue('leave_request', request, owner, undefined, draft.operationId);
    await this.resetAfterQueue().catch(() => undefined);
    return item;
  }

  /** The one way to write over a draft that cannot be read. */
  async discard(): Promise<void> {
    if (this.isDiscarding) return;
    this.isDiscarding = true;
    try {
      await this.save(emptyLeaveDraft(), this.store.getState().value);
    } finally {
      this.isDiscarding = false;
    }
  }

  async retry(): Promise<void> {
    if (this.store.getState().value) await this.flush().catch(() => undefined);
    else await this.load();
  }

  private loaded(): LeaveDraft {
    const { value } = this.store.getState();
    if (!value) throw new Error('leave_draft_not_loaded');
    return value;
  }

  private async save(draft: LeaveDraft, shownMeanwhile: LeaveDraft | null): Promise<void> {
    if (!isCompleteOwner(this.owner)) throw new Error('leave_draft_not_loaded');
    const show = this.begin({ value: shownMeanwhile, status: 'saving', error: null });
    try {
      await leaveDraftService.save(this.owner, draft);
    } catch (error) {
      show({ status: 'error', error: 'write' });
      throw error;
    }
    show({ value: draft, status: 'saved' });
  }

  private begin(state: LeaveDraftState): (outcome: Partial<LeaveDraftState>) => void {
    this.turn += 1;
    const { turn } = this;
    this.store.setState(state);
    return (outcome) => {
      if (turn === this.turn) this.store.setState(outcome);
    };
  }
}
