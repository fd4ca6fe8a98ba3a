/*
 * Stores receipts in their own outbox table and passes them through the shared outbox operations.
 * insertReceipt writes a row; claiming, settling, failing, requeueing and listing all hand the
 * RECEIPTS description to the functions of the outbox module, which hold the actual logic. A
 * claimed receipt is settled or failed under the name of its owner.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { PlainRecord } from '@/utils/plainData';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { insertUnlessKnown } from '../../sql';
import type {
  ClaimRequest,
  FailureReport,
  MobileAgentOutboxState,
  MobileAgentReceipt,
  MobileAgentScope,
} from '../types';
import { type ConnectionSource, transact } from './context';
import { DEFAULT_LEASE_MS } from './leases';
import { claim, fail, listAll, newOutboxRow, type Outbox, requeue, settle } from './outbox';
import { toRecord } from './rows';

/**
 * What the shared outbox functions need to know about this table. Rows become items through
 * toRecord alone, so payload_json arrives as the object payload, and a payload that cannot be
 * parsed arrives as an empty object.
 */
const RECEIPTS: Outbox<MobileAgentReceipt> = {
  table: 'mobile_agent_receipts_outbox_v1',
  noun: 'receipt',
  idColumn: 'receipt_id',
  // The "ready" index has the generation before the state, and a claim spans all generations.
  readyIndex: 'idx_mobile_agent_receipts_lease',
  batch: { usual: 50, most: 100 },
  leaseMs: DEFAULT_LEASE_MS,
  givesUp: true,
  hasDisposition: false,
  claimTakesOverGeneration: false,
  labels: { claim: 'claim_receipts', done: 'mark_receipt_done', fail: 'mark_receipt_failed' },
  toItem: toRecord,
};

interface NewReceipt {
  /** Also its idempotency key. */
  receiptId: string;
  commandId: string;
  scope: MobileAgentScope;
  kind: MobileAgentReceipt['receiptKind'];
  payload: PlainRecord;
  now: number;
}

/**
 * Takes a connection and not a source, so that the insert can belong to a transaction the caller
 * already has open. The receipt id fills both the id and the idempotency key; a caller that
 * repeats a receipt must therefore repeat its id.
 */
export function insertReceipt(db: SqliteConnection, receipt: NewReceipt): Promise<void> {
  return insertUnlessKnown(db, RECEIPTS.table, {
    ...newOutboxRow(receipt.scope, receipt.now),
    receipt_id: receipt.receiptId,
    idempotency_key: receipt.receiptId,
    command_id: receipt.commandId,
    receipt_kind: receipt.kind,
    payload_json: JSON.stringify(receipt.payload),
  });
}

export function claimReceipts(source: ConnectionSource, request: ClaimRequest) {
  return claim(source, RECEIPTS, request);
}

export function markReceiptDone(source: ConnectionSource, receiptId: string, owner: string, now?: number) {
  return settle(source, RECEIPTS, receiptId, { owner, now });
}

export function markReceiptFailed(source: ConnectionSource, failure: FailureReport & { receiptId: string }) {
  return fail(source, RECEIPTS, failure.receiptId, failure);
}

export function requeueDeadLetterReceipt(
  source: ConnectionSource,
  receiptId: string,
  now: OfficeMoment = officeTime.now(),
) {
  // The row is found by its id alone: no scope is asked for, and no condition on the failure is
  // passed, unlike when a worker reply is requeued.
  return transact(source, 'requeue_dead_letter_receipt', (db) => requeue(db, RECEIPTS, { receipt_id: receiptId }, now));
}

export function listReceipts(source: ConnectionSource, states?: readonly MobileAgentOutboxState[]) {
  return listAll(source, RECEIPTS, states);
}
