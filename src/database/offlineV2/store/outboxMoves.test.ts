/*
 * Checks how outbox rows move from state to state and what each move does to the time entry behind
 * them. A table names for each move the states it may start from and the columns it leaves; it is
 * run against all states, and a row in any other state must stay untouched. Separate tests cover
 * rows that do not match the given keys, rival claims, entries with several operations, the
 * conditions for a requeue, and writes made while another transaction rolls back.
 */
import { runAtomicTransaction } from '../../atomicTransaction';
import type { OutboxState } from '../types';
import { commitCheckInTx } from './commits';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from './testing';

type Opened = Awaited<ReturnType<typeof openTestStore>>;

/**
 * Opens a store with one check-in and forces its outbox row into the given state. The other
 * columns get recognisable values, so a test can tell whether a move kept, cleared or replaced
 * them. The entry is not adapted: it remains as the commit left it, even for a row that is set to
 * dead_letter.
 */
async function openRow(state: OutboxState = 'pending') {
  const opened = await openTestStore();
  const visit = await opened.store.commitCheckIn(checkIn('in'));
  const keys = { outboxId: visit.outboxId, operationId: 'op-in', entryId: visit.entryId };
  await opened.database.run(
    `UPDATE outbox_v2 SET state = ?, retry_count = 2, next_retry_at = ?, last_error_code = 'code',
      last_error_message = 'message', server_receipt_id = 'kept', server_receipt_error_code = 'old'`,
    [state, NINE + HOUR],
  );
  // Later than the commit, so updated_at shows whether a move wrote the row, and still before
  // next_retry_at.
  opened.time.now = NINE + 1000;
  return { ...opened, visit, keys };
}

/**
 * A new state has to be added here too, or the table below would not try it.
 */
const ALL_STATES: OutboxState[] = [
  'pending',
  'processing',
  'retrying',
  'blocked_auth',
  'dead_letter',
  'done',
  'resolved_by_review',
];

type Keys = Awaited<ReturnType<typeof openRow>>['keys'];

/**
 * The columns in row and entry are compared with toMatchObject, so those not named are not
 * checked.
 */
interface Move {
  name: string;
  from: OutboxState[];
  run(store: Opened['store'], keys: Keys): Promise<unknown>;
  row: Record<string, unknown>;
  entry: Record<string, unknown>;
}

const MOVES: Move[] = [
  {
    name: 'claim',
    from: ['pending', 'retrying', 'blocked_auth'],
    // A claim leaves the retry data as it is. It also succeeds an hour before next_retry_at, so
    // keeping to that time is up to the caller.
    run: (store, keys) => store.markOutboxProcessing(keys.outboxId, keys.operationId, keys.entryId),
    row: { state: 'processing', retry_count: 2, next_retry_at: NINE + HOUR },
    entry: { sync_state: 'processing', status: 'pending', needs_review: 0 },
  },
  {
    name: 'retry',
    from: ['pending', 'processing', 'retrying', 'blocked_auth'],
    // The count goes from 2 to 3. A receipt status stamps server_receipt_at with the current time,
    // while the receipt error code stays 'old' because none is passed.
    run: (store, keys) =>
      store.markOutboxRetry({
        ...keys,
        errorCode: 'network',
        errorMessage: 'lost',
        nextRetryAt: NINE + 5,
        serverReceiptStatus: 'retry_later',
      }),
    row: {
      state: 'retrying',
      retry_count: 3,
      next_retry_at: NINE + 5,
      last_error_code: 'network',
      server_receipt_status: 'retry_later',
      server_receipt_at: NINE + 1000,
      server_receipt_error_code: 'old',
    },
    entry: { sync_state: 'failed', status: 'pending', needs_review: 0 },
  },
  {
    name: 'blocked by authentication',
    from: ['pending', 'processing', 'retrying', 'blocked_auth', 'dead_letter'],
    // Starts the count again at 0 and drops the retry time. The caller passes just a message; the
    // code session_expired comes from the store. A dead letter can be brought back this way.
    run: (store, keys) => store.markOutboxBlockedAuth({ ...keys, errorMessage: 'signed out' }),
    row: { state: 'blocked_auth', retry_count: 0, next_retry_at: null, last_error_code: 'session_expired' },
    entry: { sync_state: 'failed', status: 'pending', needs_review: 0 },
  },
  {
    name: 'dead letter',
    from: ['pending', 'processing', 'retrying', 'blocked_auth', 'dead_letter'],
    // Counts as one more attempt, 2 to 3, and clears the old message as no new one is given. The
    // retry time stays. The entry is flagged for review at the same moment.
    run: (store, keys) => store.moveOutboxToDeadLetter({ outboxId: keys.outboxId, reasonCode: 'refused' }),
    row: {
      state: 'dead_letter',
      retry_count: 3,
      next_retry_at: NINE + HOUR,
      last_error_code: 'refused',
      last_error_message: null,
      server_receipt_at: null,
    },
    entry: { sync_state: 'failed', status: 'pending_review', needs_review: 1 },
  },
  {
    name: 'done',
    from: ['pending', 'processing', 'retrying', 'blocked_auth', 'dead_letter'],
    // Accepts a dead letter too, so a late success still settles the row. Error and retry time are
    // cleared and the receipt error with them, but the receipt id is kept when no new one comes.
    run: (store, keys) => store.markOutboxDone({ ...keys, serverEntryId: 'server', serverReceiptStatus: 'applied' }),
    row: {
      state: 'done',
      retry_count: 2,
      next_retry_at: null,
      last_error_code: null,
      server_receipt_status: 'applied',
      server_receipt_id: 'kept',
      server_receipt_error_code: null,
    },
    entry: { sync_state: 'synced', status: 'pending', needs_review: 0, server_entry_id: 'server' },
  },
  {
    name: 'requeue',
    from: ['dead_letter'],
    // The one move that starts from dead_letter alone. needs_review is 0 here because openRow
    // never flagged the entry; a requeue does not clear the flag, as a test below shows.
    run: (store, keys) => store.requeueDeadLetterOutbox(keys.outboxId, OWNER),
    row: { state: 'pending', retry_count: 0, next_retry_at: null, last_error_code: null, server_receipt_id: 'kept' },
    entry: { sync_state: 'pending', status: 'pending', needs_review: 0 },
  },
];

// Six moves times seven states, each on a fresh store.
describe.each(MOVES)('$name', ({ from, run, row, entry }) => {
  test.each(ALL_STATES)('of a row that is %s', async (state) => {
    const { store, keys, outbox, entries, snapshot } = await openRow(state);
    const before = await snapshot();
    await run(store, keys);
    if (from.includes(state)) {
      expect(await outbox()).toMatchObject([{ ...row, updated_at: NINE + 1000 }]);
      expect(await entries()).toMatchObject([entry]);
    } else {
      expect(await snapshot()).toBe(before);
    }
  });
});

test('moves leave a row alone that is not the one they know', async () => {
  // Retry, block and done all accept a row in processing, so it can only be the wrong entry id
  // that stops them.
  const { store, keys, snapshot } = await openRow('processing');
  const before = await snapshot();
  const wrong = { ...keys, entryId: 'another' };
  await store.markOutboxRetry({ ...wrong, errorCode: 'x', errorMessage: null, nextRetryAt: 1 });
  await store.markOutboxBlockedAuth({ ...wrong, errorMessage: null });
  await store.markOutboxDone(wrong);
  expect(await store.markOutboxProcessing('outbox', 'op-in', keys.entryId)).toEqual({ claimed: false, changes: 0 });
  expect(await snapshot()).toBe(before);
});

test('of two passes that want a row, one gets it', async () => {
  const { store, keys } = await openRow();
  // Both calls start before either has finished. The winner sets the row to processing, from which
  // no claim is possible, so the other finds nothing to change.
  const claim = () => store.markOutboxProcessing(keys.outboxId, keys.operationId, keys.entryId);
  const claims = await Promise.all([claim(), claim()]);
  expect(claims.map(({ claimed }) => claimed)).toEqual([true, false]);
});

// Follows an entry with two operations. It stays pending while the check-out is open, fails with
// it, and becomes synced when both rows are done.
test('an entry is synced only when all its operations are', async () => {
  const { store, visit, keys, entries, outbox } = await openRow();
  const out = await store.commitCheckOut(checkOut(visit, 'out'));
  const closing = { outboxId: out.outboxId, operationId: 'op-out', entryId: visit.entryId };
  const entryColumns = async () => {
    const [entry] = await entries();
    return [entry!.status, entry!.sync_state, entry!.needs_review];
  };
  await store.markOutboxDone(keys);
  expect(await entryColumns()).toEqual(['pending', 'pending', 0]);
  await store.moveOutboxToDeadLetter({ outboxId: out.outboxId, reasonCode: 'refused' });
  // Parking the same row twice must leave the entry as it is after the first time.
  await store.moveOutboxToDeadLetter({ outboxId: out.outboxId, reasonCode: 'refused again' });
  expect(await entryColumns()).toEqual(['pending_review', 'failed', 1]);
  // clearNeedsReview lowers the flag that the dead letter raised, and the status returns from
  // pending_review to pending.
  await store.markOutboxDone({ ...closing, clearNeedsReview: true });
  expect(await entryColumns()).toEqual(['pending', 'synced', 0]);
  expect((await outbox()).map((row) => row.state)).toEqual(['done', 'done']);
});

describe('requeue', () => {
  // Parks the row twice, a millisecond apart, so there are two dead letter records whose
  // created_at tells which is newer. The last reason is the one ownerLoginOnly asks for. The given
  // columns are written afterwards, so that parking cannot overwrite them.
  async function parkRow(row: Record<string, string | number | null> = {}) {
    const opened = await openRow();
    await opened.store.moveOutboxToDeadLetter({ outboxId: opened.keys.outboxId, reasonCode: 'first' });
    opened.time.now += 1;
    await opened.store.moveOutboxToDeadLetter({
      outboxId: opened.keys.outboxId,
      reasonCode: 'session_generation_mismatch',
    });
    for (const [column, value] of Object.entries(row)) {
      await opened.database.run(`UPDATE outbox_v2 SET ${column} = ?`, [value]);
    }
    return opened;
  }

  test('counts on the newest dead letter, and leaves the review flag', async () => {
    const { store, keys, database, entries } = await parkRow();
    expect(await store.requeueDeadLetterOutbox(keys.outboxId, { ...OWNER, ownerLoginOnly: true })).toEqual({
      requeued: true,
    });
    // The older record stays at 0, so a replay is charged to the parking it answers. The entry
    // goes back to pending, yet its review flag remains.
    expect(await database.all('SELECT replay_count AS n FROM dead_letter_v2 ORDER BY created_at')).toEqual([
      { n: 0 },
      { n: 1 },
    ]);
    expect(await entries()).toMatchObject([{ needs_review: 1, status: 'pending', sync_state: 'pending' }]);
  });

  test.each([
    [{ server_receipt_status: 'rejected_permanent' }],
    [{ server_receipt_error_code: 'payload_hash_mismatch' }],
    [{ last_error_message: 'Check-in is TOO OLD' }],
    [{ last_error_code: 'worker_scope_stranded' }],
    [{ worker_id: 'another' }],
  ])('refuses %j', async (row) => {
    const { store, keys, snapshot } = await parkRow(row);
    const before = await snapshot();
    // Apart from the case that replaces last_error_code, the rows still have the code for an owner
    // login, so the refusal comes from the changed column. worker_scope_stranded may be requeued
    // in general, but not under this option.
    const options = { ...OWNER, ownerLoginOnly: true };
    expect(await store.requeueDeadLetterOutbox(keys.outboxId, options)).toEqual({ requeued: false });
    expect(await snapshot()).toBe(before);
  });

  test.each([
    [{ payload_json: '{"companyId":"another"}' }],
    [{ payload_json: '[]' }],
    [{ payload_json: '{"session_generation":5}' }],
    [{ session_generation: null }],
  ])('keeps a row for people to look at whose capture contradicts itself: %j', async (row) => {
    const { store, keys, outbox } = await parkRow(row);
    const options = { ...OWNER, ownerLoginOnly: true };
    // Unlike the refusals above, this one writes: the row stays parked with its capture unchanged,
    // but its error code is replaced.
    expect(await store.requeueDeadLetterOutbox(keys.outboxId, options)).toEqual({ requeued: false });
    expect(await outbox()).toMatchObject([
      { ...row, state: 'dead_letter', last_error_code: 'capture_identity_review' },
    ]);
    // The new code holds the row back even without ownerLoginOnly, so a second attempt cannot get
    // round the first decision.
    expect(await store.requeueDeadLetterOutbox(keys.outboxId, OWNER)).toEqual({ requeued: false });
  });
});

test('a neighbour that is rolled back takes nobody else’s write along', async () => {
  const { store, database, visit } = await openRow();
  const claim = { ...OWNER, claimKey: 'claim', projectId: 'site', claimOwner: 'owner' };
  await store.acquireNativeCheckoutClaim(claim);
  const run = { ...OWNER, targetFingerprint: 'target', repairMode: 'standard', leaseOwner: 'scan', trigger: 'start' };
  const { run: lease } = await store.acquireAuthorityConvergenceRun(run);
  const ids = { sessionId: 'session', entryId: 'entry', outboxId: 'outbox' };
  // Writes a check-in, keeps the transaction open for 20 ms and then fails. The writes below start
  // in that time on the same store; had they slipped into the open transaction, the rollback would
  // undo them too.
  const failing = runAtomicTransaction(database, 'failing', async () => {
    await commitCheckInTx(database, checkIn('x', { workerId: 'neighbour' }), ids, NINE);
    await new Promise((resolve) => setTimeout(resolve, 20));
    throw new Error('roll back');
  });
  await Promise.all([
    expect(failing).rejects.toThrow('roll back'),
    store.setServerEntryId(visit.entryId, 'server'),
    store.updateNativeCheckoutClaim({ ...claim, claimState: 'done' }),
    store.finishAuthorityConvergenceRun({ runId: lease.runId, leaseOwner: 'scan', outcome: 'converged' }),
    store.mirrorServerCheckIn({ ...checkIn('in'), serverEntryId: 'late' }),
  ]);
  // The writes of the others must have lasted: server id, claim state and finished run. The
  // neighbour's check-in must be gone, or nothing was rolled back and the test would prove
  // nothing.
  expect(await store.getServerEntryId(visit.entryId)).toBe('server');
  expect(await store.getNativeCheckoutClaim('company', 'claim')).toMatchObject({ claimState: 'done' });
  expect(await store.getActiveAuthorityConvergenceRun('company', 'worker')).toBeNull();
  expect(await store.hasActiveSessionForWorker('company', 'neighbour')).toBe(false);
});
