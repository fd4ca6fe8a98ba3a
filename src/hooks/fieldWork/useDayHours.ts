import { useEffect, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import { readTaskFieldContext, type TaskHours, UNKNOWN_DAY } from '@/services/fieldWork/tasks/taskContext';
import { isWaitOver, startWait, type Wait } from '@/utils/time';
import { useMinuteClock } from '../hours/useMinuteClock';
import { useFocusedRun } from '../useFocusedRun';
import { useWorkerSession } from '../useWorkerSession';

const FRESH_MS = 5 * 60_000;

/**
 * The hours that a task's context came with, read again while its screen is in front: they are proposed for the report.
 * Unknown when the phone comes out of the pocket after a while, until they are read anew: they may be the morning's. A
 * photo taken in between does not count as a while. Null for a task that has never told any.
 */
export function useDayHours(taskId: string | null, ofContext: TaskHours | null): TaskHours | null {
  const { session } = useWorkerSession();
  const [newer, setNewer] = useState<{ than: TaskHours | null; hours: TaskHours | null } | null>(null);
  const [returns, setReturns] = useState(0);
  const minute = useMinuteClock(ofContext !== null);
  const fresh = useRef<Wait | null>(null);
  useEffect(() => {
    if (ofContext) fresh.current = startWait(FRESH_MS);
  }, [ofContext]);
  useEffect(
    () =>
      appState.subscribe((state) => {
        if (state !== 'active') return;
        if (isWaitOver(fresh.current)) setNewer({ than: ofContext, hours: null });
        setReturns((count) => count + 1);
      }),
    [ofContext],
  );
  useFocusedRun(`${returns}:${Math.floor(minute / FRESH_MS)}`, async (isCurrent) => {
    if (!taskId || !ofContext) return;
    const { context } = await readTaskFieldContext(session, taskId);
    if (!context?.hours || !isCurrent()) return;
    fresh.current = startWait(FRESH_MS);
    setNewer({ than: ofContext, hours: context.hours });
  });
  return (newer?.than === ofContext ? newer.hours : ofContext) ?? (fresh.current && UNKNOWN_DAY);
}
