/*
 * Turns the raw operation, reason and time of a review item into what the card shows. The labels
 * and reasons are Romanian source texts, still to be looked up for translation.
 */
import type { AttendanceReviewItem } from '@/services/offlineSync/reviewItems';
import { finiteOrNull } from '@/utils/plainData';
import { formatWorkerDate, WORKER_DATE_FALLBACK } from '@/utils/workerDate';

/**
 * Entries must be lower case, because the operation is lowered before the comparison:
 * "CHECKIN_CREATE" matches "checkin_create".
 */
const ARRIVALS = ['check_in', 'checkin', 'checkin_create', 'session_checkin'];
const DEPARTURES = ['check_out', 'checkout', 'checkout_update', 'session_checkout'];
const OPEN_SHIFT_CODES = ['open_entry_conflict', 'stale_same_project_open_entry', 'multiple_open_entries'];

/** A source text for the lookup. */
export function primaryLabel({ operation }: Partial<AttendanceReviewItem>): string {
  const name = operation?.toLowerCase() ?? '';
  if (ARRIVALS.includes(name)) return 'Intrare în tură';
  return DEPARTURES.includes(name) ? 'Ieșire din tură' : 'Pontaj de verificat';
}

/** A source text for the lookup. */
export function humanizeReason({ reasonCode = '', reasonMessage }: Partial<AttendanceReviewItem>): string {
  // An empty or null message falls back to the code.
  const reason = (reasonMessage || reasonCode).toLowerCase();
  // The checks run from specific to general, so an open shift whose message mentions a timeout is
  // not blamed on the connection.
  if (OPEN_SHIFT_CODES.includes(reasonCode) || /multiple open|open server attendance entry/.test(reason)) {
    return 'Firma are deja o tură a ta fără ora plecării. După ce firma o încheie, se adaugă și acest pontaj.';
  }
  if (reasonCode === 'departure_unknown')
    return 'Nu știm când ai plecat. Spune-i responsabilului ora, ca să o completeze.';
  if (reason.includes('session') && /expired|invalid/.test(reason)) {
    return 'Sesiunea a expirat între timp — intră din nou în cont și retrimite.';
  }
  if (/network|timeout/.test(reason)) return 'Nu a ajuns la server din cauza conexiunii — retrimite când ai internet.';
  return 'Această înregistrare are nevoie de o verificare.';
}

const WHEN = {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
} as const;

/**
 * The time of the event is preferred to movedAt. Null lets the card leave the time out instead of
 * printing the fallback.
 */
export function formatWhen({ eventAt, movedAt }: Partial<AttendanceReviewItem>): string | null {
  const text = formatWorkerDate(finiteOrNull(eventAt ?? movedAt), WHEN);
  return text === WORKER_DATE_FALLBACK ? null : text;
}
