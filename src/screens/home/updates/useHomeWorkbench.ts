/*
 * Gathers the stored field subjects, the messages and the schedule, and has the plan of home's
 * work made from them. The ids of the planned tasks then go to the hook for pending transitions,
 * so that one depends on the plan. The minute clock and that hook both follow the screen's focus.
 */
import { openScreen } from '@/components/openScreen';
import { useFieldCopy } from '@/hooks/fieldWork/useFieldCopy';
import { usePendingTaskTransitions } from '@/hooks/fieldWork/usePendingTaskTransitions';
import { useMinuteClock } from '@/hooks/hours/useMinuteClock';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { listMobileAgentRelease1FieldSubjects } from '@/services/mobileAgent/bridge';
import { officeTime } from '@/utils/time';
import { type HomeWorkItem, homeWorkbenchItems, type WorkbenchInput } from './workbenchItems';

interface WorkbenchOptions extends Pick<WorkbenchInput, 'messages' | 'work'> {
  isCurrent(): boolean;
}

/**
 * One shared list, so renders without an answer do not each make a new one.
 */
const NONE: never[] = [];

/** What there is to do now and tomorrow. Its caller starts afresh for each session. */
export function useHomeWorkbench({ messages, work, isCurrent }: WorkbenchOptions) {
  const { companyId, workerId } = useSessionOwner();
  const isFocused = useIsScreenFocused();
  // Shifts end, and tomorrow comes.
  useMinuteClock(isFocused);
  const { copy, isOnline, hasFailed, sync, isBeingConfirmed, state } = useFieldCopy(() =>
    listMobileAgentRelease1FieldSubjects({ limit: 500 }),
  );
  const subjects = copy.answer ?? NONE;

  // Worked out on every render with the present time and without a memo, so the plan follows the
  // clock as well as the data.
  const plan = homeWorkbenchItems({ companyId, workerId, subjects, messages, work, now: officeTime.now() });
  // Proofs and shifts have no taskId and drop out through the empty list, which leaves the ids of
  // tasks alone.
  const taskIds = [...plan.now, ...plan.tomorrow].flatMap(({ taskId }) => taskId ?? []);
  // The saved flag is true whenever the phone is offline; online it is true only if the sync is
  // not complete and no confirmation is under way.
  return {
    plan,
    pending: usePendingTaskTransitions(taskIds, isFocused),
    state: hasFailed ? 'error' : state,
    /** The server has not confirmed that this is all. */
    saved: !isOnline || (sync !== 'complete' && !isBeingConfirmed),
    open({ route, params }: HomeWorkItem): void {
      // An item may still be on the screen when its session has ended; pressing it then does
      // nothing.
      if (isCurrent()) openScreen({ pathname: route, params });
    },
  };
}

export type HomeWorkbenchState = ReturnType<typeof useHomeWorkbench>;
