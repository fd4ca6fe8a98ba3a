/*
 * Pins down, failure by failure, whether the core offers a row again and how soon. Each case gives
 * a code, a message and the expected delay, where null stands for a row that is given up for good.
 */
import { clock } from '#platform/clock';
import { OfflineV2StorageFullError } from '@/database/offlineV2';
import { classifyNativeMaterializationAckDisposition } from './ackDisposition';

/**
 * Five seconds is for a state that passes by itself, such as a lock or a check-out ahead of its
 * visit.
 */
const SOON = 5000;
const IN_A_MINUTE = 60_000;
const LATER = 3_600_000;
const storageFull = new OfflineV2StorageFullError(new Error('disk is full'));

// The order of the checks shows in these cases. "offline_v2_checkout_already_closed" also begins
// like a verdict once its transaction label is cut off, but the retryable texts are asked first,
// so it waits 5000 ms. "Access to closed resource" matches nothing and waits a minute, as does an
// empty code with an empty message. The syntax error near "NOTNULL" waits an hour only when its
// source is named as well.
test.each<[string | null, string | null, number | null]>([
  ['native_checkout_waiting_for_matching_session', 'missing', SOON],
  ['native_checkout_completion_in_progress', 'claim_owned_elsewhere', SOON],
  ['offline_v2_close_missing', 'local_close_missing', SOON],
  ['native_interruption_linkage_missing', null, SOON],
  ['native_checkin_waiting_for_previous_session_to_close', null, SOON],
  ['Atomic transaction failed [offline_v2_commit_checkout]: offline_v2_checkout_already_closed', null, SOON],
  ['Atomic transaction failed [x]: offline_v2_interruption_stale_revision', null, SOON],
  ['Atomic transaction failed [x]: SQLITE_BUSY: Database is locked', null, SOON],
  ['Atomic transaction failed [x]: SQLITE_CONSTRAINT: attendance_restore_held', null, SOON],
  [null, 'sqlite_busy', SOON],
  ['DATABASE OR DISK IS FULL', null, LATER],
  [storageFull.message, null, LATER],
  ['could not be saved', storageFull.code, LATER],
  ['SQLITE_IOERR: disk I/O error', null, LATER],
  ['Error code 26: file is not a database', null, LATER],
  ['Error code 7: out of memory', null, LATER],
  ['Call to NativeDatabase.execAsync failed: near "NOTNULL": syntax error', null, LATER],
  ['near "NOTNULL": syntax error', null, IN_A_MINUTE],
  ['Atomic transaction failed [offline_v2_commit_checkin]: Access to closed resource', null, IN_A_MINUTE],
  ['Atomic transaction failed [x]: UNIQUE constraint failed: outbox_v2.operation_id', null, null],
  ['Atomic transaction failed [x]: offline_v2_checkout_invalid_timestamp', null, null],
  ['materialize_failed', 'dead_letter', null],
  ['native_checkout_linkage_ambiguous', 'ambiguous', null],
  ['unsupported_native_outbox_payload', null, null],
  ['', '', IN_A_MINUTE],
])('a row that failed with "%s" (%s) is offered again after %s ms', (code, message, delayMs) => {
  // With the clock held at 1000, a delay of 5000 must give exactly 6000 as the time of the next
  // try.
  jest.spyOn(clock, 'now').mockReturnValue(1000);
  expect(classifyNativeMaterializationAckDisposition(code, message)).toEqual(
    delayMs === null
      ? { status: 'failed', materializationState: 'failed_terminal', nextRetryAt: null }
      : { status: 'retrying', materializationState: 'pending', nextRetryAt: 1000 + delayMs },
  );
});
