/*
 * Turns the server's loosely typed answers into the plain rows from which notifications are
 * derived. Each source is read field by field with a fallback, so a missing or mistyped field
 * doesn't stop the others. Throughout, undefined means that a source has not spoken, while an
 * empty list means that it has nothing; the two must not be merged. Schedules take a second step
 * that joins the rows of one project, and payroll gives a single month instead of a list.
 */
import { isCorrected } from '@/database/offlineV2/officialAttendanceMirrorRepository/corrections';
import { copy } from '@/i18n';
import type { MobileSessionBootstrap, PayrollSection } from '@/services/workerSession/mobileSessionBootstrap';
import { attempt } from '@/utils/attempt';
import { disputeTypeLabel } from '@/utils/disputeTypeLabel';
import { finiteOrNull, isRecord, type PlainRecord, recordsOf, toText } from '@/utils/plainData';
import { formatWorkerDate } from '@/utils/workerDate';
import type { NotificationSourceRows } from './deriver';
import type { PayrollMonthRow, ScheduleRow } from './newsTexts';

/** What the server's watched queries answered; undefined where none has answered yet, or has failed. */
export interface SourceAnswers {
  bootstrap: MobileSessionBootstrap;
  disputes: unknown;
  materials: unknown;
  leaves: unknown;
  announcements: unknown;
  documents: unknown;
}

/** A worked day begins at midnight in Romania, wherever the phone thinks it is. */
const WORKED_DAY = { day: 'numeric', month: 'short', year: 'numeric' } as const;

/**
 * An empty string is a string and is kept; the fallback is only for other types.
 */
const textOr = <T>(value: unknown, otherwise: T) => (typeof value === 'string' ? value : otherwise);
/**
 * Missing ids become an empty text, which rowsOf then takes as the sign to drop the row.
 */
const idText = (value: unknown) => (value === undefined || value === null ? '' : toText(value));

/** Undefined for an answer without this list: its source then counts as silent, not as empty. */
function rowsOf<Row>(list: unknown, toRow: (record: PlainRecord) => Row, keyOf: (row: Row) => string) {
  // The filter removes rows whose key is empty, since nothing could tell them apart from one
  // answer to the next.
  return Array.isArray(list) ? recordsOf(list).map(toRow).filter(keyOf) : undefined;
}

const rowsById = <Row extends { id: string }>(list: unknown, toRow: (record: PlainRecord) => Row) =>
  rowsOf(list, toRow, ({ id }) => id);

export function buildSourceRows(answers: SourceAnswers): NotificationSourceRows {
  // Any of these sections may be absent, hence the optional reads below: an absent section passes
  // undefined on to rowsOf and stays silent.
  const { recentEntries, tasks, schedule, payroll } = answers.bootstrap;
  return {
    approvals: rowsById(recentEntries?.rows, (entry) => ({
      id: idText(entry._id),
      dayLabel: formatWorkerDate(textOr(entry.date, finiteOrNull(entry.date)), WORKED_DAY),
      payrollStatus: textOr(entry.payrollStatus, 'none'),
      isCorrected: isCorrected(entry),
    })),
    disputes: rowsById(answers.disputes, ({ _id, status, type }) => ({
      id: idText(_id),
      status: textOr(status, ''),
      typeLabel: copy(disputeTypeLabel(type)),
    })),
    materials: rowsById(answers.materials, ({ _id, status, items }) => ({
      id: idText(_id),
      status: textOr(status, ''),
      materialName: idText(recordsOf(items)[0]?.materialName) || null,
    })),
    // Null is the answer for a worker who is not scheduled anywhere.
    schedules: schedule === null ? [] : scheduleRows(schedule?.allSchedules),
    leaves: rowsOf(
      isRecord(answers.leaves) ? answers.leaves.page : undefined,
      ({ _id, status, requestSource }) => ({
        dayKey: idText(_id),
        status: textOr(status, ''),
        requestedByWorker: requestSource === 'worker_app',
      }),
      ({ dayKey }) => dayKey,
    ),
    tasks: rowsById(tasks?.topRows, ({ _id, status, title }) => ({
      id: idText(_id),
      status: textOr(status, ''),
      title: textOr(title, null),
    })),
    payrollMonth: payroll && payrollMonthRow(payroll),
    announcements: rowsById(answers.announcements, ({ _id, title, body }) => ({
      id: idText(_id),
      title: textOr(title, ''),
      body: textOr(body, null),
    })),
    documents: rowsById(answers.documents, ({ id, title, source, status }) => ({
      id: idText(id),
      title: textOr(title, ''),
      source: textOr(source, ''),
      status: textOr(status, ''),
    })),
  };
}

/**
 * Puts all that counts as a change of schedule into one text. A fixed schedule from 08:00 without
 * an end or a week gives "fixed|08:00||null". A field added here changes the signature of
 * schedules that have not changed themselves.
 */
function scheduleSignature(schedule: PlainRecord): string {
  const { scheduleType, fixedStartTime, fixedEndTime, weeklySchedule } = schedule;
  const week = attempt(() => JSON.stringify(weeklySchedule ?? null)) ?? '';
  return [...[scheduleType, fixedStartTime, fixedEndTime].map(idText), week].join('|');
}

/** One row a project: a worker may have several schedules there, and only a change of any of them is news. */
function scheduleRows(schedules: unknown): ScheduleRow[] | undefined {
  // Stays undefined if the answer holds no list, and the return below passes that on instead of an
  // empty list.
  const each = rowsOf(
    schedules,
    (schedule) => ({
      key: textOr(schedule.projectName, ''),
      projectName: textOr(schedule.projectName, null),
      signature: scheduleSignature(schedule),
      startTime: textOr(schedule.fixedStartTime, null),
    }),
    ({ key }) => key,
  );
  // Groups the rows by project name, in the order in which each name first appears.
  const projects = new Map<string, ScheduleRow[]>();
  for (const row of each ?? []) projects.set(row.key, [...(projects.get(row.key) ?? []), row]);
  // Sorting the signatures makes the result independent of the order in which the server lists a
  // project's schedules. The other fields, startTime among them, come from the first row of the
  // group; there is always one, because a group is only created together with a row.
  return (
    each &&
    [...projects.values()].map((rows) => ({
      ...rows[0]!,
      signature: rows
        .map(({ signature }) => signature)
        .sort()
        .join('|'),
    }))
  );
}

function payrollMonthRow({ periodMonthKey, month }: PayrollSection): PayrollMonthRow | null {
  // Null says that payroll answered without a month; a section that is absent altogether never
  // gets here and keeps its own value.
  if (!isRecord(month)) return null;
  const key = idText(periodMonthKey);
  // The month's own status wins if it is a string; otherwise a locked month counts as finalized
  // and any other as open.
  return {
    periodMonthKey: key,
    status: textOr(month.status, month.locked ? 'finalized' : 'open'),
    monthLabel: monthLabel(key),
    workedLabel: minutesToHoursLabel(month.workedMinutes),
    payableLabel: minutesToHoursLabel(month.payableMinutes),
  };
}

/** The month's name, without its year. */
function monthLabel(monthKey: string): string | null {
  // "2026-06" gives 6. A key of another shape gives NaN, which fails both comparisons below and so
  // ends as null, as does a month such as 13.
  const month = Number(/^\d{4}-(\d{2})$/.exec(monthKey)?.[1]);
  if (!(month >= 1 && month <= 12)) return null;
  // The year is only there to make a date and is not shown. Building and formatting both use UTC:
  // in a zone behind it, the first of the month at midnight would still carry the previous month's
  // name.
  return formatWorkerDate(Date.UTC(2024, month - 1, 1), { month: 'long', timeZone: 'UTC' });
}

function minutesToHoursLabel(minutes: unknown): string | null {
  const known = finiteOrNull(minutes);
  // Rounds to whole hours: 150 minutes become "3h" and 89 become "1h". Zero is a known value and
  // gives "0h"; only an unknown one gives null.
  return known === null ? null : `${Math.round(known / 60)}h`;
}
