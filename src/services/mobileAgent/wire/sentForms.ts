/*
 * Shapes receipts, task events, opened notifications and field actions from the phone's records
 * into what is sent to the backend. These are pure mappings without shared state: they pick named
 * members, leave out optional ones that are absent or of the wrong type, and change no input.
 */
import type {
  FieldAction,
  MobileAgentReceipt,
  NotificationOpenedEvent,
  TaskWorkerEvent,
} from '@/database/mobileAgentV1';
import { finiteOrNull } from '@/utils/plainData';

/**
 * The kind is looked at before the state, so a command_received receipt is 'persisted' whatever
 * its payload says. A state that is neither 'succeeded' nor 'dead_letter', or is missing, becomes
 * 'deferred'.
 */
function receiptType({ receiptKind, payload: { state } }: MobileAgentReceipt) {
  if (receiptKind === 'command_received') return 'persisted';
  if (state === 'succeeded') return 'succeeded';
  return state === 'dead_letter' ? 'failed' : 'deferred';
}

export function receiptAsSent(receipt: MobileAgentReceipt) {
  const { receiptId, commandId, payload, createdAt } = receipt;
  // The first finite time wins, in this order; createdAt serves when the payload holds none.
  const occurredAt =
    finiteOrNull(payload.occurredAt) ??
    finiteOrNull(payload.openedAt) ??
    finiteOrNull(payload.completedAt) ??
    createdAt;
  return { receiptId, commandId, type: receiptType(receipt), occurredAt, details: payload };
}

/** The rest of the payload is the phone's own. */
export function taskEventAsSent({ eventId, taskId, eventType, occurredAt, payload }: TaskWorkerEvent) {
  const { note, actualHours, workMinutes, source, evidenceRefs } = payload;
  // Hours may be broken, minutes may not: actualHours 2.5 is sent, workMinutes 12.5 is dropped
  // without an error.
  const details = {
    taskId,
    eventType,
    ...(typeof note === 'string' && { note }),
    ...(Number.isFinite(actualHours) && { actualHours }),
    ...(Number.isInteger(workMinutes) && { workMinutes }),
    ...(typeof source === 'string' && { source }),
    ...(Array.isArray(evidenceRefs) && { evidenceRefs }),
  };
  return { eventId, type: 'task_worker_event', occurredAt, details };
}

export function openedEventAsSent({ eventId, messageId, threadId, commandId, openedAt }: NotificationOpenedEvent) {
  const details = { messageId, ...(threadId && { threadId }), ...(commandId && { commandId }) };
  return { eventId, type: 'notification_opened', occurredAt: openedAt, details };
}

/**
 * Copied member by member, so a new member of FieldAction stays on the phone until it is named
 * here.
 */
export const fieldActionAsSent = (action: FieldAction) => ({
  companyId: action.companyId,
  workerId: action.workerId,
  deviceId: action.deviceId,
  sessionGeneration: action.sessionGeneration,
  originSessionGeneration: action.originSessionGeneration,
  operationId: action.operationId,
  idempotencyKey: action.idempotencyKey,
  payloadHash: action.payloadHash,
  actionType: action.actionType,
  subject: action.subject,
  payload: action.payload,
  ...(action.evidence && { evidence: action.evidence }),
  occurredAt: action.occurredAt,
});
