/*
 * Decides whether location samples live in the SQLite ledger, in the key-value shadow list or only
 * in memory, and reports on that state. Feature flags give the starting mode; storage failures
 * change it later through the mode, counters and last-error fields kept on `db`. When storage is
 * full, the shadow is given up if the ledger is the root, and otherwise the mode falls back to
 * memory. The health report gathers these fields with counts from the shadow list and the ledger's
 * own figures.
 */
import { keyValue } from '#platform/keyValue';
import {
  getSampleDbRootPreference,
  getSampleShadowRetentionHours,
  isSampleShadowEnabled,
  isSampleSqliteRootEnabled,
  type SampleDbRoot,
} from '@/config/featureFlags';
import { errorText } from '@/utils/errorText';
import { phoneTime } from '@/utils/time';
import { findOfflineV2Store } from '../../findLedger';
import type { OfflineV2Store, SampleStoreHealth } from '../../offlineV2';
import type { OfflineDatabase } from '../index';
import { companionsOf, replaceRows, SAMPLES_KEY } from '../tables';
import { activityFlag, locationFlag } from './records';

export type SampleStorageMode = 'sqlite_only' | 'shadow_enabled' | 'memory_fallback' | 'shadow_disabled_sqlite_full';

export interface SampleStoreHealthReport {
  root: SampleDbRoot;
  preferredRoot: SampleDbRoot;
  sampleStorageMode: SampleStorageMode;
  shadowEnabled: boolean;
  shadowPersistenceActive: boolean;
  shadowDisabledReason: string | null;
  shadowRetentionHours: number;
  shadowEstimatedBytes: number;
  lastSqliteFullAt: number | null;
  sqliteWriteFailures: number;
  sqliteReadFallbacks: number;
  shadowRepairRuns: number;
  lastRecoveryAction: string | null;
  lastReconcileAt: number | null;
  lastReconcileError: string | null;
  lastStorageFailure: string | null;
  shadow: { total: number; unsyncedLocation: number; unsyncedActivity: number; pendingBackfill: number };
  sqlite: SampleStoreHealth | null;
}

const HOUR_MS = 3_600_000;
/**
 * Compared with lower-cased error text, so each entry has to be in lower case.
 */
const FULL_STORAGE = ['sqlite_full', 'database or disk is full', 'disk is full', 'code 13'];

/** Written by earlier versions; only removed here. */
const OVERFLOW_KEY = '@activity_overflow_samples';

/** Null while the ledger is switched off for samples, or when this phone cannot load it. */
export function findSampleStore(): OfflineV2Store | null {
  return isSampleSqliteRootEnabled() ? findOfflineV2Store() : null;
}

/** The ledger, while it is the store of record for samples. */
export function activeSampleStore(db: OfflineDatabase): OfflineV2Store | null {
  // Two conditions must hold: `db` treats SQLite as the sample root, and the ledger can be found.
  // Callers get null when either fails.
  return db.isSQLiteSampleRootActive() ? findSampleStore() : null;
}

/**
 * The shadow flag is asked first, so 'shadow_enabled' is also the answer while SQLite is the root.
 */
export function determineInitialSampleStorageMode(db: OfflineDatabase): SampleStorageMode {
  if (isSampleShadowEnabled()) return 'shadow_enabled';
  return db.isSQLiteSampleRootActive() ? 'sqlite_only' : 'memory_fallback';
}

export function isSampleShadowPersistenceEnabled(db: OfflineDatabase): boolean {
  // Only the full-storage mode overrides the flag. In 'memory_fallback' the shadow may still be
  // written when the flag is on.
  return isSampleShadowEnabled() && db.sampleStorageMode !== 'shadow_disabled_sqlite_full';
}

export function shouldLoadShadowSamplesOnBoot(db: OfflineDatabase): boolean {
  // Loading is skipped only when SQLite is the root and the shadow is not being written. Without
  // that root the rows are loaded even if the shadow flag is off.
  return !db.isSQLiteSampleRootActive() || db.isSampleShadowPersistenceEnabled();
}

export function estimateSampleShadowBytes(db: OfflineDatabase): number {
  try {
    // Counts UTF-16 units of the JSON text, so text outside ASCII can take more bytes than
    // reported. A 0 can also mean that serialising failed; an empty list gives 2.
    return JSON.stringify(db.locationSamplesCache).length;
  } catch {
    return 0;
  }
}

export function setSampleStorageMode(db: OfflineDatabase, mode: SampleStorageMode, reason?: string): void {
  db.sampleStorageMode = mode;
  // A blank reason counts as none. Without a reason, only the two healthy modes clear the old one:
  // a plain change to 'memory_fallback' after 'sqlite_full' leaves 'sqlite_full' in place.
  if (reason?.trim()) db.sampleShadowDisabledReason = reason.trim();
  else if (mode === 'shadow_enabled' || mode === 'sqlite_only') db.sampleShadowDisabledReason = null;
}

/** Samples that only the shadow holds go on waiting in memory for the ledger. */
export async function purgeLegacySampleShadowData(db: OfflineDatabase, recoveryAction: string): Promise<void> {
  // This has to come before the list is emptied, since the list may hold the only copy of a sample
  // that waits for the ledger.
  for (const sample of db.locationSamplesCache) {
    if (sample.pending_sqlite_backfill === 1) db.bufferInMemory(`location_sample_${sample.id}`, sample);
  }
  replaceRows(db.locationSamplesCache, []);
  // The stored rows are being given up, so the table no longer counts as unread.
  db.unreadTables.delete('location_samples');
  try {
    // The rows, their companion keys and the old overflow key go in one call. A failure is noted
    // and not thrown, and the recovery action is recorded either way.
    await keyValue.multiRemove([SAMPLES_KEY, ...companionsOf(SAMPLES_KEY), OVERFLOW_KEY]);
  } catch (error) {
    db.sampleLastStorageFailure = errorText(error);
  }
  db.sampleLastRecoveryAction = recoveryAction;
}

export async function handleSampleShadowStorageFailure(
  db: OfflineDatabase,
  error: unknown,
  action: string,
): Promise<void> {
  // Each failure is noted, but only one that reads like full storage goes on to change the mode.
  db.sampleLastStorageFailure = errorText(error);
  // The error's name is searched too, because the sign may stand there and not in the message.
  // Anything that is not an Error is turned into text first.
  const text = (error instanceof Error ? `${error.name} ${error.message}` : String(error)).toLowerCase();
  if (!FULL_STORAGE.some((sign) => text.includes(sign))) return;
  db.sampleLastSqliteFullAt = phoneTime.now();
  if (db.isSQLiteSampleRootActive()) {
    // The mode changes before the purge, so shadow writes are already off while the stored rows
    // are being removed.
    db.setSampleStorageMode('shadow_disabled_sqlite_full', 'sqlite_full');
    await db.purgeLegacySampleShadowData('shadow_disabled_after_sqlite_full');
  } else {
    // Without the ledger the list is left as it is, because no other store holds these samples.
    // The caller's `action` is recorded only on this path.
    db.setSampleStorageMode('memory_fallback', 'sqlite_full');
    db.sampleLastRecoveryAction = action;
  }
}

/**
 * Reads the flag alone, whereas `db.sampleRoot` can be set to 'async' while the flag is still on.
 */
export function resolveSampleRootMode(): SampleDbRoot {
  return isSampleSqliteRootEnabled() ? 'sqlite' : 'async';
}

export function getSampleShadowRetentionMs(): number {
  return getSampleShadowRetentionHours() * HOUR_MS;
}

export async function getSampleStoreHealth(db: OfflineDatabase): Promise<SampleStoreHealthReport> {
  // Stays null both without an active ledger and when its query fails; only the failure raises the
  // fallback counter, in time for the report below.
  let sqlite: SampleStoreHealth | null = null;
  try {
    sqlite = (await activeSampleStore(db)?.getSampleStoreHealth()) ?? null;
  } catch {
    db.sampleSqliteReadFallbacks += 1;
  }
  // One sample can be in several of the counts below, so they do not add up to the total.
  const shadow = db.locationSamplesCache;
  return {
    root: db.sampleRoot,
    preferredRoot: getSampleDbRootPreference(),
    sampleStorageMode: db.sampleStorageMode,
    shadowEnabled: isSampleShadowEnabled(),
    shadowPersistenceActive: db.isSampleShadowPersistenceEnabled(),
    shadowDisabledReason: db.sampleShadowDisabledReason,
    shadowRetentionHours: getSampleShadowRetentionHours(),
    shadowEstimatedBytes: db.estimateSampleShadowBytes(),
    lastSqliteFullAt: db.sampleLastSqliteFullAt,
    sqliteWriteFailures: db.sampleSqliteWriteFailures,
    sqliteReadFallbacks: db.sampleSqliteReadFallbacks,
    shadowRepairRuns: db.sampleShadowRepairRuns,
    lastRecoveryAction: db.sampleLastRecoveryAction,
    lastReconcileAt: db.sampleLastReconcileAt,
    lastReconcileError: db.sampleLastReconcileError,
    lastStorageFailure: db.sampleLastStorageFailure,
    shadow: {
      total: shadow.length,
      unsyncedLocation: shadow.filter((sample) => locationFlag(sample) === 0).length,
      unsyncedActivity: shadow.filter((sample) => activityFlag(sample) === 0).length,
      pendingBackfill: shadow.filter((sample) => sample.pending_sqlite_backfill === 1).length,
    },
    sqlite,
  };
}
