import type { PlainRecord } from '@/utils/plainData';
import type { OfficeMoment, OfficePayload, OfficeTime } from '@/utils/time';
import type { MobileAgentScope } from './scope';

export type MobileAgentOutboxState = 'pending' | 'processing' | 'retry_waiting' | 'done' | 'dead_letter';

export type StateAfterFailure = 'retry_waiting' | 'dead_letter';

/** Why a dead letter is one: refused, out of attempts, or held by the office for review. */
export type FailureDisposition = 'permanent' | 'transient_exhausted' | 'review_required';

export interface MobileAgentOutboxRow {
  state: MobileAgentOutboxState;
  attemptCount: number;
  maxAttempts: number;
  nextAttemptAt: number | null;
  claimedBy: string | null;
  leaseExpiresAt: number | null;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
  createdAt: number;
  updatedAt: number;
  syncedAt: number | null;
}

export interface ClaimRequest {
  scope: MobileAgentScope;
  /** The holder of the lease, who alone may settle the rows. */
  owner: string;
  /** By the office's clock, as all times of this store: it begins and ends what the office sends. */
  now?: OfficeMoment;
  leaseMs?: number;
  limit?: number;
}

export interface FailureReport {
  owner: string;
  errorCode: string;
  errorMessage: string;
  retryable: boolean;
  /** Nobody was there to judge it: the try does not count. */
  isUnheard?: boolean;
  nextRetryAt?: number | null;
  now?: OfficeMoment;
}

export interface EnqueueOutcome {
  created: boolean;
  deduplicated: boolean;
}

export interface MobileAgentReceipt extends MobileAgentScope, MobileAgentOutboxRow {
  receiptId: string;
  commandId: string | null;
  receiptKind: 'command_received' | 'command_result';
  idempotencyKey: string;
  payload: PlainRecord;
}

export interface TaskWorkerEvent extends MobileAgentScope, MobileAgentOutboxRow {
  eventId: string;
  taskId: string;
  commandId: string | null;
  eventType: string;
  idempotencyKey: string;
  payload: PlainRecord;
  occurredAt: number;
}

export interface NewTaskWorkerEvent {
  scope: MobileAgentScope;
  taskId: string;
  /** "started" is stored as "in_progress". */
  eventType: string;
  payload?: OfficePayload;
  eventId?: string;
  idempotencyKey?: string;
  occurredAt?: OfficeTime;
  guardPendingTask?: boolean;
  /** The screen brings it to the server itself: no queue sends it before `endTaskEventCall`, or for so long. */
  callLimitMs?: number;
}

/** What became of the call by which a screen brought a stored change to the server. */
export type TaskCallOutcome = 'applied' | 'refused' | 'unanswered';

export interface NotificationOpenedEvent extends MobileAgentScope, MobileAgentOutboxRow {
  eventId: string;
  messageId: string;
  threadId: string | null;
  commandId: string | null;
  idempotencyKey: string;
  openedAt: number;
}

export interface NewNotificationOpenedEvent {
  scope: MobileAgentScope;
  messageId: string;
  threadId?: string | null;
  commandId?: string | null;
  openedAt?: OfficeTime;
}

export interface WorkerReply extends MobileAgentScope, MobileAgentOutboxRow {
  clientMessageId: string;
  threadId: string;
  originSessionGeneration: number;
  body: string;
  context: PlainRecord;
  failureDisposition: 'permanent' | 'transient_exhausted' | null;
}

export interface NewWorkerReply {
  scope: MobileAgentScope;
  clientMessageId: string;
  threadId: string;
  body: string;
  context?: OfficePayload;
  createdAt?: OfficeTime;
  maxAttempts?: number;
}

export interface MobileAgentStoreHealth {
  dbSchemaVersion: number;
  pendingCommands: number;
  processingCommands: number;
  retryingCommands: number;
  deadLetterCommands: number;
  pendingReceipts: number;
  processingReceipts: number;
  retryingReceipts: number;
  deadLetterReceipts: number;
  oldestPendingReceiptAt: number | null;
  /** With those that wait for a retry. */
  pendingTaskEvents: number;
  deadLetterTaskEvents: number;
  /** With those that wait for a retry. */
  pendingNotificationEvents: number;
  deadLetterNotificationEvents: number;
  pendingWorkerReplies: number;
  processingWorkerReplies: number;
  retryingWorkerReplies: number;
  deadLetterWorkerReplies: number;
  pendingFieldActions: number;
  processingFieldActions: number;
  retryingFieldActions: number;
  deadLetterFieldActions: number;
  oldestPendingFieldActionAt: number | null;
  pendingMediaManifests: number;
  processingMediaManifests: number;
  retryingMediaManifests: number;
  deadLetterMediaManifests: number;
  oldestPendingMediaManifestAt: number | null;
  cachedConversationMedia: number;
  cachedConversationMediaBytes: number;
}
