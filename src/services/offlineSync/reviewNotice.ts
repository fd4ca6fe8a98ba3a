import { copy } from '@/i18n';
import { toastService } from '@/services/feedback/toastService';
import type { NoticeType } from '@/services/notifications/kinds';
import { postNotice } from '@/services/notifications/post';
import type { SessionOwner } from '@/store/authStore';
import { readKiosk } from '@/store/openKiosk';
import { isSignedIn } from '@/store/signedIn';
import { finiteOrNull, type PlainRecord } from '@/utils/plainData';
import { logRuntimeEvent } from './reporting';

const TOAST_MS = 6000;

export interface HeldAttendance {
  /** Left out, it concerns whoever is there. */
  owner?: SessionOwner;
  recordId: string;
  outboxId: string;
  operationId: string;
  reasonCode: string;
  reasonMessage?: string | null;
}

/** The company has an open visit already, of an earlier day or of this arrival, and has to close it first. */
const EARLIER_VISIT_OPEN = ['open_entry_conflict', 'stale_same_project_open_entry', 'multiple_open_entries'];

export function heldAttendanceNotice(reasonCode: string): { title: string; body: string; toast: string } {
  return {
    title: copy('Pontajul așteaptă verificarea firmei'),
    body: EARLIER_VISIT_OPEN.includes(reasonCode)
      ? copy(
          'Firma are deja o tură a ta fără ora plecării. După ce firma o încheie, se adaugă și acest pontaj. Până atunci, el rămâne salvat pe telefon.',
        )
      : copy('Pontajul e salvat pe telefon. Firma îl verifică înainte să intre în pontaj.'),
    toast: copy('Pontajul e salvat pe telefon și așteaptă verificarea firmei.'),
  };
}

/**
 * Tells the worker, inside the application and outside, while he is signed in. Neither way keeps the other from being tried.
 * What concerns the manager of an open kiosk waits for her in the tray: somebody else stands before it.
 */
async function tellWorker(
  owner: SessionOwner | undefined,
  type: NoticeType,
  notice: { title: string; body: string; toast: string },
  data?: PlainRecord,
): Promise<void> {
  if (owner && !isSignedIn(owner)) return;
  const { title, body, toast } = notice;
  const isForTray = readKiosk() === true;
  try {
    if (!isForTray) toastService.show({ type: 'warning', message: toast, duration: TOAST_MS });
  } catch {
    // The notification says the same.
  }
  await postNotice(type, { title, body, data: { ...data, ...(isForTray && { isForTray }) } });
}

export async function notifyOfflineV2NeedsReview(held: HeldAttendance): Promise<void> {
  const { owner, recordId, outboxId, operationId, reasonCode, reasonMessage = null } = held;
  const names = { recordId, outboxId, operationId, reasonCode };
  await logRuntimeEvent({ event: 'offline_v2_needs_review_visible', ...names, reasonMessage });
  await tellWorker(owner, 'attendance_needs_review', heldAttendanceNotice(reasonCode), names);
}

/** Whoever is still there would else lose what he works from now on. */
export function notifyVisitEndedByOffice(owner: SessionOwner): Promise<void> {
  const body = copy(
    'Nu ai apăsat „Am terminat”, așa că firma a completat ora plecării. Dacă ești încă la lucru, pontează-te din nou.',
  );
  return tellWorker(owner, 'attendance_ended_by_office', {
    title: copy('Firma ți-a încheiat tura'),
    body,
    toast: body,
  });
}

/** It may hear so hours later, and he may be back since. */
export function notifyVisitLeftElsewhere(owner: SessionOwner): Promise<void> {
  const body = copy('Ai ieșit din pontaj la chioșc sau pe alt telefon. Dacă ești încă la lucru, pontează-te din nou.');
  return tellWorker(owner, 'attendance_left_elsewhere', { title: copy('Tura ta s-a încheiat'), body, toast: body });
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
