export { useBackgroundLocation, useLocation, useLocationHistory } from './useLocation';
export { useSyncStatus } from './useSyncStatus';
