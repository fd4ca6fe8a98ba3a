/*
 * Asks the backend for a page of messages and turns its untyped answer into data that the
 * conversation views can rely on. A view starts from the constants for a missing server or
 * session, and a page that was read then overrides them. Pages travel as plain records: their
 * shape is tested first, rows that cannot be read are dropped one by one, and a cursor is kept
 * only if it can be used. Failures are sorted into read statuses here, so the views agree on what
 * counts as a refusal.
 */
import { FIELD_SUBJECT_TYPES, isOneOf } from '@/database/mobileAgentV1';
import { withTokenOf } from '@/services/foundation/callAs';
import { ENDED_SESSION_CODES, readCallFailure } from '@/services/foundation/callFailure';
import type { BackendArguments } from '@/services/foundation/convex';
import { finiteOrNull, isRecord, type PlainRecord, textOrNull } from '@/utils/plainData';
import type { ConversationContext, RemoteConversationMessage } from '../conversationMessages';
import type { MobileAgentSession } from '../runtime/transport';
import { controlPlane, productionWire, recordOrEmpty } from '../wire/wire';
import type { ConversationReadStatus, ConversationThreadView } from './types';

export const PAGE_SIZE = 100;
const MAX_CURSOR_CHARS = 32_768;

const NO_ACCESS = ['worker_not_found', 'worker_inactive', 'company_mismatch', 'company_not_found'];

/** What every view says until a page of the server says more. */
export const WITHOUT_SERVER = {
  status: 'ready',
  readStatus: 'unavailable',
  enabled: null,
  remoteAvailable: false,
  hasMore: false,
  nextBefore: null,
  replyToMessageId: null,
  replyToIntent: null,
} satisfies Partial<ConversationThreadView>;

export const WITHOUT_SESSION = { ...WITHOUT_SERVER, status: 'no_session', readStatus: 'session_required' } as const;

export const cursorInvalid = () => new Error('conversation_cursor_invalid');
export const responseInvalid = () => new Error('conversation_response_invalid');

/**
 * Applied to cursors that a caller passes in as well as to those the server returns, so an empty
 * or overlong one is neither sent nor kept.
 */
export const isCursor = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MAX_CURSOR_CHARS;

/**
 * `args` is spread after the token, so it must not carry a `sessionToken` of its own.
 */
export const askForPage = async (session: MobileAgentSession, args: BackendArguments, wire = productionWire) =>
  recordOrEmpty(
    await withTokenOf(session, (sessionToken) =>
      wire.query(controlPlane('listInboxForSession'), { sessionToken, ...args }),
    ),
  );

/**
 * `hasMore` has to be a real boolean: a page that leaves it out is refused, not taken for the last
 * one.
 */
export const listsMessages = (page: PlainRecord) => Array.isArray(page.messages) && typeof page.hasMore === 'boolean';

/** A cursor that repeats the request's would load one page for ever. */
export const nextCursorOf = ({ hasMore, nextCursor }: PlainRecord, asked: string | undefined) =>
  hasMore === true && isCursor(nextCursor) && nextCursor !== asked ? nextCursor : null;

/**
 * The message stands in where a failure has no code, so an error that carries only text can match
 * too. An ended session is tested first and wins over 'forbidden'; whatever matches neither list
 * is 'unavailable'.
 */
export function readStatusAfter(failure: unknown, ...alsoForbidden: string[]): ConversationReadStatus {
  const { code, message } = readCallFailure(failure);
  if (ENDED_SESSION_CODES.includes(code ?? message)) return 'session_required';
  return [...NO_ACCESS, ...alsoForbidden].includes(code ?? message) ? 'forbidden' : 'unavailable';
}

function contextOf(raw: unknown): ConversationContext | null {
  const { subjectType, subjectId, projectId, title } = recordOrEmpty(raw);
  // Without a known type, an id and a title there is no context at all, while a missing project
  // only leaves `projectId` null.
  if (!isOneOf(FIELD_SUBJECT_TYPES, subjectType) || typeof subjectId !== 'string' || typeof title !== 'string') {
    return null;
  }
  return { subjectType, subjectId, projectId: textOrNull(projectId), title };
}

export function mapRemoteConversationMessage(raw: unknown): RemoteConversationMessage | null {
  if (!isRecord(raw)) return null;
  const { body, intent, direction, authorKind, status, mediaKind } = raw;
  const [messageId, threadId, createdAt] = [textOrNull(raw._id), textOrNull(raw.threadId), finiteOrNull(raw.createdAt)];
  // `createdAt` is compared with null because 0 is a valid time. An empty body is accepted too;
  // only one that is not a string drops the row.
  if (!messageId || !threadId || createdAt === null || typeof body !== 'string' || typeof intent !== 'string') {
    return null;
  }
  // A value outside these lists drops the whole row, whereas an unknown `mediaKind` further down
  // only becomes null.
  if (
    !isOneOf(['inbound', 'outbound', 'system'] as const, direction) ||
    !isOneOf(['assistant', 'supervisor', 'worker', 'system'] as const, authorKind) ||
    !isOneOf(['queued', 'delivered', 'seen', 'failed'] as const, status)
  ) {
    return null;
  }
  return {
    messageId,
    clientMessageId: textOrNull(raw.clientMessageId),
    threadId,
    direction,
    authorKind,
    body,
    intent,
    mediaKind: isOneOf(['text', 'voice', 'photo'] as const, mediaKind) ? mediaKind : null,
    status,
    replyToMessageId: textOrNull(raw.replyToMessageId),
    createdAt,
    officeSeenAt: finiteOrNull(raw.officeSeenAt),
    context: contextOf(raw.context),
  };
}

/**
 * An unreadable row becomes an empty list and vanishes in the flattening, so one bad row does not
 * cost the rest of the page.
 */
export const messagesOf = ({ messages }: PlainRecord): RemoteConversationMessage[] =>
  Array.isArray(messages) ? messages.flatMap((raw) => mapRemoteConversationMessage(raw) ?? []) : [];
