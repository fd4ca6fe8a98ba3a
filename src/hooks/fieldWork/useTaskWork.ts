import { useEffect, useState } from 'react';
import { appState } from '#platform/appState';
import { STEPS_EVENT } from '@/database/mobileAgentV1/states';
import type { TaskHours } from '@/services/fieldWork/tasks/taskContext';
import { prefilledHours, reportedHours } from '@/services/fieldWork/tasks/workHours';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { useEntered } from '../useEntered';
import { useLatest } from '../useLatest';
import { useDayHours } from './useDayHours';
import { useLucrarePhotos } from './useLucrarePhotos';
import { usePendingTaskTransitions } from './usePendingTaskTransitions';
import { useStepTicks } from './useStepTicks';
import { useTaskFieldContext } from './useTaskFieldContext';
import { useTaskSteps } from './useTaskSteps';

/** While the day's attendance is read again, and where it cannot be: the worker says himself how long it was. */
const UNKNOWN_DAY: TaskHours = { pontajMinutes: null, confirmedMinutes: null, proposedMinutes: null };

/**
 * The context comes and goes with every read. A field that the worker has typed in stays, and so do their hours: for as
 * long as it is the day on which he opened it.
 */
function useReportHours(taskId: string | null, ofLatestRead: TaskHours | null) {
  const [openedOn] = useState(() => toRomaniaDateKey(phoneTime.now()));
  const [hasDay, setHasDay] = useState(false);
  if (ofLatestRead && !hasDay) setHasDay(true);
  const ofContext = ofLatestRead ?? (hasDay ? UNKNOWN_DAY : null);
  const [typed, setTyped] = useEntered<{ text: string; day: TaskHours | null } | null>(
    `task_hours_${openedOn}`,
    taskId,
    null,
  );
  const day = typed ? typed.day && (ofContext ?? typed.day) : ofContext;
  const text = typed?.text ?? prefilledHours(day);
  return {
    /** Null for the free field, which knows nothing of the day's attendance. */
    day,
    text,
    isFreeField: day === null,
    value: reportedHours(text, day === null),
    isTyped: typed !== null,
    type: (text: string) => setTyped({ text, day }),
    reset: () => setTyped(null),
  };
}

export type TaskWork = ReturnType<typeof useTaskWork>;

/** What both screens of a task hold. Without a task it does nothing. Its screen is made anew for each task and worker. */
export function useTaskWork(taskId: string | null) {
  const enabled = taskId !== null;
  const transitions = usePendingTaskTransitions(enabled ? [taskId] : [], enabled);
  const blocked = enabled && transitions.blocked(taskId);
  const row = enabled ? transitions.forTask(taskId) : undefined;

  const [nonce, setNonce] = useState(0);
  const onRefreshContext = () => setNonce((last) => last + 1);
  const context = useTaskFieldContext(taskId, nonce);
  const hasContext = useLatest(context !== null);
  // What the phone has stays: without a network the worker would lose his safety line with every look at it.
  useEffect(
    () => appState.subscribe((state) => state === 'active' && !hasContext.current && setNonce((last) => last + 1)),
    [hasContext],
  );
  const [note, setNote] = useEntered('task_note', taskId, '');
  const steps = useTaskSteps({
    taskId,
    context,
    blocked: enabled && transitions.blocked(taskId, STEPS_EVENT),
    isChanging: blocked,
    onRefreshContext,
  });
  const ticks = useStepTicks(taskId, steps.view);
  async function saveSteps(): Promise<boolean> {
    const isStored = await steps.save(ticks.ids);
    if (isStored) ticks.clear();
    return isStored;
  }
  const hours = useReportHours(taskId, useDayHours(taskId, context?.hours ?? null));
  const photos = useLucrarePhotos(taskId);
  const { state, check: onCheck } = transitions;
  return {
    transitions,
    blocked,
    note,
    setNote,
    /** Saved steps are told of beside the steps. */
    pendingStatus: { row: row?.eventType === STEPS_EVENT ? undefined : row, state, onCheck },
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
    refreshContext: onRefreshContext,
    hours,
    photos,
    /** The report has gone with all of it. */
    clearReport(): void {
      setNote('');
      hours.reset();
      photos.clear();
    },
  };
}
