import type { FieldSubject, FieldSubjectSnapshot, FieldSubjectType, WorkerInboxItem } from '@/database/mobileAgentV1';
import type { ConversationMessage } from '../conversationMessages';
import type { MobileAgentWire } from '../wire/wire';

export interface ConversationRequest {
  /** "office" joins all the worker's threads, and takes no thread, message or subject. */
  view?: 'office';
  threadId?: string;
  /** The office's message that is to be answered. */
  messageId?: string;
  subjectType?: FieldSubjectType;
  subjectId?: string;
  projectId?: string;
  before?: number;
  cursor?: string;
  localOnly?: boolean;
  wire?: MobileAgentWire;
}

export type ConversationPageRequest = { cursor: string } | { before: number };

/** "unavailable": the view holds only what the phone knows. */
export type ConversationReadStatus = 'ready' | 'unavailable' | 'session_required' | 'forbidden';

export interface ConversationThreadView {
  status: 'ready' | 'no_session';
  view?: 'office';
  readStatus: ConversationReadStatus;
  threadId: string | null;
  subject?: FieldSubject | null;
  incidentId?: string | null;
  title: string | null;
  /** False pauses sending; null is not known yet. */
  enabled: boolean | null;
  remoteAvailable: boolean;
  hasMore: boolean;
  nextBefore: number | null;
  paginationVersion?: 2;
  nextCursor?: string | null;
  olderPagesLoaded?: boolean;
  replyToMessageId: string | null;
  replyToIntent: string | null;
  /** Oldest first. */
  messages: ConversationMessage[];
  /** The backend's id of the office thread. */
  composeThreadId?: string | null;
}

export interface ConversationDestinations {
  subjects: FieldSubjectSnapshot[];
  inbox: WorkerInboxItem[];
  /** The phone may hold more. */
  partial: boolean;
}
