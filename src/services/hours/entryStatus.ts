import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { type Decision, decisionOn, isSettledByOffice } from '@/utils/officeDecision';
import { lenientNumber } from '@/utils/plainData';

/** What the office has made of an entry. */
export interface JudgedEntry {
  payrollStatus?: unknown;
  approvalStatus?: unknown;
}

export interface ApprovalBadge {
  /** A source text for the lookup. */
  label: string;
  tone: 'approved' | 'rejected' | 'pending';
}

const BADGES: Readonly<Record<Decision, ApprovalBadge>> = {
  approved: { label: 'Aprobat', tone: 'approved' },
  paid: { label: 'Plătit', tone: 'approved' },
  rejected: { label: 'Respins', tone: 'rejected' },
  in_review: { label: 'În verificare', tone: 'pending' },
};

export function approvalBadge(entry: JudgedEntry): ApprovalBadge | null {
  const decision = decisionOn(entry);
  return decision && BADGES[decision];
}

/** The server has put another entry in its place: its hours are counted there. */
export function isShadowedEntry({ payrollStatus }: JudgedEntry): boolean {
  return payrollStatus === 'shadowed_by_canonical';
}

export function withoutShadowed<Entry extends object>(entries: readonly Entry[]): Entry[] {
  return entries.filter((entry) => !isShadowedEntry(entry));
}

/** Nothing of this visit of the phone's ledger will be paid. */
export function isRefusedByOffice(
  row: Pick<AttendanceHistoryRow, 'isWithdrawn' | 'serverEntryId' | 'syncState' | 'needsReview'>,
): boolean {
  return row.isWithdrawn || (isSettledByOffice(row) && !row.serverEntryId);
}

/** Whole minutes of the break that the entry itself records; null without one. */
export function deductedBreakMinutes({ breakMinutes }: { breakMinutes?: unknown }): number | null {
  const minutes = lenientNumber(breakMinutes) ?? 0;
  return minutes > 0 ? Math.round(minutes) : null;
}
