/*
 * Records check-ins, check-outs and recovered visits on the phone, in the ledger or in plain
 * entries depending on the offline v2 flag. Check-ins and recovered visits take turns on the
 * engine's time entry lock; check-outs use its separate update lock. Check-ins and check-outs must
 * also pass a cooldown kept in maps on the engine, which recovered visits skip. A lock that is not
 * obtained ends the call with an error before anything is written.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { either } from '@/utils/either';
import { CHECK_IN_OUT_COOLDOWN_MS } from '@/utils/syncConstants';
import { leftOfWait, phoneTime } from '@/utils/time';
import type { OfflineSyncService } from '../offlineSyncService';
import * as withoutLedger from '../withoutLedger/localEntries';
import * as ledger from './ledgerEntries';
import { generateIdempotencyKey, type RecoveredVisit } from './visit';

const BUSY = 'Operațiune în curs, încearcă din nou în câteva secunde';
const CHECK_OUT_BUSY = 'Nu s-a putut actualiza — reîncearcă în câteva secunde';

export interface RecoveredEntry extends Omit<RecoveredVisit, 'source' | 'idempotencyKey'> {
  source?: string | null;
}

/** Keeps a double tap from counting twice. */
function requireRest(lastAt: number | undefined, now: number, action: 'check-in' | 'check-out'): void {
  // Without an earlier time there is nothing to wait for. The rest is rounded up, so 1500 ms left
  // reads as 2 seconds and the message never says 0.
  const leftMs = lastAt === undefined ? 0 : leftOfWait({ since: lastAt, lengthMs: CHECK_IN_OUT_COOLDOWN_MS }, now);
  if (leftMs === 0) return;
  const seconds = Math.ceil(leftMs / 1000);
  throw new Error(`Așteaptă ${seconds} secunde înainte de a face ${action} din nou`);
}

// Where this phone keeps its visits
const checkIntoEntry = either(isOfflineV2Enabled, ledger.checkIn, withoutLedger.checkIn);
const recordVisit = either(isOfflineV2Enabled, ledger.recordVisit, withoutLedger.recordVisit);
const checkOutOfEntry = either(isOfflineV2Enabled, ledger.checkOut, withoutLedger.checkOut);

/**
 * The lock is taken before the try, so a caller that timed out never releases a lock it does not
 * hold. Without the await on record, the finally block would free the lock while the write is
 * still running.
 */
async function inCheckInTurn<T>(engine: OfflineSyncService, operation: string, record: () => Promise<T>): Promise<T> {
  if (!(await engine.acquireTimeEntryMutex())) {
    console.warn(`[OfflineSyncService] Mutex timeout during ${operation}`);
    throw new Error(BUSY);
  }
  try {
    return await record();
  } finally {
    engine.releaseTimeEntryMutex();
  }
}

/** Checks a worker in on this phone. Answers the id of the new entry. */
export async function createLocalTimeEntry(
  engine: OfflineSyncService,
  workerId: string,
  projectId: string,
  location?: string | null,
  notes?: string | null,
  source = 'app',
): Promise<string> {
  const checkIn = phoneTime.now();
  // Spaces around the id do not give a worker a second cooldown: source 'app' and id ' w1 ' make
  // 'app:w1'. The visit itself keeps the id as passed.
  const actor = `${source || 'app'}:${workerId.trim() || workerId}`;
  const lastCheckIns = engine.lastCheckInTimeByActor;
  requireRest(lastCheckIns.get(actor), checkIn, 'check-in');
  return inCheckInTurn(engine, 'check-in', async () => {
    // Two taps may both have waited for the lock.
    requireRest(lastCheckIns.get(actor), checkIn, 'check-in');
    lastCheckIns.set(actor, checkIn);
    const visit = { workerId, projectId, checkIn, location, notes, source };
    return checkIntoEntry(engine, { ...visit, idempotencyKey: generateIdempotencyKey(workerId) });
  });
}

/** Writes a whole visit that a crash had cut off. Answers the id of its entry. */
export function createRecoveredEntry(engine: OfflineSyncService, input: RecoveredEntry): Promise<string> {
  return inCheckInTurn(engine, 'createRecoveredEntry', async () => {
    if (input.checkOut < input.checkIn) throw new Error('offline_v2_checkout_invalid_timestamp');
    const source = input.source ?? 'recovery';
    const visit = { ...input, source, idempotencyKey: generateIdempotencyKey(input.workerId) };
    return recordVisit(engine, visit);
  });
}

/** Checks out of an entry of this phone. One that is closed already stays as it is. */
export async function updateLocalTimeEntry(
  engine: OfflineSyncService,
  entryId: string,
  checkOut: number,
  location?: string | null,
  notes?: string | null,
): Promise<void> {
  const now = phoneTime.now();
  const entry = entryId.trim() || entryId;
  const lastCheckOuts = engine.lastCheckOutTimeByEntry;
  requireRest(lastCheckOuts.get(entry), now, 'check-out');
  // No await lies between the check and this line, so a second tap is refused even while the first
  // still waits for the lock. The trimmed id serves only this map.
  lastCheckOuts.set(entry, now);
  if (!(await engine.acquireUpdateMutex())) throw new Error(CHECK_OUT_BUSY);
  try {
    await checkOutOfEntry(engine, { entryId, checkOut, location, notes });
  } finally {
    engine.releaseUpdateMutex();
  }
}
