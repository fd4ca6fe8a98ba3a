import type {
  FailureDisposition,
  FieldAction,
  FieldSubject,
  MediaKind,
  MediaManifest,
  MobileAgentOutboxState,
  WorkerInboxItem,
  WorkerReply,
} from '@/database/mobileAgentV1';

export type ConversationMediaSubject = FieldSubject & {
  projectId?: string;
  title?: string;
};

/** What a thread is about. */
export interface ConversationContext extends FieldSubject {
  title: string;
}

export type ConversationAuthorKind = 'assistant' | 'supervisor' | 'worker' | 'system';

export interface RemoteConversationMessage {
  messageId: string;
  clientMessageId: string | null;
  threadId: string;
  /** As the office sees it: "inbound" comes from the worker. */
  direction: 'inbound' | 'outbound' | 'system';
  authorKind: ConversationAuthorKind;
  body: string;
  intent: string | null;
  mediaKind: 'text' | MediaKind | null;
  status: 'queued' | 'delivered' | 'seen' | 'failed';
  replyToMessageId: string | null;
  createdAt: number;
  officeSeenAt?: number | null;
  context?: ConversationContext | null;
}

export interface ConversationMessage {
  /** Stays the same when the server's copy of the message, or its thread, becomes known. */
  key: string;
  messageId: string | null;
  clientMessageId: string | null;
  threadId: string;
  direction: 'to_worker' | 'from_worker' | 'system';
  authorKind: ConversationAuthorKind;
  body: string;
  intent: string;
  mediaKind: 'text' | MediaKind | null;
  replyToMessageId: string | null;
  createdAt: number;
  officeSeenAt?: number | null;
  syncState: MobileAgentOutboxState | 'received' | 'unconfirmed';
  failureDisposition: FailureDisposition | null;
  lastErrorMessage: string | null;
  context?: ConversationContext | null;
  /** In the office view: the outbox through which a failed message is sent again. */
  retryKind?: 'field' | 'reply';
}

/** All that the phone and the server know of one worker's messages. */
export interface ConversationSources {
  inbox: readonly WorkerInboxItem[];
  replies: readonly WorkerReply[];
  remote: readonly RemoteConversationMessage[];
  fieldActions?: readonly FieldAction[];
  mediaManifests?: readonly MediaManifest[];
}
