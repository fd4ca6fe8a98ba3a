import { readTaskFieldContext, type TaskFieldContext } from '@/services/fieldWork/tasks/taskContext';
import { useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';

/** Read once; a higher nonce reads it again. */
export function useTaskFieldContext(taskId: string | null, nonce: number): TaskFieldContext | null {
  const { session } = useWorkerSession();
  const key = taskId && JSON.stringify([session, taskId]);
  return useRead(key, () => readTaskFieldContext(session, taskId!), { again: nonce }).answer?.context ?? null;
}
