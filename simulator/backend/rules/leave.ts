import { getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { Reader } from '../store';

declare module '../schema' {
  interface Tables {
    absences: OfWorker & {
      /** "CO", "CM", "CFP" or "CIC" */
      type: string;
      /** Instants of the first and the last day in Romania. */
      startDate: number;
      endDate: number;
      days: number;
      notes?: string;
      status: 'pending' | 'approved' | 'rejected' | 'withdrawn';
      /** Grows with every decision. */
      revision: number;
      rejectionReason?: string;
      requestSource: 'worker_app' | 'office';
      requestOperationId?: string;
      withdrawalOperationId?: string;
    };
    leaveEntitlements: OfWorker & { year: number; daysEntitled: number; isInConflict: boolean };
  }
}

const DAY = 86_400_000;

/** Calendar days, both ends included: this backend has no calendar of working days. */
export function daysBetween(first: number, last: number): number {
  const midnightOf = (instant: number) => Date.parse(toRomaniaDateKey(instant));
  return Math.max(0, (midnightOf(last) - midnightOf(first)) / DAY + 1);
}

/** The approved leave of which this day is part. */
export const leaveOn = (db: Reader, workerId: string, dayKey: string) =>
  db.first(
    'absences',
    ({ startDate, endDate, status, ...absence }) =>
      absence.workerId === workerId &&
      status === 'approved' &&
      toRomaniaDateKey(startDate) <= dayKey &&
      dayKey <= toRomaniaDateKey(endDate),
  );

export const entitlementOf = (db: Reader, workerId: string, year: number) =>
  db.first('leaveEntitlements', (one) => one.workerId === workerId && one.year === year);

/** Leave over New Year is taken from both years. */
export function annualBalance(db: Reader, workerId: string, year: number) {
  const entitlement = entitlementOf(db, workerId, year);
  if (!entitlement) return { kind: 'unavailable', reason: 'missing' } as const;
  if (entitlement.isInConflict) return { kind: 'unavailable', reason: 'conflict' } as const;
  const [first, last] = [getRomaniaDayStart(`${year}-01-01`), getRomaniaDayStart(`${year}-12-31`)];
  const daysUsed = db
    .all('absences', (one) => one.workerId === workerId && one.type === 'CO' && one.status === 'approved')
    .reduce((sum, one) => sum + daysBetween(Math.max(first, one.startDate), Math.min(last, one.endDate)), 0);
  const { daysEntitled } = entitlement;
  return { kind: 'available', year, daysEntitled, daysUsed, daysRemaining: daysEntitled - daysUsed } as const;
}
