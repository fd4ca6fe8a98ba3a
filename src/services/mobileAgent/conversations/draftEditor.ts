import { type DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';
import {
  type ConversationDraft,
  type ConversationDraftContext,
  type ConversationDraftScope,
  type ConversationDraftSubmission,
  conversationDraftService,
  emptyConversationDraft,
} from './draftStore';

export type ConversationDraftState = DraftState<ConversationDraft>;

export class ConversationDraftEditor extends OpenDraft<ConversationDraftScope, ConversationDraft> {
  constructor(scope: ConversationDraftScope | null) {
    super(conversationDraftService, scope);
  }

  /** Also while a message is on its way to the queue: what is typed then belongs to the next. */
  readonly update = (text: string): void => {
    const held = this.editable;
    if (!held || held.text === text) return;
    this.edit({ ...emptyConversationDraft(), text, context: held.context });
  };

  async setContext(context: ConversationDraftContext | null): Promise<void> {
    const { value } = this;
    if (!value || value.submission) throw new Error('conversation_draft_context_locked');
    await this.write({ ...emptyConversationDraft(), text: value.text, context });
  }

  /** A submission that the draft holds already stays: the message may be in its queue. */
  async prepareSubmission(revision: string, submission: ConversationDraftSubmission) {
    const { value } = this;
    if (!value?.text.trim() || value.revision !== revision) throw new Error('conversation_draft_changed_before_submit');
    const prepared = { ...value, submission: value.submission ?? submission };
    await this.write(prepared);
    return prepared;
  }
}
