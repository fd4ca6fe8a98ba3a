/*
 * Turns a notification's type into an icon name and its creation time into a key with an optional
 * count. Neither function throws on odd input: an unlisted type gets the bell icon and an unusable
 * time gets the key "unknown".
 */
import { phoneTime } from '@/utils/time';
import type { NotificationReceiptTarget } from './types';

const ICONS = {
  pontaj_approved: 'checkmark-circle-outline',
  pontaj_rejected: 'alert-circle-outline',
  dispute_resolved: 'chatbubble-ellipses-outline',
  material_status: 'cube-outline',
  schedule_new: 'calendar-outline',
  schedule_changed: 'calendar-outline',
  payroll_month: 'wallet-outline',
  leave_resolved: 'sunny-outline',
  task_new: 'checkbox-outline',
  shift_reminder: 'time-outline',
  forgot_checkout: 'time-outline',
  tracking_off: 'warning-outline',
  reconnect: 'log-in-outline',
  announcement: 'megaphone-outline',
  document_expiry: 'document-text-outline',
} as const;

/**
 * Looks at own properties alone, since "toString" would otherwise be found on the object's
 * prototype and yield a function as icon.
 */
const isKnown = (type: string): type is keyof typeof ICONS => Object.hasOwn(ICONS, type);

export function notificationIcon(type: string, receiptKind?: NotificationReceiptTarget['kind']) {
  if (receiptKind === 'mobile_agent_message') return ICONS.dispute_resolved;
  return isKnown(type) ? ICONS[type] : 'notifications-outline';
}

export type NotificationAge =
  { key: 'now' | 'yesterday' | 'unknown' } | { key: 'minutes' | 'hours' | 'days'; count: number };

/** How long ago it came. "Yesterday" is a full day ago, whatever the calendar says. */
export function notificationTime(createdAt: number | null | undefined, now: number = phoneTime.now()): NotificationAge {
  if (typeof createdAt !== 'number' || !Number.isFinite(createdAt)) return { key: 'unknown' };
  // A creation time ahead of the clock gives negative minutes, which the next line reports as now.
  const minutes = Math.floor((now - createdAt) / 60_000);
  if (minutes < 1) return { key: 'now' };
  if (minutes < 60) return { key: 'minutes', count: minutes };
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return { key: 'hours', count: hours };
  // Each unit is rounded down from the one before: 1439 minutes are 23 hours, 2880 minutes are 48
  // hours and so 2 days.
  const days = Math.floor(hours / 24);
  return days === 1 ? { key: 'yesterday' } : { key: 'days', count: days };
}
