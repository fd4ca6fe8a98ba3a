/*
 * Joins the worker's projects with his position, his open visit and his schedule into the list of
 * sites, and keeps the search, filter and selection on top of it. Projects and schedule come from
 * the session bootstrap, while position and visit come from their own hooks, tied to the screen's
 * focus. A clock in whole minutes makes the list follow the time. A `projectId` in the route
 * selects a site once it is listed.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { useEffect, useMemo, useState } from 'react';
import { useOfficeAccount } from '@/hooks/hours/useOfficeAccount';
import { useAttendanceDisplayTruth } from '@/hooks/useAttendanceDisplayTruth';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useLocalAttendanceHistory } from '@/hooks/useLocalAttendanceHistory';
import { type MobileSessionBootstrapResult, useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useOfficialAttendanceMirror } from '@/hooks/useOfficialAttendanceMirror';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useTicking } from '@/hooks/useTicking';
import { observeNativeAttendanceDisplay } from '@/services/attendanceCore/displayEligibility';
import type { Coordinates } from '@/services/sites/projectPlace';
import { filterSites, listSiteContexts, type SiteFilter } from '@/services/sites/siteContexts';
import { isShiftOver, shiftsOfToday } from '@/services/sites/siteProgram';
import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { addScheduleDays, listShiftsOfDate } from '@/utils/workerSchedule';

/**
 * Both the number asked for and the mark at which the list counts as partial: exactly 100 sites
 * may mean that more were cut off.
 */
const PROJECT_LIMIT = 100;
const MINUTE_MS = 60_000;

/**
 * Rounded down, 12:28:45 gives 12:28:00, so the value stays equal within a minute and the memo
 * that depends on it is not recomputed on each render.
 */
const startOfMinute = () => Math.floor(officeTime.now() / MINUTE_MS) * MINUTE_MS;

/**
 * Observes only while the screen is focused, consent is given and both ids are known. What
 * `attempt` returns becomes the effect's cleanup, and a change of owner or session generation
 * starts a new observation.
 */
function useShownPosition(): Coordinates | null {
  const { companyId, workerId, sessionGeneration } = useSessionOwner();
  const hasConsent = useAuthStore((session) => session.trackingConsentAccepted === true);
  const isFocused = useIsScreenFocused();
  const [position, setPosition] = useState<Coordinates | null>(null);
  useEffect(() => {
    if (!isFocused || !hasConsent || !companyId || !workerId) return;
    return attempt(() => observeNativeAttendanceDisplay(setPosition, { companyId, workerId, sessionGeneration }));
  }, [isFocused, hasConsent, companyId, workerId, sessionGeneration]);
  return position;
}

/** Where he is checked in, and since when. */
function useOwnVisit(day: MobileSessionBootstrapResult, isFocused: boolean) {
  const enabled = { enabled: isFocused };
  const { displaySnapshot } = useLocalAttendanceHistory(enabled);
  const office = useOfficeAccount(day, useOfficialAttendanceMirror(enabled));
  const { activeSession, runningSince } = useAttendanceDisplayTruth(displaySnapshot, office, {
    ...enabled,
    ticks: false,
  });
  const projectId = activeSession?.projectId;
  // The same object is kept until the project or the start changes; a new one on each render would
  // defeat the `sites` memo.
  return useMemo(() => (projectId ? { projectId, since: runningSince } : null), [projectId, runningSince]);
}

export function useLocations() {
  const isFocused = useIsScreenFocused();
  const day = useMobileSessionBootstrap({ projectLimit: PROJECT_LIMIT, recentEntryLimit: 14 });
  const { projects, schedule } = day;
  const position = useShownPosition();
  const visit = useOwnVisit(day, isFocused);
  const now = useTicking(isFocused, startOfMinute);
  // Today's shifts drop out as soon as they are over, which is why `now` is a dependency. The day
  // key is the Romanian date, whatever time zone the phone is set to.
  const sites = useMemo(() => {
    const dayKey = toRomaniaDateKey(now);
    const today = shiftsOfToday(schedule, now).filter((shift) => !isShiftOver(shift, dayKey, now));
    const tomorrow = listShiftsOfDate(schedule, addScheduleDays(dayKey, 1));
    return listSiteContexts(projects, { position, visit, today, tomorrow });
  }, [projects, position, visit, schedule, now]);

  const [filter, setFilter] = useState<SiteFilter>('all');
  const [search, setSearch] = useState('');
  const [selectedId, select] = useState<string | null>(null);
  const { projectId: askedId } = useLocalSearchParams<{ projectId?: string }>();
  // A boolean rather than `sites` as the dependency: the effect waits until the asked site is
  // loaded, but does not run again each time the list is rebuilt.
  const isAskedListed = sites.some(({ project }) => project._id === askedId);
  useEffect(() => {
    if (!askedId || !isAskedListed) return;
    select(askedId);
    // The tab stays mounted: only without the parameter can the same site be asked for again.
    router.setParams({ projectId: undefined });
  }, [askedId, isAskedListed]);

  // `hasSites` looks at the unfiltered list, so the screen can tell "none assigned" from "none
  // found". `selected` is looked up by id on each render: it follows fresh data and turns null
  // when its site leaves the list.
  return {
    state: day.state,
    isPartial: day.bootstrap?.projects?.hasMore === true || sites.length >= PROJECT_LIMIT,
    hasSites: sites.length > 0,
    shown: filterSites(sites, filter, search),
    selected: sites.find(({ project }) => project._id === selectedId) ?? null,
    select,
    filter,
    setFilter,
    search,
    setSearch,
  };
}
