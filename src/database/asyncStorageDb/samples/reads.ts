/*
 * Answers questions about stored location samples for the current company, from the SQLite ledger
 * when it is active and otherwise from the in-memory shadow list `db.locationSamplesCache`.
 * General reads go through `readSamples`, which pairs a ledger query with a selection that is
 * applied to either source, so both give the same shape and order. Reads of unsent samples go
 * through `readUnsynced`, where the ledger's rows are returned unfiltered and only the shadow
 * needs selecting. Failed ledger reads in both paths raise `db.sampleSqliteReadFallbacks` before
 * the shadow answers.
 */
import { MAX_LOCATION_SAMPLES } from '@/utils/syncConstants';
import { phoneTime } from '@/utils/time';
import type {
  LocationActivitySampleRow,
  LocationSampleStamp,
  OfflineV2Store,
  UnsyncedSampleScope,
} from '../../offlineV2';
import { canReadRawEvidence } from '../../offlineV2/rawEvidenceRetention';
import type { OfflineDatabase } from '../index';
import { getCurrentCompanyId } from '../scope';
import type { Flag, LocationSample } from '../types';
import { activityFlag, locationFlag } from './records';
import { activeSampleStore, findSampleStore } from './storageMode';

const MOST_SAMPLES_OF_A_PAGE = 200;

/**
 * One question in two forms: `ask` puts it to the ledger, `select` repeats its conditions in
 * memory. Both must describe the same samples, or the answer changes with the source.
 */
interface Reader {
  ask(store: OfflineV2Store, companyId: string): Promise<LocationActivitySampleRow[]>;
  /** Chooses and orders; the ledger's answer may be wider than the question, and the shadow always is. */
  select(samples: LocationSample[]): LocationSample[];
  /** Where the ledger may not have received everything yet, an empty answer of it proves nothing. */
  doubtsEmptyAnswer?: boolean;
}

/**
 * Oldest first; callers that want the newest first swap the arguments.
 */
const byTime = (one: LocationSample, other: LocationSample) => one.timestamp - other.timestamp;

/**
 * The filter builds a new array, so a `select` that sorts in place cannot reorder the shared
 * cache.
 */
function readShadow(db: OfflineDatabase, companyId: string, { select }: Pick<Reader, 'select'>): LocationSample[] {
  return select(
    db.locationSamplesCache.filter((sample) => sample.company_id === companyId && canReadRawEvidence(sample)),
  );
}

/**
 * An empty result from the ledger is final unless the reader doubts it; then the shadow is read
 * without counting a fallback. A throw from the query, the conversion or the selection is counted.
 */
async function readSamples(db: OfflineDatabase, companyId: string | null, reader: Reader): Promise<LocationSample[]> {
  if (!companyId) return [];
  const store = activeSampleStore(db);
  if (!store) return readShadow(db, companyId, reader);
  try {
    const rows = await reader.ask(store, companyId);
    if (rows.length > 0 || !reader.doubtsEmptyAnswer) {
      return reader.select(rows.map((row) => db.fromLocationActivitySampleRecord(row)));
    }
  } catch {
    db.sampleSqliteReadFallbacks += 1;
  }
  return readShadow(db, companyId, reader);
}

export function getLocationSamplesByWorker(
  db: OfflineDatabase,
  workerId: string,
  limit = 100,
): Promise<LocationSample[]> {
  const now = phoneTime.now();
  return readSamples(db, getCurrentCompanyId(), {
    // The retention window bounds the ledger query only, and `limit` is not passed on: `select`
    // cuts the list after sorting, so the newest samples are the ones kept.
    ask: (store, company) => store.getSamplesForSession(company, workerId, now - db.getSampleShadowRetentionMs(), now),
    select: (samples) =>
      samples
        .filter((sample) => sample.worker_id === workerId)
        .sort((one, other) => byTime(other, one))
        .slice(0, limit),
  });
}

export function getLocationSamplesByDateRange(
  db: OfflineDatabase,
  from: number,
  to: number,
  workerId?: string,
): Promise<LocationSample[]> {
  return readSamples(db, getCurrentCompanyId(), {
    ask: (store, company) => store.listSamplesInWindow(company, from, to, MAX_LOCATION_SAMPLES),
    // Both ends of the range are inclusive, and leaving out `workerId` keeps the samples of all
    // workers in the company.
    select: (samples) =>
      samples
        .filter(({ timestamp }) => timestamp >= from && timestamp <= to)
        .filter((sample) => !workerId || sample.worker_id === workerId)
        .sort(byTime),
  });
}

export function getLocationSamplesForTimeEntry(db: OfflineDatabase, timeEntryId: string): Promise<LocationSample[]> {
  return readSamples(db, getCurrentCompanyId(), {
    ask: (store, company) => store.getSamplesForTimeEntry(company, timeEntryId),
    select: (samples) => samples.filter((sample) => sample.time_entry_id === timeEntryId).sort(byTime),
    doubtsEmptyAnswer: true,
  });
}

export function getLocationSamplesForSession(
  db: OfflineDatabase,
  workerId: string,
  from: number,
  to: number,
): Promise<LocationSample[]> {
  return readSamples(db, getCurrentCompanyId(), {
    ask: (store, company) => store.getSamplesForSession(company, workerId, from, to),
    select: (samples) =>
      samples
        .filter(({ worker_id, timestamp }) => worker_id === workerId && timestamp >= from && timestamp <= to)
        .sort(byTime),
    doubtsEmptyAnswer: true,
  });
}

export async function getLatestSampleForWorker(db: OfflineDatabase, workerId: string): Promise<LocationSample | null> {
  const [latest] = await readSamples(db, getCurrentCompanyId(), {
    // The single row is wrapped in a list so that a missing sample looks like any other empty
    // answer and sends the read on to the shadow.
    async ask(store, company) {
      const sample = await store.getLatestSampleForWorker(company, workerId);
      return sample ? [sample] : [];
    },
    select: (samples) =>
      samples.filter((sample) => sample.worker_id === workerId).sort((one, other) => byTime(other, one)),
    doubtsEmptyAnswer: true,
  });
  return latest ?? null;
}

/**
 * Builds the shadow's counterpart of the ledger's paged query. `after` is a cursor made of time
 * and id: after time 50 and id 'a', the sample at 50 with id 'b' still comes, while 'a' itself and
 * anything earlier do not.
 */
function selectUnsynced(flagOf: (sample: LocationSample) => Flag, limit: number, page?: UnsyncedSampleScope) {
  const after = page?.after;
  // With a page the limit is made whole and kept between 1 and 200, so 0 gives 1, 12.9 gives 12
  // and 500 gives 200. Without a page it is used as given.
  const most = page ? Math.min(Math.max(Math.trunc(limit), 1), MOST_SAMPLES_OF_A_PAGE) : limit;
  // The sort must use the same time and id order as the cursor; with ties left in arbitrary order,
  // a page ending among equal timestamps would skip or repeat samples.
  return (samples: LocationSample[]) =>
    samples
      .filter((sample) => flagOf(sample) === 0)
      .filter((sample) => !page || sample.worker_id === page.workerId)
      .filter(
        ({ timestamp, id }) =>
          !after || timestamp > after.timestamp || (timestamp === after.timestamp && id > after.sampleId),
      )
      .sort((one, other) => byTime(one, other) || (one.id < other.id ? -1 : 1))
      .slice(0, most);
}

export function getUnsyncedLocationSamplesFromShadow(
  db: OfflineDatabase,
  limit: number,
  companyId: string,
  page?: UnsyncedSampleScope,
): LocationSample[] {
  return readShadow(db, companyId, { select: selectUnsynced(locationFlag, limit, page) });
}

export function getUnsyncedActivitySamplesFromShadow(
  db: OfflineDatabase,
  limit: number,
  companyId: string,
  page?: UnsyncedSampleScope,
): LocationSample[] {
  return readShadow(db, companyId, { select: selectUnsynced(activityFlag, limit, page) });
}

/**
 * Unlike `readSamples`, this always checks the shadow after an empty ledger answer, because an
 * unsent sample that is overlooked would not be uploaded.
 */
async function readUnsynced(
  db: OfflineDatabase,
  companyId: string | null,
  ask: Reader['ask'],
  fromShadow: (companyId: string) => LocationSample[],
): Promise<LocationSample[]> {
  if (!companyId) return [];
  const store = activeSampleStore(db);
  if (!store) return fromShadow(companyId);
  try {
    const rows = await ask(store, companyId);
    // Rows are passed on in the ledger's order, with no second filter or limit.
    if (rows.length > 0) return rows.map((row) => db.fromLocationActivitySampleRecord(row));
  } catch {
    db.sampleSqliteReadFallbacks += 1;
    return fromShadow(companyId);
  }
  const left = fromShadow(companyId);
  // An empty ledger is normal when everything was sent, so it counts as a fallback only if the
  // shadow does hold unsent samples.
  if (left.length > 0) db.sampleSqliteReadFallbacks += 1;
  return left;
}

export function getUnsyncedLocationSamples(
  db: OfflineDatabase,
  limit = 100,
  companyId?: string | null,
  page?: UnsyncedSampleScope,
): Promise<LocationSample[]> {
  return readUnsynced(
    db,
    getCurrentCompanyId(companyId),
    (store, company) => store.listUnsyncedLocationActivitySamples(company, limit, page),
    (company) => db.getUnsyncedLocationSamplesFromShadow(limit, company, page),
  );
}

export function getUnsyncedActivitySamples(
  db: OfflineDatabase,
  limit = 200,
  companyId?: string | null,
  page?: UnsyncedSampleScope,
): Promise<LocationSample[]> {
  return readUnsynced(
    db,
    getCurrentCompanyId(companyId),
    (store, company) => store.listUnsyncedActivitySnapshots(company, limit, page),
    (company) => db.getUnsyncedActivitySamplesFromShadow(limit, company, page),
  );
}

/** Of one worker, and without those whose retention has ended: nothing will ever send them. */
export async function countUnsyncedActivitySamples(
  db: OfflineDatabase,
  companyId: string,
  workerId: string,
): Promise<number> {
  const store = activeSampleStore(db);
  // A ledger error reaches the caller here; there is no fallback to the shadow.
  if (store) return store.countUnsyncedActivitySnapshots(companyId, workerId);
  // The cache length as limit means nothing is cut off, and without a page the cap of 200 does not
  // apply. The worker is therefore filtered afterwards.
  const unsent = db.getUnsyncedActivitySamplesFromShadow(db.locationSamplesCache.length, companyId);
  return unsent.filter((sample) => sample.worker_id === workerId).length;
}

export async function listLocationSampleStampsInRange(
  workerId: string,
  from: number,
  to: number,
): Promise<LocationSampleStamp[]> {
  const companyId = getCurrentCompanyId();
  if (!companyId) return [];
  try {
    // The `await` has to stay inside the `try`, or a rejected query would escape the `catch`. No
    // store, no answer and a failed query all give an empty list, without asking the shadow.
    return (await findSampleStore()?.listLocationSampleStampsInRange(companyId, workerId, from, to)) ?? [];
  } catch {
    return [];
  }
}

/** How many samples show each kind of activity. */
export async function getActivityBreakdown(
  db: OfflineDatabase,
  workerId: string,
  from: number,
  to: number,
): Promise<Record<string, number>> {
  const counts: Record<string, number> = {};
  for (const { activity_type } of await db.getLocationSamplesForSession(workerId, from, to)) {
    // Null and empty types share one bucket: two walking samples and one without a type give `{
    // walking: 2, unknown: 1 }`.
    const activity = activity_type || 'unknown';
    counts[activity] = (counts[activity] ?? 0) + 1;
  }
  return counts;
}

/** Of every company on this phone. */
export async function getLocationSampleCount(db: OfflineDatabase): Promise<{ total: number; unsynced: number }> {
  try {
    // Without an active store this is undefined, and the shadow is counted without recording a
    // fallback.
    const health = await activeSampleStore(db)?.getSampleStoreHealth();
    if (health) return { total: health.totalSamples, unsynced: health.unsyncedLocation };
  } catch {
    db.sampleSqliteReadFallbacks += 1;
  }
  // This counts the raw cache, without the company and retention filters of `readShadow`; unsynced
  // refers to the location flag alone.
  const shadow = db.locationSamplesCache;
  return { total: shadow.length, unsynced: shadow.filter((sample) => locationFlag(sample) === 0).length };
}
