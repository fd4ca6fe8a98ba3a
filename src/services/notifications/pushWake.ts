/*
 * Decides how a notice shows itself while the application is open, and which received messages
 * start work. The two halves are installed separately and share only the type read from the
 * notification. A type can be hidden and still wake the application, as heartbeat_check does, or
 * be shown and wake it too, as worker_feedback does.
 */
import type { ForegroundPresentation, ShownNotification } from '#platform/notifications';
import { getNotifications, typeOf } from '@/utils/notifications';
import { phoneTime } from '@/utils/time';

const SILENT: ForegroundPresentation = { banner: false, list: false, sound: false, badge: false };
const FULL: ForegroundPresentation = { banner: true, list: true, sound: true, badge: true };
const QUIET: ForegroundPresentation = { banner: false, list: true, sound: false, badge: true };

const SILENT_TYPES = ['heartbeat_check', 'mobile_command_available', 'sync_failure', 'checkin_sync_failure'];
const FULL_TYPES = [
  'storage_failure',
  'gps_disabled',
  'session_expiry_critical',
  'attendance_review',
  'tracking_off',
  'fall_detected',
  'manual_sos',
  'alert_escalated',
];

const WAKE_TYPES = ['heartbeat_check', 'worker_feedback', 'mobile_command_available'];
const WAKE_DEBOUNCE_MS = 30_000;

/** How a notice presents itself to a worker who has the application open. */
export function decideForegroundPresentation(notification: Pick<ShownNotification, 'content'>): ForegroundPresentation {
  // A notice without a type becomes an empty text, which matches no list and no prefix; it ends as
  // QUIET unless its tone is critical.
  const type = typeOf(notification) ?? '';
  // Comes before the urgency test, so a sync_failure with a critical tone is still not shown.
  if (SILENT_TYPES.includes(type)) return SILENT;
  const isUrgent = type.startsWith('field_alert:') || notification.content.data?.tone === 'critical';
  return isUrgent || FULL_TYPES.includes(type) ? FULL : QUIET;
}

/** Holds until automatic tracking sets a rule of its own. */
export function installForegroundNotificationHandler(): void {
  getNotifications()?.setForegroundRule(decideForegroundPresentation);
}

export function shouldTriggerWakeSync(type: string | null, now: number, lastAt: number): type is string {
  // With a last wake at 100000, a message at 129999 is refused and one at 130000 passes.
  return type !== null && WAKE_TYPES.includes(type) && now - lastAt >= WAKE_DEBOUNCE_MS;
}

/** Lets push messages make the application work; each type at most every half minute. Answers its stop. */
export function installPushWake(onWake: (type: string) => Promise<unknown>): () => void {
  const lastWakes = new Map<string | null, number>();
  const stopListening = getNotifications()?.onReceived((notification) => {
    const type = typeOf(notification);
    const now = phoneTime.monotonic();
    // Minus infinity lets the first message of a type pass however small the clock's value is; a
    // zero would refuse it during the first half minute of that clock.
    if (!shouldTriggerWakeSync(type, now, lastWakes.get(type) ?? Number.NEGATIVE_INFINITY)) return;
    // Noted before the work starts, so a wake that fails also uses up its half minute, and a burst
    // starts the work once.
    lastWakes.set(type, now);
    onWake(type).catch(() => undefined);
  });
  return stopListening ?? (() => undefined);
}
