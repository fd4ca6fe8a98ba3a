/*
 * Turns queued outbox records into ledger rows, in rounds that go on while records are put off for
 * lack of something not there yet. Each record is read again from its pack and checked against its
 * queued row and stored hint before use. A sent check-in whose hint lacks the context fields is
 * named by listStaleCheckIns and gets its newer hint through refresh, ahead of run. The job object
 * carries the state from one run to the next, and run changes it in place.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { updateRow } from '@/database/sql';
import { demand, isPositive, NATIVE_OUTBOX_TABLE, type RestoreScope, utf8Bytes } from '@/services/recovery/formats';
import { createRestoreRecordReader, findRecordRef, type RestoreRecordReader } from '../records/recordReader';
import type { NativeReceiptIdentity, RestoreRecord, TransferStageContext } from '../types';
import { materializeCapturedNativeTx } from './capturedRecord';
import { NativeMaterializationIssue } from './issue';
import {
  MATERIALIZATION_STATE,
  MATERIALIZATIONS,
  type MaterializationJob,
  type MaterializationJobs,
  type QueuedRecord,
} from './materializationJob';
import { createBatch } from './nativeRecords';
import {
  capturedNativeReceiptIdentity,
  checkedNativeReceiptIdentityHints,
  type NativeIdentityHint,
} from './receiptIdentity';

/**
 * These are allowances on top of the measured bytes. A record of 1,000 bytes is charged 3 * (1000
 * + 4096) + 8192 = 23,480, a refreshed hint of 952 bytes 3 * (952 + 2048) = 9,000.
 */
const ROW_BYTES = 4096;
const HINT_BYTES = 2048;
const LEDGER_BYTES = 8192;
const CONTEXT_MISSING = 'native_checkin_context_metadata_missing';

export interface StaleCheckIn {
  row: QueuedRecord;
  identity: NativeReceiptIdentity;
}

/** Makes the queued records facts of the ledger, one by one and in the order in which they happened. */
export function createRounds(
  db: SqliteConnection,
  scope: RestoreScope,
  context: TransferStageContext<number>,
  jobs: MaterializationJobs,
) {
  const { current, charge, digest } = context;

  async function readRecord(reader: RestoreRecordReader, row: QueuedRecord): Promise<RestoreRecord> {
    const ref = await findRecordRef(db, scope, NATIVE_OUTBOX_TABLE, row.record_id);
    // The reference is looked up anew by record id. If it now leads to another pack or offset, the
    // queued row no longer describes this record.
    demand(ref?.pack_id === row.pack_id && ref.record_offset === row.record_offset, MATERIALIZATION_STATE);
    const record = await reader.read(ref);
    demand(!record.deleted, MATERIALIZATION_STATE);
    return record;
  }

  function checkedHintOf(row: QueuedRecord, { row: captured }: RestoreRecord) {
    const identity = capturedNativeReceiptIdentity(captured, scope);
    demand(identity.operationId === row.operation_id, MATERIALIZATION_STATE);
    const [hint] = checkedNativeReceiptIdentityHints([identity], { identityHints: [JSON.parse(row.hint_json)] });
    return { identity, hint: hint! };
  }

  const change = (row: QueuedRecord, columns: Parameters<typeof updateRow>[3]) =>
    updateRow(db, MATERIALIZATIONS, { ...jobs.key, record_id: row.record_id }, columns);

  /** A record that fails leaves no half of itself behind. */
  async function materialize(row: QueuedRecord, record: RestoreRecord, hint: NativeIdentityHint, bytes: number) {
    await db.exec('SAVEPOINT restore_native_fact');
    try {
      await charge(3 * (bytes + ROW_BYTES) + LEDGER_BYTES);
      current();
      const fact = await materializeCapturedNativeTx(db, scope, record, hint, digest, context.now());
      current();
      if (!fact) {
        await change(row, { outcome: 'represented', reason: null });
        await db.exec('RELEASE restore_native_fact');
        return;
      }
      const [added_sessions, added_entries, added_outboxes, added_claims] = fact.added;
      await change(row, {
        outcome: 'materialized',
        reason: null,
        session_id: fact.sessionId,
        entry_id: fact.entryId,
        outbox_id: fact.outboxId,
        ...{ added_sessions, added_entries, added_outboxes, added_claims },
        provisional: hint.status === 'not_found' ? 1 : 0,
      });
      await db.exec('RELEASE restore_native_fact');
    } catch (error) {
      // In SQLite, ROLLBACK TO undoes the writes but leaves the savepoint open, hence the RELEASE.
      // Since run records the failure only after this, that note survives the rollback.
      await db.exec('ROLLBACK TO restore_native_fact; RELEASE restore_native_fact');
      throw error;
    }
  }

  // Starts the next round when nothing is due but records are still queued. A round that ends with
  // as many queued as it began with has settled none. With round_start 5 and 3 left, round_start
  // becomes 3 and work goes on. If 3 are left again, stalled becomes 1, and run sends them to
  // review instead of trying without end.
  async function openRound(job: MaterializationJob): Promise<QueuedRecord[]> {
    const due = await jobs.listDue(job.round);
    const queued = due.length > 0 ? 0 : await jobs.countQueued();
    if (queued === 0) return due;
    if (queued === job.round_start) job.stalled = 1;
    job.round += 1;
    job.round_start = queued;
    const next = await jobs.listDue(job.round);
    demand(next.length > 0, MATERIALIZATION_STATE);
    return next;
  }

  return {
    /** Check-ins of which the server has not said yet what it was told of their place. */
    async listStaleCheckIns({ round }: MaterializationJob): Promise<StaleCheckIn[]> {
      const due = await jobs.listDue(round);
      const reader = createRestoreRecordReader(db, scope, digest);
      const batch = createBatch();
      const stale: StaleCheckIn[] = [];
      // Falls back to the next round just as openRound will, but leaves the job unchanged, so the
      // check-ins are seen before run reaches them.
      for (const row of due.length > 0 ? due : await jobs.listDue(round + 1)) {
        if (row.event_order !== 0) continue;
        const record = await readRecord(reader, row);
        if (!batch.takes(utf8Bytes(JSON.stringify(record.row)))) break;
        const { identity, hint } = checkedHintOf(row, record);
        demand(identity.eventType === 'checkin_create', MATERIALIZATION_STATE);
        const isSent = hint.status === 'identity_available';
        if (isSent && !hint.materialization?.nativeCheckInContextFieldsV1) stale.push({ row, identity });
      }
      return stale;
    },

    // Hints are matched to the stale check-ins by index, so both lists must have the same order.
    async refresh(stale: StaleCheckIn[], hints: NativeIdentityHint[]): Promise<void> {
      const reader = createRestoreRecordReader(db, scope, digest);
      for (const [index, { row, identity }] of stale.entries()) {
        const [stored] = await db.all<QueuedRecord>(
          `SELECT ${Object.keys(row).join(', ')} FROM ${MATERIALIZATIONS} WHERE restore_id = ? AND record_id = ?`,
          [scope.restoreId, row.record_id],
        );
        const { identity: known, hint: old } = checkedHintOf(row, await readRecord(reader, row));
        // The row was listed before the hints were fetched. Selecting its own columns in their own
        // order lets the JSON texts show a change made in between.
        const isUnchanged =
          JSON.stringify(stored) === JSON.stringify(row) && JSON.stringify(known) === JSON.stringify(identity);
        demand(isUnchanged, MATERIALIZATION_STATE);

        const fresh = hints[index]!;
        demand(fresh.status === 'identity_available' && old.status === 'identity_available', CONTEXT_MISSING);
        const isSameVisit =
          fresh.mobileSessionId === old.mobileSessionId && fresh.mobileSegmentId === old.mobileSegmentId;
        // The context fields are taken out so that the rest can be compared: nothing else in the
        // materialization may differ from the old hint.
        const { nativeCheckInContextFieldsV1: fields, ...others } = fresh.materialization ?? {};
        demand(isSameVisit && fields, CONTEXT_MISSING);
        demand(JSON.stringify(others) === JSON.stringify(old.materialization), MATERIALIZATION_STATE);

        const hint_json = JSON.stringify(fresh);
        await charge(3 * (utf8Bytes(hint_json) + HINT_BYTES));
        current();
        await change(row, { hint_json });
      }
    },

    async run(job: MaterializationJob): Promise<void> {
      demand(isPositive(context.now()), MATERIALIZATION_STATE);
      const reader = createRestoreRecordReader(db, scope, digest);
      const batch = createBatch();
      for (const row of await openRound(job)) {
        const record = await readRecord(reader, row);
        const bytes = utf8Bytes(JSON.stringify(record.row));
        if (!batch.takes(bytes)) break;
        const { hint } = checkedHintOf(row, record);
        demand(record.row.created_at === row.captured_at, MATERIALIZATION_STATE);
        if (job.stalled === 1) {
          // The reason is not written here, so the code of the last deferral stays on the record.
          await change(row, { outcome: 'review' });
        } else {
          await materialize(row, record, hint, bytes).catch((error) => {
            if (!(error instanceof NativeMaterializationIssue)) throw error;
            // A deferred record stays queued with attempts one above the round: put off in round 2
            // it gets 3, the round openRound asks for next. Other issues go to review at once, and
            // errors of another kind stop the run.
            const outcome = error.deferred ? 'queued' : 'review';
            return change(row, { outcome, reason: error.code, attempts: job.round + 1 });
          });
        }
        current();
      }
      if ((await jobs.countQueued()) === 0) job.phase = 'materialized';
    },
  };
}
