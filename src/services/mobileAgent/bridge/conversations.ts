import { type MobileAgentWorker, mobileAgentV1Store as store } from '@/database/mobileAgentV1';
import { isSameOwner } from '@/store/authStore';
import {
  getOfficeConversation,
  INBOX_ITEMS_READ,
  officeWithoutSession,
  ROWS_READ,
} from '../conversations/officeConversation';
import { getThreadConversation, threadWithoutSession } from '../conversations/threadConversation';
import type { ConversationDestinations, ConversationRequest, ConversationThreadView } from '../conversations/types';
import { checkCurrent, getRelease1Session, requireRelease1Session } from '../session';
import { ensureMobileAgentRelease1Configured } from './host';

export * from '../conversations/playback';
export type * from '../conversations/types';
export {
  checkCurrent as assertConversationMediaSession,
  conversationMemoryAuthorityKey,
  sameSigningSession,
} from '../session';

/** What the phone holds, joined with one page of the server. A failure of the backend is told in `readStatus`. */
export async function getMobileAgentRelease1Conversation(
  request: ConversationRequest = {},
): Promise<ConversationThreadView> {
  const isOffice = request.view === 'office';
  const session = await getRelease1Session();
  if (!session) return isOffice ? officeWithoutSession() : threadWithoutSession();
  const { enabled } = ensureMobileAgentRelease1Configured(request.wire);
  return (isOffice ? getOfficeConversation : getThreadConversation)(session, request, enabled);
}

/** What a message to the office can be about. */
export async function listMobileAgentRelease1ConversationDestinations(): Promise<ConversationDestinations> {
  ensureMobileAgentRelease1Configured();
  const session = await requireRelease1Session();
  const [subjects, inbox] = await Promise.all([
    store.listFieldSubjectSnapshots(session, { limit: ROWS_READ }),
    store.listInbox(session, INBOX_ITEMS_READ),
  ]);
  checkCurrent(session);
  const isOwn = (row: MobileAgentWorker) => isSameOwner(row, session);
  return {
    subjects: subjects.filter((snapshot) => isOwn(snapshot) && snapshot.deletedAt === null),
    inbox: inbox.filter((item) => isOwn(item) && item.kind === 'message'),
    partial: subjects.length >= ROWS_READ || inbox.length >= INBOX_ITEMS_READ,
  };
}
