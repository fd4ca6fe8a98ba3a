/*
 * Describes the server's commands to the phone, their cancellations, and the inbox items that are
 * made from commands. Stored shapes spell out missing values as null, while the shapes that come
 * in may leave them out, so whatever maps one to the other has to fill the gaps.
 */
import type { PlainRecord } from '@/utils/plainData';
import type { OfficeTime } from '@/utils/time';
import type { MobileAgentCommandType } from '../typeLists';
import type { MobileAgentScope, MobileAgentWorker } from './scope';

export type IgnoredCommandState =
  'ignored_cancelled' | 'ignored_expired' | 'ignored_wrong_device' | 'ignored_wrong_session';

/**
 * The ignored states are a union of their own, so code can treat them as a group and still name
 * the reason.
 */
export type MobileAgentCommandState =
  'pending' | 'processing' | 'retry_waiting' | 'succeeded' | 'dead_letter' | IgnoredCommandState;

/**
 * No field is optional: a row without a lease, error or expiry carries null there.
 */
export interface MobileAgentCommand extends MobileAgentScope {
  commandId: string;
  targetDeviceId: string | null;
  commandType: MobileAgentCommandType;
  schemaVersion: number;
  payload: PlainRecord;
  serverSequence: number | null;
  state: MobileAgentCommandState;
  attemptCount: number;
  maxAttempts: number;
  nextAttemptAt: number | null;
  notBefore: number | null;
  expiresAt: number | null;
  cancelledAt: number | null;
  claimedBy: string | null;
  leaseExpiresAt: number | null;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
  createdAt: number;
  receivedAt: number;
  updatedAt: number;
  completedAt: number | null;
}

/** The server's tombstone of a command. */
export interface MobileAgentCommandCancellation extends MobileAgentWorker {
  tombstoneId: string;
  commandId: string;
  commandKey: string;
  cancelledAt: number;
  reasonCode: string;
  reason?: string | null;
}

/**
 * Turns the optional `reason` into a required one, so an absent reason has to become null before
 * it is stored.
 */
export interface StoredCommandCancellation extends MobileAgentCommandCancellation {
  reason: string | null;
  receivedAt: number;
  updatedAt: number;
}

export type WorkerInboxKind = 'message' | 'task' | 'document';

export interface WorkerInboxItem extends MobileAgentWorker {
  messageId: string;
  threadId: string;
  commandId: string | null;
  kind: WorkerInboxKind;
  taskId: string | null;
  senderLabel: string | null;
  title: string | null;
  body: string;
  /**
   * The text and its parsed form travel together; whoever replaces one has to replace the other.
   */
  payloadJson: string;
  payload: PlainRecord;
  receivedAt: number;
  seenAt: number | null;
  respondedAt: number | null;
  createdAt: number;
  updatedAt: number;
}

export interface NewInboxItem {
  /**
   * The whole command is handed over, not just its id, because its payload stands in when none is
   * given.
   */
  command: MobileAgentCommand;
  kind: WorkerInboxKind;
  messageId: string;
  threadId: string;
  body: string;
  taskId?: string | null;
  senderLabel?: string | null;
  title?: string | null;
  /** The command's when absent. */
  payload?: PlainRecord;
  receivedAt?: OfficeTime;
}
