import type { MobileAgentWorker } from '@/database/mobileAgentV1';
import { callNow } from '@/services/foundation/callNow';
import {
  endMobileAgentRelease1TaskEventCall,
  handleMobileAgentRelease1Wake,
  listMobileAgentPendingTaskTransitions,
  recordMobileAgentRelease1TaskEvent,
} from '@/services/mobileAgent/bridge';
import { isCompleteOwner } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { dropUndefined, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { sleep } from '@/utils/timeLimit';
import { runTaskSessionMutationWithFallback } from './taskMutation';

/**
 * With a weak signal the phone counts as online and nothing answers: the worker could only end the application, and
 * with it his report. It then counts as a lost network.
 */
const ANSWER_LIMIT_MS = 15_000;
const LOOK_AGAIN_MS = 1000;

export interface TaskOfWorker {
  session: CapturedSession;
  taskId: string;
}

export interface TaskReport {
  note?: string;
  /** One of the two at most. */
  actualHours?: number;
  workMinutes?: number;
  evidenceRefs?: string[];
}

/** Once for as long as the phone keeps the event. Never rejects. */
export async function recordTaskSeen(owner: MobileAgentWorker, taskId: string): Promise<void> {
  const idempotencyKey = `task_seen:${owner.workerId}:${taskId}`;
  await recordMobileAgentRelease1TaskEvent({ taskId, eventType: 'seen', idempotencyKey, expectedOwner: owner }).catch(
    () => undefined,
  );
}

/** The revision that a new change is made on. Fails while an earlier change of the task is not settled. */
async function readTaskBaseRevision(owner: MobileAgentWorker, taskId: string): Promise<number> {
  const { complete, rows, progress } = await listMobileAgentPendingTaskTransitions({ ...owner, taskIds: [taskId] });
  if (!complete || rows.length > 0) throw new Error('task_transition_pending');
  return progress?.find((entry) => entry.taskId === taskId)?.serverRevision ?? 0;
}

/** Whether the office has the last change of the task, and the phone the task as it has been since. */
export async function hasLastChangeArrived(owner: MobileAgentWorker, taskId: string): Promise<boolean> {
  const isFree = () =>
    readTaskBaseRevision(owner, taskId).then(
      () => true,
      () => false,
    );
  const begun = phoneTime.monotonic();
  while (!(await isFree())) {
    if (phoneTime.monotonic() - begun > ANSWER_LIMIT_MS) return false;
    handleMobileAgentRelease1Wake().catch(() => undefined);
    await sleep(LOOK_AGAIN_MS);
  }
  return true;
}

async function changeTask(
  { session, taskId }: TaskOfWorker,
  online: { name: string; args?: PlainRecord },
  event: { type: string; payload?: TaskReport },
) {
  if (!isCompleteOwner(session)) throw new Error('task_pending_owner_missing');
  const taskBaseRevision = await readTaskBaseRevision(session, taskId);
  const result = await runTaskSessionMutationWithFallback({
    recordEvent: () =>
      recordMobileAgentRelease1TaskEvent({
        taskId,
        eventType: event.type,
        expectedOwner: session,
        guardPendingTask: true,
        payload: dropUndefined({ ...event.payload, source: 'canonical_network_fallback', taskBaseRevision }),
        callLimitMs: ANSWER_LIMIT_MS,
      }),
    endCall: endMobileAgentRelease1TaskEventCall,
    runCanonical: () => callNow(session, online.name, dropUndefined({ taskId, ...online.args })),
  });
  // Or the phone's copy of the task would offer the same step again.
  if (result.status === 'canonical') handleMobileAgentRelease1Wake().catch(() => undefined);
  return result;
}

export const startTask = (task: TaskOfWorker) =>
  changeTask(task, { name: 'tasks:startTaskForSession' }, { type: 'started' });

export function reportTask(task: TaskOfWorker, report: TaskReport) {
  const { note: completionNotes, evidenceRefs: completionEvidenceIds, ...hours } = report;
  return changeTask(
    task,
    { name: 'tasks:completeTaskForSession', args: { completionNotes, completionEvidenceIds, ...hours } },
    { type: 'completion_submitted', payload: report },
  );
}
