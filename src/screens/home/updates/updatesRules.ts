/*
 * Rules that turn the notification feed and the state of the office conversation into what home's
 * updates show. Notifications about messages are kept apart from the rest: they feed the signature
 * and the unread check, while the top notification is picked from the others. Nothing is stored
 * here, and the lists passed in are not changed.
 */
import { authorPrefixOf, previewOf } from '@/components/conversations/wording';
import { copy } from '@/i18n/copy';
import type { ReadState } from '@/services/foundation/readState';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';
import type { WorkerNotification } from '@/services/notifications';
import { isSameMessageDay, messageDay, messageTime } from '@/utils/messageTime';
import { officeTime } from '@/utils/time';

/**
 * Either sign is enough: the kind of the receipt target, or a route with this beginning, such as
 * '/conversatie'. A notification with neither counts as something other than a message.
 */
const isOfMessage = ({ receiptTarget, route }: WorkerNotification) =>
  receiptTarget?.kind === 'mobile_agent_message' || !!route?.startsWith('/conversati');

/** A text and no list: every load refreshes the feed, and a new list would start the next load. */
export function messageSignature(feed: readonly WorkerNotification[]): string {
  return JSON.stringify(feed.filter(isOfMessage).map(({ id, createdAt }) => [id, createdAt]));
}

export function topNotification(feed: readonly WorkerNotification[]): WorkerNotification | undefined {
  const unread = feed.filter((item) => !item.read && !isOfMessage(item));
  // The filter has made a new list, so sorting in place leaves the feed as it was. The newest
  // comes first, and an empty list gives undefined.
  return unread.sort((one, other) => other.createdAt - one.createdAt)[0];
}

export function isUnreadMessage(message: ConversationMessage, feed: readonly WorkerNotification[]): boolean {
  // Only what the office sent can be new to the worker, and without an id there is nothing to
  // match against the feed.
  if (message.direction !== 'to_worker' || !message.messageId) return false;
  // The thread is compared only when the target names one; a target without a thread matches by
  // the message id alone.
  return feed.some(
    ({ read, receiptTarget: target }) =>
      !read &&
      target?.kind === 'mobile_agent_message' &&
      target.messageId === message.messageId &&
      (!target.threadId || target.threadId === message.threadId),
  );
}

export interface OfficeState {
  last: ConversationMessage | undefined;
  isBlocked: boolean;
  state: ReadState;
}

/** Null when there is nothing to say of the office's conversation. */
export function officePreview({ last, isBlocked, state }: OfficeState): string | null {
  // A known message wins over every state, so an error or a running load is told only while there
  // is no message to show.
  if (last) return authorPrefixOf(last) + previewOf(last);
  if (isBlocked) return copy('Accesul la mesaje trebuie verificat.');
  if (state === 'loading') return copy('Se încarcă mesajele…');
  return state === 'error' ? copy('Conversațiile nu pot fi actualizate acum.') : null;
}

export function timeLabel(time: number | undefined): string {
  // Zero is a valid time here; only undefined, NaN and the infinities give an empty label.
  if (time === undefined || !Number.isFinite(time)) return '';
  const isToday = isSameMessageDay(time, officeTime.now());
  return isToday ? messageTime(time) : messageDay(time, { day: 'numeric', month: 'short' });
}
