/*
 * Words the notices: given a row of the worker's data and its new status, a function here returns
 * type, texts, route and accent, or null where the change is no news. The functions store nothing
 * and compare no lists; they rely on being called with a state that has changed. Where the earlier
 * state matters it is passed in too, and undefined means that the row was not known before. The id
 * is left out of the result and has to be added by whoever uses it.
 */
import { copy } from '@/i18n';
import type { NewNotification } from './types';

export interface ApprovalRow {
  id: string;
  dayLabel: string;
  /**
   * The text is chosen by the status that is passed beside the row, not by this field.
   */
  payrollStatus: string;
  /**
   * Whether the office has altered the hours. An approval then asks the worker to check them.
   */
  isCorrected: boolean;
}

export interface DisputeRow {
  id: string;
  status: string;
  typeLabel: string;
}

export interface MaterialRow {
  id: string;
  status: string;
  /**
   * Null when no material can be named; the texts then do without it.
   */
  materialName: string | null;
}

export interface ScheduleRow {
  key: string;
  projectName: string | null;
  /**
   * What two states of a schedule are compared by. The texts do not use it.
   */
  signature: string;
  /**
   * Null for a schedule without a fixed start; the notice then only points to the schedule.
   */
  startTime: string | null;
}

export interface LeaveRow {
  /** The id of the absence. */
  dayKey: string;
  status: string;
  /**
   * Changes the wording only: his request was answered, or a leave that he did not ask for was
   * decided.
   */
  requestedByWorker: boolean;
}

export interface TaskRow {
  id: string;
  status: string;
  title: string | null;
}

export interface PayrollMonthRow {
  periodMonthKey: string;
  status: string;
  /**
   * Null when the month key names no real month, as 2026-13.
   */
  monthLabel: string | null;
  workedLabel: string | null;
  payableLabel: string | null;
}

export interface AnnouncementRow {
  id: string;
  title: string;
  body: string | null;
}

export interface DocumentRow {
  id: string;
  title: string;
  /**
   * Decides which screen the notice opens, not what it says.
   */
  source: string;
  status: string;
}

/** Null for a change that is no news. */
type News = Omit<NewNotification, 'id'> | null;

/**
 * Documents from these sources open the safety screen. Those from any other source open the
 * general one.
 */
const SAFETY_SOURCES = ['workerTraining', 'eipAssignments'];

export function approvalNotification({ dayLabel: day, isCorrected }: ApprovalRow, status: string): News {
  const route = '/ore';
  if (status === 'approved') {
    const title = copy('Orele de {{day}} au fost aprobate', { day });
    // The title is the same in both cases. Corrected hours may be fewer than the worker expects,
    // so the body tells him that he can contest them, and the accent turns from green to amber.
    const body = copy(isCorrected ? 'Firma a schimbat orele. Contestă dacă nu e corect.' : 'Intră la salariu.');
    return { type: 'pontaj_approved', title, body, route, accent: isCorrected ? 'amber' : 'green' };
  }
  if (status === 'rejected') {
    const title = copy('Orele de {{day}} au fost respinse', { day });
    const body = copy('Vezi detalii și contestă dacă nu e corect.');
    return { type: 'pontaj_rejected', title, body, route, accent: 'amber' };
  }
  // Any other status, such as none or eligible, is a step on the way and is not told.
  return null;
}

export function disputeNotification({ typeLabel }: DisputeRow, status: string): News {
  const common = { type: 'dispute_resolved', route: '/contestatii' } as const;
  if (status === 'approved') {
    const body = typeLabel
      ? copy('{{type}} · vezi detalii la Contestații', { type: typeLabel })
      : copy('Vezi detalii la Contestații.');
    return { ...common, title: copy('Contestația ta a fost acceptată'), body, accent: 'green' };
  }
  if (status === 'rejected') {
    const body = copy('Responsabilul a răspuns — vezi detalii la Contestații.');
    // A refusal is titled as an answer, and only the screen it opens tells the outcome.
    return { ...common, title: copy('Răspuns la contestația ta'), body, accent: 'neutral' };
  }
  return null;
}

export function materialNotification({ materialName: name }: MaterialRow, status: string): News {
  // The accent here is a default. The refusal sets its own after the spread, and that order is
  // what lets it win.
  const common = { type: 'material_status', route: '/materiale', accent: 'blue' } as const;
  const details = copy('Vezi detalii la Materiale.');
  switch (status) {
    case 'approved':
      return { ...common, title: copy('Cererea ta de materiale a fost aprobată'), body: name || details };
    case 'ready': {
      const body = name ? copy('{{name}} · la depozit', { name }) : copy('La depozit.');
      return { ...common, title: copy('Materialul tău e gata de ridicat'), body };
    }
    case 'delivered':
      return { ...common, title: copy('Materialul a fost livrat'), body: name || details };
    case 'rejected':
      return { ...common, title: copy('Răspuns la cererea ta de materiale'), body: details, accent: 'neutral' };
    default:
      return null;
  }
}

export function scheduleNotification(row: ScheduleRow, _signature: string, earlier: string | undefined): News {
  const { projectName, startTime: time } = row;
  const where = projectName || copy('un loc de muncă');
  const common = { route: '/', accent: 'indigo' } as const;
  // Only undefined means new. The comparison is strict, so that any earlier signature, even an
  // empty one, counts as a schedule he already had. Bloc A going from 08:00 to 07:00 has one, and
  // reads as changed.
  if (earlier === undefined) {
    const body = time ? copy('Începe la {{time}}.', { time }) : copy('Vezi programul tău.');
    return { ...common, type: 'schedule_new', title: copy('Ai fost programat la {{where}}', { where }), body };
  }
  const title = copy('Programul tău la {{where}} s-a schimbat', { where });
  const body = time ? copy('Acum începe la {{time}}.', { time }) : copy('Vezi noul program.');
  return { ...common, type: 'schedule_changed', title, body };
}

export function leaveNotification(row: LeaveRow, status: string, earlier: string | undefined): News {
  const { requestedByWorker } = row;
  const common = { type: 'leave_resolved', route: '/concedii' } as const;
  if (status === 'approved') {
    const title = requestedByWorker
      ? copy('Cererea ta de concediu a fost aprobată')
      : copy('Concediul tău a fost aprobat');
    return { ...common, title, body: copy('Vezi detalii la Concedii.'), accent: 'green' };
  }
  // Pending and other open states end here, before the earlier state is looked at.
  if (status !== 'rejected') return null;
  // An approval that is withdrawn may upset plans already made, so it gets its own words, whoever
  // asked for the leave. From pending to rejected it falls through to the plain refusal below.
  if (earlier === 'approved') {
    const body = copy('Firma a schimbat decizia. Vezi motivul la Concedii.');
    return { ...common, title: copy('Concediul tău nu mai este aprobat'), body, accent: 'neutral' };
  }
  const title = requestedByWorker
    ? copy('Cererea ta de concediu nu a fost aprobată')
    : copy('Concediul nu a fost aprobat');
  return { ...common, title, body: copy('Vezi motivul la Concedii.'), accent: 'neutral' };
}

export function taskNotification({ id, title }: TaskRow, _status: string, earlier: string | undefined): News {
  // Only the first sight of a task is news. Later changes of its status stay silent.
  if (earlier !== undefined) return null;
  return {
    type: 'task_new',
    title: title ? copy('Lucrare nouă: {{title}}', { title }) : copy('Ai o lucrare nouă'),
    body: copy('Vezi detalii.'),
    route: '/teren-detaliu',
    params: { subjectType: 'task', subjectId: id },
    accent: 'blue',
  };
}

export function payrollMonthNotification(row: PayrollMonthRow, status: string): News {
  if (status !== 'finalized') return null;
  const { monthLabel: month, workedLabel, payableLabel } = row;
  // Either label may be missing. The gaps are filtered out before joining, so one label stands
  // without a separator, and with none the empty text gives way to the general one. Both together
  // read: 3h lucrate · 1h plătibile.
  const hours = [
    workedLabel && copy('{{hours}} lucrate', { hours: workedLabel }),
    payableLabel && copy('{{hours}} plătibile', { hours: payableLabel }),
  ];
  return {
    type: 'payroll_month',
    title: month ? copy('Pontajul lunii {{month}} e gata', { month }) : copy('Pontajul lunii e gata'),
    body: hours.filter(Boolean).join(' · ') || copy('Vezi detalii la Ore.'),
    route: '/ore',
    accent: 'green',
  };
}

/**
 * It has no route, and its receipt is not that of a conversation message, so screenOfFeedItem
 * leads to the feed, where it can be read whole. The receipt target carries the id by which the
 * office is told that it was read.
 */
export function announcementNotification(row: AnnouncementRow, _shown: string, earlier: string | undefined): News {
  // An announcement that is edited later is not told again.
  if (earlier !== undefined) return null;
  return {
    type: 'announcement',
    title: row.title || copy('Anunț nou'),
    body: row.body || copy('Mesaj de la responsabil.'),
    accent: 'blue',
    receiptTarget: { kind: 'worker_announcement', messageId: row.id },
  };
}

export function documentNotification({ title, source }: DocumentRow, status: string): News {
  const route = SAFETY_SOURCES.includes(source) ? '/siguranta' : '/documente-teren';
  const common = { type: 'document_expiry', route, accent: 'amber' } as const;
  if (status === 'expired') {
    return { ...common, title: copy('{{title}} a expirat', { title }), body: copy('Reînnoiește-l cât mai curând.') };
  }
  if (status === 'expiring') {
    return { ...common, title: copy('{{title}} expiră curând', { title }), body: copy('Reînnoiește-l din timp.') };
  }
  // A document that is neither expired nor about to expire gives no notice, also when it has just
  // been renewed.
  return null;
}
