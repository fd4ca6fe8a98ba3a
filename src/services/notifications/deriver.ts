import { captureFeedOwner, notificationFeed, type SourceMemory } from './feed';
import {
  type AnnouncementRow,
  type ApprovalRow,
  announcementNotification,
  approvalNotification,
  type DisputeRow,
  type DocumentRow,
  disputeNotification,
  documentNotification,
  type LeaveRow,
  leaveNotification,
  type MaterialRow,
  materialNotification,
  type PayrollMonthRow,
  payrollMonthNotification,
  type ScheduleRow,
  scheduleNotification,
  type TaskRow,
  taskNotification,
} from './newsTexts';
import type { NewNotification } from './types';

/** What the server says now. A source that has not answered is left out; one without rows is empty. */
export interface NotificationSourceRows {
  approvals?: readonly ApprovalRow[];
  disputes?: readonly DisputeRow[];
  materials?: readonly MaterialRow[];
  schedules?: readonly ScheduleRow[];
  leaves?: readonly LeaveRow[];
  tasks?: readonly TaskRow[];
  payrollMonth?: PayrollMonthRow | null;
  announcements?: readonly AnnouncementRow[];
  documents?: readonly DocumentRow[];
}

interface Source<Row> {
  /** Also what the keys of its rows begin with. */
  name: string;
  rowsOf(rows: NotificationSourceRows): readonly Row[] | undefined;
  keyOf(row: Row): string;
  /** A row is news when this has changed. */
  signatureOf(row: Row): string;
  tell(row: Row, signature: string, earlier: string | undefined): Omit<NewNotification, 'id'> | null;
}

const source = <Row>(definition: Source<Row>): Source<unknown> => definition;

/** In the order in which their news stand in the feed. */
const SOURCES = [
  source({
    name: 'approval',
    rowsOf: ({ approvals }) => approvals,
    keyOf: ({ id }) => id,
    signatureOf: ({ payrollStatus }) => payrollStatus,
    tell: approvalNotification,
  }),
  source({
    name: 'dispute',
    rowsOf: ({ disputes }) => disputes,
    keyOf: ({ id }) => id,
    signatureOf: ({ status }) => status,
    tell: disputeNotification,
  }),
  source({
    name: 'material',
    rowsOf: ({ materials }) => materials,
    keyOf: ({ id }) => id,
    signatureOf: ({ status }) => status,
    tell: materialNotification,
  }),
  source({
    name: 'schedule',
    rowsOf: ({ schedules }) => schedules,
    keyOf: ({ key }) => key,
    signatureOf: ({ signature }) => signature,
    tell: scheduleNotification,
  }),
  source({
    name: 'leave',
    rowsOf: ({ leaves }) => leaves,
    keyOf: ({ dayKey }) => dayKey,
    signatureOf: ({ status }) => status,
    tell: leaveNotification,
  }),
  source({
    name: 'task',
    rowsOf: ({ tasks }) => tasks,
    keyOf: ({ id }) => id,
    signatureOf: ({ status }) => status,
    tell: taskNotification,
  }),
  source({
    name: 'payroll',
    rowsOf: ({ payrollMonth }) => (payrollMonth ? [payrollMonth] : payrollMonth === null ? [] : undefined),
    keyOf: ({ periodMonthKey }) => `month:${periodMonthKey}`,
    signatureOf: ({ status }) => status,
    tell: payrollMonthNotification,
  }),
  source({
    name: 'announcement',
    rowsOf: ({ announcements }) => announcements,
    keyOf: ({ id }) => id,
    signatureOf: () => 'shown',
    tell: announcementNotification,
  }),
  source({
    name: 'document',
    rowsOf: ({ documents }) => documents,
    keyOf: ({ id }) => id,
    signatureOf: ({ status }) => status,
    tell: documentNotification,
  }),
];

export interface Derivation {
  notifications: NewNotification[];
  nextSignatures: Record<string, string>;
  nextSeededSources: Record<string, true>;
}

function unusedId(id: string, usedIds: readonly string[]): string {
  let unused = id;
  for (let times = 2; usedIds.includes(unused); times += 1) unused = `${id}#${times}`;
  return unused;
}

/**
 * What has changed since the sources were last heard. A source that answers for the first time is only remembered,
 * and one that is silent this time keeps what is remembered of it: nothing the worker already knew is told as news.
 * A row that goes back to an earlier state is news again, and needs an id that the feed does not hold.
 */
export function deriveNotifications(
  rows: NotificationSourceRows,
  signatures: SourceMemory['signatures'],
  seededSources: SourceMemory['seededSources'],
  usedIds: readonly string[] = [],
): Derivation {
  const notifications: NewNotification[] = [];
  const nextSignatures: Record<string, string> = {};
  const nextSeededSources = { ...seededSources };
  for (const { name, rowsOf, keyOf, signatureOf, tell } of SOURCES) {
    const answered = rowsOf(rows);
    if (!answered) {
      const remembered = Object.entries(signatures).filter(([key]) => key.startsWith(`${name}:`));
      Object.assign(nextSignatures, Object.fromEntries(remembered));
      continue;
    }
    nextSeededSources[name] = true;
    for (const row of answered) {
      const key = `${name}:${keyOf(row)}`;
      const signature = signatureOf(row);
      const earlier = signatures[key];
      nextSignatures[key] = signature;
      if (!seededSources[name] || earlier === signature) continue;
      const news = tell(row, signature, earlier);
      const id = `${key}#${signature}`;
      if (news) notifications.push({ id: earlier === undefined ? id : unusedId(id, usedIds), ...news });
    }
  }
  return { notifications, nextSignatures, nextSeededSources };
}

/** Brings the news into the feed of its owner, and answers the items that were new to it. */
export function runDeriver(rows: NotificationSourceRows, owner = captureFeedOwner()) {
  return notificationFeed.absorb(({ signatures, seededSources, items }) => {
    const usedIds = items.map(({ id }) => id);
    const { notifications, nextSignatures, nextSeededSources } = deriveNotifications(
      rows,
      signatures,
      seededSources,
      usedIds,
    );
    return { notifications, signatures: nextSignatures, seededSources: nextSeededSources };
  }, owner);
}
