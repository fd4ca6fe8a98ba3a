import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { isSettledByOffice } from '@/utils/officeDecision';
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

const APPROVED: ApprovalBadge = { label: 'Aprobat', tone: 'approved' };
const REJECTED: ApprovalBadge = { label: 'Respins', tone: 'rejected' };

const BADGE_BY_PAYROLL = new Map<unknown, ApprovalBadge>([
  ['approved', APPROVED],
  ['locked_paid', { label: 'Plătit', tone: 'approved' }],
  ['rejected', REJECTED],
  ['blocked_review', { label: 'În verificare', tone: 'pending' }],
]);
const BADGE_BY_APPROVAL = new Map<unknown, ApprovalBadge>([
  ['confirmed', APPROVED],
  ['rejected', REJECTED],
]);

export function approvalBadge({ payrollStatus, approvalStatus }: JudgedEntry): ApprovalBadge | null {
  return BADGE_BY_PAYROLL.get(payrollStatus) ?? BADGE_BY_APPROVAL.get(approvalStatus) ?? null;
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
