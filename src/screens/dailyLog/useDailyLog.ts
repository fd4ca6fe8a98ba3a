import { useState } from 'react';
import { useOwnSites } from '@/hooks/sites/useOwnSites';
import { useCurrentShiftProjectId } from '@/hooks/useCurrentShiftProjectId';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useOfflineDailyLogs } from '@/hooks/useOfflineData/useOfflineDailyLogs';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { hapticService } from '@/services/feedback';
import { isSameOwner } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';
import { type JournalLocation, viewedLocation } from './journalRules';

export type DailyLogState = ReturnType<typeof useDailyLog>;

export function useDailyLog() {
  const { session: owner } = useWorkerSession();
  const { locations, sitesState, isListWhole } = useLocations(owner);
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
    /** No location is missing from the list for another reason than that the worker is no longer assigned to it. */
    isAuthoritative: isListWhole && logs.isOnline,
    projectId,
    selectLocation,
    isRefreshing,
    hasRefreshFailed,
    refresh,
  };
}

function useLocations(worker: CapturedSession) {
  const { sites, state, server } = useOwnSites();
  const isListedApart = server.status === 'disabled';
  const listed = useWorkerQuery<JournalLocation[] | { rows?: JournalLocation[] }>(
    'projects:listForSession',
    isListedApart ? {} : null,
  );
  const { session, projects: section } = server.bootstrap ?? {};
  const isListWhole =
    server.isBootstrapV2 &&
    isSameOwner(session, worker) &&
    section?.source === 'assigned' &&
    section.hasMore === false &&
    section.authoritativeForScope === true &&
    section.rows?.length === sites.length;
  if (!isListedApart) return { locations: sites as readonly JournalLocation[], sitesState: state, isListWhole };
  const rows = Array.isArray(listed.answer) ? listed.answer : listed.answer?.rows;
  return { locations: recordsOf<JournalLocation>(rows), sitesState: listed.state, isListWhole };
}
