import { BLANKED_BODY } from '@/database/mobileAgentV1';
import { type ConversationMessage, inOrderOfTime, isSameSubject, OFFICE_THREAD_ID } from '../conversationMessages';
import { isReadRefused } from './officeConversation';
import type { ConversationPageRequest, ConversationThreadView as View } from './types';

/** Null where there is no older page, or the server has not said how to ask for it. */
export function conversationHistoryRequest(view: View | null): ConversationPageRequest | null {
  if (!view?.hasMore) return null;
  if (view.paginationVersion === 2) return view.nextCursor ? { cursor: view.nextCursor } : null;
  return view.nextBefore === null ? null : { before: view.nextBefore };
}

/** In the office's view a message's key changes with what is known of its thread. */
function isSameMessage(kept: ConversationMessage, arrived: ConversationMessage, { composeThreadId }: View): boolean {
  if (arrived.messageId && kept.messageId === arrived.messageId) return true;
  if (!arrived.clientMessageId || kept.clientMessageId !== arrived.clientMessageId) return false;
  const plainThreadOf = ({ threadId }: ConversationMessage) =>
    threadId === composeThreadId ? OFFICE_THREAD_ID : threadId;
  return (
    plainThreadOf(kept) === plainThreadOf(arrived) ||
    (!!arrived.context && isSameSubject(kept.context, arrived.context))
  );
}

function mergeMessages(previous: View, next: View, olderPage: boolean): ConversationMessage[] {
  const kept = new Map(previous.messages.map((message) => [message.key, message]));
  for (const message of next.messages) {
    const counterpart =
      kept.get(message.key) ??
      (next.view === 'office' ? [...kept.values()].find((one) => isSameMessage(one, message, previous)) : undefined);
    if (counterpart) {
      const wouldUnconfirm = counterpart.messageId && counterpart.syncState === 'done' && message.syncState !== 'done';
      if (olderPage || wouldUnconfirm) continue;
      kept.delete(counterpart.key);
    }
    kept.set(message.key, message);
  }
  return inOrderOfTime(kept.values());
}

/** The phone forgets what was seen long ago, and the server tells it again: its words are taken from the other view. */
function withWordsOf(view: View, other: View): View {
  const messages = view.messages.map((message) => {
    const told = message.body === BLANKED_BODY && other.messages.find((one) => isSameMessage(one, message, other));
    return told ? { ...message, body: told.body } : message;
  });
  return { ...view, messages };
}

/** A refresh reads the newest page, and must not lead back to pages that are on the screen already. */
function keepsPaging(previous: View, next: View, olderPage: boolean): boolean {
  if (!next.remoteAvailable) return true;
  if (olderPage || previous.paginationVersion !== next.paginationVersion) return false;
  return conversationHistoryRequest(previous) !== null || (previous.olderPagesLoaded === true && !previous.hasMore);
}

/** The view to show once `next` has been read. */
export function mergeConversationHistory(held: View | null, read: View, olderPage = false): View {
  if (!held || held.threadId !== read.threadId) return read;
  const [previous, next] = [withWordsOf(held, read), withWordsOf(read, held)];
  // Only the server can lift its refusal.
  if (!next.remoteAvailable && isReadRefused(previous)) {
    const { readStatus } = previous;
    return { ...next, readStatus, messages: readStatus === 'forbidden' ? [] : next.messages };
  }
  if (next.status === 'no_session' || isReadRefused(next) || next.enabled === false) return next;
  if (next.view === 'office' && next.remoteAvailable && !olderPage) return next;

  const { hasMore, nextBefore, paginationVersion, nextCursor } = previous;
  const { title, subject, incidentId, composeThreadId, replyToMessageId, replyToIntent } = previous;
  return {
    ...next,
    ...(!next.remoteAvailable && { title, subject, incidentId, composeThreadId }),
    ...(olderPage && { replyToMessageId, replyToIntent }),
    ...(keepsPaging(previous, next, olderPage) && { hasMore, nextBefore, paginationVersion, nextCursor }),
    olderPagesLoaded: previous.olderPagesLoaded || (olderPage && next.remoteAvailable),
    messages: mergeMessages(previous, next, olderPage),
  };
}
