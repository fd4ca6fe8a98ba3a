/*
 * Arranges field subjects into the groups of a work plan and words the line under a task. The
 * status is asked first and settles some groups by itself; otherwise the distance of the task's
 * day from today decides. Tasks are sorted before they are grouped, so every group inherits the
 * order.
 */
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { OfficeMoment } from '@/utils/time';
import { formatRomaniaDay } from '@/utils/workerDate';
import { fieldSubjectStatus, type ShownSubject } from './fieldSubjects';
import { noonOfPlannedDay } from './tasks/beforeWork';

/** In the order in which they are shown; whoever shows a label looks it up. */
export const FIELD_PLAN_GROUP_LABELS = {
  rework: 'De refăcut',
  today: 'Azi',
  week: 'Săptămâna asta',
  submitted: 'Trimise la verificare',
  rest: 'Restul',
} as const;

export type FieldPlanGroup = keyof typeof FIELD_PLAN_GROUP_LABELS;

/** Comes after every day. */
const NO_DAY = '~';
/**
 * The position is the rank: a lower index comes first.
 */
const PRIORITIES: readonly unknown[] = ['urgent', 'high', 'medium', 'low'];
/**
 * These statuses decide the group whatever the day. A status not listed here, such as "assigned",
 * leaves the decision to the day.
 */
const GROUP_OF_STATUS = new Map<string, FieldPlanGroup>([
  ['rework_requested', 'rework'],
  ['completion_submitted', 'submitted'],
  ['completed', 'rest'],
  ['cancelled', 'rest'],
  ['declined', 'rest'],
  ['in_progress', 'today'],
]);

const isTask = ({ subject }: ShownSubject) => subject.subjectType === 'task';
/**
 * A missing or unknown priority ranks as medium, index 2, between high and low.
 */
const rankOf = ({ payload }: ShownSubject) =>
  PRIORITIES.indexOf(PRIORITIES.includes(payload.priority) ? payload.priority : 'medium');

/** The key of the day on which the task is due, or else planned. */
export function fieldTaskDay({ payload }: ShownSubject): string | null {
  const planned = finiteOrNull(payload.plannedStartDay);
  // The due date wins over the planned day, which counts only when there is no finite due date.
  const time = finiteOrNull(payload.dueDate) ?? (planned === null ? null : noonOfPlannedDay(planned));
  return toRomaniaDateKey(time) || null;
}

export function fieldPlanGroup(snapshot: ShownSubject, now: OfficeMoment): FieldPlanGroup {
  if (!isTask(snapshot)) return 'rest';
  const byStatus = GROUP_OF_STATUS.get(fieldSubjectStatus(snapshot));
  if (byStatus) return byStatus;
  const [day, today] = [fieldTaskDay(snapshot), toRomaniaDateKey(now)];
  // Keys are compared as text. With today on 10 June, a task for the 17th goes to the rest and one
  // for the 16th to the week; overdue tasks join today.
  if (day === null || day >= addDaysToKey(today, 7)) return 'rest';
  return day <= today ? 'today' : 'week';
}

function byDayAndPriority(one: ShownSubject, other: ShownSubject): number {
  const [first, second] = [fieldTaskDay(one) ?? NO_DAY, fieldTaskDay(other) ?? NO_DAY];
  if (first === second) return rankOf(one) - rankOf(other);
  return first < second ? -1 : 1;
}

/** The groups that hold something. Within one the tasks come first, the other subjects after them as they were given. */
export function planFieldRows<Row extends ShownSubject>(snapshots: readonly Row[], now: OfficeMoment) {
  // The filter makes a new array, so sorting it leaves the caller's rows in place.
  const ordered = [...snapshots.filter(isTask).sort(byDayAndPriority), ...snapshots.filter((row) => !isTask(row))];
  // Runs parallel to the ordered rows: the index links a row to its group below.
  const groups = ordered.map((row) => fieldPlanGroup(row, now));
  return (Object.keys(FIELD_PLAN_GROUP_LABELS) as FieldPlanGroup[])
    .map((key) => ({ key, label: FIELD_PLAN_GROUP_LABELS[key], rows: ordered.filter((_, at) => groups[at] === key) }))
    .filter(({ rows }) => rows.length > 0);
}

export function fieldTaskMeta(
  snapshot: ShownSubject,
  locale: string,
  now: OfficeMoment,
  words: Record<'today' | 'tomorrow' | 'urgent' | 'high', string>,
): string | null {
  if (!isTask(snapshot)) return null;
  const { projectName, priority } = snapshot.payload;
  const day = fieldTaskDay(snapshot);
  const today = toRomaniaDateKey(now);
  const dayWords = (key: string) => {
    if (key === today) return words.today;
    if (key === addDaysToKey(today, 1)) return words.tomorrow;
    return formatRomaniaDay(key, { day: 'numeric', month: 'short' }, locale);
  };
  // Only these two priorities are worded; any other gives false, which the filter below drops
  // along with a missing project or day.
  const urgency = (priority === 'urgent' || priority === 'high') && words[priority];
  return [trimmedOrNull(projectName), day !== null && dayWords(day), urgency].filter(Boolean).join(' · ') || null;
}
