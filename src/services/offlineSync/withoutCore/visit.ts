import { crypto } from '#platform/crypto';
import { phoneTime } from '@/utils/time';

const HOUR_MS = 3_600_000;

export interface CheckIn {
  workerId: string;
  projectId: string;
  checkIn: number;
  location?: string | null;
  notes?: string | null;
  source: string;
  idempotencyKey: string;
}

/** A whole visit of the past. */
export interface RecoveredVisit extends CheckIn {
  /** Romania day, "YYYY-MM-DD". */
  date: string;
  checkOut: number;
  hoursWorked: number;
}

export interface CheckOut {
  /** A local, a server or a session id. */
  entryId: string;
  checkOut: number;
  location?: string | null;
  notes?: string | null;
}

export function generateIdempotencyKey(workerId: string): string {
  return `${workerId}_${phoneTime.now()}_${crypto.random().toString(36).slice(2, 11)}`;
}

export function checkOutKey(entryId: string, checkOut: number): string {
  return `checkout_${entryId}_${checkOut}`;
}

/** Hours with two decimals; none without a check-in. */
export function hoursBetween(checkIn: number | null | undefined, checkOut: number): number {
  return checkIn ? Math.max(0, Math.round(((checkOut - checkIn) / HOUR_MS) * 100) / 100) : 0;
}
