/*
 * Plays one check-out of a native row through three steps, each meant for a process of its own.
 * The visit is first checked in, then its check-out is started with a deadly storage fault set,
 * and the next start completes it and reports the rows that are left. The steps share no memory:
 * the database alone carries state between them, so their order matters.
 */
import { phone } from '@simulator/testing/phone';
import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import { OfflineV2Store, offlineV2SqliteClient } from '@/database/offlineV2';
import { completeNativeCheckoutTransition } from '.';
import { CAME, checkInOf, checkOutOf, LEFT } from './testing';

const storeAt = (now: number) => new OfflineV2Store({ getDb: () => offlineV2SqliteClient.getDb(), now: () => now });

export async function checkIn(row: NativeAttendanceOutboxRow) {
  await storeAt(CAME).commitCheckIn(checkInOf(row));
}

/** Dies right before a statement of the ledger, once as many like it as told have passed. */
export async function checkOutAndDie(row: NativeAttendanceOutboxRow, matching: string, after: number) {
  const offlineV2Store = storeAt(LEFT);
  // Opened before the fault is set, so that nothing written while opening can match or count
  // towards `after`.
  await offlineV2SqliteClient.getDb();
  phone.storage.setFaults([{ store: 'databases', operation: 'write', matching, after, effect: 'die' }]);
  const request = checkOutOf(row);
  return completeNativeCheckoutTransition(request, { claimOwner: 'sync_materialization', offlineV2Store });
}

/** The next start, on which the sync and the recovery come for the same check-out at the same time. */
export async function recover(row: NativeAttendanceOutboxRow) {
  const offlineV2Store = storeAt(LEFT + 61_000);
  const sync = () =>
    completeNativeCheckoutTransition(checkOutOf(row), { claimOwner: 'sync_materialization', offlineV2Store });
  // Same native row, but without operation id and key, and under another owner. The nulls must
  // follow the spread to win over its values.
  const recovery = () =>
    completeNativeCheckoutTransition(
      { ...checkOutOf(row), operationId: null, idempotencyKey: null, sourceLabel: 'native_outbox_recovery' },
      { claimOwner: 'startup_recovery', offlineV2Store },
    );
  const atOnce = await Promise.all([sync(), recovery()]);
  // One after the other this time, so neither can be turned away by the other's running attempt,
  // and both must report completion.
  const afterwards = [await sync(), await recovery()];

  const db = await offlineV2SqliteClient.getDb();
  return {
    completedAtOnce: atOnce.some(({ completed }) => completed),
    completedAfterwards: afterwards.every(({ completed }) => completed),
    visits: await db.all(
      `SELECT e.check_in_ts, e.check_out_ts, e.hours_worked, s.status
        FROM time_entries_v2 e JOIN sessions s ON s.session_id = e.session_id`,
    ),
    operations: await db.all('SELECT event_type, state FROM outbox_v2 ORDER BY created_at'),
    claims: await db.all("SELECT claim_state IN ('done', 'closed_success') AS ended FROM native_checkout_claims_v2"),
  };
}
