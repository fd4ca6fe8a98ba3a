import { readTaskFieldContext, type TaskFieldContextState } from '@/services/fieldWork/tasks/taskContext';
import { useOwnedRead } from '../hours/useOwnedRead';

/** Read once; a higher nonce reads it again. */
export function useTaskFieldContext(
  sessionToken: string | null,
  taskId: string | null,
  enabled: boolean,
  nonce = 0,
): TaskFieldContextState {
  const key = enabled && sessionToken && taskId ? JSON.stringify([sessionToken, taskId, nonce]) : null;
  const read = useOwnedRead(key, () => readTaskFieldContext(sessionToken!, taskId!));
  return read ?? { status: key === null ? 'unavailable' : 'loading' };
}
