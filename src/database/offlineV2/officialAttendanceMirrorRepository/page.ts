/*
 * Describes what the backend sends about a worker's entries and checks an answer before it is
 * written. requirePage works from the outside in: the asked scope, the page's own scope, its
 * limits and place, then each row with its entry or withdrawal. The first broken rule throws its
 * code, and passing narrows the unknown value to the page type that the commit goes on with.
 */
import { isRecord, type PlainRecord } from '@/utils/plainData';

/** Whose copy it is. */
export interface OfficialAttendanceScope {
  companyId: string;
  workerId: string;
}

/**
 * Fields beyond the four named ones are not checked one by one; they are stored with the entry as
 * JSON and come back in the listing.
 */
export interface OfficialTimeEntry {
  _id: string;
  companyId: string;
  workerId: string;
  date: number;
  [field: string]: unknown;
}

/**
 * The revision orders the versions of one entry. The fingerprint tells whether two versions with
 * the same revision are the same.
 */
interface Revision {
  entryId: string;
  revision: number;
  fingerprint: string;
}

export interface OfficialEntryChange extends Revision {
  kind: 'row';
  entry: OfficialTimeEntry;
}

export interface OfficialEntryWithdrawal extends Revision {
  kind: 'withdrawal';
  reason: 'replaced' | 'outside_recent_scope';
  replacementEntryId?: string | null;
}

/** One answer of the backend. */
export interface OfficialAttendancePage {
  protocolVersion: typeof OFFICIAL_ATTENDANCE_PROTOCOL;
  companyId: string;
  workerId: string;
  /** The backend's own name for what it sends this worker. */
  scope: string;
  rows: (OfficialEntryChange | OfficialEntryWithdrawal)[];
  referenceEntryIds?: string[];
  nextCheckpoint: string;
  phase: 'references' | 'history' | 'delta' | 'idle';
  h0: number;
  upper: number;
  complete: boolean;
  /** Since when entries are sent. */
  from?: number;
}

export const OFFICIAL_ATTENDANCE_PROTOCOL = 2;
/**
 * 30 days in milliseconds, 2,592,000,000. Withdrawals are kept for this long after they were last
 * written.
 */
export const RECENT_WINDOW_MS = 30 * 86_400_000;

const MAX_PAGE_ITEMS = 50;
const MAX_ID_LENGTH = 256;
const MAX_CHECKPOINT_LENGTH = 24_000;
const MAX_ENTRY_LENGTH = 64_000;
/**
 * Typed as unknown so that includes accepts a value that has not been checked yet.
 */
const PHASES: unknown[] = ['references', 'history', 'delta', 'idle'];
const WITHDRAWAL_REASONS: unknown[] = ['replaced', 'outside_recent_scope'];

/**
 * Refuses the empty string too, so an id or checkpoint that passes always has at least one
 * character.
 */
const isTextUpTo = (length: number) => (value: unknown) =>
  typeof value === 'string' && value !== '' && value.length <= length;
const isId = isTextUpTo(MAX_ID_LENGTH);
const isCheckpoint = isTextUpTo(MAX_CHECKPOINT_LENGTH);

/**
 * Lower-case hex digits, exactly 64 of them; capitals are refused.
 */
function isHash(value: unknown): boolean {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

/**
 * Zero counts. A numeric string such as "5" fails at isSafeInteger, which does not convert.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function isShortList(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.length <= MAX_PAGE_ITEMS;
}

/**
 * As an assertion it also narrows types: after a call, the compiler takes the condition as proven
 * for the lines below.
 */
function require(condition: boolean, code: string): asserts condition {
  if (!condition) throw new Error(code);
}

export function requireScope({ companyId, workerId }: OfficialAttendanceScope): void {
  require(isId(companyId) && isId(workerId), 'official_attendance_scope_invalid');
}

/** Throws the code of the first rule that an answer breaks: nothing of it may reach the copy then. */
export function requirePage(page: unknown, scope: OfficialAttendanceScope): asserts page is OfficialAttendancePage {
  requireScope(scope);
  require(isRecord(page) && isOfScope(page, scope), 'official_attendance_page_scope');
  const { rows, referenceEntryIds: references, nextCheckpoint, phase, h0, upper, complete } = page;
  require(isShortList(rows), 'official_attendance_page_limit');
  const areReferencesValid = references === undefined || (isShortList(references) && references.every(isId));
  require(areReferencesValid, 'official_attendance_reference_limit');
  const isPlaceValid = isCheckpoint(nextCheckpoint) && PHASES.includes(phase) && typeof complete === 'boolean';
  require(isPlaceValid && isCount(h0) && isCount(upper) && upper >= h0, 'official_attendance_page_invalid');

  // An entry may stand in a page once. Two rows for the same id are refused even if their
  // revisions differ.
  const seen = new Set<unknown>();
  for (const change of rows) {
    // The order matters: isRecord has to come first, because reading entryId of null would throw a
    // TypeError instead of the code.
    const isRevision =
      isRecord(change) &&
      isId(change.entryId) &&
      !seen.has(change.entryId) &&
      isCount(change.revision) &&
      isHash(change.fingerprint);
    require(isRevision, 'official_attendance_row_revision');
    seen.add(change.entryId);
    if (change.kind === 'row') requireEntry(change, scope);
    else require(isWithdrawal(change), 'official_attendance_row_invalid');
  }
}

function isOfScope(page: PlainRecord, { companyId, workerId }: OfficialAttendanceScope): boolean {
  return (
    page.protocolVersion === OFFICIAL_ATTENDANCE_PROTOCOL &&
    page.companyId === companyId &&
    page.workerId === workerId &&
    isHash(page.scope)
  );
}

/**
 * The entry repeats the id, company and worker. All three must agree with the row and the scope,
 * or an entry of somebody else could be stored under this worker's key.
 */
function requireEntry({ entryId, entry }: PlainRecord, { companyId, workerId }: OfficialAttendanceScope): void {
  const isOwn =
    isRecord(entry) && entry._id === entryId && entry.companyId === companyId && entry.workerId === workerId;
  require(isOwn, 'official_attendance_row_scope');
  // The length is that of the JSON text which the commit stores, not of a single field: notes of
  // 64,000 characters already exceed it together with the rest.
  const isStorable = Number.isSafeInteger(entry.date) && JSON.stringify(entry).length <= MAX_ENTRY_LENGTH;
  require(isStorable, 'official_attendance_row_invalid');
}

/**
 * A missing replacement and null mean the same here; the commit stores both as null.
 */
function isWithdrawal({ kind, reason, replacementEntryId: replacement }: PlainRecord): boolean {
  const hasValidReplacement = replacement === undefined || replacement === null || typeof replacement === 'string';
  return kind === 'withdrawal' && WITHDRAWAL_REASONS.includes(reason) && hasValidReplacement;
}
