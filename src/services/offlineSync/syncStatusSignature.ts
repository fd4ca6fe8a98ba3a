/*
 * Reduces a sync status to the fields that a screen shows and turns them into one string, so that
 * two states can be compared by value. A table gives each shown field a reading that maps absent
 * or unusable values to a default; the budget has a table of its own, read through the same
 * function.
 */
import { finiteOrNull, isRecord, type PlainRecord } from '@/utils/plainData';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import type { OfflineCapacityBudget, SyncStatus } from './offlineSyncService';

type Reading = (value: unknown) => unknown;
/**
 * Fields are optional here, so the compiler does not ask for a reading of a new status field.
 * Without one, its changes go unseen.
 */
type ReadingsOf<Shown> = { readonly [Field in keyof Shown]?: Reading };

const count: Reading = (value) => finiteOrNull(value) ?? 0;
const valueOrNull: Reading = (value) => value ?? null;

/** What a screen can show of the depth of the backlog. Its time and ages change at every recount. */
const BUDGET = {
  outboxDepth: count,
  legacyDepth: count,
  offlineV2Depth: count,
  expiredAuthDepth: count,
  offlineV2DeadLetterDepth: count,
  offlineV2NeedsReviewDepth: count,
  retryHeat: count,
  highRetryCount: count,
  warningLevel: (level) => level ?? 'ok',
  // Sorted in a copy, because sort() would reorder the array in the status itself. The codes b, a
  // and a, b then read the same.
  warningCodes: (codes) => (Array.isArray(codes) ? [...codes].sort() : []),
} satisfies ReadingsOf<OfflineCapacityBudget>;

const STATUS = {
  isSyncing: Boolean,
  isOnline: Boolean,
  lastSyncAt: finiteOrNull,
  pendingCount: count,
  failedCount: count,
  batteryLevel: finiteOrNull,
  isLowBatteryMode: Boolean,
  lastError: valueOrNull,
  activitySamplesPending: count,
  expiredTokenQueueCount: count,
  criticalPendingCount: count,
  offlineV2DeadLetterCount: count,
  offlineV2NeedsReviewCount: count,
  waitingForUpdateCount: count,
  attendanceReviewCount: count,
  heartbeatIntervalSeconds: finiteOrNull,
  heartbeatReason: valueOrNull,
  heartbeatReasonCode: valueOrNull,
  heartbeatCadenceClass: valueOrNull,
  heartbeatNetworkClass: valueOrNull,
  offlineCapacityBudget: (budget) => (isRecord(budget) ? read(BUDGET, budget) : null),
} satisfies ReadingsOf<SyncStatus>;

/**
 * Walks the table and not the source: fields without a reading drop out, and a missing field still
 * gets its default.
 */
function read(readings: Readonly<Record<string, Reading>>, from: PlainRecord): PlainRecord {
  return Object.fromEntries(Object.entries(readings).map(([field, reading]) => [field, reading(from[field])]));
}

/** The same for two states of the synchronisation that look the same on every screen. */
export function buildSyncStatusRenderSignature(status?: Partial<SyncStatus> | null): string {
  return status ? buildStableSnapshotSignature(read(STATUS, { ...status })) : 'null';
}

export function didSyncStatusRenderStateChange(
  previous?: Partial<SyncStatus> | null,
  next?: Partial<SyncStatus> | null,
): boolean {
  return buildSyncStatusRenderSignature(previous) !== buildSyncStatusRenderSignature(next);
}
