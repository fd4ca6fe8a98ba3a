/*
 * Brings together the worker's sites, the site in view and its logs for the daily log screen. One
 * list of wishes, the tapped site and then the workplace, is resolved twice: against his own sites
 * for a new entry, and against a list that also takes in sites he has written about for reading.
 * The resulting projectId decides which logs are loaded. The tapped site is shared state that
 * lasts for the office day or until the workplace changes.
 */
import { useIsFocused } from 'expo-router';
import { useState } from 'react';
import { useFieldStoreRead } from '@/hooks/fieldWork/useFieldStoreRead';
import { useOwnSites } from '@/hooks/sites/useOwnSites';
import { useSiteNames } from '@/hooks/sites/useSiteNames';
import { useCurrentShiftProjectId } from '@/hooks/useCurrentShiftProjectId';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useOfflineDailyLogs } from '@/hooks/useOfflineData/useOfflineDailyLogs';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useStateOf } from '@/hooks/useStateOf';
import { useOfficeToday } from '@/hooks/useTicking';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { hapticService } from '@/services/feedback';
import { named, type SiteRow, withFormer } from '@/services/fieldWork/assignedProjects';
import { listSitesOfMonth } from '@/services/fieldWork/workerDailyLogs';
import { isRead } from '@/services/foundation/readState';
import { recordsOf } from '@/utils/plainData';
import { viewedLocation } from './journalRules';

export type DailyLogState = ReturnType<typeof useDailyLog>;

export function useDailyLog() {
  const { session: owner } = useWorkerSession();
  const { ownSites, sitesState } = useOwnLocations();
  const nameOfSite = useSiteNames();
  // The owner is passed as text, so a new object with the same fields still gives the same key.
  const written = useFieldStoreRead(JSON.stringify(owner), () => listSitesOfMonth(owner), !useIsFocused());
  // Until his own sites have been read this stays empty, so sites he only wrote about are not
  // offered before them.
  const writtenAt = (isRead(sitesState) && written.answer) || [];
  const locations = withFormer(ownSites, writtenAt, nameOfSite);
  const worksAt = useCurrentShiftProjectId();
  // What he has tapped, or written about, counts that day until he comes to work at another one.
  const [chosenId, selectLocation] = useStateOf<string | null>(useOfficeToday(), null);
  const [workedAt, setWorkedAt] = useState(worksAt);
  // State is set while rendering: React runs the hook again at once, and the comparison stops it
  // from looping. Undefined means that the workplace is not read yet, so the first reading keeps a
  // tap. Null is a reading like others, so a change from or to it drops the choice.
  if (workedAt !== worksAt) {
    setWorkedAt(worksAt);
    // He may have tapped before the phone had read where he works.
    if (workedAt !== undefined) selectLocation(null);
  }
  const wished = [chosenId, worksAt];
  const todaysSite = viewedLocation(ownSites, ...wished);
  // The two answers can differ: a tapped site that is only in the wider list is shown here, while
  // todaysSite passes over it to the workplace or the first own site.
  const projectId = viewedLocation(locations, ...wished);
  const logs = useOfflineDailyLogs({ projectId });
  const { isBusy: isRefreshing, run } = useOneAtATime();
  const [hasRefreshFailed, setRefreshFailed] = useState(false);

  function refresh(): void {
    hapticService.light();
    // Both outcomes are handled inside, so a failed refresh becomes a flag and not a rejection.
    // The flag stays up until a later refresh succeeds.
    void run(() =>
      logs.refresh().then(
        () => setRefreshFailed(false),
        () => setRefreshFailed(true),
      ),
    );
  }

  // The logs are spread first, so that state below replaces theirs.
  return {
    ...logs,
    /** Without a location nothing is asked for, and then the locations say why there is none. */
    state: projectId === null ? sitesState : logs.state,
    owner,
    locations,
    projectId,
    ownSites,
    sitesState,
    nameOfSite,
    /** About which a new entry is. */
    todaysSite,
    selectLocation,
    isRefreshing,
    hasRefreshFailed,
    refresh,
  };
}

function useOwnLocations() {
  const { sites, state, server } = useOwnSites();
  const isListedApart = server.status === 'disabled';
  // A hook may not be called conditionally, so the query is always set up and gets null for
  // arguments when its answer is not used.
  const listed = useWorkerQuery<SiteRow[] | { rows?: SiteRow[] }>('projects:listForSession', isListedApart ? {} : null);
  if (!isListedApart) return { ownSites: named(sites), sitesState: state };
  // The answer may be the bare list or an object that holds it under rows.
  const rows = Array.isArray(listed.answer) ? listed.answer : listed.answer?.rows;
  return { ownSites: named(recordsOf<SiteRow>(rows)), sitesState: listed.state };
}
