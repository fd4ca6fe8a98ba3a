/*
 * Builds the one conversation that joins all of the worker's threads with the office. A server
 * page is asked for first and its outcome is written onto a view that starts out as if there were
 * no server; then the phone's own rows are read and merged with that page's messages. A failed
 * server read becomes a read status instead of an error, so the phone's rows can still be shown,
 * except after a refusal, when the view goes back with no messages.
 */
import { type MobileAgentWorker, mobileAgentV1Store as store } from '@/database/mobileAgentV1';
import { isSameOwner } from '@/store/authStore';
import { textOrNull } from '@/utils/plainData';
import { mergeOfficeConversationMessages, OFFICE_THREAD_ID } from '../conversationMessages';
import type { MobileAgentSession } from '../runtime/transport';
import { checkCurrent } from '../session';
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

export const INBOX_ITEMS_READ = 200;
export const ROWS_READ = 500;

const OFFICE = {
  view: 'office',
  threadId: OFFICE_THREAD_ID,
  title: 'Birou',
  paginationVersion: 2,
  nextCursor: null,
  composeThreadId: null,
} as const;

export const officeWithoutSession = (): ConversationThreadView => ({ ...WITHOUT_SESSION, ...OFFICE, messages: [] });

/**
 * Both are a definite no, unlike 'unavailable', after which the phone's own rows may still be
 * shown. A null view counts as not refused.
 */
export const isReadRefused = (view: Pick<ConversationThreadView, 'readStatus'> | null) =>
  view?.readStatus === 'forbidden' || view?.readStatus === 'session_required';

async function readServer(session: MobileAgentSession, { cursor, wire }: ConversationRequest) {
  const paginationOpts = { cursor: cursor ?? null, numItems: PAGE_SIZE };
  const page = await askForPage(session, { view: 'office', paginationOpts }, wire);
  // A page that says the feature is off is accepted without messages; one that says it is on must
  // be of the office view and list its messages.
  const isSound = page.enabled === false || (page.enabled === true && page.view === 'office' && listsMessages(page));
  if (!isSound) throw responseInvalid();
  return page;
}

/** All the worker's threads with the office as one conversation. */
export async function getOfficeConversation(
  session: MobileAgentSession,
  request: ConversationRequest,
  isHostEnabled: boolean,
): Promise<ConversationThreadView> {
  const { before, cursor, localOnly } = request;
  // This view pages by cursor alone, so any `before` is an error. Thrown ahead of the reads, it
  // rejects the call and does not end up as a read status.
  if (before !== undefined || (cursor !== undefined && !isCursor(cursor))) throw cursorInvalid();

  const view: ConversationThreadView = { ...WITHOUT_SERVER, ...OFFICE, enabled: isHostEnabled, messages: [] };
  const page = localOnly
    ? null
    : await readServer(session, request).catch((failure) => {
        view.readStatus = readStatusAfter(failure);
        return null;
      });
  if (page) {
    view.readStatus = 'ready';
    view.remoteAvailable = true;
    // With a page, both the host and the page have to say yes. Without one, the host's value
    // stands alone.
    view.enabled = isHostEnabled && page.enabled === true;
    view.composeThreadId = textOrNull(page.composeThreadId);
    view.hasMore = page.hasMore === true;
    view.nextCursor = nextCursorOf(page, cursor);
  }
  // Only now: a slow server gives the worker time to write, and the screen starts no second read beside this one.
  const [inbox, replies, fieldActions, mediaManifests] = await Promise.all([
    store.listInbox(session, INBOX_ITEMS_READ),
    store.listWorkerReplies(session, { limit: ROWS_READ, newestFirst: true }),
    store.listFieldActions(session, ROWS_READ),
    store.listMediaManifests(session, ROWS_READ, true),
  ]);
  // The reads above are waits, so the session is checked once more before rows read for it are
  // merged.
  checkCurrent(session);
  if (isReadRefused(view)) return view;

  const isOwn = (row: MobileAgentWorker) => isSameOwner(row, session);
  const messages = mergeOfficeConversationMessages({
    inbox: inbox.filter(isOwn),
    replies: replies.filter(isOwn),
    fieldActions: fieldActions.filter(isOwn),
    mediaManifests: mediaManifests.filter(isOwn),
    remote: page ? messagesOf(page) : [],
    composeThreadId: view.composeThreadId ?? null,
  });
  return { ...view, messages };
}
