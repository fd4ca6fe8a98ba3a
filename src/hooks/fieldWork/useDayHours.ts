import { useState } from 'react';
import { readTaskFieldContext, type TaskHours } from '@/services/fieldWork/tasks/taskContext';
import { useMinuteClock } from '../hours/useMinuteClock';
import { useFocusedRun } from '../useFocusedRun';

const FRESH_MS = 5 * 60_000;

/**
 * The hours that a task's context came with, read again while its screen is in front: they would be proposed for the
 * report as they were when it was opened. Only a newer answer replaces them.
 */
export function useDayHours(
  sessionToken: string | null,
  taskId: string | null,
  ofContext: TaskHours | null,
): TaskHours | null {
  const [newer, setNewer] = useState<{ than: TaskHours; hours: TaskHours } | null>(null);
  const minute = useMinuteClock(ofContext !== null);
  useFocusedRun(String(Math.floor(minute / FRESH_MS)), async (isCurrent) => {
    if (!sessionToken || !taskId || !ofContext) return;
    const { context } = await readTaskFieldContext(sessionToken, taskId);
    if (context?.hours && isCurrent()) setNewer({ than: ofContext, hours: context.hours });
  });
  return newer && newer.than === ofContext ? newer.hours : ofContext;
}
