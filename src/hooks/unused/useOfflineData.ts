export * from '../useOfflineData/useOfflineDailyLogs';
export * from '../useOfflineData/useOfflineProjects';
export * from '../useOfflineData/useOfflineTimeEntries';
export { useSyncStatus } from '../useSyncStatus';
