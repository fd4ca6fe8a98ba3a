import { named, type SiteRow } from '@/services/fieldWork/assignedProjects';
import { emptyForm, nextForm, type QuantityForm } from '@/services/worksiteQuantities/quantityDraft';
import {
  CORRECTION_NOTE_MIN,
  checkQuantityDraft,
  correctionReasonLength,
  type DevizLine,
  isDayToCome,
  matchLines,
  measuredText,
  phoneMilliByLine,
  type QuantityProblem,
  recentFirst,
} from '@/services/worksiteQuantities/quantityRules';
import type {
  MonthQuantityEntry,
  QuantityEntry,
  QuantityInput,
  SiteLinesResult,
} from '@/services/worksiteQuantities/quantityRuntime';

export interface Site {
  id: string;
  name: string;
}

/** Only photos stay, and their day with them. One that only the refused quantity could still have goes with that. */
export function ofAnotherSite(form: QuantityForm, offeredDays: readonly string[]): QuantityForm {
  const { photoUris, isPicking, dayKey } = form;
  const next = nextForm(form);
  if (photoUris.length === 0 && !isPicking) return next;
  return { ...next, photoUris, isPicking, dayKey: offeredDays.includes(dayKey) ? dayKey : next.dayKey };
}

/** Those under way first. */
export function sitesOf(projects: readonly SiteRow[]): Site[] {
  const listed = projects.filter(({ _id, name }) => _id && name);
  const isUnderWay = ({ status }: SiteRow) => status === 'in_executie';
  return named([...listed.filter(isUnderWay), ...listed.filter((project) => !isUnderWay(project))]);
}

/** The estimate as the chief may choose from it, with what waits of it on the phone. */
export function linesToChoose(
  result: SiteLinesResult | null,
  phoneRows: readonly QuantityEntry[],
  month: readonly MonthQuantityEntry[],
) {
  const known = result && 'answer' in result ? result : null;
  const lines = known?.answer.kind === 'ready' ? (known.answer.lines ?? []) : [];
  const recentCodes = [...phoneRows, ...month].map(({ lineCode }) => lineCode);
  return {
    areKnown: known?.answer.kind === 'ready',
    lines: recentFirst(lines, recentCodes),
    waiting: phoneMilliByLine(phoneRows, known?.fetchedAt ?? null),
  };
}

export type ChoosableLines = ReturnType<typeof linesToChoose>;

export const matchesOf = ({ lines }: ChoosableLines, query: string) => matchLines(lines, query);

export const doneOf = ({ waiting }: ChoosableLines, { lineCode, executedMilli }: DevizLine) =>
  executedMilli + (waiting.get(lineCode) ?? 0);

const PROBLEM_TEXTS: Readonly<Record<Exclude<QuantityProblem, 'empty'>, string>> = {
  not_a_number: 'Scrie o cantitate mai mare ca zero (de exemplu 12,5).',
  too_small: 'Cantitatea e prea mică pentru unitatea din deviz.',
  too_large: 'Cantitatea e prea mare.',
  note_required: 'Scrie de ce corectezi, în cel puțin 8 litere. „Corecție” singur nu spune de ce.',
};

export const REASON_TOO_SHORT = PROBLEM_TEXTS.note_required;

/** What the form comes to on the line as the estimate has it now. */
export function assess(form: QuantityForm, choosable: ChoosableLines) {
  const line = choosable.lines.find(({ lineCode }) => lineCode === form.line?.lineCode) ?? form.line;
  if (!line) return null;
  const { text, isCorrection: correction, note, isPicking } = form;
  const check = checkQuantityDraft({ text, multiplier: line.unitMultiplier, correction, note });
  const done = doneOf(choosable, line);
  const delta = check.ok ? check.quantityDeltaMilli : null;
  const isBelowZero = delta !== null && done + delta < 0;
  const problem = check.ok || check.reason === 'empty' || check.reason === 'note_required' ? null : check.reason;
  return {
    line,
    done,
    waiting: choosable.waiting.get(line.lineCode) ?? 0,
    delta,
    isRounded: check.ok && !check.exact,
    problem: problem && PROBLEM_TEXTS[problem],
    isBelowZero,
    isOverEstimate: delta !== null && delta > 0 && done + delta > line.contractedMilli,
    isReasonTooShort: correction && correctionReasonLength(note) < CORRECTION_NOTE_MIN,
    canSave: delta !== null && !isBelowZero && !isPicking,
  };
}

export type Assessment = NonNullable<ReturnType<typeof assess>>;

export function inputOf(form: QuantityForm, { line, delta }: Assessment, site: Site): QuantityInput {
  const { lineCode, description, unit, unitMultiplier } = line;
  return {
    ...{ projectId: site.id, projectName: site.name },
    ...{ lineCode, lineLabel: `${lineCode} · ${description}`, unitLabel: unit, unitMultiplier },
    ...{ dayKey: form.dayKey, quantityDeltaMilli: delta!, note: form.note, photoUris: form.photoUris },
  };
}

/** A refused quantity as it stood when it was saved. Its line may be gone from the estimate. */
export function formOfRefused(row: QuantityEntry, lines: readonly DevizLine[]): QuantityForm {
  return {
    ...emptyForm(isDayToCome(row.dayKey) ? undefined : row.dayKey),
    siteId: row.projectId,
    line: lines.find(({ lineCode }) => lineCode === row.lineCode) ?? null,
    text: measuredText(row.quantityDeltaMilli, row.unitMultiplier),
    isCorrection: row.quantityDeltaMilli < 0,
    note: row.note ?? '',
    // A file that was gone when the quantity left is still gone, and would only stop the next saving.
    photoUris: row.photoUris.filter((_, index) => row.photoStorageIds[index] !== ''),
    refused: row,
  };
}

/**
 * What was typed belonged to the line before. A refused quantity takes its own along: one that took something back must
 * not add it to the line that replaces a missing one.
 */
export function withLine(form: QuantityForm, line: DevizLine, siteId: string): QuantityForm {
  const { refused, text } = form;
  if (!refused) return { ...form, siteId, line, text: '', isCorrection: false, note: '' };
  return { ...form, line, text: line.unit === refused.unitLabel ? text : '' };
}

/** A refused quantity may go back to its own day, and the day that would be saved is always seen. */
export const daysToChoose = (offered: readonly string[], { refused, dayKey }: QuantityForm): readonly string[] => [
  ...new Set([...offered, ...(refused && refused.dayKey <= offered[0]! ? [refused.dayKey] : []), dayKey]),
];
