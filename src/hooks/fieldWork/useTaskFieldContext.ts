/*
 * Reads a task's field context for the present session and gives null until there is an answer.
 */
import { readTaskFieldContext } from '@/services/fieldWork/tasks/taskContext';
import { useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';

/** Read once, and whenever it is asked for again. */
export function useTaskFieldContext(taskId: string | null) {
  const { session } = useWorkerSession();
  // The session is in the key, so another worker's context is another read.
  const key = taskId && JSON.stringify([session, taskId]);
  const { answer, refresh } = useRead(key, () => readTaskFieldContext(session, taskId!));
  return { context: answer?.context ?? null, refresh };
}
