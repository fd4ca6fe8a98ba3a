/*
 * Describes what the host is given and what it gives back. Event inputs are the store's own types
 * without the scope, which the host adds from the current session so that a screen cannot choose
 * it. Results are told apart by status, which has to be checked before an id or details can be
 * read.
 */
import type {
  FieldActionRequest,
  MobileAgentWorker,
  NewNotificationOpenedEvent,
  NewTaskWorkerEvent,
} from '@/database/mobileAgentV1';
import type { OfficeTime } from '@/utils/time';
import type { MobileAgentCommandAdapters } from '../commandExecution';
import type { MobileAgentCycleResult } from './cycleResult';
import type { MobileAgentSession, MobileAgentTransport, MobileAgentWorkerReplyDrain } from './transport';
import type { WorkerReplyDrainSummary } from './workerReplies';

export interface MobileAgentV1HostOptions {
  transport: MobileAgentTransport;
  /** Asked anew at the start of every entry point. */
  getSession(): Promise<MobileAgentSession | null | undefined> | MobileAgentSession | null | undefined;
  /**
   * Without it, recording or retrying a reply answers "unconfigured", and a wake reports the
   * replies as blocked.
   */
  workerReplyDrain?: MobileAgentWorkerReplyDrain;
  adapters?: MobileAgentCommandAdapters;
  /** In place of the build's setting. */
  enabled?: boolean;
  commandOwner?: string;
  receiptOwner?: string;
  workerReplyOwner?: string;
}

export interface MobileAgentWakeRequest {
  reason?: string;
}

/**
 * Nothing was written or sent: the host stopped before it began the work.
 */
export interface NotRun {
  status: 'disabled' | 'no_session' | 'unconfigured';
}

export type MobileAgentWakeResult =
  | NotRun
  | {
      status: 'completed';
      details: MobileAgentCycleResult & {
        workerReplies: WorkerReplyDrainSummary | { blocked: 'transport_unconfigured' };
      };
    };

/** Only "recorded" means that the item is safe on the phone. */
export type MobileAgentRecordResult =
  | NotRun
  | { status: 'recorded'; id: string }
  | { status: 'completed'; details: { requeued?: boolean; published?: boolean } };

interface ForOwner<Owner = MobileAgentWorker> {
  /** For whom the screen prepared it. It is refused when somebody else has signed in meanwhile. */
  expectedOwner?: Owner;
}

export interface TaskEventInput extends Omit<NewTaskWorkerEvent, 'scope'>, ForOwner {}

/**
 * The generation is optional on purpose: undefined leaves it unchecked, while null must equal the
 * session's.
 */
export interface NotificationOpenedInput
  extends Omit<NewNotificationOpenedEvent, 'scope'>,
    ForOwner<MobileAgentWorker & { sessionGeneration?: number | null }> {}

export interface WorkerReplyInput extends ForOwner {
  clientMessageId: string;
  threadId: string;
  body: string;
  occurredAt?: OfficeTime;
  replyToMessageId?: string | null;
  /**
   * Needs a threadId of "team:" plus this id, and a revision of 64 lowercase hex digits. With a
   * team, replyToMessageId is not used.
   */
  team?: { id: string; membershipRevision: string };
}

export interface FieldActionInput
  extends Pick<
      FieldActionRequest,
      'actionType' | 'subject' | 'payload' | 'evidence' | 'occurredAt' | 'guardPendingTask' | 'corrects'
    >,
    ForOwner {
  /**
   * Made from occurredAt when absent.
   */
  operationId?: string;
  /**
   * Falls back to the operation id.
   */
  idempotencyKey?: string;
}
