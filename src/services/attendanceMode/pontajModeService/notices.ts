/*
 * Hands a notice to the phone's notifications, or shows it as a five-second toast, without its
 * buttons, where there are none.
 */
import { toastService } from '@/services/feedback/toastService';
import { postNotice } from '@/services/notifications/post';
import { getNotifications } from '@/utils/notifications';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import type { PontajNoticeAction, PontajNoticeData } from './types';

export interface PontajNotice {
  title: string;
  body: string;
  data: PontajNoticeData;
  actions?: PontajNoticeAction[];
}

/** Where the phone offers no notices, the application itself tells him. Never rejects. */
export async function sendNotice({ title, body, data, actions = [] }: PontajNotice): Promise<void> {
  if (!getNotifications()) {
    toastService.show({ type: 'info', message: title, description: body, duration: 5000 });
    return;
  }
  const buttons = actions.map(({ identifier, title, options }) => ({ identifier, title, ...options }));
  const type = data.type || 'pontaj_mode_notice';
  // Notices of one type share an identifier unless the data names its own.
  const identifier = data.notificationId || type;
  const day = toRomaniaDateKey(officeTime.now());
  // `day` is spread last, so the Romania day of sending wins over a value in the data. Without
  // actions the `buttons` key is left out.
  await postNotice(type, { identifier, title, body, data: { ...data, day }, ...(buttons.length > 0 && { buttons }) });
}
