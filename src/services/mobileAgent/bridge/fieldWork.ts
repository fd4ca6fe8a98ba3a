import { findOfflineV2Store } from '@/database/findLedger';
import {
  type FieldAction,
  type FieldEvidenceEnvelope,
  type FieldSubjectType,
  type MobileAgentScope,
  type MobileAgentV1Store,
  type MobileAgentWorker,
  mobileAgentV1Store as store,
  type TaskCallOutcome,
  type TaskWorkerEvent,
} from '@/database/mobileAgentV1';
import { isSameOwner } from '@/store/authStore';
import { dropUndefined } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { withoutCorrected } from '../corrected';
import type { FieldActionInput, TaskEventInput } from '../runtime/hostTypes';
import { getRelease1Session } from '../session';
import { ensureMobileAgentRelease1Configured as host } from './host';

const FIELD_ACTIONS_LISTED = 500;
const EVIDENCE_LIFE_MS = 600_000;

export const recordMobileAgentRelease1TaskEvent = (event: TaskEventInput) => host().recordTaskEvent(event);

/** For an event that was recorded with a `callLimitMs`. */
export const endMobileAgentRelease1TaskEventCall = (eventId: string, outcome: TaskCallOutcome) =>
  host().endTaskEventCall(eventId, outcome);

export const recordMobileAgentRelease1FieldAction = (action: FieldActionInput) => host().recordFieldAction(action);

export const retryMobileAgentRelease1FieldAction = (operationId: string) => host().retryFieldAction(operationId);

/** Also of a task's event. */
export async function giveUpMobileAgentRelease1FieldAction(operationId: string): Promise<void> {
  const session = await getRelease1Session();
  if (session) await store.giveUpRefusedFieldAction(session, operationId);
}

async function listNewestAndUndelivered(session: MobileAgentScope): Promise<FieldAction[]> {
  const undelivered = await store.listUndeliveredFieldActions(session);
  const newest = await store.listFieldActions(session, FIELD_ACTIONS_LISTED);
  const known = new Set(newest.map(({ operationId }) => operationId));
  return [...undelivered.filter(({ operationId }) => !known.has(operationId)), ...newest];
}

/** The newest and all that the server does not have, oldest first; without what was refused and has been corrected. */
export async function listMobileAgentRelease1FieldActions(actionType?: string): Promise<FieldAction[]> {
  const session = await getRelease1Session();
  if (!session) return [];
  const actions = await listNewestAndUndelivered(session);
  return withoutCorrected(actions.filter((action) => !actionType || action.actionType === actionType));
}

/** Of these only what goes out no more by itself, and what may have taken its place. */
export async function listMobileAgentRelease1StoppedFieldActions(): Promise<FieldAction[]> {
  const session = await getRelease1Session();
  return session ? withoutCorrected(await store.listStoppedFieldActions(session, FIELD_ACTIONS_LISTED)) : [];
}

/** What the worker did with tasks, apart from the field actions. */
export async function listMobileAgentRelease1TaskEvents(): Promise<TaskWorkerEvent[]> {
  const session = await getRelease1Session();
  const events = session ? await store.listTaskEvents() : [];
  return events.filter((event) => isSameOwner(session!, event));
}

export async function listMobileAgentRelease1FieldSubjects(
  options: Parameters<MobileAgentV1Store['listFieldSubjectSnapshots']>[1] = {},
) {
  const session = await getRelease1Session();
  return session ? store.listFieldSubjectSnapshots(session, options) : [];
}

/** Whether the office has handed him more than the phone has brought so far. */
export async function hasMobileAgentRelease1FieldSubjectsLeft(): Promise<boolean> {
  const session = await getRelease1Session();
  return session !== null && store.hasFieldSubjectsLeft(session);
}

/** Also one that the office has deleted. */
export async function getMobileAgentRelease1FieldSubject(subjectType: FieldSubjectType, subjectId: string) {
  const session = await getRelease1Session();
  return session && store.getFieldSubjectSnapshot(session, subjectType, subjectId);
}

/** Answers its stop. */
export const subscribeMobileAgentTaskTransitions = (listener: () => void) => store.subscribeTaskTransitions(listener);

async function sessionOf(owner: MobileAgentWorker, complaint: string) {
  const session = await getRelease1Session();
  if (!session || !isSameOwner(session, owner)) throw new Error(complaint);
  return session;
}

export async function listMobileAgentPendingTaskTransitions(asked: MobileAgentWorker & { taskIds: string[] }) {
  return store.listPendingTaskTransitions(await sessionOf(asked, 'task_pending_owner_changed'), asked.taskIds);
}

/** The task as the office has it, and the steps that the worker saved last. */
export async function readMobileAgentTaskSteps({ taskId, ...owner }: MobileAgentWorker & { taskId: string }) {
  const session = await sessionOf(owner, 'task_steps_owner_changed');
  const [snapshot, action] = await Promise.all([
    store.getFieldSubjectSnapshot(session, 'task', taskId),
    store.getLatestTaskStepsAction(session, taskId),
  ]);
  return { snapshot, action };
}

/** Points at a recent position that the backend holds already; it carries no coordinates. Never rejects. */
export async function getMobileAgentRelease1VerifiedEvidence(): Promise<FieldEvidenceEnvelope> {
  const session = await getRelease1Session();
  const now = officeTime.now();
  const found =
    session &&
    // Points bear the office's time: by a clock that is ahead one could lie in its future, which refuses a signature.
    (await findOfflineV2Store()
      ?.getLatestVerifiedGpsArchiveEvidence(session.companyId, session.workerId, EVIDENCE_LIFE_MS, now)
      .catch(() => null));
  if (!found) return { capturedAt: now, locationState: 'unavailable', mockState: 'unknown' };
  const { capturedAt, locationState, mockState, accuracyMeters, provider, archiveRef } = found;
  return dropUndefined({ capturedAt, locationState, mockState, accuracyM: accuracyMeters, provider, archiveRef });
}
