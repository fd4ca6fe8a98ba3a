export { useBackgroundLocation, useLocation, useLocationHistory } from './unused/useLocation';
export { useSyncStatus } from './useSyncStatus';
