/*
 * Reports how many sites have a map zone and how many bytes are downloaded, and lets the worker
 * start a sync by hand. The byte count is read when the hook is enabled and again after each sync
 * that succeeds.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import {
  getOfflinePackSummary,
  type OfflinePackSyncResult,
  syncOfflinePacks,
  toOfflineSites,
} from '@/services/sites/offlineMapPacks';
import { useOfflineProjects } from '../useOfflineData/useOfflineProjects';

export interface OfflineMapStatus {
  zones: number;
  /** Downloaded so far. */
  bytes: number;
  busy: boolean;
  refresh(): Promise<void>;
  /** Answers nothing while another runs, and after a failure. */
  resync(): Promise<OfflinePackSyncResult | undefined>;
}

/** How much of the map the phone keeps, and the worker's way to fetch it now. */
export function useOfflineMapStatus({ enabled = true }: { enabled?: boolean } = {}): OfflineMapStatus {
  const { geofencedProjects } = useOfflineProjects({ enabled });
  const [bytes, setBytes] = useState(0);
  const [busy, setBusy] = useState(false);
  // A ref changes at once, while the busy state shows only after a render; two quick taps would
  // both pass a check of that state.
  const isRunning = useRef(false);

  const refresh = useCallback(async () => setBytes((await getOfflinePackSummary()).bytes), []);
  useEffect(() => {
    if (enabled) void refresh();
  }, [enabled, refresh]);

  const resync = useCallback(async () => {
    if (isRunning.current) return undefined;
    isRunning.current = true;
    setBusy(true);
    try {
      const result = await syncOfflinePacks(toOfflineSites(geofencedProjects));
      // The size is read before the result is returned, so bytes are up to date when the caller
      // resumes. A failure of this read also ends in undefined.
      await refresh();
      return result;
    } catch {
      return undefined;
    } finally {
      // Released on failure too, or no later sync could start.
      isRunning.current = false;
      setBusy(false);
    }
  }, [geofencedProjects, refresh]);

  return { zones: geofencedProjects.length, bytes, busy, refresh, resync };
}
