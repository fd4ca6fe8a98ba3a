/*
 * Stores, as one JSON text for each company and worker, until when suspect days stay hidden.
 * Failures on either side are swallowed, so callers need not catch them.
 */
import { keyValue } from '#platform/keyValue';
import { isRecord } from '@/utils/plainData';

/** Until when each suspect day stays hidden. */
export type DaySnoozeMap = Readonly<Record<string, number>>;

export const SNOOZE_MS = 86_400_000;

export function daySnoozeKey(companyId: string, workerId: string): string {
  return `@discrepancy_snooze_v1:${companyId}:${workerId}`;
}

/** Nothing is hidden where it cannot be read. */
export async function readDaySnoozes(key: string): Promise<DaySnoozeMap> {
  try {
    const stored: unknown = JSON.parse((await keyValue.getItem(key)) ?? '{}');
    // Only the outer shape is checked; the values are taken to be numbers.
    return isRecord(stored) ? (stored as DaySnoozeMap) : {};
  } catch {
    return {};
  }
}

export async function writeDaySnoozes(key: string, snoozes: DaySnoozeMap): Promise<void> {
  // Replaces the whole map, so the caller must pass the entries it wants to keep.
  await keyValue.setItem(key, JSON.stringify(snoozes)).catch(() => undefined);
}
