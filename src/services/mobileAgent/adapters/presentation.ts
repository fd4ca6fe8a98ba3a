/*
 * Shows an item from the office's inbox to the worker it was sent to. The request becomes a feed
 * item, the feed stores it, and the tray and the notification store follow after that. The owner
 * is checked before the feed is written and again before anything is posted. A failure here is
 * thrown as an error that lets the command run later.
 */
import { copy, mobileLanguageReady } from '@/i18n';
import {
  captureFeedOwner,
  isFeedOwner,
  type NewNotification,
  notificationFeed,
  postNews,
} from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { isSameSignIn } from '@/store/signedIn';
import { type InboxPresentation, MobileAgentCommandExecutionError } from '../commandExecution';

/**
 * Title and body are compared after trimming, so that the notice does not say one thing twice:
 * "Zid" with " Zid " gives the body "Vezi detalii.".
 */
export function taskNoticeWords(taskTitle: string | null | undefined, taskBody: string) {
  const [title, body] = [taskTitle?.trim() ?? '', taskBody.trim()];
  return {
    title: title ? copy('Lucrare nouă: {{title}}', { title }) : copy('Ai o lucrare nouă'),
    body: body && body !== title ? copy(body) : copy('Vezi detalii.'),
  };
}

/**
 * "task_reminder:42" gives "42"; another intent, a missing one or nothing after the colon gives
 * null.
 */
export function reminderTaskId(intent: string | null | undefined): string | null {
  return /^task_reminder:(.+)$/.exec(intent ?? '')?.[1] ?? null;
}

/** Its id is the command's: a command that runs again adds nothing. */
function feedItemOf(request: InboxPresentation): NewNotification {
  const { commandId, messageId, threadId, title, body } = request;
  const id = `mobile-agent:${commandId}`;
  switch (request.kind) {
    case 'task':
      return {
        id,
        type: 'task_new',
        ...taskNoticeWords(title, body),
        route: '/teren-detaliu',
        params: { subjectType: 'task', subjectId: request.taskId ?? '' },
        accent: 'indigo',
      };
    case 'document':
      return {
        id,
        type: 'announcement',
        title: title ?? 'Document de confirmat',
        body,
        route: '/documente-teren',
        params: { documentId: request.documentId ?? '', signIntentId: request.signIntentId ?? '' },
        accent: 'amber',
      };
    case 'message':
      return {
        id,
        type: 'announcement',
        title: title ?? 'Mesaj nou',
        body,
        route: '/conversatie',
        params: { threadId, messageId },
        accent: 'blue',
        receiptTarget: { kind: 'mobile_agent_message', messageId, threadId, commandId },
      };
  }
}

const tryLater = (code: string, message: string) => new MobileAgentCommandExecutionError(code, message, true);

/** Tells the command's own worker, in the feed and in the tray. */
export async function presentRelease1InboxItem(request: InboxPresentation) {
  // The words of the item are looked up below, so the language has to be there first.
  await mobileLanguageReady;
  const worker = captureFeedOwner();
  if (!worker || !isSameSignIn(worker, request.expectedOwner)) {
    throw tryLater('notification_owner_changed', 'The notification must remain with the original command owner');
  }
  const item = feedItemOf(request);
  const added = await notificationFeed.absorb((memory) => ({ ...memory, notifications: [item] }), worker);
  // A feed that cannot be written answers as one that held the item already.
  const isInFeed =
    added.length > 0 || (await notificationFeed.listNotifications(worker)).some(({ id }) => id === item.id);
  // The sign-in may have ended during the writes above; nothing is posted for a worker who is
  // gone.
  if (!isFeedOwner(worker)) {
    throw tryLater('notification_owner_changed', 'The original notification session ended');
  }
  if (!isInFeed) throw tryLater('notification_feed_unavailable', 'The notification could not be stored');
  // Runs for an item that was in the feed already as well: an earlier run may have stored it and
  // stopped before this step.
  await postNews(worker);
  await useNotificationStore.getState().refresh();
  // False when the item was there before, which still counts as shown.
  return { notificationAdded: added.length === 1, taskId: request.taskId };
}
