import { useEffect, useRef } from 'react';
import { appState } from '#platform/appState';
import { syncOfflinePacks, toOfflineSites } from '@/services/sites/offlineMapPacks';
import { useOfflineProjects } from '../useOfflineData/useOfflineProjects';

/** Keeps the maps of the worker's sites on the phone: when the sites change, and at each return to the application. */
export function useMapOfflineSync({ enabled = true }: { enabled?: boolean } = {}): void {
  const { geofencedProjects, isOnline } = useOfflineProjects({ enabled });
  const syncedFingerprint = useRef<string | null>(null);

  useEffect(() => {
    const sites = toOfflineSites(geofencedProjects);
    // No site may only mean that none has arrived yet: no pack is deleted for that.
    if (!enabled || !isOnline || sites.length === 0) return;
    const sync = () => void syncOfflinePacks(sites).catch(() => undefined);
    const fingerprint = sites
      .map(({ siteId }) => siteId)
      .sort()
      .join('|');
    if (fingerprint !== syncedFingerprint.current) {
      syncedFingerprint.current = fingerprint;
      sync();
    }
    return appState.subscribe((state) => {
      if (state === 'active') sync();
    });
  }, [enabled, isOnline, geofencedProjects]);
}
