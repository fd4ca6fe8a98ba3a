/*
 * Brings the offline database up when the app starts and marks it as initialized on each branch.
 * `initialize` reads the tables in up to two rounds; when storage answers, it settles the sync
 * queue counter, opens the database for use and then runs the slower steps, each under a time
 * limit. When storage stays silent, it goes on in read-only mode with what the backup file yields;
 * when something throws, it goes on with empty tables. The branches share the one `db` object, and
 * each settles the counter before it sets `initialized`, so that new ids can be handed out once
 * the flag is up.
 */
import { keyValue } from '#platform/keyValue';
import { errorText } from '@/utils/errorText';
import { phoneTime } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import { dualWriteStorage } from '../dualWriteStorage';
import type { OfflineDatabase } from './index';
import { raiseSyncQueueCounter } from './localId';
import { enterReadOnlyMode, leaveReadOnlyMode } from './readOnlyMode';
import { loadTable } from './storedTables';
import { readSyncQueueCounter } from './syncQueue';
import { emptyTable, rowsOf, TABLE_NAMES, TABLES } from './tables';

const STORAGE_VERSION_KEY = '@storage_version';
const STORAGE_VERSION = 1;

/**
 * The second round gets more time. A store that stays silent therefore holds the start for about
 * 40 seconds before it goes on without it.
 */
const LOAD_LIMITS_MS = [10_000, 30_000];
/** Each later step may take this long; it then goes on by itself, and the start does not wait for it. */
const STEP_LIMIT_MS = 5000;

/** Both versions hold the same data. */
export async function checkAndMigrateStorage(): Promise<void> {
  try {
    // With nothing stored the version counts as 0, and 0 < 1 leads to writing '1'. An equal or
    // higher version is left alone.
    const version = Number.parseInt((await keyValue.getItem(STORAGE_VERSION_KEY)) ?? '0', 10);
    if (version < STORAGE_VERSION) await keyValue.setItem(STORAGE_VERSION_KEY, String(STORAGE_VERSION));
  } catch (error) {
    console.warn('[OfflineDB] Storage version check failed:', error);
  }
}

/** The store is usable afterwards, whatever storage does. */
export async function initialize(db: OfflineDatabase): Promise<void> {
  if (db.initialized) return;
  try {
    // Runs beside the table reads and is awaited only further down. It catches its own errors, so
    // the branch that returns early can leave it behind without an unhandled rejection.
    const isVersionChecked = checkAndMigrateStorage();
    db.sampleRoot = db.resolveSampleRootMode();
    db.sampleStorageMode = db.determineInitialSampleStorageMode();
    // `return await` keeps a failure of that branch inside this `try`, so that it still ends in
    // `startEmpty`.
    if (!(await loadTables(db))) return await startWithoutStorage(db);

    const stored = await withTimeLimit(readSyncQueueCounter(), STEP_LIMIT_MS, 'queue_counter_timeout').catch(() => 0);
    settleQueueCounter(db, stored);
    db.initialized = true;
    await takeStep(isVersionChecked);
    await takeStep(settleSamples(db));
    leaveReadOnlyMode(db);
    const sizes = Object.fromEntries(TABLE_NAMES.map((name) => [name, rowsOf(db, name).length]));
    console.log('[OfflineDB] Initialized successfully with', sizes);
    await takeStep(checkIntegrity(db));
  } catch (error) {
    startEmpty(db, error);
  }
}

async function takeStep(step: Promise<unknown>): Promise<void> {
  // A step that fails or runs out of time is swallowed here, so the steps after it still get their
  // turn.
  await withTimeLimit(step, STEP_LIMIT_MS, 'startup_step_timeout').catch(() => undefined);
}

/** Whether the key-value store answered. */
async function loadTables(db: OfflineDatabase): Promise<boolean> {
  const names = TABLE_NAMES.filter((name) => name !== 'location_samples' || db.shouldLoadShadowSamplesOnBoot());
  let lastError: unknown;
  for (const limitMs of LOAD_LIMITS_MS) {
    if (lastError) console.warn('[OfflineDB] First load attempt timed out, retrying with 30s timeout...');
    try {
      // `loadTable` passes on only a silent store and logs other read errors itself, so one
      // unreadable table does not cost the start a round.
      await withTimeLimit(Promise.all(names.map((name) => loadTable(db, name, limitMs))), limitMs, 'load_timeout');
      return true;
    } catch (error) {
      lastError = error;
    }
  }
  console.error('[OfflineDB] Both load attempts failed:', lastError);
  return false;
}

function settleQueueCounter(db: OfflineDatabase, stored: number): void {
  raiseSyncQueueCounter(db, stored);
  // Covers a counter that neither the queue nor the stored number has raised. A clock at
  // 1,700,000,000,000 ms gives 1,700,000,000, and the next item gets 1,700,000,001.
  if (db.syncQueueIdCounter === 0) db.syncQueueIdCounter = Math.floor(phoneTime.now() / 1000);
}

async function settleSamples(db: OfflineDatabase): Promise<void> {
  // The four calls run in this order, and a failure skips the ones after it. The error is kept on
  // `db` instead of being thrown, which is why a caller may start this without awaiting it.
  try {
    await db.runOneTimeSampleMigrationIfNeeded();
    await db.reconcileSampleStores('startup');
    await db.maybeHealLegacySampleShadowData();
    await db.pruneRetainedLocationSamples();
  } catch (error) {
    db.sampleLastReconcileError = errorText(error);
  }
}

/** Goes on with what the backup file holds. Nothing here waits for the store that has just been silent for so long. */
async function startWithoutStorage(db: OfflineDatabase): Promise<void> {
  enterReadOnlyMode(db);
  settleQueueCounter(db, 0);
  db.initialized = true;
  void settleSamples(db);
  console.warn('[OfflineDB] Initialized with EMPTY data due to timeout - existing data may be inaccessible');
  await restoreBackup(db);
}

async function restoreBackup(db: OfflineDatabase): Promise<void> {
  try {
    const restoring = db.importCriticalDataBackup();
    const { timeEntries, syncQueue } = await withTimeLimit(restoring, STEP_LIMIT_MS, 'backup_restore_timeout');
    if (timeEntries + syncQueue === 0) return;
    console.log(`[OfflineDB] Restored from filesystem backup: ${timeEntries} time entries, ${syncQueue} queue items`);
  } catch (error) {
    console.error('[OfflineDB] Filesystem backup restore failed:', error);
  }
}

async function checkIntegrity(db: OfflineDatabase): Promise<void> {
  try {
    await dualWriteStorage.initialize();
    for (const { key } of [TABLES.time_entries, TABLES.sync_queue]) {
      if (await dualWriteStorage.verifyIntegrity(key)) continue;
      console.warn(`[OfflineDB] Integrity check failed for ${key}, restoring from the backup file`);
      // One restore covers both tables, so the first key that fails ends the loop.
      return await restoreBackup(db);
    }
  } catch (error) {
    console.warn('[OfflineDB] Integrity check skipped:', error);
  }
}

function startEmpty(db: OfflineDatabase, error: unknown): void {
  console.error('[OfflineDB] Failed to initialize:', error);
  for (const name of TABLE_NAMES) {
    emptyTable(db, name);
    // Marks the empty list as not yet read. A later save then reads the stored rows into memory
    // before it writes, instead of putting the empty list over them.
    db.unreadTables.add(name);
  }
  enterReadOnlyMode(db);
  db.setSampleStorageMode('memory_fallback', 'initialize_failed');
  settleQueueCounter(db, 0);
  db.initialized = true;
  console.warn('[OfflineDB] Initialized with empty data (error recovery) - data loss risk, read-only mode enabled');
}
