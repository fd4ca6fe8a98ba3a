import { recordsOf } from '@/utils/plainData';
import { StorageTimeoutError, withStorage } from '../limitedStorage';
import { chooseCopy } from './chooseCopy';
import type { OfflineDatabase } from './index';
import { raiseSyncQueueCounter } from './localId';
import { copiesById, mergeRows } from './mergeRows';
import { harmonizeRetiredSamples } from './samples/retirement';
import {
  companionsOf,
  putRow,
  replaceRows,
  rowsOf,
  SAMPLES_KEY,
  TABLES,
  type TableName,
  type TableRow,
  tableOfKey,
} from './tables';

const WRITE_LIMIT_MS = 30_000;
const REPAIR_LIMIT_MS = 5000;

/** Fails when the store does not answer; what a killed process left half written is put right on the way. */
async function readValue(db: OfflineDatabase, key: string, fallback: unknown, limitMs: number): Promise<unknown> {
  const [temp, backup] = companionsOf(key);
  const copies = await withStorage(limitMs, async (storage) => {
    const [main, ...companions] = await Promise.all([key, temp, backup].map((name) => storage.getItem(name)));
    const stored = { main, temp: companions[0], backup: companions[1] };
    return key === SAMPLES_KEY ? harmonizeRetiredSamples(storage, stored) : stored;
  });
  const choice = chooseCopy(key, copies, fallback);
  if (choice.isMainCorrupt) db.corruptKeys.add(key);
  try {
    await withStorage(REPAIR_LIMIT_MS, async (storage) => {
      if (choice.restored !== undefined) {
        await storage.setItem(key, choice.restored);
        db.corruptKeys.delete(key);
      }
      if (choice.clearsCompanions) await storage.multiRemove([temp, backup]);
    });
  } catch (error) {
    console.warn(`[OfflineDB] Repair of ${key} has to wait:`, error);
  }
  return choice.value;
}

/** The stored value, or the fallback when there is none that can be used. Never fails. */
export async function loadFromStorage<T>(db: OfflineDatabase, key: string, fallback: T): Promise<T> {
  try {
    return (await db.writeQueues(key, () => readValue(db, key, fallback, WRITE_LIMIT_MS))) as T;
  } catch (error) {
    console.error(`[OfflineDB] Error loading ${key}:`, error);
    return fallback;
  }
}

/** Has to run in the key's turn. `known` are the rows that storage has held since memory last agreed with it. */
async function readTable(
  db: OfflineDatabase,
  name: TableName,
  limitMs: number,
  known?: ReadonlyMap<TableRow['id'], TableRow>,
): Promise<void> {
  const rows = rowsOf(db, name);
  const nothing: TableRow[] = [];
  const value = await readValue(db, TABLES[name].key, nothing, limitMs);
  if (value !== nothing || known) {
    const before = known ?? db.backupRows.get(name) ?? new Map();
    replaceRows(rows, mergeRows(rows, recordsOf(value) as TableRow[], before));
  }
  db.unreadTables.delete(name);
  db.backupRows.delete(name);
  if (name === 'sync_queue') raiseSyncQueueCounter(db);
}

/** Before anything is written over a table, memory has to hold what is stored. Has to run in the key's turn. */
async function readUnreadTable(db: OfflineDatabase, name?: TableName, limitMs = WRITE_LIMIT_MS): Promise<void> {
  if (name && db.unreadTables.has(name)) await readTable(db, name, limitMs);
}

/** Brings memory in line with storage. Fails when the store is silent; a table that cannot be read stays as it is. */
export async function loadTable(db: OfflineDatabase, name: TableName, limitMs = WRITE_LIMIT_MS): Promise<void> {
  const { key } = TABLES[name];
  // Taken now: what changes from here on is written behind this turn, and storage does not have it yet.
  const known = db.unreadTables.has(name) ? undefined : copiesById(rowsOf(db, name));
  try {
    await db.writeQueues(key, () => (known ? readTable(db, name, limitMs, known) : readUnreadTable(db, name, limitMs)));
  } catch (error) {
    if (error instanceof StorageTimeoutError) throw error;
    console.error(`[OfflineDB] Error loading ${key}:`, error);
  }
}

export function ensureTableRead(db: OfflineDatabase, name: TableName): Promise<void> {
  return db.writeQueues(TABLES[name].key, () => readUnreadTable(db, name));
}

/** Writes of one key follow one another, each with the value as it stands when its turn comes. */
export function saveToStorage(db: OfflineDatabase, key: string, value: unknown): Promise<void> {
  return db.writeQueues(key, async () => {
    await readUnreadTable(db, tableOfKey(key));
    await db._doSaveToStorage(key, value);
  });
}

export function saveTable(db: OfflineDatabase, name: TableName): Promise<void> {
  return db.saveToStorage(TABLES[name].key, rowsOf(db, name));
}

function findById<Row extends TableRow>(rows: readonly Row[], { id }: Row): Row | undefined {
  return rows.find((row) => row.id === id);
}

/**
 * Stores rows that memory may only show once they are stored. `prepare` sees the table as it stands when its turn comes,
 * `findKnown` names the row that a new one replaces.
 */
export function commitRows<Row extends TableRow>(
  db: OfflineDatabase,
  name: TableName,
  prepare: (rows: readonly Row[]) => readonly Row[],
  findKnown: (rows: readonly Row[], row: Row) => Row | undefined = findById,
): Promise<void> {
  const rows = rowsOf(db, name) as Row[];
  return db.writeQueues(TABLES[name].key, async () => {
    await readUnreadTable(db, name);
    const changes = prepare(rows);
    const putAll = (table: Row[]) => changes.reduce((next, row) => putRow(next, findKnown(next, row), row), table);
    await db._doSaveToStorage(TABLES[name].key, putAll([...rows]));
    putAll(rows);
  });
}

/**
 * One write. At each of its steps a whole value is stored, so that a process may die anywhere; a step that fails takes
 * the write back.
 */
export async function _doSaveToStorage(db: OfflineDatabase, key: string, value: unknown): Promise<void> {
  const [temp, backup] = companionsOf(key);
  let hadMain = false;
  let isMainTouched = false;
  /** Until the main value is known to be good, a companion may be the last good copy. */
  let canTakeBack = false;
  try {
    await withStorage(WRITE_LIMIT_MS, async (storage) => {
      const text = JSON.stringify(db.sanitizeRawStorage(key, value));
      const current = await storage.getItem(key);
      hadMain = current !== null;
      canTakeBack = hadMain ? !db.corruptKeys.has(key) : (await storage.getItem(temp)) === null;
      await storage.setItem(temp, text);
      // A corrupt value must not take the place of a backup that may be the last good copy.
      if (current !== null && !db.corruptKeys.has(key)) {
        await storage.setItem(backup, db.sanitizeRawStorageJson(key, current));
      }
      isMainTouched = true;
      await storage.setItem(key, text);
      await storage.multiRemove([temp, backup]);
    });
    db.corruptKeys.delete(key);
  } catch (error) {
    console.error(`[OfflineDB] Error saving ${key}:`, error);
    if (key === SAMPLES_KEY) await db.handleSampleShadowStorageFailure(error, 'shadow_write_failed');
    if (canTakeBack) await takeBack(key, isMainTouched, hadMain);
    throw error;
  }
}

async function takeBack(key: string, isMainTouched: boolean, hadMain: boolean): Promise<void> {
  const [temp, backup] = companionsOf(key);
  try {
    await withStorage(REPAIR_LIMIT_MS, async (storage) => {
      const previous = isMainTouched ? await storage.getItem(backup) : null;
      if (previous !== null) {
        console.warn(`[OfflineDB] Recovering ${key} from backup`);
        await storage.setItem(key, previous);
      } else if (isMainTouched && !hadMain) {
        await storage.multiRemove([key]);
      }
      await storage.multiRemove([temp, backup]).catch(() => undefined);
    });
  } catch (error) {
    console.error(`[OfflineDB] Recovery failed for ${key}:`, error);
  }
}
