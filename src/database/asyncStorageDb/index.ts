import type { SampleDbRoot } from '@/config/featureFlags';
import { createChain, createKeyedChain, singleFlight } from '@/utils/async';
import type { TimerHandle } from '@/utils/time';
import * as cleanup from './cleanup';
import * as criticalBackup from './criticalBackup';
import { generateId } from './localId';
import { activitySegmentService, findOfflineDbPartner } from './partners';
import * as readOnlyMode from './readOnlyMode';
import * as acknowledgements from './samples/acknowledgements';
import * as maintenance from './samples/maintenance';
import * as reads from './samples/reads';
import { fromLocationActivitySampleRecord, toLocationActivitySampleRecord } from './samples/records';
import * as retirement from './samples/retirement';
import * as shadow from './samples/shadow';
import * as storageMode from './samples/storageMode';
import * as writes from './samples/writes';
import * as serverRecords from './serverRecords';
import * as startup from './startup';
import * as storedTables from './storedTables';
import * as syncQueue from './syncQueue';
import { TABLE_NAMES, type TableName, type TableRow } from './tables';
import * as timeEntries from './timeEntries';
import type {
  LocationSample,
  OfflineDailyLog,
  OfflineProject,
  OfflineTimeEntry,
  OfflineWorker,
  SyncQueueItem,
} from './types';

export { getFileSystemModule, type RestoredRows } from './criticalBackup';
export {
  type ActivitySegmentPage,
  type ActivitySegmentPageRequest,
  type ActivitySegmentService,
  type ActivitySegmentSyncResult,
  type OfflineDbPartners,
  registerOfflineDbPartners,
  replaceOfflineDbPartners,
} from './partners';
export type { ReadOnlyListener } from './readOnlyMode';
export { buildLocationActivitySampleKey } from './samples/records';
export type { SampleStorageMode, SampleStoreHealthReport } from './samples/storageMode';
export { getCurrentCompanyId } from './scope';
export { checkAndMigrateStorage } from './startup';
export type { NewTimeEntry } from './timeEntries';
export type * from './types';

type Operation<Args extends unknown[], Answer> = (db: OfflineDatabase, ...args: Args) => Answer;

/**
 * The older store of the application: whole tables in memory, each of them one value of the key-value store, and the
 * door to the samples of the attendance ledger.
 *
 * Each line names an operation; the module it comes from holds its group.
 */
export class OfflineDatabase {
  initialized = false;
  /** The last id given to an item of the sync queue. */
  syncQueueIdCounter = 0;
  idCounter = 0;
  /** Runs what reads or writes a key behind everything that was asked of that key before. */
  readonly writeQueues = createKeyedChain();
  projectsCache: OfflineProject[] = [];
  workersCache: OfflineWorker[] = [];
  timeEntriesCache: OfflineTimeEntry[] = [];
  dailyLogsCache: OfflineDailyLog[] = [];
  syncQueueCache: SyncQueueItem[] = [];
  locationSamplesCache: LocationSample[] = [];
  /** Tables of which storage may hold more than memory: they are read before they are written. */
  readonly unreadTables = new Set(TABLE_NAMES);
  /** What an unread table was given of the backup file, as it was then. */
  readonly backupRows = new Map<TableName, Map<TableRow['id'], TableRow>>();
  /** Keys whose stored value cannot be parsed. */
  readonly corruptKeys = new Set<string>();
  sampleRoot: SampleDbRoot = 'async';
  sampleStorageMode: storageMode.SampleStorageMode = 'memory_fallback';
  sampleShadowDisabledReason: string | null = null;
  sampleLastSqliteFullAt: number | null = null;
  sampleSqliteWriteFailures = 0;
  sampleSqliteReadFallbacks = 0;
  sampleShadowRepairRuns = 0;
  sampleLastRecoveryAction: string | null = null;
  sampleLastReconcileAt: number | null = null;
  sampleLastReconcileError: string | null = null;
  sampleLastStorageFailure: string | null = null;
  sampleReconcileInFlight: Promise<void> | null = null;
  /** The start found no tables. Stays set while the process lives. */
  dataLossRisk = false;
  readOnlyMode = false;
  /** What was accepted and has not reached storage yet. */
  readonly memoryBuffer = new Map<string, readOnlyMode.BufferedRecord>();
  memoryBufferRetryInterval: TimerHandle | null = null;
  readonly readOnlySubscribers = new Set<readOnlyMode.ReadOnlyListener>();
  readonly sampleAcknowledgementQueue = createChain();

  private bind<Args extends unknown[], Answer>(operation: Operation<Args, Answer>): (...args: Args) => Answer {
    return (...args) => operation(this, ...args);
  }

  // Whether storage answers
  readonly getReadOnlyMode = () => this.readOnlyMode;
  readonly subscribeReadOnlyMode = this.bind(readOnlyMode.subscribeReadOnlyMode);
  readonly notifyReadOnlySubscribers = this.bind(readOnlyMode.notifyReadOnlySubscribers);

  // Where samples are kept, and for how long
  readonly determineInitialSampleStorageMode = this.bind(storageMode.determineInitialSampleStorageMode);
  readonly isSampleShadowPersistenceEnabled = this.bind(storageMode.isSampleShadowPersistenceEnabled);
  readonly shouldLoadShadowSamplesOnBoot = this.bind(storageMode.shouldLoadShadowSamplesOnBoot);
  readonly estimateSampleShadowBytes = this.bind(storageMode.estimateSampleShadowBytes);
  readonly setSampleStorageMode = this.bind(storageMode.setSampleStorageMode);
  readonly purgeLegacySampleShadowData = this.bind(storageMode.purgeLegacySampleShadowData);
  readonly maybeHealLegacySampleShadowData = this.bind(maintenance.maybeHealLegacySampleShadowData);
  readonly handleSampleShadowStorageFailure = this.bind(storageMode.handleSampleShadowStorageFailure);
  readonly resolveSampleRootMode = storageMode.resolveSampleRootMode;
  readonly isSQLiteSampleRootActive = () => this.sampleRoot === 'sqlite';
  readonly getSampleShadowRetentionMs = storageMode.getSampleShadowRetentionMs;
  readonly toLocationActivitySampleRecord = toLocationActivitySampleRecord;
  readonly fromLocationActivitySampleRecord = fromLocationActivitySampleRecord;
  readonly runOneTimeSampleMigrationIfNeeded = this.bind(maintenance.runOneTimeSampleMigrationIfNeeded);
  readonly retireRawSample = this.bind(retirement.retireRawSample);
  readonly sanitizeRawStorage = this.bind(retirement.sanitizeRawStorage);
  readonly sanitizeRawStorageJson = this.bind(retirement.sanitizeRawStorageJson);
  readonly runShadowRetentionCleanup = this.bind(maintenance.runShadowRetentionCleanup);
  readonly pruneRetainedLocationSamples = this.bind(maintenance.pruneRetainedLocationSamples);
  readonly reconcileSampleStoresInternal = this.bind(maintenance.reconcileSampleStoresInternal);
  readonly reconcileSampleStores = this.bind(maintenance.reconcileSampleStores);

  // The tables and their storage
  readonly initialize = singleFlight(() => startup.initialize(this));
  readonly invalidateCache = this.bind(cleanup.invalidateCache);
  readonly refreshAllCaches = () => this.invalidateCache();
  readonly loadFromStorage = <T>(key: string, fallback: T): Promise<T> =>
    storedTables.loadFromStorage(this, key, fallback);
  readonly saveToStorage = this.bind(storedTables.saveToStorage);
  readonly _doSaveToStorage = this.bind(storedTables._doSaveToStorage);
  readonly generateId = this.bind(generateId);

  // What the server sent
  readonly insertProject = this.bind(serverRecords.insertProject);
  readonly getProjects = this.bind(serverRecords.getProjects);
  readonly getProjectById = this.bind(serverRecords.getProjectById);
  readonly getGeofencedProjects = this.bind(serverRecords.getGeofencedProjects);
  readonly bulkUpsertProjects = this.bind(serverRecords.bulkUpsertProjects);
  readonly insertWorker = this.bind(serverRecords.insertWorker);
  readonly getWorkers = this.bind(serverRecords.getWorkers);
  readonly getActiveWorkers = this.bind(serverRecords.getActiveWorkers);
  readonly bulkUpsertWorkers = this.bind(serverRecords.bulkUpsertWorkers);
  readonly removeStaleProjects = this.bind(serverRecords.removeStaleProjects);
  readonly removeStaleWorkers = this.bind(serverRecords.removeStaleWorkers);

  // Time entries
  readonly insertTimeEntry = this.bind(timeEntries.insertTimeEntry);
  readonly getTimeEntriesByWorker = this.bind(timeEntries.getTimeEntriesByWorker);
  readonly getTimeEntriesByDate = this.bind(timeEntries.getTimeEntriesByDate);
  readonly getTodayEntry = this.bind(timeEntries.getTodayEntry);
  readonly getTimeEntryById = this.bind(timeEntries.getTimeEntryById);
  readonly getOpenTimeEntries = this.bind(timeEntries.getOpenTimeEntries);
  readonly getUnsyncedTimeEntries = this.bind(timeEntries.getUnsyncedTimeEntries);
  readonly markTimeEntrySynced = this.bind(timeEntries.markTimeEntrySynced);

  // The queue of changes for the server, and the daily logs
  readonly removeSyncQueueItem = this.bind(syncQueue.removeSyncQueueItem);
  readonly removeSyncQueueItems = this.bind(syncQueue.removeSyncQueueItems);
  readonly getSyncQueueDebug = this.bind(syncQueue.getSyncQueueDebug);
  readonly insertDailyLog = this.bind(serverRecords.insertDailyLog);
  readonly getDailyLogs = this.bind(serverRecords.getDailyLogs);
  readonly getRecentDailyLogs = this.bind(serverRecords.getRecentDailyLogs);
  readonly queueSyncOperation = this.bind(syncQueue.queueSyncOperation);
  readonly getPendingSyncItems = this.bind(syncQueue.getPendingSyncItems);
  readonly getHighRetryItems = this.bind(syncQueue.getHighRetryItems);
  readonly recoverProcessingItems = this.bind(syncQueue.recoverProcessingItems);
  readonly forceResetProcessingItems = this.bind(syncQueue.forceResetProcessingItems);
  readonly markSyncItemProcessing = this.bind(syncQueue.markSyncItemProcessing);
  readonly markSyncItemComplete = this.bind(syncQueue.markSyncItemComplete);
  readonly markSyncItemFailed = this.bind(syncQueue.markSyncItemFailed);
  readonly getSyncQueueCount = this.bind(syncQueue.getSyncQueueCount);
  readonly getFailedSyncItems = this.bind(syncQueue.getFailedSyncItems);
  readonly clearSyncQueue = this.bind(syncQueue.clearSyncQueue);
  readonly clearFailedSyncItems = this.bind(syncQueue.clearFailedSyncItems);

  // Location and activity samples
  readonly isSameLocationBucket = shadow.isSameLocationBucket;
  readonly isGeofenceBoundaryCriticalSample = shadow.isGeofenceBoundaryCriticalSample;
  readonly collapseDuplicateLocationSample = shadow.collapseDuplicateLocationSample;
  readonly insertLocationSampleIntoShadow = this.bind(shadow.insertLocationSampleIntoShadow);
  readonly getUnsyncedLocationSamplesFromShadow = this.bind(reads.getUnsyncedLocationSamplesFromShadow);
  readonly getUnsyncedActivitySamplesFromShadow = this.bind(reads.getUnsyncedActivitySamplesFromShadow);
  readonly insertLocationSample = this.bind(writes.insertLocationSample);
  readonly insertLocationSampleDurably = this.bind(writes.insertLocationSampleDurably);
  readonly getLocationSamplesByWorker = this.bind(reads.getLocationSamplesByWorker);
  readonly getLocationSamplesByDateRange = this.bind(reads.getLocationSamplesByDateRange);
  readonly countUnsyncedActivitySamples = this.bind(reads.countUnsyncedActivitySamples);
  readonly getUnsyncedLocationSamples = this.bind(reads.getUnsyncedLocationSamples);
  readonly serializeSampleAcknowledgement = this.sampleAcknowledgementQueue;
  readonly markLocationSamplesSynced = this.bind(acknowledgements.markLocationSamplesSynced);
  readonly markLocationSamplesUnsynced = this.bind(acknowledgements.markLocationSamplesUnsynced);
  readonly listLocationSampleStampsInRange = reads.listLocationSampleStampsInRange;
  readonly getUnsyncedActivitySamples = this.bind(reads.getUnsyncedActivitySamples);
  readonly markActivitySamplesSynced = this.bind(acknowledgements.markActivitySamplesSynced);
  readonly getLocationSampleCount = this.bind(reads.getLocationSampleCount);
  readonly getSampleStoreHealth = this.bind(storageMode.getSampleStoreHealth);
  readonly clearLocationSamples = this.bind(writes.clearLocationSamples);
  readonly backfillTimeEntryId = this.bind(writes.backfillTimeEntryId);
  readonly getLocationSamplesForTimeEntry = this.bind(reads.getLocationSamplesForTimeEntry);
  readonly getLatestSampleForWorker = this.bind(reads.getLatestSampleForWorker);
  readonly getLocationSamplesForSession = this.bind(reads.getLocationSamplesForSession);
  readonly getActivityBreakdown = this.bind(reads.getActivityBreakdown);

  // Activity segments, which have a service of their own
  readonly getUnsyncedActivitySegments = async () =>
    (await findOfflineDbPartner('activitySegmentService')?.getUnsyncedSegments()) ?? [];
  readonly getUnsyncedActivitySegmentsPage: ActivitySegments['getUnsyncedSegmentsPage'] = async (request) =>
    activitySegmentService().getUnsyncedSegmentsPage(request);
  readonly isActivitySegmentPageCurrent = (revision: number) =>
    activitySegmentService().isPendingSegmentPageCurrent(revision);
  readonly markActivitySegmentsSynced = async (ids: string[]) => activitySegmentService().markSegmentsSynced(ids);
  readonly markActivitySegmentsSyncResult: ActivitySegments['markSegmentsSyncResult'] = async (ids, result) =>
    activitySegmentService().markSegmentsSyncResult(ids, result);

  // The end of a worker's session, and what survives a silent store
  readonly clearAllData = this.bind(cleanup.clearAllData);
  readonly clearAllDataWhenSent = this.bind(cleanup.clearAllDataWhenSent);
  readonly purgeWorkers = this.bind(cleanup.purgeWorkers);
  readonly close = this.bind(cleanup.close);
  readonly exportCriticalDataBackup = this.bind(criticalBackup.exportCriticalDataBackup);
  readonly importCriticalDataBackup = this.bind(criticalBackup.importCriticalDataBackup);
  readonly bufferInMemory = this.bind(readOnlyMode.bufferInMemory);
  readonly flushMemoryBuffer = singleFlight(() => readOnlyMode.flushMemoryBuffer(this));
  readonly startMemoryBufferRetry = this.bind(readOnlyMode.startMemoryBufferRetry);
  readonly stopMemoryBufferRetry = this.bind(readOnlyMode.stopMemoryBufferRetry);
}

type ActivitySegments = ReturnType<typeof activitySegmentService>;

export const offlineDb = new OfflineDatabase();
export default offlineDb;
