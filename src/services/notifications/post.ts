import type { NotificationContent } from '#platform/notifications';
import { readSignedInWorker } from '@/store/signedIn';
import { getNotifications, NOTIFICATION_CHANNELS, type NotificationChannelId } from '@/utils/notifications';
import { feedOwnerKey } from './feed';
import { kindOf, type NoticeType } from './kinds';

interface Notice extends NotificationContent {
  /** Takes the place of an earlier notice of this name; by itself, of its type. */
  identifier?: string;
  channelId?: NotificationChannelId;
}

/** Tells whoever is signed in, at once. It is his: nobody else finds it in the tray. Never rejects. */
export async function postNotice(type: NoticeType, notice: Notice): Promise<void> {
  const { identifier = type, channelId = NOTIFICATION_CHANNELS.tracking, ...content } = notice;
  const worker = readSignedInWorker();
  const owner = worker && !kindOf({ type })?.outlivesSignOut && { feedOwnerKey: feedOwnerKey(worker) };
  const data = { ...content.data, ...owner, type };
  await getNotifications()
    ?.post({ identifier, channelId, content: { ...content, data }, trigger: { type: 'now' } })
    .catch((error) => console.warn(`[Notifications] ${type} could not be shown:`, error));
}
