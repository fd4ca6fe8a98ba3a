/*
 * Records which samples the server has taken, in the SQLite ledger and in the shadow table held in
 * memory and storage. An acknowledgement goes to the ledger first, then to the shadow, and ends
 * with pruning; these runs are passed through `serializeSampleAcknowledgement`. Giving samples
 * back takes the same path without that step, and goes on when the ledger fails.
 */
import { phoneTime } from '@/utils/time';
import { isRawEvidenceExpired } from '../../offlineV2/rawEvidenceRetention';
import type { OfflineDatabase } from '../index';
import { getCurrentCompanyId } from '../scope';
import { saveTable } from '../storedTables';
import type { LocationSample } from '../types';
import { activeSampleStore } from './storageMode';

type Flags = Partial<Pick<LocationSample, 'synced' | 'synced_location' | 'synced_activity'>>;

/**
 * Ids of another company, expired samples and unknown ids are passed over silently. The result
 * holds the cached objects themselves, so changing them changes the cache.
 */
function listedSamples(db: OfflineDatabase, ids: readonly string[], companyId: string): LocationSample[] {
  const listed = new Set(ids);
  return db.locationSamplesCache.filter(
    (sample) => sample.company_id === companyId && listed.has(sample.id) && !isRawEvidenceExpired(sample),
  );
}

function acknowledge(method: 'markLocationSamplesSynced' | 'markActivitySamplesSynced', label: string, flags: Flags) {
  return (db: OfflineDatabase, ids: string[], givenCompanyId?: string | null): Promise<void> =>
    db.serializeSampleAcknowledgement(async () => {
      if (ids.length === 0) return;
      const companyId = getCurrentCompanyId(givenCompanyId);
      if (!companyId) throw new Error(`company_id_required:${label}`);
      if (db.isSQLiteSampleRootActive()) {
        const store = activeSampleStore(db);
        // While the ledger is the leading store, marking the shadow alone would let the two
        // disagree, so the whole acknowledgement fails.
        if (!store) throw new Error('sample_sqlite_ack_store_unavailable');
        try {
          await store[method](companyId, ids);
        } catch (error) {
          db.sampleSqliteWriteFailures += 1;
          // Rethrown before the shadow is touched, so it doesn't call a sample uploaded that the
          // ledger still holds as unsent.
          throw error;
        }
      }
      await markShadow(db, listedSamples(db, ids, companyId), flags);
      await db.pruneRetainedLocationSamples();
    });
}

async function markShadow(db: OfflineDatabase, samples: LocationSample[], flags: Flags): Promise<void> {
  if (samples.length === 0) return;
  const now = phoneTime.now();
  // The flags are changed in the cache before the save, so the old values are kept for putting
  // back.
  const before = samples.map(({ synced, synced_location, synced_activity, updated_at }) => ({
    flags: { synced, synced_location, synced_activity },
    updated_at,
  }));
  for (const sample of samples) Object.assign(sample, flags, { updated_at: now });
  try {
    await saveTable(db, 'location_samples');
  } catch (error) {
    for (const [index, sample] of samples.entries()) {
      Object.assign(sample, before[index].flags);
      // A time other than `now` means that something else changed the row during the save, and
      // that newer time stays.
      if (sample.updated_at === now) sample.updated_at = before[index].updated_at;
    }
    throw error;
  }
}

export const markLocationSamplesSynced = acknowledge('markLocationSamplesSynced', 'mark_location_samples_synced', {
  synced: 1,
  synced_location: 1,
});

export const markActivitySamplesSynced = acknowledge('markActivitySamplesSynced', 'mark_activity_samples_synced', {
  synced_activity: 1,
});

/** Gives samples back to the upload. */
export async function markLocationSamplesUnsynced(
  db: OfflineDatabase,
  ids: string[],
  givenCompanyId?: string | null,
): Promise<void> {
  if (ids.length === 0) return;
  const companyId = getCurrentCompanyId(givenCompanyId);
  if (!companyId) throw new Error('company_id_required:mark_location_samples_unsynced');
  try {
    await activeSampleStore(db)?.markLocationSamplesUnsynced(companyId, ids);
  } catch {
    // The failure is only counted; the shadow is still marked, so the samples can go out from
    // there.
    db.sampleSqliteWriteFailures += 1;
  }
  const samples = listedSamples(db, ids, companyId);
  for (const sample of samples) Object.assign(sample, { synced: 0, synced_location: 0, updated_at: phoneTime.now() });
  if (samples.length > 0) await saveTable(db, 'location_samples');
  await db.pruneRetainedLocationSamples();
}
