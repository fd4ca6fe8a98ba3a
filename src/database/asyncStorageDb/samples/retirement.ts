/*
 * Removes the raw values of samples whose retention has ended, both in the shadow list and in its
 * stored copies. Rows already marked as retired are first collected by identity; each row is then
 * replaced by its retired twin, or cleared if it has expired itself. Unchanged rows keep their
 * object identity throughout, which is how `retireText` tells whether text must be rewritten.
 */
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { RETIRED_BY_AGE, retireRawEnvelope } from '@/utils/rawRetention';
import type { LimitedStorage } from '../../limitedStorage';
import { getRawRetentionClock, isRawEvidenceExpired, SAMPLE_RAW_NULLS } from '../../offlineV2/rawEvidenceRetention';
import type { StoredCopies } from '../chooseCopy';
import type { OfflineDatabase } from '../index';
import { companionsOf, SAMPLES_KEY } from '../tables';
import type { LocationSample } from '../types';

const WITHOUT_RAW_VALUES = Object.fromEntries(SAMPLE_RAW_NULLS.map((field) => [field, null]));

type RetiredSamples = Map<string, LocationSample>;

/**
 * Serialising the parts as an array keeps their borders distinct, whatever characters they
 * contain. The id stands in only when the key is missing or empty.
 */
function identityOf({ company_id, worker_id, sample_key, id }: LocationSample): string {
  return JSON.stringify([company_id, worker_id, sample_key || id]);
}

function clearExpired(sample: LocationSample): LocationSample {
  if (!isRawEvidenceExpired(sample)) return sample;
  // The mark alone is not enough: a row marked as retired that still has a latitude is cleared
  // again. The loose comparison also accepts fields that are absent.
  const isCleared = sample.rawRetiredReason === RETIRED_BY_AGE && SAMPLE_RAW_NULLS.every((f) => sample[f] == null);
  if (isCleared) return sample;
  // The nulls are spread last so that neither the sample nor its new envelope can put a raw value
  // back.
  return { ...sample, ...retireRawEnvelope(sample, getRawRetentionClock()), ...WITHOUT_RAW_VALUES };
}

/**
 * Gathers only rows that carry the mark; those that have merely expired are left to `clearExpired`
 * in `retire`. If an identity occurs twice, the later row wins.
 */
function collectRetired(lists: readonly (readonly unknown[])[]): RetiredSamples {
  const retired: RetiredSamples = new Map();
  for (const row of lists.flat() as LocationSample[]) {
    if (isRecord(row) && row.rawRetiredReason === RETIRED_BY_AGE) retired.set(identityOf(row), clearExpired(row));
  }
  return retired;
}

/** A sample that was retired once stays retired, whatever copy of it turns up. */
function retire(sample: LocationSample, retired: RetiredSamples): LocationSample {
  return retired.get(identityOf(sample)) ?? clearExpired(sample);
}

/**
 * Entries that are not records stay in place, so indexes still match the input, as `retireText`
 * requires.
 */
function retireList(list: readonly unknown[], retired: RetiredSamples): unknown[] {
  return list.map((row) => (isRecord(row) ? retire(row as unknown as LocationSample, retired) : row));
}

function retireText(text: string, list: readonly unknown[], retired: RetiredSamples): string {
  const next = retireList(list, retired);
  // `list` must be the parsed form of `text`. Returning the same text when no row changed lets
  // callers skip a write.
  return next.every((row, index) => row === list[index]) ? text : JSON.stringify(next);
}

export function retireRawSample(db: OfflineDatabase, sample: LocationSample): LocationSample {
  return retire(sample, collectRetired([db.locationSamplesCache]));
}

/**
 * Returns a new list and leaves the cache as it is; storing the result is up to the caller.
 */
export function retireShadow(db: OfflineDatabase): LocationSample[] {
  return retireList(db.locationSamplesCache, collectRetired([db.locationSamplesCache])) as LocationSample[];
}

export function sanitizeRawStorage(db: OfflineDatabase, key: string, value: unknown): unknown {
  if (key !== SAMPLES_KEY || !Array.isArray(value)) return value;
  return retireList(value, collectRetired([db.locationSamplesCache]));
}

export function sanitizeRawStorageJson(db: OfflineDatabase, key: string, text: string): string {
  if (key !== SAMPLES_KEY) return text;
  // Text that is not valid JSON throws to the caller here.
  const list: unknown = JSON.parse(text);
  return Array.isArray(list) ? retireText(text, list, collectRetired([db.locationSamplesCache])) : text;
}

/** No copy that a later recovery might use keeps the raw values of a sample that is retired in another one. */
export async function harmonizeRetiredSamples(storage: LimitedStorage, copies: StoredCopies): Promise<StoredCopies> {
  const [temp, backup] = companionsOf(SAMPLES_KEY);
  const keys = { main: SAMPLES_KEY, temp, backup };
  const names = ['main', 'temp', 'backup'] as const;
  const lists = names.map((name) => {
    // A missing or unreadable copy counts as an empty list, so it contributes no retired rows and
    // does not stop the others.
    const list: unknown = attempt(() => JSON.parse(copies[name] ?? ''));
    return Array.isArray(list) ? list : [];
  });
  // All three copies are read before any is rewritten, so a mark found only in the backup also
  // clears the main list.
  const retired = collectRetired(lists);
  const harmonized = { ...copies };
  for (const [index, name] of names.entries()) {
    const text = copies[name];
    // A missing copy stays missing. An unreadable one has an empty list, for which `retireText`
    // returns the text unchanged.
    if (text === null) continue;
    const next = retireText(text, lists[index], retired);
    if (next === text) continue;
    harmonized[name] = next;
    // A failed write is swallowed, yet the returned copies are already cleared, so the caller
    // continues with the retired rows.
    await storage.setItem(keys[name], next).catch(() => undefined);
  }
  return harmonized;
}
