/*
 * Stores new location samples in the SQLite ledger, in the shadow list or in both, and falls back
 * to memory or an error when neither takes them. A sample gets its id and defaults first, then
 * goes to the ledger, and the outcome decides what the shadow copy says about waiting for a
 * backfill. The two public inserts share this path and differ only in what happens to a sample
 * that could not be stored. Linking samples with a time entry and clearing the list work on the
 * same cache.
 */
import { errorText } from '@/utils/errorText';
import { phoneTime } from '@/utils/time';
import type { OfflineDatabase } from '../index';
import { isWriteBlocked } from '../readOnlyMode';
import { getCurrentCompanyId } from '../scope';
import { saveTable } from '../storedTables';
import { replaceRows } from '../tables';
import type { LocationSample, NewLocationSample } from '../types';
import { activityFlag, buildLocationActivitySampleKey, locationFlag, toFlag } from './records';
import { activeSampleStore } from './storageMode';

function complete(db: OfflineDatabase, sample: NewLocationSample, id: string): LocationSample {
  const now = phoneTime.now();
  // The given sample is spread first, so the computed fields replace what it carried. `||` also
  // replaces an empty key, while `??` keeps a given 0.
  return {
    ...sample,
    id,
    sample_key: sample.sample_key || buildLocationActivitySampleKey(sample),
    synced: sample.synced ?? sample.synced_location ?? 0,
    synced_location: locationFlag(sample),
    synced_activity: activityFlag(sample),
    is_mocked: toFlag(sample.is_mocked),
    origin: sample.origin ?? (db.isSQLiteSampleRootActive() ? 'runtime' : 'legacy'),
    pending_sqlite_backfill: sample.pending_sqlite_backfill ?? 0,
    created_at: sample.created_at ?? now,
    updated_at: sample.updated_at ?? now,
  };
}

/**
 * Buffers under the same key pattern that the shadow purge uses, built from the sample's id.
 */
function keepInMemory(db: OfflineDatabase, sample: LocationSample, reason: string): string {
  db.setSampleStorageMode('memory_fallback', reason);
  db.bufferInMemory(`location_sample_${sample.id}`, sample);
  return sample.id;
}

/** Answers the id under which the sample is stored: an earlier one when the same sample was there already. */
export function insertLocationSample(db: OfflineDatabase, given: NewLocationSample): Promise<string> {
  return insert(db, given, keepInMemory);
}

/** For a caller that drops its own copy afterwards: rejects where the sample would only be held in memory. */
export function insertLocationSampleDurably(db: OfflineDatabase, given: NewLocationSample): Promise<string> {
  // The throw happens inside the async `insert`, so the caller sees a rejected promise. Neither
  // the storage mode nor the memory buffer is touched by this handler.
  return insert(db, given, (_db, _sample, reason) => {
    throw new Error(`location_sample_not_stored:${reason}`);
  });
}

async function insert(db: OfflineDatabase, given: NewLocationSample, unstored: typeof keepInMemory): Promise<string> {
  const id = db.generateId();
  // Comes before the defaults are filled in, so a sample held in read-only mode carries just what
  // was given plus its id.
  if (db.readOnlyMode) return unstored(db, { ...given, id }, 'read_only_mode');

  const sample = complete(db, given, id);
  const store = activeSampleStore(db);
  if (!store) {
    // Asked before `sampleRoot` changes on the next line, so it tells whether SQLite was the root
    // when the sample arrived.
    const hasLostRoot = db.isSQLiteSampleRootActive();
    db.sampleRoot = 'async';
    if (!db.isSampleShadowPersistenceEnabled()) {
      return unstored(db, sample, hasLostRoot ? 'sqlite_store_unavailable' : 'shadow_disabled_without_sqlite');
    }
    // No reason is passed, which also clears an earlier reason for the shadow being disabled.
    if (hasLostRoot) db.setSampleStorageMode('shadow_enabled');
    return db.insertLocationSampleIntoShadow(sample);
  }

  // Null after the attempt means that the ledger did not take the sample; the branches below
  // depend on it.
  let storedId: string | null = null;
  try {
    // The ledger's own record is not waiting for the ledger, so the backfill mark is 0 whatever
    // the sample carried.
    storedId = await store.insertOrMergeLocationActivitySample(
      db.toLocationActivitySampleRecord({ ...sample, pending_sqlite_backfill: 0 }),
    );
  } catch (error) {
    // Counted and not rethrown, because the shadow may still take the sample.
    db.sampleSqliteWriteFailures += 1;
    db.sampleLastReconcileError = errorText(error);
  }
  if (db.isSampleShadowPersistenceEnabled()) {
    // Written after the ledger's answer, since the copy needs either the ledger's id or the mark
    // that it is missing there.
    await db.insertLocationSampleIntoShadow(shadowCopy(sample, storedId));
    await db.runShadowRetentionCleanup();
  } else if (storedId === null) {
    // Neither store has the sample, so the held copy is marked for a later backfill.
    return unstored(db, { ...sample, pending_sqlite_backfill: 1 }, 'sqlite_write_failed');
  } else {
    db.setSampleStorageMode('sqlite_only');
  }
  return storedId ?? id;
}

function shadowCopy(sample: LocationSample, storedId: string | null): LocationSample {
  // Samples with retention version 1 keep the origin they came with.
  const origin = (whenCopied: string) => (sample.rawRetentionVersion === 1 ? sample.origin : whenCopied);
  // After a failed ledger write the copy is unsynced and pending. After a good one it takes the
  // ledger's id, which may belong to an earlier sample, so both stores use one id.
  return storedId === null
    ? { ...sample, pending_sqlite_backfill: 1, synced: 0, synced_location: 0, origin: origin('async_backfill') }
    : { ...sample, id: storedId, pending_sqlite_backfill: 0, origin: origin('async_shadow') };
}

/** Links the samples of an open visit with its entry, once that is known. Answers how many. */
export async function backfillTimeEntryId(
  db: OfflineDatabase,
  workerId: string,
  timeEntryId: string,
  since: number,
): Promise<number> {
  const companyId = getCurrentCompanyId();
  if (!companyId) return 0;
  let linked = 0;
  try {
    const store = activeSampleStore(db);
    // Without a ledger this gives 0. A failure is counted, and the cached samples below are linked
    // all the same.
    linked = (await store?.backfillTimeEntryIdForSession(companyId, workerId, timeEntryId, since)) ?? 0;
  } catch {
    db.sampleSqliteWriteFailures += 1;
  }
  // Samples already linked to an entry are left alone, and one taken exactly at `since` is
  // included.
  const unlinked = db.locationSamplesCache.filter(
    (sample) =>
      sample.company_id === companyId &&
      sample.worker_id === workerId &&
      sample.time_entry_id == null &&
      sample.timestamp >= since,
  );
  for (const sample of unlinked) Object.assign(sample, { time_entry_id: timeEntryId, updated_at: phoneTime.now() });
  if (unlinked.length > 0) await saveTable(db, 'location_samples');
  // The same sample can be in both stores, so the counts are not added: 5 in the ledger and 3 in
  // the cache answer 5, not 8.
  return Math.max(linked, unlinked.length);
}

export async function clearLocationSamples(db: OfflineDatabase): Promise<void> {
  if (isWriteBlocked(db, 'clearLocationSamples')) return;
  replaceRows(db.locationSamplesCache, []);
  // The empty list is meant to replace whatever is stored, so the table stops counting as unread
  // before the save.
  db.unreadTables.delete('location_samples');
  await saveTable(db, 'location_samples');
}
