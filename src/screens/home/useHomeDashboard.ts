/*
 * Chooses which dashboard home shows: the server's present answer, else the latest answer seen
 * since mounting, else the stored one. The flag beside it tells whether what is shown is such an
 * older one. Nothing is written to storage here.
 */
import { useMemo, useState } from 'react';
import { useOwnedRead } from '@/hooks/hours/useOwnedRead';
import type { MobileSessionBootstrapResult } from '@/hooks/useMobileSessionBootstrap';
import {
  getHomeDashboardCacheKey,
  type HomeDashboardSnapshot,
  readHomeDashboard,
} from '@/services/hours/homeDashboard';
import { officeTime } from '@/utils/time';

interface HomeDashboardView {
  dashboard: HomeDashboardSnapshot | null;
  /** It is the stored one: the server has not answered. */
  isRemembered: boolean;
}

/** The server's answer, or while there is none the last one that this worker got. */
export function useHomeDashboard(
  { companyId, workerId }: { companyId?: string | null; workerId?: string | null },
  {
    myStats,
    todayEntry = null,
    myTimeEntries,
    payroll = null,
    schedule = null,
    bootstrap,
  }: MobileSessionBootstrapResult,
): HomeDashboardView {
  const generatedAt = bootstrap?.generatedAt;
  // The memo keeps one object for as long as its parts are the same; the comparison by identity
  // further down relies on it and would otherwise set state on every render.
  const answer = useMemo<HomeDashboardSnapshot | null>(() => {
    if (!companyId || !workerId || !myStats) return null;
    // The server's own time is preferred, so the age is that of the data and not of its arrival.
    const savedAt = generatedAt ?? officeTime.now();
    return { companyId, workerId, myStats, todayEntry, myTimeEntries, payroll, schedule, savedAt };
  }, [companyId, workerId, myStats, todayEntry, myTimeEntries, payroll, schedule, generatedAt]);

  const stored = useOwnedRead(getHomeDashboardCacheKey(companyId, workerId), () =>
    readHomeDashboard(companyId, workerId),
  );
  const [latest, setLatest] = useState(answer);
  // Set during the render, so an answer that then disappears, as when a read starts anew, is
  // already kept.
  if (answer && answer !== latest) setLatest(answer);
  const remembered = latest ?? stored;
  // With no answer and nothing remembered the dashboard is null and does not count as remembered.
  return { dashboard: answer ?? remembered, isRemembered: !answer && remembered !== null };
}
