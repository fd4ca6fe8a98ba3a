import type { OfficePayload, OfficeTime } from '@/utils/time';

/** One thing that the worker did at a site, on its way to the backend. */
export interface QueuedFieldAction {
  operationId: string;
  companyId: string;
  workerId: string;
  actionType: string;
  subject: { projectId?: string | null; subjectId?: string | null };
  payload: Record<string, unknown>;
  occurredAt: number;
  /** The backend's record of it. */
  canonicalEntityId?: string | null;
  serverReceiptStatus?: 'accepted' | 'duplicate' | 'review_required' | 'rejected' | null;
  failureDisposition?: 'permanent' | 'transient_exhausted' | 'review_required' | null;
  state: string;
  lastErrorCode?: string | null;
}

export interface NewFieldAction {
  operationId: string;
  idempotencyKey: string;
  actionType: 'daily_log_create';
  subject: { subjectType: 'site'; subjectId: string; projectId: string };
  payload: OfficePayload;
  occurredAt: OfficeTime;
  /** Refuses to record it for anybody else. */
  expectedOwner?: { companyId: string; workerId: string };
  /** A refused entry that this one takes the place of. */
  corrects?: string;
}

/** Queues what the worker does at a site, and delivers it. */
export interface FieldActionQueue {
  listMobileAgentRelease1FieldActions(actionType: string): Promise<QueuedFieldAction[]>;
  recordMobileAgentRelease1FieldAction(action: NewFieldAction): Promise<{ status: string }>;
  handleMobileAgentRelease1Wake(): Promise<unknown>;
}

let queue: FieldActionQueue | null = null;

export function registerFieldActionQueue(service: FieldActionQueue): void {
  queue = service;
}

/** Null on a phone that delivers no field actions. */
export function findFieldActionQueue(): FieldActionQueue | null {
  return queue;
}
