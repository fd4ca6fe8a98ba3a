import { useState } from 'react';
import { useOwnSites } from '@/hooks/sites/useOwnSites';
import { useCurrentShiftProjectId } from '@/hooks/useCurrentShiftProjectId';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useOfflineDailyLogs } from '@/hooks/useOfflineData/useOfflineDailyLogs';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { hapticService } from '@/services/feedback';
import { recordsOf } from '@/utils/plainData';
import { type JournalLocation, viewedLocation } from './journalRules';

export type DailyLogState = ReturnType<typeof useDailyLog>;

export function useDailyLog() {
  const { session: owner } = useWorkerSession();
  const { locations, sitesState } = useLocations();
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
    /** Without a location nothing is asked for, and then the locations say why there is none. */
    state: projectId === null ? sitesState : logs.state,
    owner,
    locations,
    projectId,
    selectLocation,
    isRefreshing,
    hasRefreshFailed,
    refresh,
  };
}

function useLocations() {
  const { sites, state, server } = useOwnSites();
  const isListedApart = server.status === 'disabled';
  const listed = useWorkerQuery<JournalLocation[] | { rows?: JournalLocation[] }>(
    'projects:listForSession',
    isListedApart ? {} : null,
  );
  if (!isListedApart) return { locations: sites as readonly JournalLocation[], sitesState: state };
  const rows = Array.isArray(listed.answer) ? listed.answer : listed.answer?.rows;
  return { locations: recordsOf<JournalLocation>(rows), sitesState: listed.state };
}
