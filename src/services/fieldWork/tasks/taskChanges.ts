import type { MobileAgentWorker } from '@/database/mobileAgentV1';
import { isRefusedReport, mayWaitBehind, REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { callNow } from '@/services/foundation/callNow';
import { readShifts } from '@/services/hours/knownShifts';
import {
  endMobileAgentRelease1TaskEventCall,
  getMobileAgentRelease1FieldSubject,
  getMobileAgentRelease1VerifiedEvidence,
  handleMobileAgentRelease1Wake,
  listMobileAgentPendingTaskTransitions,
  recordMobileAgentRelease1FieldAction,
  recordMobileAgentRelease1TaskEvent,
} from '@/services/mobileAgent/bridge';
import { isCompleteOwner } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { dropUndefined, type PlainRecord } from '@/utils/plainData';
import type { OfficeTime } from '@/utils/time';
import { createConfirmedNetworkLossMonitor, runTaskSessionMutationWithFallback } from './taskMutation';

/**
 * With a weak signal the phone counts as online and nothing answers: the worker could only end the application, and
 * with it his report. It then counts as a lost network.
 */
const ANSWER_LIMIT_MS = 15_000;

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

/** What a new change is made on. Fails while an earlier one is not settled that it may not wait behind. */
export async function readTaskBase(owner: MobileAgentWorker, taskId: string) {
  const { complete, rows, progress } = await listMobileAgentPendingTaskTransitions({ ...owner, taskIds: [taskId] });
  if (!complete || !rows.every((row) => mayWaitBehind(row))) throw new Error('task_transition_pending');
  const serverRevision = progress?.find((entry) => entry.taskId === taskId)?.serverRevision ?? 0;
  // The ticks that arrive before it raise the revision themselves: the task is not to count as free by them.
  const arriving = rows.filter(({ state }) => state !== 'dead_letter').length;
  return { taskBaseRevision: serverRevision + arriving, waitsBehindSteps: !rows.every(isRefusedReport) };
}

async function changeTask(
  { session, taskId }: TaskOfWorker,
  online: { name: string; args?: PlainRecord },
  event: { type: string; payload?: TaskReport; at?: OfficeTime },
) {
  if (!isCompleteOwner(session)) throw new Error('task_pending_owner_missing');
  const { taskBaseRevision, waitsBehindSteps } = await readTaskBase(session, taskId);
  // The online call is about the present shift.
  const isOfEarlierShift = event.at !== undefined && !(await readShifts()).isPresent(event.at);
  if (waitsBehindSteps || isOfEarlierShift) {
    const known = await getMobileAgentRelease1FieldSubject('task', taskId);
    const record = await recordMobileAgentRelease1FieldAction({
      actionType: 'task_event',
      subject: { subjectType: 'task', subjectId: taskId, projectId: known?.subject.projectId },
      payload: dropUndefined({ eventType: event.type, ...event.payload, taskBaseRevision }),
      evidence: event.payload && (await getMobileAgentRelease1VerifiedEvidence()),
      expectedOwner: session,
      occurredAt: event.at,
      guardPendingTask: true,
    });
    if (record.status !== 'recorded') throw new Error('task_change_not_recorded');
    return { status: 'behind_steps' as const };
  }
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
    networkLossMonitor: createConfirmedNetworkLossMonitor,
  });
  // Or the phone's copy of the task would offer the same step again.
  if (result.status === 'canonical') handleMobileAgentRelease1Wake().catch(() => undefined);
  return result;
}

export const startTask = (task: TaskOfWorker) =>
  changeTask(task, { name: 'tasks:startTaskForSession' }, { type: 'started' });

/** `at` is when its worker began to write it. */
export function reportTask(task: TaskOfWorker, report: TaskReport, at?: OfficeTime) {
  const { note: completionNotes, evidenceRefs: completionEvidenceIds, ...hours } = report;
  return changeTask(
    task,
    { name: 'tasks:completeTaskForSession', args: { completionNotes, completionEvidenceIds, ...hours } },
    { type: REPORT_EVENT, payload: report, at },
  );
}
