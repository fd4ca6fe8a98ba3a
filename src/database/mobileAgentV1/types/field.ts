import type { PlainRecord } from '@/utils/plainData';
import type { OfficeMoment, OfficePayload, OfficeTime } from '@/utils/time';
import type { FieldActionType, FieldSubjectType } from '../typeLists';
import type { FailureDisposition, MobileAgentOutboxRow, MobileAgentOutboxState } from './outboxes';
import type { MobileAgentScope, MobileAgentWorker } from './scope';

/** A work item that a worker acts on. */
export type FieldSubject = {
  subjectType: FieldSubjectType;
  subjectId: string;
  projectId?: string | null;
};

/** Where the phone was when the worker acted. */
export type FieldEvidenceEnvelope = {
  /** Of a position that the backend has verified, the time of the fix itself. */
  capturedAt: OfficeMoment;
  locationState: 'exact' | 'coarse' | 'denied' | 'unavailable' | 'mocked' | 'stale';
  mockState: 'mocked' | 'not_mocked' | 'unknown';
  latitude?: number | null;
  longitude?: number | null;
  accuracyM?: number | null;
  provider?: string | null;
  archiveRef?: { streamId: string; sequence: number; ordinal: number; objectSha256: string } | null;
};

export type FieldActionReceiptStatus = 'accepted' | 'duplicate' | 'review_required' | 'rejected';

export interface FieldAction extends MobileAgentScope, MobileAgentOutboxRow {
  operationId: string;
  idempotencyKey: string;
  originSessionGeneration: number;
  actionType: FieldActionType;
  subject: FieldSubject;
  payloadHash: string;
  payload: PlainRecord;
  evidence: FieldEvidenceEnvelope | null;
  occurredAt: number;
  failureDisposition: FailureDisposition | null;
  serverReceiptId: string | null;
  serverReceiptStatus: FieldActionReceiptStatus | null;
  canonicalEntityId: string | null;
  serverAcceptedAt: number | null;
}

export interface FieldActionRequest {
  scope: MobileAgentScope;
  operationId: string;
  idempotencyKey: string;
  payloadHash: string;
  actionType: FieldActionType;
  subject: FieldSubject;
  payload: OfficePayload;
  evidence?: FieldEvidenceEnvelope | null;
  occurredAt?: OfficeTime;
  /** Its place in the outbox, where it is about an earlier moment. */
  handedInAt?: OfficeTime;
  maxAttempts?: number;
  guardPendingTask?: boolean;
  /** What the office has refused, and this one takes the place of. */
  corrects?: string | null;
}

export interface FieldActionReceipt {
  receiptId: string;
  operationId: string;
  idempotencyKey: string;
  payloadHash: string;
  status: FieldActionReceiptStatus;
  canonicalEntityId?: string | null;
  acceptedAt: number;
  reasonCode?: string | null;
}

export interface PulledFieldSubjectSnapshot {
  subject: FieldSubject;
  serverRevision: number;
  payload: PlainRecord;
  deletedAt?: number | null;
}

export interface FieldSubjectSnapshot extends MobileAgentWorker, PulledFieldSubjectSnapshot {
  deletedAt: number | null;
  receivedAt: number;
  updatedAt: number;
}

/** A change of a task's state that the server has not confirmed yet. */
export interface PendingTaskTransition {
  taskId: string;
  /** A field action's operation id, or a task event's id. */
  operationId: string;
  eventType: string;
  channel: 'field_action' | 'task_event';
  state: MobileAgentOutboxState;
  occurredAt: number;
}

export interface TaskSnapshotProgress {
  taskId: string;
  serverRevision: number;
  workerState: string | null;
  workerStateUpdatedAt: number | null;
}

export interface PendingTaskTransitionList {
  /** False when a read was cut at its limit. */
  complete: boolean;
  rows: PendingTaskTransition[];
  progress?: TaskSnapshotProgress[];
}
