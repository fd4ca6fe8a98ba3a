/*
 * Brings a task's steps from the phone's store together with the context its caller has read, and
 * stores the worker's ticks as an operation to be sent. Session and task form the key of the read,
 * and a save from a screen whose key has since changed is turned down. Saving prepares an
 * operation, records it and reads the store again, so the view follows from what is stored and not
 * from what was pressed.
 */
import { useRef, useState } from 'react';
import { type FieldSubjectSnapshot, isOneOf } from '@/database/mobileAgentV1';
import { AGENT_STATES } from '@/database/mobileAgentV1/states';
import { EMPTY_TASK_CONTEXT, type TaskFieldContext } from '@/services/fieldWork/tasks/taskContext';
import { readTaskStepsSnapshot, stepsPayload, taskStepsPresentation } from '@/services/fieldWork/tasks/taskSteps';
import {
  createMobileFieldOperationId,
  type FieldActionInput,
  readMobileAgentTaskSteps,
  recordMobileAgentRelease1FieldAction,
  retryMobileAgentRelease1FieldAction,
} from '@/services/mobileAgent/bridge';
import { type CompleteSessionOwner, isCompleteOwner } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { useLatest } from '../useLatest';
import { useWorkerSession } from '../useWorkerSession';
import { useFieldStoreRead, wakeThen } from './useFieldStoreRead';

interface TaskStepsOptions {
  taskId: string | null;
  context: TaskFieldContext | null;
  /** A change of the task waits on the phone. */
  blocked: boolean;
  /** And it is another than his ticks. */
  isChanging: boolean;
  onRefreshContext(): void;
}

const NOT_SAVED = 'Nu putem confirma salvarea pașilor. Verifică starea și reîncearcă.';

/**
 * As text, two bindings can be compared with ===. A list without a readable binding gives 'null'.
 */
const bindingOf = (list: unknown) => JSON.stringify(readTaskStepsSnapshot(list)?.binding ?? null);

/** The context is read once, and every accepted save makes a new list: a copy that changed after the read is the newer. */
function useLiveSteps(context: TaskFieldContext | null, read?: { snapshot: FieldSubjectSnapshot | null }): unknown {
  const cached = bindingOf(read?.snapshot?.payload.taskSteps);
  const [atRead, setAtRead] = useState<{ context: TaskFieldContext | null; cached: string } | null>(null);
  // Set while rendering: the condition is false as soon as this context is noted, so it does not
  // loop. Before the first read there is nothing to compare with.
  if (read && atRead?.context !== context) setAtRead({ context, cached });
  // With A cached when the context came and B cached after a save, B differs from both and the
  // context's steps are dropped. A copy that already differed at the read does not count as newer.
  const isOvertaken = atRead?.context === context && cached !== atRead.cached && cached !== bindingOf(context?.steps);
  return isOvertaken ? undefined : context?.steps;
}

export function useTaskSteps(options: TaskStepsOptions) {
  const { taskId, context, blocked, isChanging, onRefreshContext } = options;
  const { session } = useWorkerSession();
  const key = taskId && JSON.stringify([session, taskId]);
  const latestKey = useLatest(key);
  const { answer, error, refresh } = useFieldStoreRead(key, async () => {
    if (!taskId || !isCompleteOwner(session)) throw new Error('no_owner');
    return readMobileAgentTaskSteps({ ...session, taskId });
  });
  const failed = error !== undefined;
  // After a failed read the earlier answer is not used, as it may lack a newer action.
  const value = failed ? undefined : answer;
  const { snapshot = null, action = null } = value ?? {};
  const loaded = value !== undefined || failed;
  const live = useLiveSteps(context, value);
  const shown = taskStepsPresentation({ loaded, error: failed, snapshot, action, live, blocked });
  // Until they are sent, others can take their place.
  const isWaiting = shown.phase === 'pending' && isOneOf(AGENT_STATES.waiting, action?.state);
  const view = { ...shown, editable: shown.editable || (isWaiting && !isChanging) };

  // A ref and not state: a second press before the next drawing must already see it.
  const isSaving = useRef(false);
  // The same ticks saved again are the same operation: the first attempt may have been stored after all.
  const prepared = useRef<{ fingerprint: string; input: FieldActionInput } | null>(null);
  const [failure, setFailure] = useState<{ key: string | null; operationId?: string } | null>(null);

  function prepare(expectedOwner: CompleteSessionOwner, payload: FieldActionInput['payload']): FieldActionInput {
    const fingerprint = JSON.stringify([key, payload]);
    // The same ticks keep their operationId and occurredAt, other ticks get new ones. Just the
    // last set is remembered: A, then B, then A again makes a third operation.
    if (prepared.current?.fingerprint !== fingerprint) {
      const occurredAt = officeTime.now();
      const operationId = createMobileFieldOperationId(occurredAt);
      const input: FieldActionInput = {
        actionType: 'task_event',
        subject: { subjectType: 'task', subjectId: taskId!, projectId: snapshot?.subject.projectId },
        operationId,
        idempotencyKey: operationId,
        occurredAt,
        payload,
        expectedOwner,
        guardPendingTask: true,
      };
      prepared.current = { fingerprint, input };
    }
    return prepared.current.input;
  }

  return {
    view,
    context: { ...(context ?? EMPTY_TASK_CONTEXT), steps: view.steps },
    error: failure?.key === key && failure.operationId !== action?.operationId ? NOT_SAVED : null,

    /** Whether the ticks are stored on the phone. */
    async save(checkedIds: readonly string[]): Promise<boolean> {
      const payload =
        view.editable && view.steps && stepsPayload(view.steps, checkedIds, snapshot?.serverRevision ?? 0);
      // latestKey is compared with the key of the drawing from which save was called, so ticks of
      // a task that has been left are not stored.
      if (!payload || !isCompleteOwner(session) || isSaving.current || latestKey.current !== key) return false;
      isSaving.current = true;
      setFailure(null);
      const input = prepare(session, payload);
      // A call that throws counts as not stored, although the store may have taken it.
      const isStored = (await recordMobileAgentRelease1FieldAction(input).catch(() => null))?.status === 'recorded';
      // The id is kept so that the message goes once the read finds this very operation in the
      // store.
      if (!isStored) setFailure({ key, operationId: input.operationId });
      // Awaited before the lock opens, so the next save does not overlap this read.
      await refresh();
      isSaving.current = false;
      return isStored && latestKey.current === key;
    },

    check(): void {
      setFailure(null);
      // This is false where nothing ran out of attempts. allSettled takes that too, and the wake
      // follows even if the retry fails.
      const requeued =
        action?.failureDisposition === 'transient_exhausted' && retryMobileAgentRelease1FieldAction(action.operationId);
      void Promise.allSettled([requeued]).then(() => wakeThen(refresh));
      void refresh();
      onRefreshContext();
    },
  };
}
