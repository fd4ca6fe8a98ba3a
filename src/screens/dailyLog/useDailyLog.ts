import { useState } from 'react';
import { useKeptSites } from '@/hooks/sites/useKeptSites';
import { useCurrentShiftProjectId } from '@/hooks/useCurrentShiftProjectId';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useOfflineDailyLogs } from '@/hooks/useOfflineData/useOfflineDailyLogs';
import { useHasToken } from '@/hooks/useSessionOwner';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { hapticService } from '@/services/feedback';
import { isSameOwner } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';
import { type JournalLocation, viewedLocation } from './journalRules';

export type DailyLogState = ReturnType<typeof useDailyLog>;

export function useDailyLog() {
  const { session: owner } = useWorkerSession();
  const { locations, isListWhole } = useLocations(owner);
  const [tappedId, selectLocation] = useState<string | null>(null);
  const projectId = viewedLocation(locations, tappedId, useCurrentShiftProjectId());
  const logs = useOfflineDailyLogs({ projectId });
  const [isRefreshing, setRefreshing] = useState(false);
  const [hasRefreshFailed, setRefreshFailed] = useState(false);

  async function refresh(): Promise<void> {
    hapticService.light();
    setRefreshing(true);
    setRefreshFailed(
      await logs.refresh().then(
        () => false,
        () => true,
      ),
    );
    setRefreshing(false);
  }

  return {
    ...logs,
    owner,
    locations,
    /** No location is missing from the list for another reason than that the worker is no longer assigned to it. */
    isAuthoritative: isListWhole && logs.isOnline,
    projectId,
    selectLocation,
    isRefreshing,
    hasRefreshFailed,
    refresh,
  };
}

const MOST_LOCATIONS = 100;

function useLocations(worker: CapturedSession) {
  const { status, isBootstrapV2, isLoading, projects, bootstrap, workerProjectScope } = useMobileSessionBootstrap({
    enabled: useHasToken(),
    projectLimit: MOST_LOCATIONS,
    recentEntryLimit: 14,
  });
  const { answer } = useWorkerQuery<JournalLocation[] | { rows?: JournalLocation[] }>(
    'projects:listForSession',
    status === 'disabled' ? {} : null,
  );
  const listed = recordsOf(Array.isArray(answer) ? answer : answer?.rows);
  const kept = useKeptSites(workerProjectScope);
  const locations: readonly JournalLocation[] = isBootstrapV2 ? projects : isLoading ? kept : listed;
  const { session, projects: section } = bootstrap ?? {};
  const isListWhole =
    isBootstrapV2 &&
    !isLoading &&
    isSameOwner(session, worker) &&
    section?.source === 'assigned' &&
    section.hasMore === false &&
    section.authoritativeForScope === true &&
    section.rows?.length === locations.length;
  return { locations, isListWhole };
}
