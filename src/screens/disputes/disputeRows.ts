/*
 * Holds the rules for reading a dispute: which statuses are answers, and how a row is put into
 * words. The grouping of the list and the card's badge rest on the same status rule, so they
 * cannot disagree.
 */
import { disputeTypeLabel } from '@/utils/disputeTypeLabel';
import { formatWorkerDate, formatWorkerTime, WORKER_DATE_FALLBACK } from '@/utils/workerDate';

/**
 * Everything but the id may be missing, and readers have to cope with that.
 */
export interface DisputeRow {
  _id: string;
  type?: string;
  status?: string;
  date?: number;
  createdAt?: number;
  message?: string;
  claimedHours?: number;
  recordedHours?: number;
  resolvedAt?: number;
  resolvedByName?: string;
  resolution?: string;
}

export type DisputeTone = 'pending' | 'approved' | 'rejected';

/** Whatever is not an answer counts as being handled. */
export function disputeStatusMeta(status: string | undefined): { label: string; tone: DisputeTone } {
  if (status === 'approved') return { label: 'Aprobată', tone: 'approved' };
  if (status === 'rejected') return { label: 'Respinsă', tone: 'rejected' };
  return { label: 'În analiză', tone: 'pending' };
}

export const isBeingHandled = ({ status }: DisputeRow) => disputeStatusMeta(status).tone === 'pending';

/** In Romanian, not looked up. */
export function describeDisputeRow(row: DisputeRow, locale = 'ro-RO') {
  const { date, createdAt, resolvedAt, resolvedByName } = row;
  const dayOf = (moment?: number) => formatWorkerDate(moment, undefined, locale);
  // Formatting decides whether a moment is usable, so NaN counts as unknown just like undefined.
  const isKnown = (moment?: number) => dayOf(moment) !== WORKER_DATE_FALLBACK;
  const type = disputeTypeLabel(row.type);
  // A name or a date alone is enough for an answer. With only 'Ana' it reads 'Răspuns de Ana';
  // with only a date the team stands in for the name; with neither it is null.
  return {
    title: isKnown(date) ? `${type} · ${dayOf(date)}` : type,
    sent: isKnown(createdAt)
      ? `Trimisă pe ${dayOf(createdAt)}, ${formatWorkerTime(createdAt, undefined, locale)}`
      : 'Trimisă',
    answer:
      resolvedAt || resolvedByName
        ? `Răspuns de ${resolvedByName || 'echipa ta'}${resolvedAt ? ` · ${dayOf(resolvedAt)}` : ''}`
        : null,
  };
}
