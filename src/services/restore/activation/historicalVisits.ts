/*
 * Ends the visits that are still open in the target ledger, as interruptions. For each one it
 * looks for the check-in that began it, first in the target's outbox and then among the records
 * that staging holds as put away. From the binding and the visit it derives a fixed operation id,
 * and then commits the interruption with whatever facts the check-in offers. Staging is only read
 * here; the writes go to the target. Any failure ends the whole run with an error.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { type ArchivedCheckInIdentity, commitSessionInterruptionTx } from '@/database/offlineV2/store';
import { OPEN_ENTRY } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { findRow } from '@/database/sql';
import { restoredReceiptVerdict } from '@/services/offlineSync/attendanceReceiptChecks';
import {
  type Digest,
  demand,
  importHash,
  importInteger,
  isAbsent,
  parsedOrNothing,
  type RestoreScope,
  type RestoreTransfer,
} from '@/services/recovery/formats';
import { dropUndefined, finiteOrNull, isRecord } from '@/utils/plainData';
import { findCapturedOperation, storedEvidence } from '../receipts/capturedReceipt';
import { createRestoreRecordReader } from '../records/recordReader';
import { RECEIPT_OUTCOMES } from '../states';
import type { ActivationBinding } from './activationRecord';

/**
 * Uses the same condition as interruptActiveVisits, so the count before a run is what that run
 * will find, if nothing changes in between.
 */
export async function countActiveVisits(ledger: SqliteConnection): Promise<number> {
  const row = await ledger.first<{ found: number }>(
    `SELECT count(*) AS found FROM time_entries_v2 e WHERE ${OPEN_ENTRY}`,
  );
  return row?.found ?? 0;
}

interface Interruption {
  staging: SqliteConnection;
  target: SqliteConnection;
  scope: RestoreScope;
  transfer: RestoreTransfer;
  binding: ActivationBinding;
  digest: Digest;
  /**
   * Handed to the commit next to the interruption and apart from its interruptedAt, which comes
   * from the transfer.
   */
  activatedAt: number;
}

/**
 * The old phone's shift does not go on by itself on the new one: nobody has seen the worker since the transfer. It ends
 * there as interrupted, for a person to settle its hours.
 */
export async function interruptActiveVisits(work: Interruption, beforeEach: () => Promise<void>): Promise<number> {
  // The whole list is read before the first write, because each interruption changes which visits
  // count as open.
  const visits = await work.target.all<StoredRow>(
    `SELECT * FROM time_entries_v2 e WHERE ${OPEN_ENTRY} ORDER BY entry_id`,
  );
  for (const visit of visits) {
    // Runs ahead of each visit; if it throws, that visit and the ones after it stay untouched.
    await beforeEach();
    await interrupt(work, visit);
  }
  // Equals the number of interruptions made, since one that fails would have thrown before this
  // line.
  return visits.length;
}

async function interrupt(work: Interruption, visit: StoredRow): Promise<void> {
  const { target, scope, transfer, binding, digest, activatedAt } = work;
  const { companyId, workerId } = scope;
  // All six columns have to match, so a check-in of the same operation but another session does
  // not count as this visit's.
  const present = await findRow<StoredRow>(target, 'outbox_v2', {
    company_id: companyId,
    worker_id: workerId,
    operation_id: visit.operation_id!,
    entry_id: visit.entry_id!,
    session_id: visit.session_id!,
    event_type: 'checkin_create',
  });
  // Staging is asked only when the target has no check-in. If both are null, the server began the
  // visit and the interruption goes out without captured facts.
  const archived = present ? null : await findArchivedCheckIn(work, visit);
  const checkIn = present ?? archived;
  const sessionGeneration = checkIn?.session_generation ?? null;
  demand(isAbsent(sessionGeneration) || importInteger(sessionGeneration), 'recovery_restore_historical_visit_invalid');

  const { identity, boundary } = binding;
  // The same restore, transfer and visit give the same text, hence the same operation id and
  // idempotency key on a repeat. The entry id keeps two visits of one restore apart.
  const text = JSON.stringify(['attendance_restore_interruption_v1', identity, boundary, visit.entry_id]);
  const hash = await digest(text);
  demand(importHash(hash), 'recovery_restore_preparation_hash');
  const operationId = `restore_stop_${hash}`;
  // Also the floor for the end of the visit: with a transfer at 1000, a check-in at 900 ends at
  // 1000, and one at 1200 ends at 1200.
  const checkInTs = Number(visit.check_in_ts);
  // The last argument names the check-in only when it came from the archive; for one that stands
  // in the target's outbox it is null.
  await commitSessionInterruptionTx(
    target,
    {
      companyId,
      workerId,
      projectId: visit.project_id as string,
      entryId: visit.entry_id as string,
      sessionId: visit.session_id as string,
      operationId,
      idempotencyKey: operationId,
      checkInTs,
      // The old phone's clock may have been ahead, and no visit ends before it begins.
      interruptedAt: Math.max(transfer.transferredAt, checkInTs),
      interruptionReason: 'recovered_on_new_device',
      expectedLocalRevision: Number(visit.local_revision),
      sessionGeneration,
      payload: checkIn ? capturedFacts(checkIn, scope) : {},
    },
    activatedAt,
    archived && archivedIdentity(archived),
  );
}

/**
 * A payload that is no object, or an offset that is no finite number, leaves the field out and
 * does not stop the interruption. An offset of 0 is kept, since ?? replaces only null and
 * undefined.
 */
function capturedFacts(checkIn: StoredRow, scope: RestoreScope) {
  const payload = parsedOrNothing(checkIn.payload_json);
  const offset = isRecord(payload) ? finiteOrNull(payload.device_clock_offset_ms) : null;
  return dropUndefined({
    sessionGeneration: findCapturedOperation(checkIn, scope)?.sessionGeneration,
    device_clock_offset_ms: offset ?? undefined,
  });
}

/** The check-in that the old phone had sent and put away. Null for a visit that the server itself began. */
async function findArchivedCheckIn(
  { staging, scope, digest }: Interruption,
  visit: StoredRow,
): Promise<StoredRow | null> {
  const receipt = await findRow<{ outbox_id: string; evidence_json: string }>(staging, 'restore_receipts_v1', {
    restore_id: scope.restoreId,
    operation_id: visit.operation_id!,
  });
  // Without a receipt, only a visit that the server knows may go on. One without a server entry
  // falls through to the demand below and fails.
  if (!receipt && visit.server_entry_id) return null;
  const record =
    receipt && (await createRestoreRecordReader(staging, scope, digest).get('outbox_v2', receipt.outbox_id));
  // The record must be marked as deleted: a check-in that staging still holds as a live row should
  // have been found in the target's outbox.
  const operation = record?.deleted ? findCapturedOperation(record.row, scope) : null;
  const isCheckIn = receipt && record && operation?.eventType === 'checkin_create';
  demand(isCheckIn, 'recovery_restore_archived_checkin_missing');
  const { outcome } = restoredReceiptVerdict(record.row, true, storedEvidence(operation, receipt.evidence_json));
  // The verdict is drawn anew from the stored evidence. An outcome that is not settled gives no
  // ground for treating the check-in as sent.
  const isSettled = RECEIPT_OUTCOMES.settled.includes(outcome);
  demand(isSettled, 'recovery_restore_archived_checkin_missing');
  return record.row;
}

/**
 * The check-in time is taken from the row's own payload and not from the visit. The payload is
 * parsed without a guard, so text that is not JSON throws and stops the run.
 */
function archivedIdentity(row: StoredRow): ArchivedCheckInIdentity {
  return {
    companyId: String(row.company_id),
    workerId: String(row.worker_id),
    projectId: String(row.project_id),
    entryId: String(row.entry_id),
    sessionId: String(row.session_id),
    operationId: String(row.operation_id),
    idempotencyKey: String(row.idempotency_key),
    checkInTs: JSON.parse(row.payload_json as string).check_in,
    sessionGeneration: row.session_generation as number | null,
  };
}
