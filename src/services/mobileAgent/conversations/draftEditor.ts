import { createStore } from 'zustand/vanilla';
import {
  type ConversationDraft,
  type ConversationDraftContext,
  type ConversationDraftScope,
  type ConversationDraftSubmission,
  conversationDraftService,
  emptyConversationDraft,
} from './draftStore';

export interface ConversationDraftState {
  value: ConversationDraft | null;
  status: 'loading' | 'saved' | 'saving' | 'error';
  error: 'read' | 'write' | null;
}

const LOADING: ConversationDraftState = { value: null, status: 'loading', error: null };
const NOT_SAVED = { status: 'error', error: 'write' } as const;

const saved = (value: ConversationDraft): ConversationDraftState => ({ value, status: 'saved', error: null });
const notLoaded = () => new Error('conversation_draft_not_loaded');

/** One conversation's draft while it is on the screen. Without a scope it stays "loading". */
export class ConversationDraftEditor {
  readonly store = createStore(() => LOADING);
  private latestStep = 0;
  private isDiscarding = false;

  constructor(private readonly scope: ConversationDraftScope | null) {}

  async load(): Promise<void> {
    const publish = this.beginStep();
    publish(LOADING);
    if (!this.scope) return;
    try {
      publish(saved(await conversationDraftService.load(this.scope)));
    } catch {
      publish({ status: 'error', error: 'read' });
    }
  }

  update = (text: string): void => {
    const { value } = this;
    if (!value || this.isDiscarding || value.text === text) return;
    this.write({ ...emptyConversationDraft(), text, context: value.context }).catch(() => undefined);
  };

  async setContext(context: ConversationDraftContext | null): Promise<void> {
    const { value } = this;
    if (!value || value.submission) throw new Error('conversation_draft_context_locked');
    await this.write({ ...emptyConversationDraft(), text: value.text, context });
  }

  /** Also stores what is typed while it waits. */
  async flush(): Promise<ConversationDraft> {
    for (;;) {
      const { value } = this;
      if (!value) throw notLoaded();
      await this.write(value);
      if (this.value === value) return value;
    }
  }

  /** A submission that the draft holds already stays: the message may be in its queue. */
  async prepareSubmission(revision: string, submission: ConversationDraftSubmission) {
    const { value } = this;
    if (!value?.text.trim() || value.revision !== revision) throw new Error('conversation_draft_changed_before_submit');
    const prepared = { ...value, submission: value.submission ?? submission };
    await this.write(prepared);
    return prepared;
  }

  async clearAfterQueue(revision: string): Promise<void> {
    if (!this.scope) throw notLoaded();
    const publish = this.beginStep();
    try {
      const stored = await conversationDraftService.clearSubmitted(this.scope, revision);
      // A text that was typed meanwhile and could not be stored stays in the editor.
      const isShownStored = this.value?.revision === revision || this.value?.revision === stored.revision;
      publish(isShownStored ? saved(stored) : NOT_SAVED);
    } catch (error) {
      publish(NOT_SAVED);
      throw error;
    }
  }

  /** The only way to overwrite a draft that cannot be read. */
  async discard(): Promise<void> {
    if (this.isDiscarding) return;
    this.isDiscarding = true;
    try {
      await this.write(emptyConversationDraft());
    } finally {
      this.isDiscarding = false;
    }
  }

  async retry(): Promise<void> {
    await (this.value ? this.flush().catch(() => undefined) : this.load());
  }

  get value(): ConversationDraft | null {
    return this.store.getState().value;
  }

  get isUnsaved(): boolean {
    return this.value !== null && this.store.getState().status !== 'saved';
  }

  /** Only the newest load or write tells how it ended. */
  private beginStep(): (state: Partial<ConversationDraftState>) => void {
    this.latestStep += 1;
    const step = this.latestStep;
    return (state) => {
      if (step === this.latestStep) this.store.setState(state);
    };
  }

  private async write(value: ConversationDraft): Promise<void> {
    if (!this.scope) throw notLoaded();
    const publish = this.beginStep();
    publish({ value, status: 'saving', error: null });
    try {
      await conversationDraftService.save(this.scope, value);
      publish({ status: 'saved' });
    } catch (error) {
      publish(NOT_SAVED);
      throw error;
    }
  }
}
