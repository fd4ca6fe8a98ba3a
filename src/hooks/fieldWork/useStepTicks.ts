import type { TaskStepItem, TaskStepsView } from '@/services/fieldWork/tasks/taskSteps';
import { useEntered } from '../useEntered';

export type StepTicks = ReturnType<typeof useStepTicks>;

const NONE: Readonly<Record<string, boolean>> = {};

/** The office may change a list, and give a step's place to another. */
const stepOf = ({ id, text }: TaskStepItem) => JSON.stringify([id, text]);

/** What the worker has ticked and unticked, until it is stored to be sent: also on a list that has changed since. */
export function useStepTicks(taskId: string | null, { steps, refused }: TaskStepsView) {
  const [own, setOwn] = useEntered('task_steps', taskId, NONE);
  const items = steps?.items ?? [];
  const refusedTicks = (refused?.items ?? []).flatMap((item) => (item.checked ? [stepOf(item)] : []));
  const wasTicked = (item: TaskStepItem) => item.checked || refusedTicks.includes(stepOf(item));
  const isTicked = (item: TaskStepItem) => own[stepOf(item)] ?? wasTicked(item);
  return {
    ids: items.filter(isTicked).map(({ id }) => id),
    isDirty: items.some((item) => isTicked(item) !== item.checked),
    toggle(item: TaskStepItem): void {
      const { [stepOf(item)]: _, ...others } = own;
      setOwn(isTicked(item) === wasTicked(item) ? { ...others, [stepOf(item)]: !isTicked(item) } : others);
    },
    /** They are stored. */
    clear: () => setOwn(NONE),
  };
}
