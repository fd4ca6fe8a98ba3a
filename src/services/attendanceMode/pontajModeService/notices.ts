import { notifications } from '#platform/notifications';
import { permissions } from '#platform/permissions';
import { toastService } from '@/services/feedback/toastService';
import type { PontajNoticeAction, PontajNoticeData } from './types';

const TRACKING_CHANNEL = 'tracking';

export interface PontajNotice {
  title: string;
  body: string;
  data: PontajNoticeData;
  actions?: PontajNoticeAction[];
}

const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' && value ? value : otherwise);

/** Tells the worker at once, in the place of an earlier notice of the same type. Never rejects. */
export async function sendNotice({ title, body, data, actions }: PontajNotice): Promise<void> {
  try {
    const service = notifications.service();
    if (!service) {
      toastService.show({ type: 'info', message: title, description: body, duration: 5000 });
      return;
    }
    if ((await permissions.get('notifications')).status !== 'granted') return;

    const hasActions = Boolean(actions?.length);
    if (hasActions) {
      const buttons = actions!.map(({ identifier, title, options }) => ({ identifier, title, ...options }));
      await service.setCategory(data.type, buttons);
    }
    const type = textOr(data.type, 'pontaj_mode_notice');
    await service.post({
      identifier: textOr(data.notificationId, type),
      channelId: TRACKING_CHANNEL,
      content: { title, body, data: { ...data, type }, ...(hasActions && { categoryIdentifier: data.type }) },
      trigger: { type: 'now' },
    });
  } catch {
    // A notice that cannot be shown changes nothing in the worker's attendance.
  }
}
