/*
 * Answers a worker's request for messages, page by page, from all of their threads or from a
 * single one. The session token decides who the worker is, and the agent switch is checked before
 * anything of theirs is read. The worker's messages are then gathered once and, unless the office
 * view is asked for, narrowed to one thread. Both paths end in pageOf, which cuts the page, and
 * asListed, which adds the context of the message's thread.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { type PageRequest, type QueryContext, query, refusal } from '../../define';
import { isAgentEnabled } from '../../rules/agent/access';
import { findOfficeThread, findSubjectThread } from '../../rules/agent/threads';
import { requireSession } from '../../rules/sessions';
import type { Document, Reader } from '../../store';

/**
 * Serves both as the default page size and as the ceiling: a request for 250 messages gets at most
 * 100.
 */
const LONGEST_PAGE = 100;

function asListed(db: Reader, message: Document<'messages'>) {
  const { _id, threadId, clientMessageId, direction, authorKind, body, intent, mediaKind, status } = message;
  const { replyToMessageId, createdAt, officeSeenAt } = message;
  // A message must point at a stored thread, since reading fields off a missing one would throw.
  const { subjectType, subjectId, projectId = null, title } = db.get('threads', threadId)!;
  return {
    ...{ _id, threadId, clientMessageId, direction, authorKind, body, intent, mediaKind, status },
    ...{ replyToMessageId, createdAt, officeSeenAt },
    context: subjectType ? { subjectType, subjectId, projectId, title } : null,
  };
}

function pageOf({ db, paginate }: QueryContext, messages: Document<'messages'>[], { cursor, numItems }: PageRequest) {
  const request = { cursor, numItems: Math.min(numItems, LONGEST_PAGE) };
  // The id breaks ties between messages created in the same millisecond, so that a cursor marks
  // one exact place.
  const { page, isDone, continueCursor } = paginate(messages, ({ createdAt, _id }) => [createdAt, _id], request);
  return {
    enabled: true,
    paginationVersion: 2,
    messages: page.map((message) => asListed(db, message)),
    hasMore: !isDone,
    nextCursor: isDone ? null : continueCursor,
  };
}

export const listInboxForSession = query({
  args: {
    sessionToken: v.string(),
    view: v.optional(v.literal('office')),
    threadId: v.optional(v.string()),
    subjectType: v.optional(v.string()),
    subjectId: v.optional(v.string()),
    limit: v.optional(v.number()),
    paginationOpts: v.optional(paginationOptsValidator),
  },
  run: (context, { sessionToken, view, threadId, subjectType, subjectId, limit = LONGEST_PAGE, paginationOpts }) => {
    const { db } = context;
    const workerId = requireSession(context, sessionToken).worker._id;
    if (!isAgentEnabled(db, workerId)) return { enabled: false, messages: [], hasMore: false };
    const request = paginationOpts ?? { cursor: null, numItems: limit };
    const own = db.all('messages', (message) => message.workerId === workerId);
    const officeThread = findOfficeThread(db, workerId);
    if (view) return { ...pageOf(context, own, request), view, composeThreadId: officeThread?._id ?? null };

    // The subject counts just when both its type and its id are given; otherwise the office thread
    // is meant.
    const unnamed = subjectType && subjectId ? findSubjectThread(db, workerId, subjectType, subjectId) : officeThread;
    const thread = threadId ? db.get('threads', threadId) : unnamed;
    // A thread that does not exist and one of another worker are refused alike. Without a threadId
    // a missing thread is no error: nothing matches below and the page is empty.
    if (threadId && thread?.workerId !== workerId) throw refusal('thread_not_found', 'The worker has no such thread');
    const messages = own.filter((message) => message.threadId === thread?._id);
    return {
      ...pageOf(context, messages, request),
      thread: thread && {
        _id: thread._id,
        title: thread.title,
        subjectType: thread.subjectType,
        subjectId: thread.subjectId,
        projectId: thread.projectId,
      },
    };
  },
});
