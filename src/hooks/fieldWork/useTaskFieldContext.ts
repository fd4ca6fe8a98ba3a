import { readTaskFieldContext, type TaskFieldContextState } from '@/services/fieldWork/tasks/taskContext';
import { useOwnedRead } from '../hours/useOwnedRead';
import { useWorkerSession } from '../useWorkerSession';

/** Read once; a higher nonce reads it again. */
export function useTaskFieldContext(taskId: string | null, nonce: number): TaskFieldContextState {
  const { session } = useWorkerSession();
  const key = taskId && JSON.stringify([session, taskId, nonce]);
  const read = useOwnedRead(key, () => readTaskFieldContext(session, taskId!));
  return read ?? { status: key === null ? 'unavailable' : 'loading' };
}
