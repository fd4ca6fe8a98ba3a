/*
 * Turns inbox items, replies, field actions, media and server messages into one shape of entry,
 * and sorts such entries by time. Copies of one message meet through the key: `client:` plus the
 * client id for what the worker sent, `server:` plus the message id for what the worker received.
 * The worker's local rows bring their stored sync state, while that of a server message is worked
 * out from its status and direction.
 */
import type { FieldAction, MediaManifest, WorkerInboxItem, WorkerReply } from '@/database/mobileAgentV1';
import { finiteOrNull, textOrNull } from '@/utils/plainData';
import type { ConversationMessage, RemoteConversationMessage } from './types';

/**
 * An item in the inbox has arrived by definition, so the state is fixed and there is no failure to
 * report. A media kind other than voice or photo is shown as text.
 */
export function fromInbox({ messageId, threadId, body, payload, receivedAt }: WorkerInboxItem): ConversationMessage {
  return {
    key: `server:${messageId}`,
    messageId,
    clientMessageId: null,
    threadId,
    direction: 'to_worker',
    authorKind: 'supervisor',
    body,
    intent: textOrNull(payload.intent) ?? 'message',
    mediaKind: payload.mediaKind === 'voice' || payload.mediaKind === 'photo' ? payload.mediaKind : 'text',
    replyToMessageId: null,
    createdAt: receivedAt,
    syncState: 'received',
    failureDisposition: null,
    lastErrorMessage: null,
  };
}

/**
 * The shared part of the three local sources, which add id, words and time. `as const` keeps
 * values such as 'from_worker' as literal types; widened to string they would not fit
 * `ConversationMessage`.
 */
function ownMessage(clientMessageId: string, threadId: string, row: WorkerReply | FieldAction | MediaManifest) {
  return {
    key: `client:${clientMessageId}`,
    clientMessageId,
    threadId,
    direction: 'from_worker',
    authorKind: 'worker',
    syncState: row.state,
    failureDisposition: row.failureDisposition,
    lastErrorMessage: row.lastErrorMessage,
  } as const;
}

/**
 * The row offers no server id, so `messageId` is null until a server copy with the same client id
 * is merged in.
 */
export function fromReply(reply: WorkerReply): ConversationMessage {
  return {
    ...ownMessage(reply.clientMessageId, reply.threadId, reply),
    messageId: null,
    body: reply.body,
    intent: 'worker_reply',
    mediaKind: 'text',
    replyToMessageId: textOrNull(reply.context.replyToMessageId),
    createdAt: reply.createdAt,
  };
}

/**
 * A client id in the payload goes before the operation id. Keys, the search for server copies and
 * the choice of `retryKind` all rely on this one rule; if one of them differed, an action would no
 * longer be matched with its own entry.
 */
export function clientIdOf(action: FieldAction): string {
  return textOrNull(action.payload.clientMessageId) ?? action.operationId;
}

/** Null for an action without words. */
export function fromFieldAction(action: FieldAction, threadId: string): ConversationMessage | null {
  const body = textOrNull(action.payload.body);
  if (!body) return null;
  return {
    ...ownMessage(clientIdOf(action), threadId, action),
    messageId: action.canonicalEntityId,
    body,
    intent: 'worker_reply',
    mediaKind: 'text',
    replyToMessageId: textOrNull(action.payload.replyToMessageId),
    createdAt: action.occurredAt,
  };
}

/** In Romanian, like the bodies that the server gives its copies. */
function describeMedium({ mediaKind, replyToMessageId }: MediaManifest) {
  // Voice is tested first, so a voice note that answers a message is still a voice note; only for
  // photos does an answer make a proof.
  if (mediaKind === 'voice') return { body: 'Notă vocală', intent: 'worker_voice_note' };
  if (replyToMessageId) return { body: 'Dovadă foto', intent: 'worker_photo_proof' };
  return { body: 'Fotografie de la lucrător', intent: 'worker_photo_message' };
}

export function fromManifest(manifest: MediaManifest): ConversationMessage {
  return {
    ...ownMessage(manifest.clientMessageId, manifest.threadId, manifest),
    ...describeMedium(manifest),
    messageId: manifest.serverMessageId,
    mediaKind: manifest.mediaKind,
    replyToMessageId: manifest.replyToMessageId,
    createdAt: manifest.occurredAt,
  };
}

const DIRECTIONS = { inbound: 'from_worker', outbound: 'to_worker', system: 'system' } as const;

export function isConfirmed({ status }: RemoteConversationMessage): boolean {
  return status === 'delivered' || status === 'seen';
}

function syncStateOf(message: RemoteConversationMessage): ConversationMessage['syncState'] {
  // An inbound 'seen' gives 'done' and an outbound 'delivered' gives 'received'. Below, 'failed'
  // is final in either direction, and a status such as 'queued' stays 'unconfirmed'.
  if (isConfirmed(message)) return message.direction === 'inbound' ? 'done' : 'received';
  return message.status === 'failed' ? 'dead_letter' : 'unconfirmed';
}

export function fromServer(message: RemoteConversationMessage): ConversationMessage {
  const { messageId, clientMessageId } = message;
  const isOwn = message.direction === 'inbound';
  // Inbound messages take the key of the local row they are a copy of. Without a client id there
  // is no row to match, so the server's id has to do.
  return {
    key: isOwn && clientMessageId ? `client:${clientMessageId}` : `server:${messageId}`,
    messageId,
    clientMessageId,
    threadId: message.threadId,
    direction: DIRECTIONS[message.direction],
    authorKind: message.authorKind,
    body: message.body,
    intent: message.intent ?? 'message',
    mediaKind: message.mediaKind,
    replyToMessageId: message.replyToMessageId,
    createdAt: message.createdAt,
    officeSeenAt: isOwn ? finiteOrNull(message.officeSeenAt) : null,
    syncState: syncStateOf(message),
    failureDisposition: message.status === 'failed' ? 'review_required' : null,
    lastErrorMessage: null,
    context: message.context ?? null,
  };
}

export function inOrderOfTime(messages: Iterable<ConversationMessage>): ConversationMessage[] {
  // Equal times are settled by key, so the order does not depend on which source came first:
  // 'client:r1' precedes 'client:r2'. Spreading makes a new array, so the caller's is not sorted
  // in place.
  return [...messages].sort((one, other) => one.createdAt - other.createdAt || one.key.localeCompare(other.key));
}
