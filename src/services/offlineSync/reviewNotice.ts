import { copy } from '@/i18n';
import { toastService } from '@/services/feedback/toastService';
import { getNotifications, NOTIFICATION_CHANNELS } from '@/utils/notifications';
import { finiteOrNull, type PlainRecord } from '@/utils/plainData';
import { logRuntimeEvent } from './reporting';

const TOAST_MS = 6000;

export interface HeldAttendance {
  recordId: string;
  outboxId: string;
  operationId: string;
  reasonCode: string;
  reasonMessage?: string | null;
}

/** An earlier visit was never closed, and the company has to do that first. */
const EARLIER_VISIT_OPEN = ['open_entry_conflict', 'stale_same_project_open_entry', 'multiple_open_entries'];

export function heldAttendanceNotice(reasonCode: string): { title: string; body: string; toast: string } {
  return {
    title: copy('Pontajul așteaptă verificarea firmei'),
    body: EARLIER_VISIT_OPEN.includes(reasonCode)
      ? copy(
          'Ai o tură din altă zi fără ieșire. Firma o închide, apoi intră și pontajul de azi. Până atunci rămâne salvat pe telefon.',
        )
      : copy('Pontajul e salvat pe telefon. Firma îl verifică înainte să intre în pontaj.'),
    toast: copy('Pontajul e salvat pe telefon și așteaptă verificarea firmei.'),
  };
}

/** Tells the worker, inside the application and outside. Neither way keeps the other from being tried. */
export async function notifyOfflineV2NeedsReview(held: HeldAttendance): Promise<void> {
  const { recordId, outboxId, operationId, reasonCode, reasonMessage = null } = held;
  const names = { recordId, outboxId, operationId, reasonCode };
  await logRuntimeEvent({ event: 'offline_v2_needs_review_visible', ...names, reasonMessage });
  const { title, body, toast } = heldAttendanceNotice(reasonCode);
  try {
    toastService.show({ type: 'warning', message: toast, duration: TOAST_MS });
  } catch {
    // The notification says the same.
  }
  await getNotifications()
    ?.post({
      content: { title, body, data: { type: 'attendance_needs_review', ...names } },
      trigger: { type: 'now' },
      channelId: NOTIFICATION_CHANNELS.tracking,
    })
    .catch(() => undefined);
}

const EVENT_TIMES: Readonly<Record<string, string>> = {
  checkin_create: 'check_in',
  checkout_update: 'check_out',
  session_interrupted: 'interruptedAt',
};

/** When the worker came, left or was interrupted. */
export function reviewEventAt(eventType: string, payload: PlainRecord | null | undefined): number | null {
  const time = finiteOrNull(payload?.[EVENT_TIMES[eventType] ?? '']);
  return time !== null && time > 0 ? time : null;
}
