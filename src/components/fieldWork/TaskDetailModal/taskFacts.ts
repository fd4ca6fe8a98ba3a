/*
 * Turns a task row from the backend into display data: badges for status and priority, and a list
 * of labelled facts. Values pass through lookup tables of Romanian texts, which are translated
 * with `copy` only when a function is called, so the tables themselves stay untranslated. Nothing
 * here keeps state. Codes that the tables don't know fall back to another text instead of failing.
 */
import { copy } from '@/i18n/copy';
import { type FieldTaskPayload, fieldStatusLabel } from '@/services/fieldWork/fieldSubjects';
import type { ToneName } from '@/theme/ink';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { formatWorkerDate } from '@/utils/workerDate';
import type { IconName } from '../../Icon';

/** A row of the backend's list of the worker's tasks. */
export type WorkerTaskRow = FieldTaskPayload & { _id: string; title: string };

type Badge = { label: string; tone: ToneName };

/**
 * A Map with `unknown` keys takes a raw backend value without a cast, and a code that isn't listed
 * gives undefined, which `taskBadges` handles.
 */
const STATUSES = new Map<unknown, Badge>([
  ['pending', { label: 'De făcut', tone: 'neutral' }],
  ['in_progress', { label: 'În lucru', tone: 'blue' }],
  ['completion_submitted', { label: 'Trimis la verificare', tone: 'blue' }],
  ['completed', { label: 'Finalizat', tone: 'neutral' }],
  ['blocked', { label: 'Blocat', tone: 'red' }],
  ['cancelled', { label: 'Anulat', tone: 'neutral' }],
]);
const PRIORITIES = new Map<unknown, Badge>([
  ['urgent', { label: 'Prioritate urgentă', tone: 'red' }],
  ['high', { label: 'Prioritate ridicată', tone: 'amber' }],
  ['medium', { label: 'Prioritate normală', tone: 'neutral' }],
  ['low', { label: 'Prioritate scăzută', tone: 'neutral' }],
]);
const CATEGORIES = new Map<unknown, string>(
  Object.entries({
    constructie: 'Construcție',
    instalatii: 'Instalații',
    finisaje: 'Finisaje',
    electrice: 'Electrice',
    verificare: 'Verificare',
    curatenie: 'Curățenie',
    alte: 'Altele',
  }),
);

/**
 * Wider than the keys of `STATUSES`: 'assigned', 'accepted', 'paused' and 'rework_requested' have
 * no entry there, so their badges get the label from `fieldStatusLabel`.
 */
export const canStart = (status: string) =>
  ['pending', 'assigned', 'accepted', 'paused', 'rework_requested'].includes(status);

/**
 * Gives the status badge first, then the priority badge. A missing or unknown priority counts as
 * 'medium', so the second badge is there in either case.
 */
export function taskBadges(status: string, priority: unknown): Badge[] {
  const lookedUp = ({ label, tone }: Badge) => ({ label: copy(label), tone });
  const known = STATUSES.get(status);
  // The `!` holds only as long as `PRIORITIES` keeps its 'medium' entry.
  return [
    known ? lookedUp(known) : { label: fieldStatusLabel(status), tone: 'neutral' },
    lookedUp(PRIORITIES.get(priority) ?? PRIORITIES.get('medium')!),
  ];
}

/**
 * Builds the rows in a fixed order and drops those whose value is null. An estimate of 4.5 gives
 * "4.5h", and 0 still gives "0h", because only null removes a row.
 */
export function taskFacts(task: WorkerTaskRow, locale: string) {
  const [dueDate, estimate] = [finiteOrNull(task.dueDate), finiteOrNull(task.estimatedHours)];
  const category = CATEGORIES.get(task.category);
  const due =
    dueDate === null ? null : formatWorkerDate(dueDate, { day: 'numeric', month: 'long', year: 'numeric' }, locale);
  // A category outside the table is shown as the backend wrote it, trimmed and untranslated.
  const facts: [IconName, string, string | null][] = [
    ['location-outline', copy('Locație:'), trimmedOrNull(task.projectName)],
    ['pricetag-outline', copy('Categorie:'), category ? copy(category) : trimmedOrNull(task.category)],
    ['calendar-outline', copy('Termen:'), due],
    ['time-outline', copy('Estimare:'), estimate === null ? null : `${estimate}h`],
    ['person-outline', copy('Responsabil:'), trimmedOrNull(task.assigneeName)],
  ];
  return facts.flatMap(([icon, label, value]) => (value === null ? [] : [{ icon, label, value }]));
}
