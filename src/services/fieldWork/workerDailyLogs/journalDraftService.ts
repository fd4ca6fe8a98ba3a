import { crypto } from '#platform/crypto';
import { createDraftStore } from '@/services/foundation/drafts/draftStore';
import type { EntryDraft } from '@/services/foundation/drafts/openEntry';
import type { CompleteSessionOwner, SessionOwner } from '@/store/authStore';
import { isRecord } from '@/utils/plainData';
import { romaniaMidnightOf } from '@/utils/romaniaDay';
import type { NewDailyLog } from './queued';

export const JOURNAL_WEATHER = ['sunny', 'partly_cloudy', 'cloudy', 'rainy'] as const;
export type JournalWeather = (typeof JOURNAL_WEATHER)[number];

/** The journal entry that a worker is writing. */
export interface JournalDraft extends EntryDraft {
  version: 1;
  revision: string;
  weather: JournalWeather;
  temperature: string;
  notes: string;
  workDescription: string;
  issues: string;
}

/** The longest that the form takes. */
export const JOURNAL_LIMITS = { temperature: 32, notes: 2000, workDescription: 4000, issues: 2000 } as const;

const OPERATION_ID = /^field_daily_log:[A-Za-z0-9_:-]+$/;
const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

export function journalDraftStorageKey({ companyId, workerId }: SessionOwner): string {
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
    ...{ weather: 'sunny', temperature: '', notes: '', workDescription: '', issues: '' },
    submission: null,
  };
}

const isId = (value: unknown) => typeof value === 'string' && value.trim() !== '' && value.length <= 200;

function isSubmission(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { operationId } = value;
  return isId(operationId) && OPERATION_ID.test(operationId as string);
}

function isJournalDraft(value: unknown): value is JournalDraft {
  if (!isRecord(value)) return false;
  const { version, revision, meant, weather, workDescription, submission } = value;
  const hasTexts = Object.entries(JOURNAL_LIMITS).every(([name, longest]) => {
    const text = value[name];
    return typeof text === 'string' && text.length <= longest;
  });
  if (!hasTexts) return false;
  const isReady = isRecord(meant) && isId(meant.projectId) && (workDescription as string).trim() !== '';
  return (
    version === 1 &&
    isId(revision) &&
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
  hasContent: ({ submission, temperature, notes, workDescription, issues }) =>
    submission !== null || [temperature, notes, workDescription, issues].some((text) => text !== ''),
});

/** Undefined when none was typed, null for what is no temperature of a working day. */
export function parseJournalTemperature(typed: string): number | null | undefined {
  const text = typed.trim().replace(',', '.');
  if (!text) return undefined;
  const degrees = Number(text);
  return NUMBER.test(text) && Math.abs(degrees) <= 80 ? degrees : null;
}

export function journalDraftCreateInput(owner: CompleteSessionOwner, draft: JournalDraft): NewDailyLog {
  journalDraftStorageKey(owner);
  const { meant, weather, notes, workDescription, issues, submission } = requireDraft(draft);
  if (!submission || !meant?.projectId) throw new Error('journal_draft_not_prepared');
  const temperature = parseJournalTemperature(draft.temperature);
  if (temperature === null) throw new Error('journal_draft_temperature_invalid');
  const { companyId, workerId } = owner;
  const { projectId, at: occurredAt, corrects } = meant;
  return {
    ...{ projectId, date: romaniaMidnightOf(occurredAt), weather, workDescription },
    ...(temperature !== undefined && { temperature }),
    ...(notes && { notes }),
    ...(issues && { issues }),
    submission: { ...submission, occurredAt, expectedOwner: { companyId, workerId }, corrects },
  };
}
