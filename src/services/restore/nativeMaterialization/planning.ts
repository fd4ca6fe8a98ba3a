/*
 * Gives each native record its outcome row, a small batch per step. Select gathers the records
 * after the job's cursor with what discovery stored about them, and the caller then fetches fresh
 * hints for those with a request. Commit reads each record again, insists that nothing has
 * changed, and weighs the old hint against the new one. Records fit to be built are queued; the
 * others keep their discovered outcome or go to review. When the last one is planned, the job
 * moves to 'materializing'.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow, insertRow } from '@/database/sql';
import { demand, isPositive, type RestoreScope, utf8Bytes } from '@/services/recovery/formats';
import { createRestoreRecordReader, findRecordRef, type RestoreRecordReader } from '../records/recordReader';
import type { NativeIdentityProgress, NativeReceiptIdentity, RestoreRecordRef, TransferStageContext } from '../types';
import {
  MATERIALIZATION_STATE,
  MATERIALIZATIONS,
  type MaterializationJob,
  type MaterializationJobs,
  type MaterializationOutcome,
} from './materializationJob';
import { createBatch, identityOf, listNativeRecords } from './nativeRecords';
import type { NativeIdentityHint } from './receiptIdentity';

/**
 * A flat allowance for a row besides its hint. A missing hint is the 4-byte text null, so its
 * charge is 3 * (4 + 2048) = 6156.
 */
const ROW_BYTES = 2048;
const EVENT_ORDER = { checkin_create: 0, session_interrupted: 1, checkout_update: 2 };

type DiscoveredOutcome = Exclude<keyof NativeIdentityProgress, 'phase' | 'processed'>;

export interface PlannedRecord {
  ref: RestoreRecordRef;
  /**
   * Unchecked row data: a value that is not positive sends an otherwise clear record to review and
   * is stored as captured_at 0.
   */
  createdAt: unknown;
  discovered: DiscoveredOutcome;
  /** What the server said before the transfer. */
  discoveredHint: NativeIdentityHint | { status?: undefined } | null;
  /**
   * Null for deleted and represented records, and for those whose identity contradicts itself. No
   * hint is asked for them.
   */
  request: NativeReceiptIdentity | null;
}

/** Decides of each native record whether it has to become a fact of the ledger. */
export function createPlanning(
  db: SqliteConnection,
  scope: RestoreScope,
  context: TransferStageContext<number>,
  jobs: MaterializationJobs,
) {
  // Used by both select and commit, so that the two results can be compared as text.
  async function inspect(reader: RestoreRecordReader, ref: RestoreRecordRef) {
    const record = await reader.read(ref);
    const { record_id, pack_id, record_offset } = ref;
    const known = await findRow<{ outcome: DiscoveredOutcome; hint_json: string }>(db, 'restore_native_identities_v1', {
      ...jobs.key,
      ...{ record_id, pack_id, record_offset },
    });
    // Discovery must have left a row for this very record, pack and offset, and must agree on
    // whether it was deleted.
    demand(known && (known.outcome === 'tombstones') === record.deleted, MATERIALIZATION_STATE);
    const isOpen = !record.deleted && known.outcome !== 'represented';
    const planned: PlannedRecord = {
      ref,
      createdAt: record.row.created_at,
      discovered: known.outcome,
      discoveredHint: JSON.parse(known.hint_json),
      request: isOpen ? identityOf(record, scope) : null,
    };
    return { planned, bytes: utf8Bytes(JSON.stringify(record.row)) };
  }

  return {
    async select({ after_id, planned, total }: MaterializationJob): Promise<PlannedRecord[]> {
      const refs = await listNativeRecords(db, scope, after_id);
      // Records must be found exactly while some are unplanned. With 20 of 25 planned, 1 to 5 are
      // accepted; none or 6 fail.
      demand(refs.length > 0 === planned < total && refs.length <= total - planned, MATERIALIZATION_STATE);
      const reader = createRestoreRecordReader(db, scope, context.digest);
      const batch = createBatch();
      const selected: PlannedRecord[] = [];
      for (const ref of refs) {
        const inspected = await inspect(reader, ref);
        // The record that no longer fits stays behind the cursor's reach, so the next step begins
        // with it. Skipping it and taking a smaller one would lose it, as the cursor only moves
        // forward.
        if (!batch.takes(inspected.bytes)) break;
        selected.push(inspected.planned);
      }
      return selected;
    },

    async commit(job: MaterializationJob, selected: PlannedRecord[], hints: NativeIdentityHint[]): Promise<void> {
      const reader = createRestoreRecordReader(db, scope, context.digest);
      for (const record of selected) {
        const { ref, request } = record;
        // The lookup ran between the transactions, so the reference and the record are read anew
        // rather than taken from memory.
        const stored = await findRecordRef(db, scope, ref.source_table, ref.record_id);
        const now = stored && (await inspect(reader, stored)).planned;
        demand(JSON.stringify(now) === JSON.stringify(record), MATERIALIZATION_STATE);

        // Without a request there is no operation id to match, and the hint stays null.
        const hint = hints.find(({ operationId }) => operationId === request?.operationId) ?? null;
        const outcome = outcomeOf(record, hint);
        const hint_json = JSON.stringify(hint);
        await context.charge(3 * (utf8Bytes(hint_json) + ROW_BYTES));
        context.current();
        await insertRow(db, MATERIALIZATIONS, {
          ...jobs.key,
          record_id: ref.record_id,
          pack_id: ref.pack_id,
          record_offset: ref.record_offset,
          hint_json,
          outcome,
          reason: outcome === 'review' ? 'native_identity_needs_review' : null,
          attempts: 0,
          captured_at: isPositive(record.createdAt) ? record.createdAt : 0,
          event_order: request ? EVENT_ORDER[request.eventType] : 2,
          operation_id: request?.operationId ?? null,
        });
        // These changes live in memory until the caller saves the job in the same transaction as
        // the inserted rows.
        job.planned += 1;
        job.after_id = ref.record_id;
      }
      // A restore without native records gets here with 0 of 0 and moves on at once.
      if (job.planned === job.total) {
        job.phase = 'materializing';
        job.round_start = await jobs.countQueued();
      }
    },
  };
}

function outcomeOf(
  { discovered, discoveredHint, createdAt }: PlannedRecord,
  hint: NativeIdentityHint | null,
): MaterializationOutcome {
  if (discovered === 'tombstones' || discovered === 'represented') return discovered;
  // Ids the server gave before the transfer must come back unchanged. If it now says not_found, or
  // names another session or segment, the record goes to review rather than being built under
  // different ids.
  if (discoveredHint?.status === 'identity_available') {
    const isSame =
      hint?.status === 'identity_available' &&
      hint.mobileSessionId === discoveredHint.mobileSessionId &&
      hint.mobileSegmentId === discoveredHint.mobileSegmentId;
    if (!isSame) return 'review';
  }
  // An available identity needs its materialization facts as well. A needs_review answer or a
  // missing hint is not clear either.
  const isClear = hint?.status === 'not_found' || (hint?.status === 'identity_available' && hint.materialization);
  return isClear && isPositive(createdAt) ? 'queued' : 'review';
}
