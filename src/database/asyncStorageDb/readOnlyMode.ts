/*
 * Holds records in memory while storage can't be written and stores them once it can. Entering the
 * mode tells the subscribers and starts a timer, and each tick runs `flushMemoryBuffer`. That run
 * first probes storage, then reads the tables missed at the start, then stores time entries, queue
 * items and samples in that order. The buffer, the mode flag and the timer all live on `db`, so
 * these functions keep no state of their own.
 */
import { MAX_LOCATION_SAMPLES } from '@/utils/syncConstants';
import { phoneTime, timers } from '@/utils/time';
import { withStorage } from '../limitedStorage';
import type { OfflineDatabase } from './index';
import { findOfflineDbPartner } from './partners';
import { activeSampleStore } from './samples/storageMode';
import { commitRows, loadTable } from './storedTables';
import { TABLE_NAMES } from './tables';
import { commitWaitingEntries } from './timeEntries';
import type { LocationSample, OfflineTimeEntry, SyncQueueItem } from './types';

/**
 * The warning in `flushMemoryBuffer` spells this out as 30 s, so both have to change together.
 */
const RETRY_MS = 30_000;
/**
 * Buffer keys are sorted by prefix: this one, `time_entry_` and `sync_queue_`. A row under any
 * other prefix would be picked up by no flush, and would keep the read-only mode on.
 */
const SAMPLE_PREFIX = 'location_sample_';
const HEALTH_KEY = '@storage_health_check';
const HEALTH_LIMIT_MS = 10_000;

export type BufferedRecord = OfflineTimeEntry | SyncQueueItem | LocationSample;
export type ReadOnlyListener = (isReadOnly: boolean) => void;

/** While storage is out of reach, only what a worker cannot give again is accepted, and that into memory. */
export function isWriteBlocked(db: OfflineDatabase, method: string): boolean {
  if (db.readOnlyMode) console.warn(`[OfflineDB] Write blocked (read-only mode): ${method}`);
  return db.readOnlyMode;
}

/**
 * The listener hears the current state at once, so a subscriber needs no separate first read.
 */
export function subscribeReadOnlyMode(db: OfflineDatabase, listener: ReadOnlyListener): () => void {
  db.readOnlySubscribers.add(listener);
  listener(db.readOnlyMode);
  return () => {
    db.readOnlySubscribers.delete(listener);
  };
}

export function notifyReadOnlySubscribers(db: OfflineDatabase): void {
  // The loop runs over a copy, so a listener may unsubscribe itself or others during the call. One
  // that throws doesn't keep the rest from hearing.
  for (const listener of [...db.readOnlySubscribers]) {
    try {
      listener(db.readOnlyMode);
    } catch (error) {
      console.error('[OfflineDB] Read-only listener failed:', error);
    }
  }
}

export function enterReadOnlyMode(db: OfflineDatabase): void {
  db.dataLossRisk = true;
  db.readOnlyMode = true;
  db.notifyReadOnlySubscribers();
  db.startMemoryBufferRetry();
  // The async wrapper turns a synchronous throw into a rejection as well, and both are dropped: a
  // missing or failing notifier must not disturb the switch.
  (async () => findOfflineDbPartner('sendStorageFailureNotification')?.())().catch(() => undefined);
}

export function leaveReadOnlyMode(db: OfflineDatabase): void {
  // Without this check, subscribers would be told of a change that didn't happen.
  if (!db.readOnlyMode) return;
  db.readOnlyMode = false;
  db.notifyReadOnlySubscribers();
}

export function bufferInMemory(db: OfflineDatabase, key: string, record: BufferedRecord): void {
  // A second record under the same key replaces the first, so only the latest state of a row
  // waits.
  db.memoryBuffer.set(key, record);
  console.warn(`[OfflineDB] Buffered ${key} in memory (${db.memoryBuffer.size} rows)`);
  db.startMemoryBufferRetry();
}

export function startMemoryBufferRetry(db: OfflineDatabase): void {
  // `??=` keeps it to one timer however often this is called. It relies on `stopMemoryBufferRetry`
  // setting the field back to null.
  db.memoryBufferRetryInterval ??= timers.setInterval(() => void db.flushMemoryBuffer(), RETRY_MS);
}

export function stopMemoryBufferRetry(db: OfflineDatabase): void {
  timers.clearInterval(db.memoryBufferRetryInterval);
  db.memoryBufferRetryInterval = null;
}

/** Never fails: what could not be stored waits for the next time, and so does the end of the read-only mode. */
export async function flushMemoryBuffer(db: OfflineDatabase): Promise<void> {
  if (db.memoryBuffer.size === 0 && !db.readOnlyMode) return db.stopMemoryBufferRetry();
  console.log(`[OfflineDB] Storing ${db.memoryBuffer.size} rows that wait in memory`);
  try {
    // Writing and removing a key shows that storage takes changes before any row is risked. On
    // failure the buffer and the timer stay as they are, and the next tick tries again.
    await withStorage(HEALTH_LIMIT_MS, async (storage) => {
      await storage.setItem(HEALTH_KEY, String(phoneTime.now()));
      await storage.multiRemove([HEALTH_KEY]);
    });
  } catch {
    console.warn('[OfflineDB] Storage is still unavailable, next try in 30 s');
    return;
  }
  try {
    // This comes before the rows are stored, so that they are joined to tables that have been
    // read. A rejection skips all the steps below until the next run.
    if (db.readOnlyMode) await readMissedTables(db);
    await flushRows<OfflineTimeEntry>(db, 'time_entry_', (rows) => commitWaitingEntries(db, rows));
    await flushRows<SyncQueueItem>(db, 'sync_queue_', (rows) => commitRows(db, 'sync_queue', () => rows));
    // A row that came meanwhile would later take the place of what is written without it.
    if (db.readOnlyMode && [...db.memoryBuffer.keys()].every((key) => key.startsWith(SAMPLE_PREFIX))) {
      console.log('[OfflineDB] Storage works again, read-only mode ends');
      leaveReadOnlyMode(db);
    }
    await flushSamples(db);
  } catch (error) {
    console.error('[OfflineDB] Storing the rows in memory failed:', error);
  }
  // Samples may still wait after the mode has ended, for example one that the ledger refused, and
  // then the timer has to go on.
  if (db.memoryBuffer.size === 0 && !db.readOnlyMode) db.stopMemoryBufferRetry();
}

/** The tables that the start could not read. One that is damaged holds back only what belongs in it. */
async function readMissedTables(db: OfflineDatabase): Promise<void> {
  const missed = TABLE_NAMES.filter(
    (name) => db.unreadTables.has(name) && (name !== 'location_samples' || db.shouldLoadShadowSamplesOnBoot()),
  );
  for (const name of missed) await loadTable(db, name);
}

/**
 * A Map keeps insertion order, so the rows come out with the earliest key first. `flushSamples`
 * needs this to tell old samples from new ones.
 */
function bufferedRows<Row extends BufferedRecord>(db: OfflineDatabase, prefix: string): [string, Row][] {
  return [...db.memoryBuffer].filter(([key]) => key.startsWith(prefix)) as [string, Row][];
}

/** A newer record that came under the same key meanwhile goes on waiting. */
function releaseRows(db: OfflineDatabase, stored: readonly [string, BufferedRecord][]): void {
  for (const [key, record] of stored) {
    if (db.memoryBuffer.get(key) === record) db.memoryBuffer.delete(key);
  }
}

async function flushRows<Row extends BufferedRecord>(
  db: OfflineDatabase,
  prefix: string,
  store: (rows: Row[]) => Promise<void>,
): Promise<void> {
  const buffered = bufferedRows<Row>(db, prefix);
  if (buffered.length === 0) return;
  // Rows leave the buffer only after `store` resolves; when it rejects, all of them stay for the
  // next run.
  await store(buffered.map(([, row]) => row));
  releaseRows(db, buffered);
}

async function flushSamples(db: OfflineDatabase): Promise<void> {
  const buffered = bufferedRows<LocationSample>(db, SAMPLE_PREFIX);
  if (buffered.length === 0) return;
  const store = activeSampleStore(db);
  if (!store && db.isSampleShadowPersistenceEnabled()) {
    return flushRows<LocationSample>(db, SAMPLE_PREFIX, (rows) => commitRows(db, 'location_samples', () => rows));
  }
  if (!store) {
    db.setSampleStorageMode('memory_fallback', 'location_samples_buffer_waiting_for_sqlite');
    // With neither ledger nor shadow to write to, the buffer is only kept within bounds. The
    // latest `MAX_LOCATION_SAMPLES` rows stay and earlier ones are dropped unstored: three rows
    // over the limit lose the first three.
    return releaseRows(db, buffered.slice(0, -MAX_LOCATION_SAMPLES));
  }
  for (const [key, sample] of buffered) {
    const origin = sample.origin ?? 'memory_flush';
    const record = db.toLocationActivitySampleRecord({ ...sample, origin, pending_sqlite_backfill: 0 });
    try {
      await store.insertOrMergeLocationActivitySample(record);
      // Each sample is released right after its own insert, so a later refusal doesn't send it
      // through again.
      releaseRows(db, [[key, sample]]);
    } catch (error) {
      // The ledger refuses some samples for good; those behind them still get their turn.
      console.warn(`[OfflineDB] Sample ${sample.id} goes on waiting in memory:`, error);
    }
  }
  if (bufferedRows(db, SAMPLE_PREFIX).length === 0) db.setSampleStorageMode('sqlite_only');
}
