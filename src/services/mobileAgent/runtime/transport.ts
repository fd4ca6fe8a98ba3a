import type {
  FieldAction,
  FieldActionReceipt,
  MobileAgentCapabilityManifest,
  MobileAgentPullPage,
  MobileAgentReceipt,
  MobileAgentScope,
  NotificationOpenedEvent,
  TaskWorkerEvent,
  WorkerReply,
} from '@/database/mobileAgentV1';
import type { CapturedSession } from '@/store/signedIn';

/** Who is signed in, on which phone: the scope of every call and every row. */
export type MobileAgentSession = CapturedSession & MobileAgentScope;

export interface MobileAgentPullRequest {
  session: MobileAgentSession;
  protocolVersion: number;
  supportedCommandTypes: string[];
  fieldSubjectProtocolVersion: number;
  cursor: string | null;
  subjectCursor: string | null;
  limit: number;
}

export interface DeliveryFailure {
  code: string;
  message: string;
  retryable: boolean;
  /** No server judged it, or none that is at work: it is due again with the next wake. */
  isUnheard?: boolean;
  /** The server failed on it, and did not say why. */
  isUnjudged?: boolean;
}

export type MobileAgentRejection<Id extends string> = Record<Id, string> & DeliveryFailure;

type Sending<Batch> = { session: MobileAgentSession } & Batch;

interface EventAnswer {
  acceptedEventIds: string[];
  rejected: MobileAgentRejection<'eventId'>[];
}

export interface MobileAgentTransport {
  pullCommands(request: MobileAgentPullRequest): Promise<MobileAgentPullPage>;
  sendCommandReceipts(
    batch: Sending<{ receipts: MobileAgentReceipt[] }>,
  ): Promise<{ acceptedReceiptIds: string[]; rejected: MobileAgentRejection<'receiptId'>[] }>;
  sendTaskEvents(batch: Sending<{ events: TaskWorkerEvent[] }>): Promise<EventAnswer>;
  sendNotificationOpenedEvents(batch: Sending<{ events: NotificationOpenedEvent[] }>): Promise<EventAnswer>;
  sendFieldActions(batch: Sending<{ actions: FieldAction[] }>): Promise<{ receipts: FieldActionReceipt[] }>;
  publishCapabilities?(publication: Sending<{ manifest: MobileAgentCapabilityManifest }>): Promise<void>;
}

export type MobileAgentWorkerReplyDrain = (
  batch: Sending<{ replies: WorkerReply[] }>,
) => Promise<{ acceptedClientMessageIds: string[]; rejected: MobileAgentRejection<'clientMessageId'>[] }>;
