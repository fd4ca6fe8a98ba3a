import { crypto } from '#platform/crypto';
import { pluralSuffix } from '@/i18n/plurals';
import { ENDED_SESSION_CODES, readCallFailure } from '@/services/foundation/callFailure';
import { errorText } from '@/utils/errorText';
import { formatNumber } from '@/utils/formatters';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { addDaysToKey, getRomaniaDateString } from '@/utils/romaniaDay';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { withoutAccents } from '@/utils/workerSearch';
import type { QuantityEntry } from './worksiteQuantitiesStore';

/** One line of a site's estimate. Quantities are whole thousandths of its unit times its multiplier, called milli. */
export interface DevizLine {
  lineCode: string;
  description: string;
  chapterName: string;
  unit: string;
  /** The estimate counts by so many units: 100 m, for example. */
  unitMultiplier: number;
  executedMilli: number;
  contractedMilli: number;
}

/** What was typed is `digits` / `scale`. */
export interface TypedQuantity {
  digits: number;
  scale: number;
}

export type QuantityProblem = 'empty' | 'not_a_number' | 'too_small' | 'too_large' | 'note_required';

export type QuantityDraftCheck =
  | { ok: false; reason: QuantityProblem }
  | {
      ok: true;
      /** Below zero for a correction. */
      quantityDeltaMilli: number;
      /** Nothing was rounded. */
      exact: boolean;
    };

export interface QuantityFailure {
  kind: 'session' | 'blocked' | 'retry' | 'rejected';
  code: string;
  /** For the worker. */
  message: string;
}

export const CORRECTION_NOTE_MIN = 8;
export const MAX_QUANTITY_PHOTOS = 5;
export const DAYS_OFFERED = 7;
export const DAY_TO_COME = 'worksite_quantity_future';

const LARGEST = 1_000_000_000_000;
const MINUTE_MS = 60_000;

/** The first group of a number that is written in thousands begins with no zero: "0.500" is a half. */
const GROUPED_THOUSANDS = /^[1-9]\d{0,2}(\.\d{3})+$/;
const TYPED_NUMBER = /^(\d+)(?:\.(\d{1,3}))?$/;

/** Reads a number as it is written in Romania, where "1.500" is one thousand five hundred. */
export function parseTypedQuantity(text: string): TypedQuantity | null {
  let number = text.replace(/\s/g, '');
  if (number.includes(',')) number = number.replaceAll('.', '').replace(',', '.');
  else if (GROUPED_THOUSANDS.test(number)) number = number.replaceAll('.', '');
  const [, whole, fraction = ''] = TYPED_NUMBER.exec(number) ?? [];
  if (whole === undefined) return null;
  const digits = Number(whole + fraction);
  return digits > 0 && digits <= LARGEST ? { digits, scale: 10 ** fraction.length } : null;
}

/** Whole numbers throughout, all of them safe: a fraction of a float would round now and then the wrong way. */
export function measuredToMilli({ digits, scale }: TypedQuantity, multiplier: number) {
  const numerator = digits * 1000;
  const denominator = scale * Math.max(1, Math.round(multiplier));
  const milli = Math.floor((2 * numerator + denominator) / (2 * denominator));
  return { milli, exact: numerator % denominator === 0 };
}

export function checkQuantityDraft(draft: {
  text: string;
  multiplier: number;
  correction: boolean;
  note?: string;
}): QuantityDraftCheck {
  const refuse = (reason: QuantityProblem) => ({ ok: false, reason }) as const;
  if (!draft.text.trim()) return refuse('empty');
  const typed = parseTypedQuantity(draft.text);
  if (!typed) return refuse('not_a_number');
  const { milli, exact } = measuredToMilli(typed, draft.multiplier);
  if (milli === 0) return refuse('too_small');
  if (milli > LARGEST) return refuse('too_large');
  if (draft.correction && correctionReasonLength(draft.note) < CORRECTION_NOTE_MIN) return refuse('note_required');
  return { ok: true, quantityDeltaMilli: draft.correction ? -milli : milli, exact };
}

const WORD_CORRECTION = /^\s*corec[țţt]i[ea]\s*[:\-–]?\s*/i;

/** Letters and digits of a reason, without the word "correction" that opens it and explains nothing. */
export function correctionReasonLength(note = ''): number {
  const isCounted = (character: string) =>
    /[0-9]/.test(character) || character.toLowerCase() !== character.toUpperCase();
  return [...note.replace(WORD_CORRECTION, '')].filter(isCounted).length;
}

function measured(milli: number, multiplier: number): string {
  return formatNumber((Math.abs(milli) * Math.max(1, multiplier)) / 1000, { maximumFractionDigits: 3 }, 'ro-RO');
}

export function quantityWords(milli: number, unit: string, multiplier = 1): string {
  return `${milli < 0 ? '−' : ''}${measured(milli, multiplier)} ${unit}`.trim();
}

export function devizUnitWords(unit: string, multiplier = 1): string {
  return multiplier > 1 ? `${multiplier} ${unit}` : unit;
}

/** For the quantity field, without a sign. */
export function measuredText(milli: number, multiplier = 1): string {
  return measured(milli, multiplier).replaceAll('.', '');
}

export function todayDayKey(time: OfficeMoment = officeTime.now()): string {
  return getRomaniaDateString(time);
}

export const isDayToCome = (dayKey: string) => dayKey > todayDayKey();

/** Newest first. */
export function offeredDayKeys(time: OfficeMoment = officeTime.now(), count = DAYS_OFFERED): string[] {
  return Array.from({ length: count }, (_, daysAgo) => addDaysToKey(todayDayKey(time), -daysAgo));
}

export function periodKeyOf(dayKey: string): string {
  return dayKey.slice(0, 7);
}

export function dayWords(dayKey: string, time: OfficeMoment = officeTime.now()): string {
  const today = todayDayKey(time);
  if (dayKey === today) return 'azi';
  if (dayKey === addDaysToKey(today, -1)) return 'ieri';
  return `${dayKey.slice(8, 10)}.${dayKey.slice(5, 7)}`;
}

export function quantityOperationKey(uuid = crypto.randomUuid()): string {
  return `phone:quantity:${uuid}`;
}

export function foldForSearch(text: string): string {
  return withoutAccents(text).replace(/\s+/g, ' ').trim();
}

/** The lines that were used last come first, in the order of their codes. */
export function recentFirst(lines: readonly DevizLine[], recentCodes: readonly string[]): DevizLine[] {
  const placeOf = new Map([...new Set(recentCodes)].map((code, place) => [code, place]));
  const isRecent = ({ lineCode }: DevizLine) => placeOf.has(lineCode);
  const recent = lines.filter(isRecent);
  recent.sort((one, other) => placeOf.get(one.lineCode)! - placeOf.get(other.lineCode)!);
  return [...recent, ...lines.filter((line) => !isRecent(line))];
}

/** The lines that hold the whole query in one piece, unlike a search for single words. */
export function matchLines(lines: readonly DevizLine[], query: string, limit = 40): DevizLine[] {
  const wanted = foldForSearch(query);
  if (!wanted) return lines.slice(0, limit);
  const found: DevizLine[] = [];
  for (const line of lines) {
    if (found.length >= limit) break;
    const searched = foldForSearch([line.lineCode, line.description, line.chapterName].join(' '));
    if (searched.includes(wanted)) found.push(line);
  }
  return found;
}

type CountedEntry = Pick<QuantityEntry, 'lineCode' | 'state' | 'updatedAt' | 'quantityDeltaMilli'> &
  Partial<Pick<QuantityEntry, 'serverRecordedAt'>>;

/** What the server's figures, as they were fetched, do not hold yet. */
export function phoneMilliByLine(entries: readonly CountedEntry[], fetchedAt: number | null): Map<string, number> {
  const totals = new Map<string, number>();
  for (const { lineCode, state, updatedAt, serverRecordedAt, quantityDeltaMilli } of entries) {
    // The phone's clock may have been ahead when it was sent.
    const sentAt = serverRecordedAt ?? updatedAt;
    const isMissing = state === 'pending' || (state === 'sent' && fetchedAt !== null && sentAt > fetchedAt);
    if (isMissing) totals.set(lineCode, (totals.get(lineCode) ?? 0) + quantityDeltaMilli);
  }
  return totals;
}

/** By the endings of `pluralSuffix`. */
const byCount = (count: number, texts: Readonly<Record<string, string>>) => texts[pluralSuffix('ro', count)]!;

export const waitingOnPhoneWords = (count: number) =>
  byCount(count, {
    _0: '1 cantitate pe telefon: pleacă singură când ai semnal.',
    _1: '{{count}} cantități pe telefon: pleacă singure când ai semnal.',
    _2: '{{count}} de cantități pe telefon: pleacă singure când ai semnal.',
  });

export const homeWaitingWords = (count: number) =>
  byCount(count, {
    _0: '1 cantitate așteaptă să plece',
    _1: '{{count}} cantități așteaptă să plece',
    _2: '{{count}} de cantități așteaptă să plece',
  });

const SESSION_CODES = new Set([
  ...ENDED_SESSION_CODES,
  'worker_not_found',
  'worker_inactive',
  'company_mismatch',
  'company_not_found',
  'worksite_quantity_session_inactive',
]);

export const CHIEFS_ONLY = 'Cantitățile din deviz le trece șeful de șantier.';

/** The day is still to come. Around midnight it soon has; one that the phone dated wrongly is the chief's to mend. */
export const isDatedAhead = (code: string, dayKey: string) => code === DAY_TO_COME && isDayToCome(dayKey);

/** Nobody has judged the call, and what comes after it would fare no better. */
export const isUnheard = (code: string) => code === 'network' || code === 'timeout';

const wasUnanswered = (error: unknown) =>
  errorText(error) === 'quantity_timeout' || (isRecord(error) && error.code === 'ETIMEDOUT');

/** What becomes of a quantity whose call failed. A refusal is for good, so everything unclear is a retry. */
export function classifyQuantityFailure(error: unknown): QuantityFailure {
  const data = isRecord(error) && isRecord(error.data) ? error.data : {};
  const { code } = readCallFailure(error);
  // The backend may wrap the exact reason of an ended session in a code of its own.
  if ([code, data.code].some((one) => SESSION_CODES.has(one as string))) {
    const text = 'Intră din nou în cont. Cantitățile rămân pe telefon și pleacă după.';
    return { kind: 'session', code: code!, message: text };
  }
  const said = trimmedOrNull(data.message);
  switch (code) {
    case null:
      return {
        kind: 'retry',
        code: wasUnanswered(error) ? 'timeout' : 'network',
        message: 'Fără semnal sau fără răspuns. Mai încercăm.',
      };
    case 'worksite_quantity_session_forbidden':
      return { kind: 'blocked', code, message: said ?? CHIEFS_ONLY };
    case DAY_TO_COME:
    case 'finance_deviz_two_in_force':
      return { kind: 'retry', code, message: said ?? 'Nu poate fi primită încă. Mai încercăm.' };
    default:
      return { kind: 'rejected', code, message: said ?? 'Cantitatea a fost refuzată.' };
  }
}

export function retryDelayMs(attempts: number): number {
  return Math.min(60 * MINUTE_MS, MINUTE_MS * 2 ** Math.min(10, Math.max(0, attempts)));
}
