import { bytesToHex } from '@noble/hashes/utils.js';
import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';
import type { OfflineDatabase } from './index';

/** Unique on this phone, also when it has no randomness to offer. */
export function generateId(db: OfflineDatabase): string {
  db.idCounter += 1;
  return `local_${clock.now()}_${db.idCounter}_${suffixOf(db.idCounter)}`;
}

function suffixOf(counter: number): string {
  try {
    return bytesToHex(crypto.randomBytes(8));
  } catch {
    return counter.toString(36) + Math.floor(clock.monotonic() * 1000).toString(36);
  }
}

/** No id is given twice, whatever of the queue and its counter could be read. */
export function raiseSyncQueueCounter(db: OfflineDatabase, stored = 0): void {
  const beyondQueue = db.syncQueueCache.reduce((highest, { id }) => Math.max(highest, id + 1), 0);
  db.syncQueueIdCounter = Math.max(db.syncQueueIdCounter, stored, beyondQueue);
}
