/*
 * Pins down what becomes of an outbox row for each kind of failure: blocked until a sign-in, tried
 * again later, or given up, with or without a notice to people. Small builders make the errors in
 * the shapes that the routing tells apart, and a table pairs a row and an error with a short text
 * of the expected route. Separate tests cover a phone that changed hands, the redaction of secrets
 * and the growth of the delay. Nothing is sent or stored; the routing is called directly.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import { MutationTimeoutError } from '../errors';
import { getOfflineV2RetryDelayMs, routeFailure } from './failureRoutes';
import { buildNativeReceiptRequiredRetry, buildReceiptSyncError } from './receiptErrors';

/**
 * This source marks attendance decided by the native core. The retry count of zero matters too: a
 * route to a later try then carries `countsAnew`.
 */
const ROW = {
  outboxId: 'o1',
  operationId: 'op1',
  eventType: 'checkin_create',
  payloadJson: '{"source":"attendance_core_native_commit"}',
  retryCount: 0,
} as OutboxRowV2;
const OWN_ROW = { ...ROW, payloadJson: '{"source":"mobile"}' };
/**
 * Ten equals `MAX_RETRIES`, so an ordinary failure of this row is the one that gives it up.
 */
const TIRED = { ...OWN_ROW, retryCount: 10 };

/**
 * The code travels in `data`, apart from the message, so a case can give the two different words
 * and show which one decides.
 */
const coded = (code: string, message: string = code) => Object.assign(new Error(message), { data: { code, message } });
/**
 * The message is the same for every receipt built here, so that only the status and the code can
 * make a difference.
 */
const receipt = (status: string, errorCode: string) =>
  buildReceiptSyncError({ status, errorCode, errorMessage: 'why' }, 'hash');
const later = (errorCode: string) => receipt('retry_later', errorCode);
/**
 * The prefix names the ingest function. With it, even a bare "Server Error" is read as a refusal
 * of the ingest and not as an ordinary failure.
 */
const failedIngest = (text: string) => new Error(`[CONVEX M(attendanceMobileIngest:ingestBatch)] ${text}`);

// The last column reads as the move, then its code, then "+ notice" if people are told or "anew"
// if the count of tries restarts. An example is a row with ten tries that gets "busy". If its last
// error was `mutation_timeout`, those tries passed in silence, so it ends as "retry
// sync_item_failed anew". If its last error was `sync_item_failed`, the server had already been
// answering, and it ends as "dead max_retries_exceeded + notice". Only a `MutationTimeoutError`
// counts as silence; a plain error that speaks of a timeout does not keep a tired row alive.
test.each<[name: string, row: OutboxRowV2, error: unknown, ends: string]>([
  ['another worker', OWN_ROW, new Error('SYNC_SCOPE:worker_mismatch'), 'dead worker_scope_mismatch'],
  ['no company', OWN_ROW, new Error('SYNC_SCOPE:company_missing'), 'dead tenant_scope_mismatch'],
  [
    'an earlier sign-in',
    OWN_ROW,
    new Error('SYNC_SCOPE:session_generation_mismatch'),
    'dead session_generation_mismatch',
  ],
  ['an ended session, by its text', OWN_ROW, new Error('Session expired'), 'blocked'],
  ['an ended session, by its code', TIRED, coded('worker_session_invalid', 'no'), 'blocked'],
  ['an ended session of the ingest', ROW, failedIngest('invalid_worker_session'), 'blocked'],
  ['a case for people', ROW, receipt('needs_review', 'checkin_time_missing'), 'dead checkin_time_missing + notice'],
  [
    'a rejection for a reason that people settle',
    ROW,
    receipt('rejected_permanent', 'invalid_project'),
    'dead invalid_project + notice',
  ],
  [
    'a delay for a reason that people settle',
    OWN_ROW,
    later('payload_hash_mismatch'),
    'dead payload_hash_mismatch + notice',
  ],
  ['a rejection', OWN_ROW, receipt('rejected_permanent', 'gone'), 'dead gone'],
  ['wrong arguments', OWN_ROW, new Error('ArgumentValidationError: x'), 'dead non_recoverable_validation'],
  ['wrong arguments of the ingest', ROW, failedIngest('ArgumentValidationError: x'), 'dead non_recoverable_validation'],
  [
    'work that goes on elsewhere',
    OWN_ROW,
    new Error('SYNC_CONFLICT:checkin_other_project_active'),
    'dead non_recoverable_validation + notice',
  ],
  [
    'a check-in that the server has, but does not name',
    OWN_ROW,
    new Error('SYNC_CONFLICT:duplicate_checkin_without_resolvable_server_entry'),
    'dead non_recoverable_validation',
  ],
  [
    'native attendance without receipts, after any number of tries',
    { ...ROW, retryCount: 40 },
    buildNativeReceiptRequiredRetry(ROW),
    'retry receipt_ingest_missing',
  ],
  [
    'native attendance, and an ingest that fails for no reason',
    { ...ROW, retryCount: 40 },
    failedIngest('Server Error'),
    'retry receipt_ingest_missing',
  ],
  [
    'own attendance, and an ingest that fails for no reason',
    TIRED,
    failedIngest('Server Error'),
    'retry receipt_ingest_missing',
  ],
  [
    'a version that is too old, after any number of tries',
    TIRED,
    coded('upgrade_required', 'Actualizează aplicația'),
    'retry upgrade_required',
  ],
  [
    'silence after a version that is too old',
    { ...TIRED, lastErrorCode: 'upgrade_required' },
    new MutationTimeoutError(),
    'retry upgrade_required',
  ],
  [
    'a server that takes no direct calls any more',
    TIRED,
    new Error('unified_cutover_active'),
    'retry receipt_ingest_missing',
  ],
  ['a delay', OWN_ROW, later('busy'), 'retry sync_item_failed'],
  [
    'a delay whose message sounds like a refusal',
    OWN_ROW,
    buildReceiptSyncError({ status: 'retry_later', errorMessage: 'Entry not found yet' }, 'hash'),
    'retry sync_item_failed',
  ],
  ['a delay for a reason that time mends', OWN_ROW, later('checkin_in_future'), 'retry sync_item_failed'],
  [
    'a time that has not come yet, by a direct call',
    OWN_ROW,
    coded('checkin_in_future', 'Ora de check-in este în viitor'),
    'retry sync_item_failed',
  ],
  ['a word of the server that is new to the phone', OWN_ROW, receipt('postponed', 'why'), 'retry sync_item_failed'],
  ['a code that is new to the phone', OWN_ROW, coded('entry_busy', 'Entry not found yet'), 'retry sync_item_failed'],
  [
    'a network that looks into the traffic',
    OWN_ROW,
    new Error('Validation failed: certification path not found'),
    'retry validation_failed',
  ],
  ['no answer', OWN_ROW, new Error('Mutation timeout — server may have succeeded'), 'retry mutation_timeout'],
  ['no answer, too often', TIRED, new Error('Mutation timeout'), 'dead max_retries_exceeded + notice'],
  [
    'a server that itself tells of a timeout, too often',
    { ...TIRED, lastErrorCode: 'mutation_timeout' },
    new Error('Upstream timeout'),
    'dead max_retries_exceeded + notice',
  ],
  ['silence, however often', TIRED, new MutationTimeoutError(), 'retry receipt_ingest_missing'],
  [
    'a delay after ten silences',
    { ...TIRED, lastErrorCode: 'mutation_timeout' },
    later('busy'),
    'retry sync_item_failed anew',
  ],
  [
    'a delay after silent batches',
    { ...TIRED, lastErrorCode: 'receipt_batch_no_results' },
    later('busy'),
    'retry sync_item_failed anew',
  ],
  [
    'a limit after half a day of silence',
    { ...TIRED, retryCount: 40, lastErrorCode: 'receipt_ingest_missing' },
    coded('checkin_rate_limited'),
    'retry rate_limited anew',
  ],
  [
    'a delay, too often',
    { ...TIRED, lastErrorCode: 'sync_item_failed' },
    later('busy'),
    'dead max_retries_exceeded + notice',
  ],
  ['a full phone, however often', TIRED, new Error('SQLITE_FULL: database or disk is full'), 'retry sync_item_failed'],
  [
    'a ledger that is not there yet, however often',
    TIRED,
    new Error('offline_v2_store_unavailable'),
    'retry network_offline',
  ],
  [
    'a ledger that cannot be written, however often',
    TIRED,
    new Error('Atomic transaction failed [offline_v2_mark_outbox_done]: I/O error'),
    'retry network_offline',
  ],
])('%s', (_, row, error, ends) => {
  const route = routeFailure(row, error, false);
  // A row without tries carries `countsAnew` on any later try, so the mark is shown only where
  // there was a count to reset.
  const anew = 'countsAnew' in route && row.retryCount > 0 ? ' anew' : '';
  // Functions, so that only the text for the actual move is built. The `in` checks narrow the
  // union to the member that has the field.
  const shown = {
    blocked_auth: () => 'blocked',
    retry: () => 'errorCode' in route && `retry ${route.errorCode}${anew}`,
    dead_letter: () => 'reasonCode' in route && `dead ${route.reasonCode}${route.needsNotice ? ' + notice' : ''}`,
  };
  expect(shown[route.move]()).toBe(ends);
  expect(route.report).toMatch(/^OfflineV2 .*o1/);
});

// With the last argument false, the same error gives the row up as `worker_scope_mismatch`. Here
// it is true, and even a row with ten tries waits for its owner.
test('a phone that changed hands keeps the row for its owner', () => {
  const error = new Error('SYNC_SCOPE:worker_mismatch');
  expect(routeFailure(TIRED, error, true)).toMatchObject({ move: 'retry', errorCode: 'owner_not_signed_in' });
});

test('the receipt stays with the row, and no secret does', () => {
  // The message imitates an error that quotes the arguments of the call, token included.
  const refusal = { status: 'rejected_permanent', errorCode: 'gone', errorMessage: 'Object: {sessionToken: "abc"}' };
  const route = routeFailure(OWN_ROW, buildReceiptSyncError(refusal, 'hash'), false);
  expect(route).toMatchObject({
    serverReceiptStatus: 'rejected_permanent',
    serverReceiptErrorCode: 'gone',
    payloadHash: 'hash',
    reasonMessage: 'Object: {sessionToken: "[REDACTED]"}',
  });
  // The whole route is searched, because `report` repeats the message and would leak what
  // `reasonMessage` hides.
  expect(JSON.stringify(route)).not.toContain('abc');
});

// The delay is 2000 ms doubled for each retry, plus up to 999 ms of chance. Five retries give 2000
// × 32 = 64,000, and nine give 2000 × 512 = 1,024,000. Ten would give 2,048,000, which is cut to
// the limit of 1,800,000, so both bounds are equal there. A negative count is treated as zero.
test.each([
  [-1, 2000, 2999],
  [0, 2000, 2999],
  [5, 64_000, 64_999],
  [9, 1_024_000, 1_024_999],
  [10, 1_800_000, 1_800_000],
])('after %s retries the next one comes in %s to %s ms', (retries, least, most) => {
  const delay = getOfflineV2RetryDelayMs(retries);
  expect(delay).toBeGreaterThanOrEqual(least);
  expect(delay).toBeLessThanOrEqual(most);
});
