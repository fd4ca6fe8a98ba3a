export { SyncStatusBanner } from './SyncStatusBanner';
export { SyncStatusBar } from './SyncStatusBar';
