/*
 * Keeps one journal draft for each worker of a company, and turns a prepared one into the input of
 * `recordDailyLog`. `journalDraftService` hands the key, the blank draft and the check to the
 * general draft store, so stored text counts as a draft only if `isJournalDraft` accepts it. A
 * draft starts without a submission and gets one when the editor prepares it. Only then does
 * `journalDraftCreateInput` accept it, after checking it once more and reading the typed
 * temperature.
 */
import { crypto } from '#platform/crypto';
import { createDraftStore } from '@/services/foundation/drafts/draftStore';
import type { EntryDraft } from '@/services/foundation/drafts/openEntry';
import type { CompleteSessionOwner, SessionOwner } from '@/store/authStore';
import { isRecord } from '@/utils/plainData';
import type { NewDailyLog } from './queued';

/**
 * Stored drafts are checked against this list: a weather taken out of it makes the drafts that
 * hold it unreadable.
 */
export const JOURNAL_WEATHER = ['sunny', 'partly_cloudy', 'cloudy', 'rainy'] as const;
export type JournalWeather = (typeof JOURNAL_WEATHER)[number];

/** The journal entry that a worker is writing. */
export interface JournalDraft extends EntryDraft {
  version: 1;
  revision: string;
  date: number | null;
  initialProjectId: string | null;
  weather: JournalWeather;
  temperature: string;
  notes: string;
  workDescription: string;
  issues: string;
}

/** The longest that the form takes. */
export const JOURNAL_LIMITS = { temperature: 32, notes: 2000, workDescription: 4000, issues: 2000 } as const;

/**
 * Fits both forms of id in use: the UUID that the editor draws, and the time and random tail that
 * `recordDailyLog` joins with a colon.
 */
const OPERATION_ID = /^field_daily_log:[A-Za-z0-9_:-]+$/;
/** Of all times that a date can hold. */
const LATEST = 8_640_000_000_000_000;
/**
 * Plain decimals with an optional exponent. `Number` alone would also take `0x10`.
 */
const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

export function journalDraftStorageKey({ companyId, workerId }: SessionOwner): string {
  // Encoding turns a colon inside an id into `%3A`, so `a:b` with `c` and `a` with `b:c` get
  // different keys.
  const ids = [companyId, workerId].map((id) => {
    if (!id?.trim() || id.length > 768) throw new Error('journal_draft_owner_required');
    return encodeURIComponent(id);
  });
  return `@journal_draft_v1:${ids.join(':')}`;
}

export function emptyJournalDraft(): JournalDraft {
  return {
    version: 1,
    revision: crypto.randomUuid(),
    ...{ date: null, initialProjectId: null, projectId: null },
    ...{ weather: 'sunny', temperature: '', notes: '', workDescription: '', issues: '' },
    submission: null,
  };
}

const isTime = (value: unknown) => Number.isSafeInteger(value) && (value as number) > 0;
const isId = (value: unknown) => typeof value === 'string' && value.trim() !== '' && value.length <= 200;

function isSubmission(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { operationId, occurredAt } = value;
  return isId(operationId) && OPERATION_ID.test(operationId as string) && isTime(occurredAt);
}

function isJournalDraft(value: unknown): value is JournalDraft {
  if (!isRecord(value)) return false;
  const { version, revision, date, initialProjectId, projectId, weather, workDescription, submission } = value;
  const hasTexts = Object.entries(JOURNAL_LIMITS).every(([name, longest]) => {
    const text = value[name];
    return typeof text === 'string' && text.length <= longest;
  });
  // From here on the texts are known to be strings, which the `trim` below relies on.
  if (!hasTexts) return false;
  // A submission is valid only on a draft that could be sent: with a day, a site and words that
  // are not all blanks.
  const isReady = date !== null && projectId !== null && (workDescription as string).trim() !== '';
  return (
    version === 1 &&
    isId(revision) &&
    (date === null || (isTime(date) && (date as number) <= LATEST)) &&
    [initialProjectId, projectId].every((id) => id === null || isId(id)) &&
    JOURNAL_WEATHER.includes(weather as JournalWeather) &&
    (submission === null || (isReady && isSubmission(submission)))
  );
}

function requireDraft(value: unknown): JournalDraft {
  if (!isJournalDraft(value)) throw new Error('journal_draft_unreadable');
  return value;
}

export const journalDraftService = createDraftStore<SessionOwner, JournalDraft>({
  code: 'journal_draft',
  keyOf: journalDraftStorageKey,
  empty: emptyJournalDraft,
  checked: requireDraft,
  idOf: ({ revision }) => revision,
  // Texts are not trimmed, so a single space counts. Weather and site are left to
  // `hasJournalDraftEdits`, as they can be set without any typing.
  hasContent: ({ submission, temperature, notes, workDescription, issues }) =>
    submission !== null || [temperature, notes, workDescription, issues].some((text) => text !== ''),
});

/** Of a refused entry that he has emptied nothing is kept. */
export function hasJournalDraftEdits(draft: JournalDraft): boolean {
  const { initialProjectId, projectId, weather, correctsId } = draft;
  // The site for which the form was opened is no choice of the worker: `bloc` opened and kept is
  // untouched, `bloc` changed to another is tapped.
  const isTapped = projectId !== initialProjectId || weather !== 'sunny';
  return journalDraftService.hasContent!(draft) || (isTapped && !correctsId);
}

/** Undefined when none was typed, null for what is no temperature of a working day. */
export function parseJournalTemperature(typed: string): number | null | undefined {
  const text = typed.trim().replace(',', '.');
  if (!text) return undefined;
  const degrees = Number(text);
  return NUMBER.test(text) && Math.abs(degrees) <= 80 ? degrees : null;
}

export function journalDraftCreateInput(owner: CompleteSessionOwner, draft: JournalDraft): NewDailyLog {
  // Called only for its error: an owner without a usable company or worker id stops here.
  journalDraftStorageKey(owner);
  const { projectId, date, weather, notes, workDescription, issues, submission, correctsId } = requireDraft(draft);
  if (!submission || !projectId || date === null) throw new Error('journal_draft_not_prepared');
  const temperature = parseJournalTemperature(draft.temperature);
  // Null is text that cannot be sent; undefined, for a field left blank, passes and is left out
  // below.
  if (temperature === null) throw new Error('journal_draft_temperature_invalid');
  const { companyId, workerId } = owner;
  // Empty notes and issues are left out. The temperature is compared with undefined, so that 0
  // degrees is kept.
  return {
    ...{ projectId, date, weather, workDescription },
    ...(temperature !== undefined && { temperature }),
    ...(notes && { notes }),
    ...(issues && { issues }),
    submission: { ...submission, expectedOwner: { companyId, workerId }, corrects: correctsId },
  };
}
