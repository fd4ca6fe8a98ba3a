import { useMemo, useState } from 'react';
import {
  getHomeDashboardCacheKey,
  type HomeDashboardSnapshot,
  type OfficeAccount,
  readHomeDashboard,
  withCopiedEntries,
} from '@/services/hours/homeDashboard';
import { officeTime } from '@/utils/time';
import type { MobileSessionBootstrapResult } from '../useMobileSessionBootstrap';
import type { OfficialAttendanceMirrorView } from '../useOfficialAttendanceMirror';
import { useRead } from '../useRead';
import { useSessionOwner } from '../useSessionOwner';

export interface OfficeAccountView {
  /** Null while the phone has never heard any. */
  account: OfficeAccount | null;
  /** The server has not answered since the screen came to the front. */
  isRemembered: boolean;
}

/**
 * What the office says of the worker's hours, for every screen that tells any: its answer, and while there is none
 * whichever is the later of the last one and the phone's copy of the official entries.
 */
export function useOfficeAccount(
  {
    myStats,
    todayEntry = null,
    myTimeEntries,
    payroll = null,
    schedule = null,
    bootstrap,
  }: MobileSessionBootstrapResult,
  { rows, verifiedAt }: OfficialAttendanceMirrorView,
): OfficeAccountView {
  const { companyId, workerId } = useSessionOwner();
  const generatedAt = bootstrap?.generatedAt;
  const answer = useMemo<HomeDashboardSnapshot | null>(() => {
    if (!companyId || !workerId || !myStats) return null;
    const savedAt = generatedAt ?? officeTime.now();
    return { companyId, workerId, myStats, todayEntry, myTimeEntries, payroll, schedule, savedAt };
  }, [companyId, workerId, myStats, todayEntry, myTimeEntries, payroll, schedule, generatedAt]);

  const { answer: stored = null } = useRead(getHomeDashboardCacheKey(companyId, workerId), () =>
    readHomeDashboard(companyId, workerId),
  );
  const [latest, setLatest] = useState(answer);
  if (answer && answer !== latest) setLatest(answer);
  const last = latest ?? stored;
  // An answer that the server keeps up to date is older than no copy.
  const copiedAt = answer ? 0 : verifiedAt;
  const account = useMemo(() => withCopiedEntries(last, { rows, verifiedAt: copiedAt }), [last, rows, copiedAt]);
  return { account, isRemembered: !answer && account !== null };
}
