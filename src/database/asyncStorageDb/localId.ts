import { bytesToHex } from '@noble/hashes/utils.js';
import { crypto } from '#platform/crypto';
import { phoneTime } from '@/utils/time';
import type { OfflineDatabase } from './index';

/** Unique on this phone, also when it has no randomness to offer. */
export function generateId(db: OfflineDatabase): string {
  db.idCounter += 1;
  return `local_${phoneTime.now()}_${db.idCounter}_${suffixOf(db.idCounter)}`;
}

function suffixOf(counter: number): string {
  try {
    return bytesToHex(crypto.randomBytes(8));
  } catch {
    return counter.toString(36) + Math.floor(phoneTime.monotonic() * 1000).toString(36);
  }
}

/** No id is given twice, whatever of the queue and its counter could be read. */
export function raiseSyncQueueCounter(db: OfflineDatabase, stored = 0): void {
  const beyondQueue = db.syncQueueCache.reduce((highest, { id }) => Math.max(highest, id + 1), 0);
  db.syncQueueIdCounter = Math.max(db.syncQueueIdCounter, stored, beyondQueue);
}
