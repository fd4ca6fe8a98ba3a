import type { OutboxRowV2 } from '@/database/offlineV2';
import { phoneTime } from '@/utils/time';
import { orderOfflineV2OutboxForReplay } from '../replayOrder';
import type { Drain } from './drain';
import { MAX_RETRIES, waitsForReceiptIngest } from './failureRoutes';

/** No pass holds a row for longer, and no clock that was merely put right jumps further. */
const LONGEST_CLAIM_MS = 120_000;

export const CLOCK_SET_BACK = 'clock_set_back';

/**
 * A check-in that arrives before the check-out of the visit before it meets a worker who still seems to be elsewhere,
 * and would be left to people.
 */
export function followsUnsentVisit(unsent: Iterable<OutboxRowV2>, row: OutboxRowV2): boolean {
  return [...unsent].some((earlier) => earlier.entryId !== row.entryId && isBefore(earlier, row));
}

/** As the outbox lists them, so that two rows never wait for each other. */
function isBefore(a: OutboxRowV2, b: OutboxRowV2): boolean {
  return a.createdAt === b.createdAt ? a.outboxId < b.outboxId : a.createdAt < b.createdAt;
}

/** Its times were written by a clock that has been set back since: the end of its wait may be years away. */
function isLostInTime({ state, updatedAt }: OutboxRowV2, now: number): boolean {
  const age = now - updatedAt;
  return (state === 'processing' ? Math.abs(age) : -age) > LONGEST_CLAIM_MS;
}

/** The rows that cannot be sent now, and that later visits wait for. Those that would wait in vain are made ready. */
export async function listRowsToWaitFor(
  { store, companyId, workerId, kioskOnly }: Drain,
  now: number,
): Promise<OutboxRowV2[]> {
  const waiting = await store.listWaitingOutboxForWorker(companyId, workerId, now, { kioskOnly });
  const lost = waiting.filter((row) => isLostInTime(row, phoneTime.now()));
  for (const { outboxId, operationId, entryId } of lost) {
    const errorMessage = "The phone's clock was set back while the operation waited.";
    const retry = { errorCode: CLOCK_SET_BACK, errorMessage, nextRetryAt: now };
    await store.markOutboxRetry({ outboxId, operationId, entryId, ...retry });
  }
  // What the replay order holds back can wait without end, and must not keep everything after it waiting too.
  return orderOfflineV2OutboxForReplay(waiting.filter((row) => !lost.includes(row)));
}

/** Any other row would have been given up by now, and made way. This one never is. */
function isOverdue(row: OutboxRowV2): boolean {
  return waitsForReceiptIngest(row) && row.retryCount >= MAX_RETRIES;
}

/** Nothing waits for the next try of an overdue row: it has that try now, right before what it keeps back. */
export function withOverdueRow({ unsent }: Drain, rows: OutboxRowV2[]): OutboxRowV2[] {
  const overdue = [...unsent].find(isOverdue);
  if (!overdue) return rows;
  const others = [...unsent].filter((row) => !isOverdue(row));
  const place = rows.findIndex((row) => isBefore(overdue, row) && !followsUnsentVisit(others, row));
  return place === -1 ? rows : [...rows.slice(0, place), overdue, ...rows.slice(place)];
}

/** Later visits wait for a row that is to be tried again, unless an overdue one has just been refused once more. */
export function noteRetry({ unsent }: Drain, row: OutboxRowV2, isIngestRefusal: boolean): void {
  if (isOverdue(row) && isIngestRefusal) {
    for (const overdue of [...unsent].filter(isOverdue)) unsent.delete(overdue);
  } else {
    unsent.add(row);
  }
}
