import type { OutboxRowV2 } from '@/database/offlineV2';
import { phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import type { Drain } from './drain';

/** The pass that leaves an arrival out copies the official entries at its end. */
const WAIT_MS = 5000;
/** A server that never lets them be copied gets it all the same, and has to tell itself. */
const MOST_WAITS = 10;

/**
 * Leaves out the arrivals that only the native core still knew when the ledger was lost, until it is certain that the
 * server has not had them: the lost ledger may have sent them.
 */
export async function withoutKnownArrivals(drain: Drain, rows: OutboxRowV2[]): Promise<OutboxRowV2[]> {
  const { store, companyId, workerId } = drain;
  const phoneOffsetMs = serverTimeOffsetService.currentOffsetMs();
  const left: OutboxRowV2[] = [];
  for (const row of rows) {
    const isDoubtful = isRecoveredArrival(row) && (await store.hasLostVisitOf());
    const serverEntryId = isDoubtful ? await store.findInOfficialCopy({ ...row, companyId, workerId }) : null;
    if (serverEntryId) {
      await store.markOutboxDone({ ...row, serverEntryId, serverReceiptStatus: 'duplicate' });
    } else if (serverEntryId === undefined && row.retryCount < MOST_WAITS) {
      const errorMessage = 'Not known yet whether the server has this arrival.';
      const nextRetryAt = phoneTime.now() + WAIT_MS;
      await store.markOutboxRetry({ ...row, errorCode: 'arrival_may_be_known', errorMessage, nextRetryAt });
      drain.unsent.add(row);
    } else {
      // Not of one that may have been sent: the server knows it by its payload.
      const isNew = isDoubtful && serverEntryId === null;
      left.push(isNew ? { ...row, payloadJson: await store.addClockOffset({ ...row, phoneOffsetMs }) } : row);
    }
  }
  return left;
}

function isRecoveredArrival({ eventType, payloadJson }: OutboxRowV2): boolean {
  return eventType === 'checkin_create' && payloadJson.includes('"recovery_origin"');
}
