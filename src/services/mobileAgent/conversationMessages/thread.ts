/*
 * Builds the worker's thread by keying the phone's own entries by `key` and then laying the
 * server's copies of the same thread over them. The local entries must fill the map first, because
 * the loop over the server's messages looks up what the phone holds before it decides. The sort by
 * time comes last, since a replaced entry may carry either the phone's time or the server's.
 */
import type { FieldAction, FieldSubject } from '@/database/mobileAgentV1';
import { fromFieldAction, fromInbox, fromManifest, fromReply, fromServer, inOrderOfTime, isConfirmed } from './entries';
import { isSameSubject } from './threadIds';
import type { ConversationMessage, ConversationSources } from './types';

export interface ThreadSources extends ConversationSources {
  threadId: string;
  subject?: FieldSubject | null;
}

/** One thread as the worker sees it: every message once, whether the phone knows it, the server, or both. */
export function mergeWorkerConversationMessages(sources: ThreadSources): ConversationMessage[] {
  const { threadId, subject, inbox, replies, remote, fieldActions = [], mediaManifests = [] } = sources;
  const isOfThread = (item: { threadId?: unknown }) => item.threadId === threadId;
  const isTextOfThread = (action: FieldAction) =>
    action.actionType === 'conversation_text' && (isSameSubject(subject, action.subject) || isOfThread(action.payload));

  const local = [
    ...inbox.filter((item) => isOfThread(item) && item.kind === 'message').map(fromInbox),
    ...replies.filter(isOfThread).map(fromReply),
    ...fieldActions.filter(isTextOfThread).flatMap((action) => fromFieldAction(action, threadId) ?? []),
    ...mediaManifests.filter(isOfThread).map(fromManifest),
  ];
  // For equal keys the later source wins: a media manifest replaces a reply, and a reply replaces
  // an inbox item.
  const entries = new Map(local.map((entry) => [entry.key, entry]));

  for (const message of remote.filter(isOfThread)) {
    const copy = fromServer(message);
    const known = entries.get(copy.key);
    // An unconfirmed copy is taken only when it is inbound and the phone holds nothing under its
    // key.
    if (!isConfirmed(message) && (known || message.direction !== 'inbound')) continue;
    // A message that was written offline keeps its place when it arrives hours later.
    entries.set(copy.key, known?.direction === 'from_worker' ? { ...copy, createdAt: known.createdAt } : copy);
  }
  return inOrderOfTime(entries.values());
}
