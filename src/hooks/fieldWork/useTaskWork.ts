import { useEffect } from 'react';
import { STEPS_EVENT } from '@/database/mobileAgentV1/states';
import { readSiteShifts } from '@/services/fieldWork/tasks/siteShifts';
import { type TaskHours, UNKNOWN_DAY } from '@/services/fieldWork/tasks/taskContext';
import { prefilledHours, reportedHours } from '@/services/fieldWork/tasks/workHours';
import type { Meant } from '@/services/foundation/drafts/meant';
import { watchLedger } from '@/services/hours/localAttendanceHistory';
import { officeTime } from '@/utils/time';
import { useEntered } from '../useEntered';
import { useLatest } from '../useLatest';
import { onForeground, useRead } from '../useRead';
import { useSessionOwner } from '../useSessionOwner';
import { useStateOf } from '../useStateOf';
import { useOfficeToday } from '../useTicking';
import { useDayHours } from './useDayHours';
import { useLucrarePhotos } from './useLucrarePhotos';
import { usePendingTaskTransitions } from './usePendingTaskTransitions';
import { useRefusedReport } from './useRefusedReport';
import { useStepTicks } from './useStepTicks';
import { useTaskFieldContext } from './useTaskFieldContext';
import { useTaskSteps } from './useTaskSteps';

/**
 * The hours of the shift in which the report was begun. A field that the worker has typed in stays, and so do its hours. One
 * that he has emptied stays so under his hands: once he has left it, or its day is over, he has never touched it.
 */
function useReportHours(taskId: string | null, projectId: unknown, ofToday: TaskHours | null, begun?: Meant) {
  const [stored, setTyped, storedOn] = useEntered<{ text: string; day: TaskHours | null } | null>(
    'task_hours',
    taskId,
    null,
  );
  const { companyId, workerId } = useSessionOwner();
  const today = useOfficeToday();
  const [isInHand, setInHand] = useStateOf(today, false);
  const isUntouched = stored?.text === '' && !isInHand;
  const [typed, typedOn] = isUntouched ? [null, undefined] : [stored, storedOn];

  const meant = begun && typedOn ? (begun.at < typedOn.at ? begun : typedOn) : (begun ?? typedOn);
  const at = Math.min(meant?.at ?? Number.POSITIVE_INFINITY, officeTime.now());
  const key = taskId && JSON.stringify([companyId, workerId, taskId, projectId, today]);
  const { answer: shifts, refresh } = useRead(key, () => readSiteShifts(taskId!, projectId), { follow: watchLedger });
  function hoursBy(known: typeof shifts) {
    const ofShift = known ? known.hoursOf(at, ofToday) : ofToday && UNKNOWN_DAY;
    const day = typed ? typed.day && (ofShift ?? typed.day) : ofShift;
    const text = typed?.text ?? prefilledHours(day);
    return { day, text, value: reportedHours(text, day === null) };
  }
  const { day, text, value } = hoursBy(shifts);
  return {
    /** Null for the free field, which knows nothing of the day's attendance. */
    day,
    text,
    isFreeField: day === null,
    value,
    /** Whoever hands in his report before the phone has read its shift, or the end of it, has hours, too. */
    toHandIn: async () => hoursBy((await refresh()) ?? shifts).value,
    isTyped: typed !== null,
    type(text: string): void {
      // The next figure is of now.
      if (isUntouched) setTyped(null);
      setInHand(true);
      setTyped({ text, day });
    },
    /** Of the whole report. */
    meant,
    /** The day of its shift, where that is not the present one. */
    earlierDay: !shifts || shifts.isPresent(at) ? null : shifts.dayOf(at),
    makeTodays(): void {
      // Those of another day are not today's.
      if (typedOn && !shifts?.isPresent(typedOn.at)) setTyped(null);
    },
    reset: () => setTyped(null),
  };
}

export type TaskWork = ReturnType<typeof useTaskWork>;

/** What both screens of a task hold. Without a task it does nothing. Its screen is made anew for each task and worker. */
export function useTaskWork(taskId: string | null, projectId?: unknown) {
  const enabled = taskId !== null;
  const transitions = usePendingTaskTransitions(enabled ? [taskId] : [], enabled);
  const blocked = enabled && transitions.blocked(taskId);
  const row = enabled ? transitions.forTask(taskId) : undefined;
  const refused = useRefusedReport(row);

  const { context, refresh: refreshContext } = useTaskFieldContext(taskId);
  const hasContext = useLatest(context !== null);
  // What the phone has stays: without a network the worker would lose his safety line with every look at it.
  useEffect(() => onForeground(() => hasContext.current || refreshContext()), [hasContext, refreshContext]);
  const [note, setNote, begun, makeNoteTodays] = useEntered('task_note', taskId, '');
  const steps = useTaskSteps({
    taskId,
    context,
    blocked: enabled && transitions.blocked(taskId, STEPS_EVENT),
    isChanging: blocked,
    onRefreshContext: refreshContext,
  });
  const ticks = useStepTicks(taskId, steps.view);
  async function saveSteps(): Promise<boolean> {
    const isStored = await steps.save(ticks.ids);
    if (isStored) ticks.clear();
    return isStored;
  }
  const hours = useReportHours(taskId, projectId, useDayHours(taskId, context?.hours ?? null), begun);
  const photos = useLucrarePhotos(taskId);
  const { state, check: onCheck } = transitions;
  return {
    transitions,
    blocked,
    note,
    setNote,
    makeNoteTodays,
    /** Saved steps are told of beside the steps. */
    pendingStatus: { row: row?.eventType === STEPS_EVENT ? undefined : row, refused, state, onCheck },
    beforeWork: {
      context: steps.context,
      stepsState: steps.view,
      stepsError: steps.error,
      ticks,
      onSaveSteps: saveSteps,
      onCheckSteps: steps.check,
    },
    steps: {
      items: (steps.context.steps?.items ?? []).map((item) => ({ ...item, checked: ticks.ids.includes(item.id) })),
      hasUnsavedTicks: ticks.isDirty,
      areRefused: steps.view.phase === 'attention',
      save: saveSteps,
    },
    refreshContext,
    hours,
    photos,
    makeTodays(): void {
      hours.makeTodays();
      makeNoteTodays();
    },
    /** The report has gone with all of it. */
    clearReport(): void {
      setNote('');
      hours.reset();
      photos.clear();
    },
  };
}
