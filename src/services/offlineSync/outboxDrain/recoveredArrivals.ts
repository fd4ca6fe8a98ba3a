import type { OutboxRowV2 } from '@/database/offlineV2';
import { phoneTime } from '@/utils/time';
import { byOffice, CAPTURE_OFFSET_PAYLOAD_KEY, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import type { Drain } from './drain';
import { CLOCK_SET_BACK } from './visitOrder';

/** The pass that leaves an arrival out copies the official entries at its end. */
const WAIT_MS = 5000;
/** A server that never lets them be copied gets it all the same, and has to tell itself. */
const MOST_WAITS = 10;
const MAY_BE_KNOWN = 'arrival_may_be_known';
/** Once tried it has waited enough, and may not keep later visits waiting any longer. */
const UNTRIED: unknown[] = [null, MAY_BE_KNOWN, CLOCK_SET_BACK];

/**
 * Leaves out the arrivals that only the native core still knew when the ledger was lost, until it is certain that the
 * server has not had them: the lost ledger may have sent them. What else there is of such a visit waits with its arrival.
 */
export async function withoutKnownArrivals(drain: Drain, rows: OutboxRowV2[]): Promise<OutboxRowV2[]> {
  const { store } = drain;
  const phoneOffsetMs = serverTimeOffsetService.likelyOffsetMs();
  const left: OutboxRowV2[] = [];
  const waiting = new Set([...drain.unsent].filter(hasOnlyWaited).map(({ entryId }) => entryId));
  const leaveOut = (row: OutboxRowV2) => {
    drain.unsent.add(row);
    waiting.add(row.entryId);
  };
  for (const row of rows) {
    const isDoubtful = isRecoveredArrival(row) && (await store.hasLostVisitOf());
    const serverEntryId = isDoubtful ? await findOnServer(drain, row, phoneOffsetMs) : null;
    if (serverEntryId) {
      await store.markOutboxDone({ ...row, serverEntryId, serverReceiptStatus: 'duplicate' });
    } else if (serverEntryId === undefined && UNTRIED.includes(row.lastErrorCode) && row.retryCount < MOST_WAITS) {
      const errorMessage = 'Not known yet whether the server has this arrival.';
      const nextRetryAt = phoneTime.now() + WAIT_MS;
      await store.markOutboxRetry({ ...row, errorCode: MAY_BE_KNOWN, errorMessage, nextRetryAt });
      leaveOut(row);
    } else {
      // Not of one that may have been sent: the server knows it by its payload.
      const isNew = isDoubtful && serverEntryId === null;
      const payloadJson = isNew ? await store.addClockOffset({ ...row, phoneOffsetMs }) : row.payloadJson;
      if (payloadJson === null) leaveOut(row);
      // To wait was no try.
      else left.push({ ...row, payloadJson, retryCount: hasOnlyWaited(row) ? 0 : row.retryCount });
    }
  }
  return left.filter(({ entryId }) => !waiting.has(entryId));
}

function hasOnlyWaited({ lastErrorCode }: OutboxRowV2): boolean {
  return lastErrorCode === MAY_BE_KNOWN;
}

function isRecoveredArrival({ eventType, payloadJson }: OutboxRowV2): boolean {
  return eventType === 'checkin_create' && payloadJson.includes('"recovery_origin"');
}

/** Whoever took the arrival back without a network did not know how wrong the clock was. */
async function findOnServer({ store, companyId, workerId }: Drain, row: OutboxRowV2, phoneOffsetMs: number | null) {
  const { check_in: checkInTs, [CAPTURE_OFFSET_PAYLOAD_KEY]: offsetMs = phoneOffsetMs } = JSON.parse(row.payloadJson);
  // Of a later one this ledger knows itself what went before: the copy may still show a visit that he has left.
  const isLost = await store.hasLostVisitOf(checkInTs);
  const arrivedAt = isLost ? byOffice(checkInTs, offsetMs) : null;
  return store.findInOfficialCopy({ ...row, companyId, workerId, arrivedAt });
}
