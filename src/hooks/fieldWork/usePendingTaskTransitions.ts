import { useEffect, useRef } from 'react';
import type { PendingTaskTransition } from '@/database/mobileAgentV1';
import { mayWaitBehind } from '@/database/mobileAgentV1/states';
import { transitionToShow } from '@/services/fieldWork/pendingTransitions';
import {
  listMobileAgentPendingTaskTransitions,
  retryMobileAgentRelease1FieldAction,
} from '@/services/mobileAgent/bridge';
import { isCompleteOwner } from '@/store/authStore';
import { timers } from '@/utils/time';
import { useWorkerSession } from '../useWorkerSession';
import { useFieldStoreRead, wakeThen } from './useFieldStoreRead';

/** The server has confirmed an action, and the task that shows its effect has not come yet. */
const RECHECK_DELAYS_MS = [3000, 8000, 20_000];
const NONE: PendingTaskTransition[] = [];

export type PendingTaskTransitions = ReturnType<typeof usePendingTaskTransitions>;

/** The worker's actions on these tasks that the server has not settled. */
export function usePendingTaskTransitions(taskIds: readonly string[] = [], enabled = true) {
  const { session } = useWorkerSession();
  const asked = [...new Set(taskIds)].sort();
  const key = enabled ? JSON.stringify([session, asked]) : null;
  const { answer, error, state, refresh } = useFieldStoreRead(key, async () => {
    if (!isCompleteOwner(session)) throw new Error('task_pending_owner_missing');
    const list = await listMobileAgentPendingTaskTransitions({ ...session, taskIds: asked });
    if (!list.complete) throw new Error('task_pending_incomplete');
    return list;
  });
  // An earlier list may lack what keeps the worker's next change waiting.
  const value = error === undefined ? answer : undefined;
  const rows = value?.rows ?? NONE;

  const rechecks = useRef(0);
  useEffect(() => {
    if (!value?.rows.some(({ state }) => state === 'done')) {
      rechecks.current = 0;
      return;
    }
    const delay = RECHECK_DELAYS_MS[rechecks.current];
    if (delay === undefined) return;
    const timer = timers.setTimeout(() => {
      rechecks.current += 1;
      void refresh();
      void wakeThen(refresh);
    }, delay);
    return () => timers.clearTimeout(timer);
  }, [value, refresh]);

  return {
    state: error === undefined ? state : 'error',
    rows,
    progress: value?.progress,
    refresh,
    /** For the worker's press: it also offers again what only ran out of attempts. */
    check(): void {
      const stopped = rows.filter(({ state, channel }) => state === 'dead_letter' && channel === 'field_action');
      void refresh();
      void Promise.allSettled(stopped.map(({ operationId }) => retryMobileAgentRelease1FieldAction(operationId))).then(
        () => wakeThen(refresh),
      );
    },
    progressForTask: (taskId: string) => value?.progress?.find((entry) => entry.taskId === taskId),
    forTask: (taskId: string) => transitionToShow(rows, taskId),
    /** Whether a change of this kind has to wait. What is not known to be free is not offered. */
    blocked: (taskId: string, eventType?: string) =>
      !value || rows.some((row) => row.taskId === taskId && !mayWaitBehind(row, eventType)),
  };
}
