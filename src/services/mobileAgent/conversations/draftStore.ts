/*
 * Defines what a stored conversation draft looks like, under which key it is kept, and when it may
 * be used. A scope of company, worker and conversation becomes the storage key, and the
 * conversation part is parsed again to validate it. A draft passes `checked` only if its shape is
 * right and any submission in it belongs to the conversation of its scope. The generic draft store
 * receives these functions and does the reading and writing.
 */
import { crypto } from '#platform/crypto';
import { FIELD_SUBJECT_TYPES, type FieldSubject, isOneOf } from '@/database/mobileAgentV1';
import { createDraftStore } from '@/services/foundation/drafts/draftStore';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import type { OfficeTime } from '@/utils/time';
import { isSameSubject, OFFICE_THREAD_ID } from '../conversationMessages';
import { isInstant } from '../wire/wire';

export const MAX_MESSAGE_CHARS = 4000;
export const MAX_CONTEXT_TITLE_CHARS = 200;
const MAX_ID_CHARS = 200;
/**
 * Larger than the limit for an id, because a conversation key can hold two ids of 200 characters
 * together with its form, type and punctuation.
 */
const MAX_SCOPE_PART_CHARS = 768;

export interface ConversationDraftScope {
  companyId: string;
  workerId: string;
  conversationKey: string;
}

export interface ConversationDraftContext extends FieldSubject {
  title?: string;
}

/** Stored before the message is queued, so that sending again after a failure or a kill sends the same message. */
export interface ConversationDraftSubmission {
  clientMessageId: string;
  threadId: string;
  replyToMessageId: string | null;
  occurredAt: OfficeTime;
  subject: FieldSubject | null;
}

export interface ConversationDraft {
  version: 1;
  /** New at every change of text or context. */
  revision: string;
  text: string;
  /** What a message to the office is linked to. */
  context?: ConversationDraftContext | null;
  submission: ConversationDraftSubmission | null;
}

export const threadConversationKey = (threadId: string) => JSON.stringify(['thread', threadId]);

/**
 * A missing project is written as null, so the list has four parts in either case;
 * `conversationOf` refuses a shorter one.
 */
export const subjectConversationKey = ({ subjectType, subjectId, projectId }: FieldSubject) =>
  JSON.stringify(['subject', subjectType, subjectId, projectId ?? null]);

export const emptyConversationDraft = (): ConversationDraft => ({
  version: 1,
  revision: crypto.randomUuid(),
  text: '',
  submission: null,
});

const isText = (value: unknown, maxChars: number): value is string =>
  typeof value === 'string' && value.length <= maxChars;
/**
 * An id of nothing but spaces is refused, though spaces around other characters are let through.
 */
const isId = (value: unknown, maxChars = MAX_ID_CHARS): value is string =>
  isText(value, maxChars) && value.trim() !== '';
const isIdOrNull = (value: unknown) => value === null || isId(value);

/**
 * A project that is missing and one that is null are both accepted.
 */
const isSubject = (value: unknown): value is FieldSubject & { title?: unknown } =>
  isRecord(value) &&
  isOneOf(FIELD_SUBJECT_TYPES, value.subjectType) &&
  isId(value.subjectId) &&
  isIdOrNull(value.projectId ?? null);

const isContext = (value: unknown) =>
  isSubject(value) && (value.title === undefined || isText(value.title, MAX_CONTEXT_TITLE_CHARS));

const isSubmission = (value: unknown) =>
  isRecord(value) &&
  isId(value.clientMessageId) &&
  isId(value.threadId) &&
  isIdOrNull(value.replyToMessageId) &&
  isInstant(value.occurredAt) &&
  (value.subject === null || isSubject(value.subject));

/**
 * A missing context counts as null. A submission is valid only beside text that is not blank,
 * since it describes the sending of that text.
 */
const isDraft = (value: unknown): value is ConversationDraft =>
  isRecord(value) &&
  value.version === 1 &&
  isId(value.revision) &&
  isText(value.text, MAX_MESSAGE_CHARS) &&
  ((value.context ?? null) === null || isContext(value.context)) &&
  (value.submission === null || (isSubmission(value.submission) && value.text.trim() !== ''));

/**
 * The inverse of the two key functions. The number of parts has to match exactly, so
 * `["thread","a","b"]` is refused just as `["thread"]` is.
 */
function conversationOf({ conversationKey }: ConversationDraftScope): { threadId: string } | FieldSubject {
  const parts: unknown = attempt(() => JSON.parse(conversationKey));
  const [form, ...rest]: unknown[] = Array.isArray(parts) ? parts : [];
  const [first, subjectId, projectId] = rest;
  const subject = { subjectType: first, subjectId, projectId };
  if (form === 'thread' && rest.length === 1 && isId(first)) return { threadId: first };
  if (form === 'subject' && rest.length === 3 && isSubject(subject)) return subject;
  throw new Error('conversation_draft_scope_required');
}

export function conversationDraftStorageKey(scope: ConversationDraftScope): string {
  const parts = [scope.companyId, scope.workerId, scope.conversationKey];
  if (!parts.every((part) => isId(part, MAX_SCOPE_PART_CHARS))) throw new Error('conversation_draft_scope_required');
  // Called only for its error: a key that names no conversation must not become a place in
  // storage.
  conversationOf(scope);
  // Encoding each part also encodes colons inside it, so two different scopes cannot join into the
  // same key.
  return `@conversation_draft_v1:${parts.map(encodeURIComponent).join(':')}`;
}

function isBoundTo(scope: ConversationDraftScope, { threadId, subject }: ConversationDraftSubmission): boolean {
  const conversation = conversationOf(scope);
  // In a thread the submission must go to that very thread, and only the office thread may carry a
  // subject as well. A conversation about a subject instead compares type, id and project, with a
  // missing project equal to null.
  if ('threadId' in conversation) {
    return threadId === conversation.threadId && (subject === null || threadId === OFFICE_THREAD_ID);
  }
  return isSameSubject(subject, conversation) && (subject?.projectId ?? null) === conversation.projectId;
}

function checked(draft: unknown, scope: ConversationDraftScope): ConversationDraft {
  // The shape comes first, because the check of the destination reads fields of the submission.
  if (!isDraft(draft)) throw new Error('conversation_draft_unreadable');
  if (draft.submission && !isBoundTo(scope, draft.submission)) {
    throw new Error('conversation_draft_destination_mismatch');
  }
  return draft;
}

/** The unsent text of each conversation of each worker. */
export const conversationDraftService = createDraftStore<ConversationDraftScope, ConversationDraft>({
  code: 'conversation_draft',
  keyOf: conversationDraftStorageKey,
  empty: emptyConversationDraft,
  checked,
  // Preparing a submission keeps the revision and an edit replaces it, so the revision tells the
  // text that was sent from text typed since.
  idOf: ({ revision }) => revision,
});
