/*
 * Sets the shape of an issue draft and the rules it must meet, and turns a prepared draft into the
 * input for the outbox. A draft begins empty from its scope and is checked by requireDraft, which
 * is lenient while the worker still writes and stricter once a submission is attached. Only a
 * draft with a frozen entry can become an outbox input. Broken data is reported by throwing a
 * fixed code.
 */
import { crypto } from '#platform/crypto';
import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';
import { type EntryDraft, frozenEntry } from '@/services/foundation/drafts/openEntry';
import { dropUndefined, isRecord } from '@/utils/plainData';
import type { OfficeTime } from '@/utils/time';

/** Whoever shows a caption looks it up. */
export const ISSUE_CATEGORY_CAPTIONS = {
  safety: 'SSM',
  quality: 'Calitate',
  material: 'Materiale',
  equipment: 'Utilaje',
  weather: 'Vreme',
  delay: 'Întârziere',
  other: 'Altele',
} as const;
export const ISSUE_SEVERITY_CAPTIONS = { low: 'Mică', medium: 'Medie', high: 'Mare', critical: 'Critică' } as const;
/**
 * Object.keys is typed as string[], hence the cast. The list serves twice: as the source of the
 * category type and as the check at run time.
 */
export const ISSUE_CATEGORIES = Object.keys(ISSUE_CATEGORY_CAPTIONS) as (keyof typeof ISSUE_CATEGORY_CAPTIONS)[];
export const ISSUE_SEVERITIES = Object.keys(ISSUE_SEVERITY_CAPTIONS) as (keyof typeof ISSUE_SEVERITY_CAPTIONS)[];
/**
 * The keys are names of draft fields and requireDraft loops over them, so a key added here makes
 * that field a required string. Lengths are counted before trimming, and the limit itself is
 * allowed.
 */
export const ISSUE_TEXT_LIMITS = { title: 160, description: 4000, location: 160 } as const;

/** Whose draft it is, and from where the report was begun: each way in has a draft of its own. */
export interface FieldIssueDraftScope {
  companyId: string;
  workerId: string;
  entryProjectId: string | null;
  entryCategory: 'safety' | 'other';
}

/** Fixed at the first press of "save", so that every later press records the very same report. */
export interface FieldIssueSubmission {
  operationId: string;
  occurredAt: OfficeTime;
  evidence: FieldEvidenceEnvelope | null;
}

export interface FieldIssueFields {
  title: string;
  description: string;
  category: (typeof ISSUE_CATEGORIES)[number];
  severity: (typeof ISSUE_SEVERITIES)[number];
  blocksWork: boolean;
  location: string;
}

export interface FieldIssueDraft extends FieldIssueFields, EntryDraft {
  version: 1;
  /** New at every edit. */
  revision: string;
  relatedTaskId: string | null;
  submission: FieldIssueSubmission | null;
}

/**
 * Company, worker and archive stream ids may be this long; other ids stop at 200.
 */
const LONG_ID = 768;
const LOCATION_STATES = ['exact', 'coarse', 'denied', 'unavailable', 'mocked', 'stale'];

const isId = (value: unknown, most = 200): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= most;
const isOneOf = (words: readonly unknown[], value: unknown) => words.includes(value);
/**
 * NaN fails both comparisons, and Infinity is above the default upper bound, so only finite
 * numbers pass.
 */
const isWithin = (value: unknown, least: number, most = Number.MAX_VALUE) =>
  typeof value === 'number' && value >= least && value <= most;
/**
 * MIN_VALUE is the smallest number above zero: 0 and negative times are refused, fractions are
 * not.
 */
const isTime = (value: unknown) => isWithin(value, Number.MIN_VALUE);
const isCount = (value: unknown) => Number.isSafeInteger(value) && isWithin(value, 0);

const isArchiveRef = (ref: unknown) =>
  isRecord(ref) &&
  isId(ref.streamId, LONG_ID) &&
  isCount(ref.sequence) &&
  isCount(ref.ordinal) &&
  typeof ref.objectSha256 === 'string' &&
  /^[0-9a-f]{64}$/i.test(ref.objectSha256);

function validEvidence(evidence: unknown): boolean {
  // What is not a record passes only as null; undefined is refused.
  if (!isRecord(evidence)) return evidence === null;
  const { capturedAt, locationState, mockState } = evidence;
  // These defaults make a field that is absent count the same as one that is null.
  const { latitude = null, longitude = null, accuracyM = null, provider = null, archiveRef = null } = evidence;
  // Coordinates count as a place only if both are in range and the state admits one. Latitude 44
  // with longitude 26 under "unavailable" is no place, and as neither is null the evidence is
  // refused below.
  const hasPlace =
    isWithin(latitude, -90, 90) && isWithin(longitude, -180, 180) && !isOneOf(['denied', 'unavailable'], locationState);
  // A "mocked" location needs "mocked" as its mock state too, but not the reverse: an "exact"
  // location may have any of the three. Coordinates are either a full place or both null, so half
  // a pair fails.
  return (
    isTime(capturedAt) &&
    isOneOf(LOCATION_STATES, locationState) &&
    isOneOf(locationState === 'mocked' ? ['mocked'] : ['mocked', 'not_mocked', 'unknown'], mockState) &&
    (hasPlace || (latitude === null && longitude === null)) &&
    (accuracyM === null || isWithin(accuracyM, 0)) &&
    (provider === null || typeof provider === 'string') &&
    (archiveRef === null || isArchiveRef(archiveRef))
  );
}

const isSubmission = (submission: unknown) =>
  isRecord(submission) &&
  isId(submission.operationId) &&
  /^field_issue:[\w:-]+$/.test(submission.operationId) &&
  isTime(submission.occurredAt) &&
  validEvidence(submission.evidence);

/**
 * Counted without the blanks around the text: " ab " has two characters and is too short.
 */
export const saysEnough = ({ title, description }: Pick<FieldIssueFields, 'title' | 'description'>) =>
  title.trim().length >= 3 && description.trim().length >= 3;

export function requireDraft(value: unknown): FieldIssueDraft {
  // The cast proves nothing yet. The record check has to stay first in the chain, because the
  // reads after it would throw their own error on null.
  const draft = value as FieldIssueDraft;
  // A project and enough text are demanded only together with a submission, so that a half-written
  // draft can still be stored and loaded.
  const isValid =
    isRecord(value) &&
    draft.version === 1 &&
    isId(draft.revision) &&
    [draft.projectId, draft.relatedTaskId].every((id) => id === null || isId(id)) &&
    Object.entries(ISSUE_TEXT_LIMITS).every(
      ([name, most]) => typeof value[name] === 'string' && value[name].length <= most,
    ) &&
    typeof draft.blocksWork === 'boolean' &&
    isOneOf(ISSUE_CATEGORIES, draft.category) &&
    isOneOf(ISSUE_SEVERITIES, draft.severity) &&
    (draft.submission === null || (isSubmission(draft.submission) && draft.projectId !== null && saysEnough(draft)));
  // One code stands for every broken rule; the caller does not learn which it was.
  if (!isValid) throw new Error('field_issue_draft_unreadable');
  return draft;
}

export function requireScope({ companyId, workerId, entryProjectId, entryCategory }: FieldIssueDraftScope): void {
  const isValid =
    isId(companyId, LONG_ID) &&
    isId(workerId, LONG_ID) &&
    (entryProjectId === null || isId(entryProjectId)) &&
    isOneOf(['safety', 'other'], entryCategory);
  if (!isValid) throw new Error('field_issue_draft_scope_required');
}

/**
 * Each call makes a new revision, so two empty drafts of the same scope still differ.
 */
export function emptyFieldIssueDraft(scope: FieldIssueDraftScope): FieldIssueDraft {
  return {
    version: 1,
    revision: crypto.randomUuid(),
    projectId: scope.entryProjectId,
    title: '',
    description: '',
    category: scope.entryCategory,
    severity: 'medium',
    blocksWork: false,
    location: '',
    relatedTaskId: null,
    submission: null,
  };
}

/** The order of the payload's fields is fixed: the outbox knows a repeat by its text. */
export function fieldIssueDraftSubmissionInput(scope: FieldIssueDraftScope, draft: FieldIssueDraft) {
  requireScope(scope);
  const { submission, relatedTaskId, category, severity } = requireDraft(draft);
  const entry = frozenEntry(scope, draft);
  // A draft that has not been frozen has no entry to hand in, even if its text is complete.
  if (!entry) throw new Error('field_issue_draft_not_prepared');
  // What says nothing is left out: a blank location, a false blocksWork and a null task become
  // undefined and are dropped. A location of "" and one of " " therefore give the same payload.
  return {
    ...entry,
    actionType: 'issue_report' as const,
    payload: dropUndefined({
      title: draft.title.trim(),
      description: draft.description.trim(),
      category,
      severity,
      location: draft.location.trim() || undefined,
      blocksWork: draft.blocksWork || undefined,
      relatedTaskId: relatedTaskId ?? undefined,
    }),
    evidence: submission?.evidence,
  };
}
