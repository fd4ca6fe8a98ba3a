import type { NotificationContent, NotificationService } from '#platform/notifications';
import { readSignedInWorker } from '@/store/signedIn';
import { getNotifications, NOTIFICATION_CHANNELS, type NotificationChannelId } from '@/utils/notifications';
import type { PlainRecord } from '@/utils/plainData';
import { feedOwnerKey } from './feed';
import { kindOf, type NoticeType } from './kinds';

type Buttons = Parameters<NotificationService['setCategory']>[1];

interface Notice extends NotificationContent {
  /** Takes the place of an earlier notice of this name; by itself, of its type, or of the same record. */
  identifier?: string;
  channelId?: NotificationChannelId;
  buttons?: Buttons;
}

/** By which a notice is found again: of what kind it is, and whose. */
export function noticeData(type: NoticeType, data?: PlainRecord): PlainRecord {
  const worker = readSignedInWorker();
  const owner = worker && !kindOf({ type })?.outlivesSignOut && { feedOwnerKey: feedOwnerKey(worker) };
  return { ...data, ...owner, type };
}

/** Tells whoever is signed in, at once. It is his: nobody else finds it in the tray. Never rejects. */
export async function postNotice(type: NoticeType, notice: Notice): Promise<void> {
  const { recordId } = notice.data ?? {};
  const name = recordId ? `${type}:${recordId}` : type;
  const { identifier = name, channelId = NOTIFICATION_CHANNELS.tracking, buttons, ...content } = notice;
  const service = getNotifications();
  try {
    if (buttons) await service?.setCategory(type, buttons);
    const category = buttons && { categoryIdentifier: type };
    const data = noticeData(type, content.data);
    await service?.post({
      identifier,
      channelId,
      content: { ...content, ...category, data },
      trigger: { type: 'now' },
    });
  } catch (error) {
    console.warn(`[Notifications] ${type} could not be shown:`, error);
  }
}
