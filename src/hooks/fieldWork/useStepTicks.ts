import type { TaskSteps } from '@/services/fieldWork/tasks/taskSteps';
import { useEntered } from '../useEntered';

export type StepTicks = ReturnType<typeof useStepTicks>;

/** The worker's ticks, for as long as the list is the one that they were made on. */
export function useStepTicks(taskId: string | null, steps: TaskSteps | null) {
  const saved = (steps?.items ?? []).flatMap(({ id, checked }) => (checked ? [id] : [])).sort();
  const { templateVersion, taskRevision, baseSubmissionId } = steps?.binding ?? {};
  const list = JSON.stringify([saved, templateVersion, taskRevision, baseSubmissionId]);
  const [own, setOwn] = useEntered<{ list: string; ids: string[] } | null>('task_ticks', taskId, null);
  const ids = own?.list === list ? own.ids : saved;
  return {
    ids,
    isDirty: JSON.stringify(ids) !== JSON.stringify(saved),
    toggle: (id: string) =>
      setOwn({ list, ids: ids.includes(id) ? ids.filter((one) => one !== id) : [...ids, id].sort() }),
  };
}
