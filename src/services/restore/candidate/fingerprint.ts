/*
 * Reduces an outbox row to a digest by which a later step can tell whether the captured work has
 * changed. The wire operation is used where there is one, and a fixed list of columns otherwise.
 */
import type { StoredRow } from '@/database/offlineV2/store/rows';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import { type Digest, demand, importHash } from '@/services/recovery/formats';
import { RECEIPT_STATE } from './candidateReceiptJob';

const CAPTURED_COLUMNS = [
  'outbox_id',
  'operation_id',
  'idempotency_key',
  'company_id',
  'worker_id',
  'project_id',
  'entry_id',
  'session_id',
  'event_type',
  'session_generation',
  'payload_json',
  'payload_hash',
  'created_at',
];

/** Of what the worker did; how far its sending has come plays no part. */
export async function fingerprintOf(
  row: StoredRow,
  operation: AttendanceReceiptOperation | null,
  digest: Digest,
): Promise<string> {
  // The columns go in as an array in listed order, so reordering or extending the list would no
  // longer match fingerprints already stored.
  const fingerprint = await digest(JSON.stringify(operation ?? CAPTURED_COLUMNS.map((column) => row[column])));
  demand(importHash(fingerprint), RECEIPT_STATE);
  return fingerprint;
}
