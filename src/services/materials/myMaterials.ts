/*
 * Fetches a worker's own material requests and use declarations from the server, withdraws a
 * request, and puts the state of each into words with a tone. The loaders fill in what an answer
 * lacks, so the rows can go straight to the functions that word them. Those make no calls: they
 * work from the row, and where days matter from a current time that can be passed in.
 */
import { copy } from '@/i18n/copy';
import { decideRequestOnce } from '@/services/fieldWork/onlineCall';
import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { formatWorkerDate } from '@/utils/workerDate';
import { amountWords } from './amountWords';

export interface MyRequestRow {
  requestId: string;
  requestNumber: string;
  /** Goes back with a withdrawal, which is refused when the request has changed since. */
  updatedAt: number;
  /**
   * A plain string rather than a fixed set, so a status this code does not know still gets a
   * sentence, through the default case.
   */
  status: string;
  rejectionReason?: string;
  cancellationReason?: string;
  onTheWay?: { since: number; fromName?: string };
  /**
   * May name several orders; the sentence uses the first.
   */
  ordered?: { supplier: string; expectedAt?: number }[];
  lines: { itemId: string; materialName: string; quantity: number; quantityApproved?: number; unit: string }[];
  moreLines?: number;
  taskId: string | null;
  taskTitle?: string;
  projectName?: string;
  urgency: string;
  canCancel: boolean;
}

export interface MyRequestsPage {
  rows: MyRequestRow[];
  isDone: boolean;
  cursor: string | null;
}

export interface MyDeclarationRow {
  declarationId: string;
  materialName: string;
  /**
   * In thousandths of the unit, as is shortfallMilli: 2500 means 2.5.
   */
  quantityMilli: number;
  unit: string;
  occurredAt: number;
  taskId: string | null;
  taskTitle?: string;
  projectName?: string;
  /**
   * Two values have words of their own, "applied" and "pending_reconciliation"; anything else
   * reads as set aside.
   */
  state: string;
  shortfallMilli?: number;
  resolutionReason?: string;
}

export interface MyDeclarations {
  rows: MyDeclarationRow[];
  /** Older ones were left out. */
  partial: boolean;
}

export type WhereTone = 'ok' | 'wait' | 'calm' | 'refused';

const PAGE_SIZE = 15;

export async function loadMyRequests(
  session: CapturedSession,
  cursor?: string,
  limit = PAGE_SIZE,
): Promise<MyRequestsPage> {
  // Without a cursor the key is left out altogether, which asks for the first page.
  const asked = { limit, ...(cursor && { cursor }) };
  const answer = await callNow<Partial<MyRequestsPage> | null>(
    session,
    'materialPhone:listMyRequestsForSession',
    asked,
    'query',
  );
  // Only an explicit false means that more pages follow. If the answer or its isDone is missing,
  // the list counts as finished, so a caller does not go on asking for pages without end.
  return { rows: recordsOf(answer?.rows), isDone: answer?.isDone !== false, cursor: answer?.cursor ?? null };
}

/**
 * Pass the row as it was shown to the worker: its updatedAt is sent as the expected one, and a
 * freshly read value would hide a change the worker has not seen.
 */
export const cancelMyRequest = (session: CapturedSession, { requestId, updatedAt }: MyRequestRow): Promise<void> =>
  decideRequestOnce(session, 'materialPhone:cancelMyRequestForSession', { requestId, expectedUpdatedAt: updatedAt });

export async function loadMyConsumption(session: CapturedSession): Promise<MyDeclarations> {
  const answer = await callNow<Partial<MyDeclarations> | null>(
    session,
    'materialPhone:listMyConsumptionForSession',
    {},
    'query',
  );
  // The opposite default to isDone above: the list counts as whole unless the server says that it
  // is partial.
  return { rows: recordsOf(answer?.rows), partial: answer?.partial === true };
}

/** Times in these sentences read alike in both languages. */
const romanian = (time: number, options: Intl.DateTimeFormatOptions) => formatWorkerDate(time, options, 'ro-RO');
/**
 * Compares calendar days in Romania, not spans of 24 hours: at 00:30, something from 23:30 is
 * already yesterday's.
 */
const isDay = (time: number, now: number, daysLater = 0) =>
  toRomaniaDateKey(time) === addDaysToKey(toRomaniaDateKey(now), daysLater);
export const shortDay = (time: number) => romanian(time, { day: 'numeric', month: 'short' });

/**
 * Gets less exact with distance. At 10:00 on 17 June, one hour back reads "09:00", one day back
 * "ieri, 10:00" and two days back "15 iun.".
 */
function momentWords(time: number, now: OfficeMoment): string {
  // The h23 cycle writes midnight as 00, not 24.
  const hour = romanian(time, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
  if (isDay(time, now)) return hour;
  return isDay(time, now, -1) ? copy('ieri, {{time}}', { time: hour }) : shortDay(time);
}

/**
 * The counterpart for days ahead: today, tomorrow, and otherwise the name of the weekday.
 */
function dayWord(time: number, now: OfficeMoment): string {
  if (isDay(time, now)) return copy('azi');
  return isDay(time, now, 1) ? copy('mâine') : romanian(time, { weekday: 'long' });
}

function preparationWords({ onTheWay, ordered }: MyRequestRow, now: OfficeMoment): string {
  // Goods on the road outrank an order: once they have left, the day on which the supplier
  // expected them no longer matters.
  if (onTheWay) {
    const time = momentWords(onTheWay.since, now);
    return onTheWay.fromName
      ? copy('Pe drum din {{time}}, de la {{from}}', { time, from: onTheWay.fromName })
      : copy('Pe drum din {{time}}', { time });
  }
  // A request may have no orders at all; then the first one is undefined and the general sentence
  // is used.
  const [order] = recordsOf(ordered);
  if (!order) return copy('Aprobată, se pregătește');
  const { supplier, expectedAt } = order;
  // A missing time and a time of 0 both leave the day out of the sentence.
  return expectedAt
    ? copy('Comandat la {{supplier}}, {{day}}', { supplier, day: dayWord(expectedAt, now) })
    : copy('Comandat la {{supplier}}', { supplier });
}

/** Where a request is now, in a sentence. */
export function requestWhereWords(
  row: MyRequestRow,
  now: OfficeMoment = officeTime.now(),
): { text: string; tone: WhereTone } {
  const { rejectionReason, cancellationReason } = row;
  switch (row.status) {
    case 'pending':
      return { text: copy('Trimisă, așteaptă aprobarea'), tone: 'wait' };
    case 'rejected':
      return {
        text: rejectionReason ? copy('Respinsă: {{reason}}', { reason: rejectionReason }) : copy('Respinsă'),
        tone: 'refused',
      };
    case 'cancelled':
      return {
        text: cancellationReason ? copy('Retrasă: {{reason}}', { reason: cancellationReason }) : copy('Retrasă'),
        tone: 'calm',
      };
    case 'completed':
      return { text: copy('Primită'), tone: 'ok' };
    // The tone is "wait" because the worker still has to confirm the delivery; the request is not
    // closed yet.
    case 'delivered':
      return { text: copy('A ajuns pe șantier: confirm-o la „De primit”'), tone: 'wait' };
    case 'ready':
      return { text: copy('Gata de plecare'), tone: 'calm' };
    // Takes in "approved" and any status not listed above. The details of the row then decide
    // between on the way, ordered and in preparation.
    default:
      return { text: preparationWords(row, now), tone: 'calm' };
  }
}

/** Whether the material has left the site's stock. */
export function declarationWords(row: MyDeclarationRow): { text: string; hint: string | null; tone: WhereTone } {
  // A declaration that waits for stock is the only kind with a hint; the others return null there.
  const { state, shortfallMilli, unit, resolutionReason: reason } = row;
  if (state === 'applied') return { text: copy('Scăzut din stoc'), hint: null, tone: 'ok' };
  if (state === 'pending_reconciliation') {
    // A shortfall of 0 is treated like a missing one, so the sentence never says that 0 are
    // lacking. 2500 is shown as 2,5.
    const text = shortfallMilli
      ? copy('Așteaptă stoc: lipsesc {{amount}}', {
          amount: amountWords(shortfallMilli / 1000, unit),
          count: shortfallMilli / 1000,
        })
      : copy('Așteaptă stoc');
    const hint = copy('Se scade singur când intră materialul pe șantier. Biroul vede declarația.');
    return { text, hint, tone: 'wait' };
  }
  // Reached for every state other than the two above, with the office's reason when there is one.
  return {
    text: reason ? copy('Pus deoparte: {{reason}}', { reason }) : copy('Pus deoparte de birou'),
    hint: null,
    tone: 'calm',
  };
}

/** The first words of what was asked for: they tell a worker's requests apart better than their numbers. */
export function requestTitle({ lines, requestNumber }: MyRequestRow): string {
  // A blank name splits into one empty word, which the filter removes before it could take one of
  // the three places.
  const words = lines.map(({ materialName }) => materialName.trim().split(/\s+/)[0]!).filter(Boolean);
  // The set keeps the order of first appearance and tells upper from lower case. It is applied
  // before the cut to three, so repeated words do not use up places. An empty result gives way to
  // the request number.
  return [...new Set(words)].slice(0, 3).join(', ') || requestNumber;
}
