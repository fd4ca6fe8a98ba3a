/** What opening a notification confirms, and to whom: the server, or the office's own messages. */
export type NotificationReceiptTarget =
  | { kind: 'worker_announcement'; messageId: string; commandId?: string }
  | { kind: 'mobile_agent_message'; messageId: string; commandId: string; threadId?: string };

/** An item of the worker's feed, as it is stored. */
export interface WorkerNotification {
  /** Unique within the feed of one owner. */
  id: string;
  type: string;
  title: string;
  body?: string;
  /** The screen that it opens. */
  route?: string;
  params?: Record<string, string>;
  accent: 'green' | 'amber' | 'blue' | 'indigo' | 'neutral';
  receiptTarget?: NotificationReceiptTarget;
  /** When it came into the feed. */
  createdAt: number;
  read: boolean;
}

/** An item on its way into the feed. */
export type NewNotification = Omit<WorkerNotification, 'createdAt' | 'read'>;
