export { useSyncStatus } from '../useSyncStatus';
export * from './useOfflineDailyLogs';
export * from './useOfflineProjects';
export * from './useOfflineTimeEntries';
