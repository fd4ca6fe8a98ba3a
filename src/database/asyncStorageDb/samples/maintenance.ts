/*
 * Keeps the two sample stores in step and lets go of what neither needs. Samples move from the
 * shadow to the SQLite ledger by the one-time migration, by the rescue before the shadow is
 * dropped, or by reconciling, which can also rebuild an empty shadow from the ledger. Markers in
 * key-value storage record the one-time jobs, and are set only after the work has succeeded.
 * Failures of the ledger are noted in fields on `db`.
 */
import { keyValue } from '#platform/keyValue';
import { isSampleBackfillEnabled } from '@/config/featureFlags';
import { errorText } from '@/utils/errorText';
import { trimmedOrNull } from '@/utils/plainData';
import { MAX_LOCATION_SAMPLES } from '@/utils/syncConstants';
import { phoneTime } from '@/utils/time';
import type { OfflineV2Store } from '../../offlineV2';
import type { OfflineDatabase } from '../index';
import { getCurrentCompanyId } from '../scope';
import { ensureTableRead, saveTable } from '../storedTables';
import { replaceRows } from '../tables';
import type { LocationSample } from '../types';
import { activityFlag, locationFlag } from './records';
import { retireShadow } from './retirement';
import { activeSampleStore } from './storageMode';

const MIGRATION_MARKER = '@sample_store_migration_v1_done';
const RELEASE_CLEANUP_MARKER = '@sample_shadow_release_cleanup_v1_done';

async function isDone(marker: string): Promise<boolean> {
  return (await keyValue.getItem(marker)) === '1';
}

/**
 * Location and activity are acknowledged separately, so a sample counts as uploaded only when both
 * flags are 1.
 */
function isUploaded(sample: LocationSample): boolean {
  return locationFlag(sample) === 1 && activityFlag(sample) === 1;
}

/** False when the ledger refused the sample. */
async function copyToLedger(db: OfflineDatabase, store: OfflineV2Store, sample: LocationSample): Promise<boolean> {
  // The copy is cleared of its pending mark while the cached sample keeps it; callers clear that
  // one after a success.
  const copy = { ...sample, origin: sample.origin ?? 'async_backfill', pending_sqlite_backfill: 0 } as const;
  try {
    await store.insertOrMergeLocationActivitySample(db.toLocationActivitySampleRecord(copy));
    return true;
  } catch (error) {
    db.sampleSqliteWriteFailures += 1;
    db.sampleLastReconcileError = errorText(error);
    return false;
  }
}

/** Takes the samples of earlier versions into the ledger; until all of them are there, each start tries again. */
export async function runOneTimeSampleMigrationIfNeeded(db: OfflineDatabase): Promise<void> {
  const store = isSampleBackfillEnabled() ? activeSampleStore(db) : null;
  const companyId = getCurrentCompanyId();
  if (!store || !companyId || (await isDone(MIGRATION_MARKER))) return;
  await ensureTableRead(db, 'location_samples');
  for (const sample of db.locationSamplesCache.filter(({ company_id }) => company_id === companyId)) {
    // The first refusal ends the run without setting the marker, so the next run begins again with
    // the first sample.
    if (!(await copyToLedger(db, store, sample))) return;
  }
  await keyValue.setItem(MIGRATION_MARKER, '1');
  db.sampleLastRecoveryAction = 'sample_store_migration_bootstrap';
}

/** Gives the ledger what the server still lacks. Without a company nobody could ever send it. */
async function rescueUnsentSamples(db: OfflineDatabase, store: OfflineV2Store): Promise<boolean> {
  await ensureTableRead(db, 'location_samples');
  // Rows that are already uploaded or have no company aren't copied, so the purge that follows
  // takes them away for good.
  for (const sample of db.locationSamplesCache.filter((row) => trimmedOrNull(row.company_id) && !isUploaded(row))) {
    if (!(await copyToLedger(db, store, sample))) return false;
    sample.pending_sqlite_backfill = 0;
  }
  return true;
}

/** Drops a shadow that no longer has a purpose, once the ledger answers and holds what was only there. */
export async function maybeHealLegacySampleShadowData(db: OfflineDatabase): Promise<void> {
  const store = activeSampleStore(db);
  if (!store || db.isSampleShadowPersistenceEnabled()) return;
  try {
    if (await isDone(RELEASE_CLEANUP_MARKER)) return;
    // While backfill is on, the shadow is still the source of the migration and must not go before
    // that is done.
    if (isSampleBackfillEnabled() && !(await isDone(MIGRATION_MARKER))) return;
    // The answer isn't used: a ledger that can't reply rejects here, before anything is dropped.
    await store.getSampleStoreHealth();
    if (!(await rescueUnsentSamples(db, store))) return;
    await db.purgeLegacySampleShadowData('shadow_release_cleanup_complete');
    // Set after the purge, so a purge that failed is tried again.
    await keyValue.setItem(RELEASE_CLEANUP_MARKER, '1');
    db.setSampleStorageMode('sqlite_only');
  } catch (error) {
    db.sampleLastReconcileError = errorText(error);
  }
}

export async function runShadowRetentionCleanup(db: OfflineDatabase): Promise<void> {
  if (!db.isSampleShadowPersistenceEnabled()) return;
  const cutoff = phoneTime.now() - db.getSampleShadowRetentionMs();
  const rows = db.locationSamplesCache;
  // One reason is enough to keep a row: a retention version of its own, an age within the window,
  // or an upload that isn't complete. An old sample with only its location acknowledged therefore
  // stays.
  const kept = retireShadow(db).filter(
    (sample) => sample.rawRetentionVersion != null || sample.timestamp >= cutoff || !isUploaded(sample),
  );
  // Rows are compared as objects, so one that was exchanged for another counts as a change even
  // when the number is the same. With no change, the save is spared.
  if (kept.length === rows.length && kept.every((sample, index) => sample === rows[index])) return;
  replaceRows(rows, kept);
  await saveTable(db, 'location_samples');
}

/** Lets uploaded samples go from both stores; answers how many went. */
export async function pruneRetainedLocationSamples(db: OfflineDatabase): Promise<number> {
  let removed = 0;
  try {
    const cutoff = phoneTime.now() - db.getSampleShadowRetentionMs();
    removed = (await activeSampleStore(db)?.clearSyncedLocationActivitySamplesOlderThan(cutoff)) ?? 0;
  } catch (error) {
    // A ledger that fails is only noted, and the shadow is still cleaned.
    db.sampleSqliteWriteFailures += 1;
    db.sampleLastReconcileError = errorText(error);
  }
  const before = db.locationSamplesCache.length;
  await db.runShadowRetentionCleanup();
  // With 5 rows gone from the ledger and the shadow down from 12 to 9, the answer is 8. A sample
  // that left both stores counts twice.
  return removed + before - db.locationSamplesCache.length;
}

/** One run at a time: whoever comes meanwhile shares its outcome. */
export function reconcileSampleStores(db: OfflineDatabase, reason = 'manual'): Promise<void> {
  // `finally` clears the field after a failure too, or every later call would get the same
  // rejected promise. The reason of a caller who joins a running one is ignored.
  db.sampleReconcileInFlight ??= db.reconcileSampleStoresInternal(reason).finally(() => {
    db.sampleReconcileInFlight = null;
  });
  return db.sampleReconcileInFlight;
}

export async function reconcileSampleStoresInternal(db: OfflineDatabase, reason: string): Promise<void> {
  const store = isSampleBackfillEnabled() ? activeSampleStore(db) : null;
  const companyId = getCurrentCompanyId();
  if (!store || !companyId) return;
  const now = phoneTime.now();
  const cutoff = now - db.getSampleShadowRetentionMs();

  // Unsent work goes to the ledger before the shadow is rebuilt or cleaned. Normally only pending
  // samples are copied; `rebuild_shadow` copies all of this company's within the window.
  await copyShadowToLedger(db, store, companyId, cutoff, reason === 'rebuild_shadow');
  if (!db.locationSamplesCache.some(({ company_id }) => company_id === companyId)) {
    await rebuildShadow(db, await store.listSamplesInWindow(companyId, cutoff, now, MAX_LOCATION_SAMPLES));
  }
  await db.runShadowRetentionCleanup();
  db.sampleLastReconcileAt = phoneTime.now();
  db.sampleLastReconcileError = null;
}

async function copyShadowToLedger(
  db: OfflineDatabase,
  store: OfflineV2Store,
  companyId: string,
  cutoff: number,
  copiesAll: boolean,
): Promise<void> {
  let hasChanged = false;
  // The loop waits between samples, so it runs over a copy of a list that may change meanwhile.
  for (const sample of [...db.locationSamplesCache]) {
    if (sample.company_id !== companyId || sample.timestamp < cutoff) continue;
    const isPending = sample.pending_sqlite_backfill === 1;
    if (!isPending && !copiesAll) continue;
    // A refused sample stays pending for the next run and doesn't stop those behind it. One that
    // wasn't pending has no mark to clear, so it calls for no save.
    if (!(await copyToLedger(db, store, sample)) || !isPending) continue;
    sample.pending_sqlite_backfill = 0;
    hasChanged = true;
  }
  if (!hasChanged) return;
  await saveTable(db, 'location_samples');
  db.sampleLastRecoveryAction = 'shadow_backfill_to_sqlite';
}

async function rebuildShadow(
  db: OfflineDatabase,
  rows: Awaited<ReturnType<OfflineV2Store['listSamplesInWindow']>>,
): Promise<void> {
  if (rows.length === 0) return;
  // Some may have come into both stores while the ledger was asked.
  const held = new Set(db.locationSamplesCache.map(({ id }) => id));
  // A row already held in memory wins over the ledger's copy of it, so no id appears twice.
  const rebuilt = rows.filter(({ sampleId }) => !held.has(sampleId)).map(db.fromLocationActivitySampleRecord);
  replaceRows(
    db.locationSamplesCache,
    [...db.locationSamplesCache, ...rebuilt].sort((one, other) => one.timestamp - other.timestamp),
  );
  await saveTable(db, 'location_samples');
  db.sampleLastRecoveryAction = 'shadow_rebuilt_from_sqlite';
  db.sampleShadowRepairRuns += 1;
}
