import { useEffect, useMemo, useRef, useState } from 'react';
import { useOwnedRead } from '@/hooks/hours/useOwnedRead';
import type { MobileSessionBootstrapResult } from '@/hooks/useMobileSessionBootstrap';
import {
  getHomeDashboardCacheKey,
  type HomeDashboardSnapshot,
  readHomeDashboard,
  signatureOfDashboard,
  writeHomeDashboard,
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
  const answer = useMemo<HomeDashboardSnapshot | null>(() => {
    if (!companyId || !workerId || !myStats) return null;
    const savedAt = generatedAt ?? officeTime.now();
    return { companyId, workerId, myStats, todayEntry, myTimeEntries, payroll, schedule, savedAt };
  }, [companyId, workerId, myStats, todayEntry, myTimeEntries, payroll, schedule, generatedAt]);

  const stored = useOwnedRead(getHomeDashboardCacheKey(companyId, workerId), () =>
    readHomeDashboard(companyId, workerId),
  );
  const [written, setWritten] = useState<HomeDashboardSnapshot | null>(null);
  const writtenSignature = useRef<string | null>(null);
  useEffect(() => {
    const signature = answer && signatureOfDashboard(answer);
    if (!answer || signature === writtenSignature.current) return;
    writtenSignature.current = signature;
    setWritten(answer);
    void writeHomeDashboard(answer);
  }, [answer]);

  const remembered = written ?? stored;
  return { dashboard: answer ?? remembered, isRemembered: !answer && remembered !== null };
}
