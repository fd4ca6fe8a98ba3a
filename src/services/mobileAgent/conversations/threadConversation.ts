/*
 * Builds the view of a single thread. The request is first resolved to a thread or subject with
 * the help of the phone's inbox, then the server is asked for a page, whose thread and paging
 * replace what was assumed. Last, the phone's replies, field actions and media are read for the
 * thread that came out of this and merged with the page's messages, so the server read has to come
 * before the outbox reads. A failed server read leaves the phone's rows and a read status.
 */
import {
  FIELD_SUBJECT_TYPES,
  type FieldSubject,
  isOneOf,
  type MediaManifest,
  mobileAgentV1Store as store,
} from '@/database/mobileAgentV1';
import { dropUndefined, finiteOrNull, type PlainRecord, textOrNull, trimmedOrNull } from '@/utils/plainData';
import {
  type ConversationMessage,
  isLocalThread,
  isSameSubject,
  isTeamThread,
  localThreadId,
  mergeWorkerConversationMessages,
  readConversationMediaSubject,
} from '../conversationMessages';
import type { MobileAgentSession } from '../runtime/transport';
import { checkCurrent } from '../session';
import { recordOrEmpty } from '../wire/wire';
import { INBOX_ITEMS_READ, ROWS_READ } from './officeConversation';
import {
  askForPage,
  cursorInvalid,
  isCursor,
  listsMessages,
  messagesOf,
  nextCursorOf,
  PAGE_SIZE,
  readStatusAfter,
  responseInvalid,
  WITHOUT_SERVER,
  WITHOUT_SESSION,
} from './serverPage';
import type { ConversationRequest, ConversationThreadView } from './types';

const MAX_ID_CHARS = 200;
const THREAD_ROWS_READ = 200;
const REPLIES_SEARCHED = 100;
const NO_SUCH_THREAD = 'thread_not_found';

export const threadWithoutSession = (): ConversationThreadView => ({
  ...WITHOUT_SESSION,
  threadId: null,
  title: null,
  messages: [],
});

const idOrNull = (value: unknown) =>
  typeof value === 'string' && value.length <= MAX_ID_CHARS ? trimmedOrNull(value) : null;

/**
 * Zero is a valid bound. Anything that is not a finite number becomes -1 and fails.
 */
const isBound = (value: unknown): value is number => (finiteOrNull(value) ?? -1) >= 0;

function checkPaging({ before, cursor }: ConversationRequest, threadId: string | null): void {
  if (before === undefined && cursor === undefined) return;
  // One way of paging at a time: a cursor together with `before` is refused, as is a negative
  // bound.
  const isSound = cursor === undefined ? isBound(before) : before === undefined && isCursor(cursor);
  // Older pages exist only on the server, so the request must name a thread by an id that is not
  // one of the phone's own.
  if (!isSound || !threadId || isLocalThread(threadId)) throw cursorInvalid();
}

function subjectOf({ subjectType, subjectId, projectId }: PlainRecord): FieldSubject | null {
  if (!isOneOf(FIELD_SUBJECT_TYPES, subjectType) || typeof subjectId !== 'string' || !subjectId.trim()) return null;
  return { subjectType, subjectId, projectId: textOrNull(projectId) };
}

async function readServer(
  session: MobileAgentSession,
  { threadId, subject }: ConversationThreadView,
  request: ConversationRequest,
): Promise<PlainRecord> {
  const { before, cursor, wire } = request;
  // A known thread id wins over the subject. With neither, both subject fields are undefined and
  // are left out of the request.
  const which = threadId ? { threadId } : { subjectType: subject?.subjectType, subjectId: subject?.subjectId };
  const paginationOpts = cursor === undefined ? undefined : { cursor, numItems: PAGE_SIZE };
  const page = await askForPage(session, dropUndefined({ ...which, limit: PAGE_SIZE, before, paginationOpts }), wire);
  if (!listsMessages(page)) throw responseInvalid();
  const asked = idOrNull(request.threadId);
  // A page about another thread counts as no such thread, which the caller treats as forbidden. A
  // page that says the feature is off is exempt from this check.
  if (asked && page.enabled !== false && recordOrEmpty(page.thread)._id !== asked) throw new Error(NO_SUCH_THREAD);
  return page;
}

function threadOfPage(page: PlainRecord, known: ConversationThreadView): Partial<ConversationThreadView> {
  const thread = recordOrEmpty(page.thread);
  // Without a thread in the page, what the view already holds stays.
  if (typeof thread._id !== 'string') return {};
  return {
    threadId: thread._id,
    title: textOrNull(thread.title) ?? known.title,
    incidentId: thread.subjectType === 'incident' ? textOrNull(thread.subjectId) : null,
    subject: subjectOf(thread) ?? known.subject,
  };
}

/**
 * The next bound has to lie below the one asked for, or the same page would load again. Asked with
 * 500, a `nextBefore` of 400 is kept and one of 500 becomes null. The first page has no bound, so
 * infinity lets any valid one through.
 */
function pagingOfPage(page: PlainRecord, { before = Number.POSITIVE_INFINITY, cursor }: ConversationRequest) {
  const hasMore = page.hasMore === true;
  return {
    hasMore,
    nextBefore: hasMore && isBound(page.nextBefore) && page.nextBefore < before ? page.nextBefore : null,
    ...(page.paginationVersion === 2 && ({ paginationVersion: 2, nextCursor: nextCursorOf(page, cursor) } as const)),
  };
}

async function lastThreadWrittenTo(session: MobileAgentSession): Promise<string | null> {
  const replies = await store.listWorkerReplies(session, { limit: REPLIES_SEARCHED, newestFirst: true });
  // Newest first, so the first match is the latest reply outside the team threads. Null if none of
  // the replies searched qualifies.
  return replies.find(({ threadId }) => !isTeamThread(threadId))?.threadId ?? null;
}

async function readOutboxes(session: MobileAgentSession, threadId: string, subject: FieldSubject | null) {
  // Field actions belong to a subject, so without one they are not read at all.
  const [replies, actions, manifests] = await Promise.all([
    store.listWorkerReplies(session, { threadId, limit: THREAD_ROWS_READ, newestFirst: true }),
    subject ? store.listFieldActions(session, ROWS_READ) : [],
    store.listMediaManifests(session, THREAD_ROWS_READ, true),
  ]);
  // What was captured before the backend had a thread for the subject still carries the phone's name for it.
  const isOfThread = (manifest: MediaManifest) =>
    manifest.threadId === threadId ||
    (subject !== null &&
      manifest.threadId === localThreadId(subject) &&
      readConversationMediaSubject(manifest.metadata.conversationSubject)?.subjectId === subject.subjectId);
  // Media kept under the phone's name for the thread is given the real id here, so that the merge
  // sees one thread. Only these copies change, not the stored rows.
  return {
    replies,
    fieldActions: actions.filter((action) => isSameSubject(subject, action.subject)),
    mediaManifests: manifests.filter(isOfThread).map((manifest) => ({ ...manifest, threadId })),
  };
}

/**
 * Picks the office message that an answer will refer to: the one asked for if it is in the list,
 * else the last, which is the newest as messages run oldest first. Messages without a server id
 * cannot be answered and are passed over; with none left, both fields are null.
 */
function replyTargetOf(messages: ConversationMessage[], messageId: string | null) {
  const ofOffice = messages.filter((message) => message.direction === 'to_worker' && message.messageId);
  const target = ofOffice.find((message) => message.messageId === messageId) ?? ofOffice.at(-1);
  return { replyToMessageId: target?.messageId ?? null, replyToIntent: target?.intent ?? null };
}

/** One thread: named by its id, by one of its messages or by its subject; else the one that was used last. */
export async function getThreadConversation(
  session: MobileAgentSession,
  request: ConversationRequest,
  isHostEnabled: boolean,
): Promise<ConversationThreadView> {
  const [askedThreadId, messageId] = [idOrNull(request.threadId), idOrNull(request.messageId)];
  // Checked against the id that was asked for, not one found later through the inbox, and before
  // any read, so a bad request rejects the call.
  checkPaging(request, askedThreadId);
  const askedSubject = subjectOf({ ...request, subjectId: idOrNull(request.subjectId) });
  const inbox = await store.listInbox(session, INBOX_ITEMS_READ);
  const matched = inbox.find((item) => item.messageId === messageId);
  // The inbox fallback is skipped when a subject was asked for; otherwise the thread of an
  // unrelated message would take the subject's place.
  const newest = askedSubject ? undefined : inbox.find(({ kind }) => kind === 'message');

  // The order of the thread ids is the order of precedence: the one asked for, that of the named
  // message, then that of the inbox message found above.
  let view: ConversationThreadView = {
    ...WITHOUT_SERVER,
    threadId: askedThreadId ?? matched?.threadId ?? newest?.threadId ?? null,
    subject: askedSubject,
    incidentId: null,
    title: matched?.title ?? null,
    enabled: isHostEnabled && (await store.getRuntimeEnabledState(session)),
    nextCursor: null,
    messages: [],
  };
  const page = request.localOnly
    ? null
    : await readServer(session, view, request).catch((failure) => {
        // Here a missing thread counts as forbidden too, which empties the list at the end.
        view.readStatus = readStatusAfter(failure, NO_SUCH_THREAD);
        return null;
      });
  if (page) {
    // The later spreads win, so the page's thread and paging replace what was assumed from the
    // request and the inbox.
    view = { ...view, ...threadOfPage(page, view), ...pagingOfPage(page, request) };
    view.readStatus = 'ready';
    view.remoteAvailable = true;
    // A page that does not say leaves the value stored on the phone, and a host that is off cannot
    // be switched on by the server.
    if (isHostEnabled && typeof page.enabled === 'boolean') view.enabled = page.enabled;
  }

  const subject = view.subject ?? null;
  // A subject the backend has no thread for yet goes by the phone's own name for it. Only when
  // there is no subject either is the last thread written to used, and if that is null too, the
  // view has no messages.
  const threadId = view.threadId ?? (subject ? localThreadId(subject) : await lastThreadWrittenTo(session));
  const remote = page ? messagesOf(page) : [];
  const messages = threadId
    ? mergeWorkerConversationMessages({
        threadId,
        subject,
        inbox,
        remote,
        ...(await readOutboxes(session, threadId, subject)),
      })
    : [];
  // Comes after the last wait, so nothing read for a session that has since ended is returned.
  checkCurrent(session);
  // Only 'forbidden' hides the messages; with 'unavailable' or 'session_required' the phone's own
  // rows are still shown.
  const shown = view.readStatus === 'forbidden' ? [] : messages;
  return { ...view, threadId, ...replyTargetOf(messages, messageId), messages: shown };
}
