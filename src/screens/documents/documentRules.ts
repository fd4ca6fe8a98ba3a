/*
 * Turns form data, position evidence and link targets into what the documents screens show. The
 * functions keep no state, so the same input gives the same rows or document; only the wording
 * passes through translation and date formatting. Choosing a document and testing whether one fits
 * a target are separate rules, and they treat a target with both ids differently.
 */
import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';
import { copy } from '@/i18n';
import type { DocumentPreview, WorkerDocumentSignIntent } from '@/services/mobileAgent/bridge';
import type { PlainRecord } from '@/utils/plainData';
import { formatWorkerDate } from '@/utils/workerDate';

/** The document that a link or a notice names. An empty text names nothing. */
export interface DocumentTarget {
  signIntentId?: string;
  submissionId?: string;
}

type Named = Pick<WorkerDocumentSignIntent, 'signIntentId' | 'submissionId'>;

interface DataRow {
  key: string;
  label: string;
  /** Such a label is shown as it is; the others are looked up. */
  authoredLabel: boolean;
  /**
   * Set only for true and false, beside the Da or Nu text, so a caller can tell a real boolean
   * from a text that reads the same.
   */
  booleanValue?: boolean;
  value: string;
}

/**
 * A Map rather than a plain object, so a form key such as constructor finds no inherited property.
 */
const BUILT_IN_LABELS = new Map(
  Object.entries({
    acknowledged: 'Confirmare',
    description: 'Descriere',
    date: 'Data',
    workerName: 'Nume muncitor',
    projectName: 'Șantier',
    trainingType: 'Tip instructaj',
    notes: 'Observații',
  }),
);

function shownValue(value: unknown): Pick<DataRow, 'value' | 'booleanValue'> {
  if (typeof value === 'boolean') return { booleanValue: value, value: value ? 'Da' : 'Nu' };
  if (value === undefined || value === null) return { value: '—' };
  // An empty text stays empty and does not become a dash. Numbers, lists and objects go through
  // JSON, so 3 becomes "3" and an object is spread over indented lines.
  return { value: typeof value === 'string' ? value : JSON.stringify(value, null, 2) };
}

/** The template's fields, then whatever else the form holds: nothing that is signed stays unseen. */
export function documentDataRows(
  data: PlainRecord,
  fields: readonly Pick<DocumentPreview['fields'][number], 'id' | 'label'>[] = [],
): DataRow[] {
  const authored = new Map(fields.map(({ id, label }) => [id, label]));
  const values = new Map(Object.entries(data));
  // The Set keeps first positions: fields [b, toString] with data {start_date, b} give b,
  // toString, start_date. A field without data still gets a row, with a dash. A key with no label
  // is split into words, so siteManager becomes "site Manager".
  return [...new Set([...authored.keys(), ...values.keys()])].map((key) => ({
    key,
    label: authored.get(key) ?? BUILT_IN_LABELS.get(key) ?? key.replace(/([a-z])([A-Z])/g, '$1 $2').replace(/_/g, ' '),
    authoredLabel: authored.has(key) || !BUILT_IN_LABELS.has(key),
    ...shownValue(values.get(key)),
  }));
}

export function evidenceLabel(evidence: FieldEvidenceEnvelope | null): string {
  if (!evidence) return copy('Se verifică dovada de poziție…');
  const { locationState, mockState, archiveRef, accuracyM } = evidence;
  // Simulation is tested before the archive, so a mocked position is reported as such even when it
  // has no archive reference.
  if (locationState === 'mocked') return copy('Poziție simulată detectată — va necesita verificare');
  if (!archiveRef) return copy('Poziția nu este disponibilă; semnarea păstrează sincer această stare');
  const accuracy =
    typeof accuracyM === 'number'
      ? copy(', precizie aproximativă {{meters}} m', { meters: Math.round(accuracyM) })
      : '';
  return mockState === 'unknown'
    ? copy('Punct GPS din arhiva verificată{{accuracy}}; starea de simulare nu a fost raportată', { accuracy })
    : copy('Poziție verificată prin arhiva privată{{accuracy}}', { accuracy });
}

/** A named document never gives way to another: the worker would sign what he did not come for. */
export function selectDocumentTarget<Intent extends Named>(
  intents: readonly Intent[],
  { selectedId, signIntentId, submissionId }: DocumentTarget & { selectedId?: string },
): Intent | undefined {
  // With both ids given only this one decides, and a miss returns undefined without trying the
  // submission.
  if (signIntentId) return intents.find((one) => one.signIntentId === signIntentId);
  if (submissionId) return intents.find((one) => one.submissionId === submissionId);
  return intents.find((one) => one.signIntentId === selectedId) ?? intents[0];
}

/**
 * Unlike the selection above, both ids must match when both are given. A target without ids fits
 * any document.
 */
export const fitsTarget = (intent: Named, { signIntentId, submissionId }: DocumentTarget) =>
  (!signIntentId || signIntentId === intent.signIntentId) && (!submissionId || submissionId === intent.submissionId);

export const formatMoment = (instant: number, locale: string) =>
  formatWorkerDate(
    instant,
    { day: 'numeric', month: 'long', year: 'numeric', hour: '2-digit', minute: '2-digit' },
    locale,
  );
