/*
 * Runs the store's commits against a database from openTestStore and compares the rows they leave
 * behind: sessions, entries, queued operations, journal stages and archive requests. The store
 * reads its clock from time.now, which is separate from the check-in time inside a command, so a
 * wrong or later corrected device clock can be played out. Refused and failed commits are checked
 * by comparing a snapshot from before the attempt with one from after it. Several tests read
 * outbox rows by position, so they also depend on the order in which operations are queued.
 */
import { applyCaptureSkewToPayload } from '@/utils/time/captureSkew';
import { OfflineV2StorageFullError } from './index';
import { checkIn, checkOut, HOUR, NINE, openTestStore } from './testing';

test('a check-in opens a visit and a check-out closes it, each with its operation to send', async () => {
  const { store, sessions, entries, outbox, database, journalStages } = await openTestStore();
  const payload = { source: 'mobile', siteName: ' Yard ', requiresReview: true };
  const visit = await store.commitCheckIn(checkIn('in', { companyId: ' company ', payload, payloadHash: 'native' }));
  expect(await sessions()).toMatchObject([
    { status: 'active_local', runtime_site_name: 'Yard', company_id: 'company' },
  ]);
  expect(await entries()).toMatchObject([
    { entry_id: visit.entryId, status: 'pending', sync_state: 'pending', operational_state: null, needs_review: 1 },
  ]);
  // The queued payload keeps the untrimmed site name while the session row holds 'Yard': only the
  // copy for the row is normalised, and the native hash is kept beside the payload it was given
  // with. The creation time is one millisecond after the store's clock, which leaves the earlier
  // place to an interruption.
  expect(await outbox()).toMatchObject([
    {
      event_type: 'checkin_create',
      state: 'pending',
      payload_json: JSON.stringify(payload),
      payload_hash: 'native',
      session_generation: 4,
      created_at: NINE + 1,
      updated_at: NINE,
    },
  ]);

  await store.commitCheckOut(checkOut(visit, 'out', { serverEntryId: 'server' }));
  expect(await sessions()).toMatchObject([{ status: 'closed_local', check_out_ts: NINE + 8 * HOUR }]);
  expect(await entries()).toMatchObject([
    {
      operational_state: 'closed',
      check_out_ts: NINE + 8 * HOUR,
      hours_worked: 8,
      local_revision: 1,
      needs_review: 1,
      server_entry_id: 'server',
    },
  ]);
  expect((await outbox()).map((row) => row.event_type)).toEqual(['checkin_create', 'checkout_update']);
  // The request is stamped with the store's clock, still at NINE, and not with the check-out time
  // eight hours later.
  expect(await database.all('SELECT * FROM gps_archive_close_requests_v1')).toMatchObject([
    { day_key: '2024-07-01', reason: 'checkout', requested_at: NINE },
  ]);
  expect(await journalStages()).toEqual(['local_checkin_commit', 'local_checkout_commit']);
});

// By the numbers the second visit starts 22 hours before the first. It is accepted because the
// open visit's start lies after time.now, and the open visit is then cut at its own start, since
// it cannot end before it began.
test('a visit left open under a clock that was a day ahead does not forbid the next one once that is set right', async () => {
  const { store, sessions, entries, time } = await openTestStore();
  time.now = NINE + 24 * HOUR;
  await store.commitCheckIn(checkIn('1', { checkInTs: time.now }));
  time.now = NINE + 2 * HOUR;
  await store.commitCheckIn(checkIn('2', { checkInTs: time.now }));
  expect((await sessions()).map((row) => row.status)).toEqual(['interrupted_local', 'active_local']);
  expect((await entries())[0]).toMatchObject({ interrupted_at: NINE + 24 * HOUR, hours_worked: null });
});

// Each row holds the clock offset of the first visit, that of the second, and the office time at
// which the first must end. In the last row the first visit starts at NINE + 24 hours by its own
// clock; its end is held at that start and no correction is applied to it, so the office receives
// the same wrong time.
test.each([
  ['was two hours behind', 2 * HOUR, 0, NINE + HOUR],
  ['was two hours ahead', -2 * HOUR, 0, NINE + HOUR],
  ['is an hour ahead since', 0, -HOUR, NINE + HOUR],
  ['is off by seconds', 5_000, -5_000.5, NINE + HOUR],
  ['was a day ahead, which nobody corrects', -24 * HOUR, 0, NINE + 24 * HOUR],
])('the office hears when the next visit cut one, by a clock that %s', async (_, then, since, cutAt) => {
  const { store, outbox, time } = await openTestStore();
  const comeAt = async (id: string, at: number, offsetMs: number) => {
    // The offset is what must be added to the device time to get office time. A clock two hours
    // behind has an offset of 2 * HOUR, so an arrival at NINE is recorded as NINE - 2 * HOUR.
    const checkInTs = at - offsetMs;
    // The core hands over what it has recorded when the application is next awake.
    time.now = checkInTs + 3 * HOUR;
    await store.commitCheckIn(checkIn(id, { checkInTs, payload: { device_clock_offset_ms: offsetMs } }));
  };
  await comeAt('1', NINE, then);
  await comeAt('2', NINE + HOUR, since);
  // Position 1 is the interruption: it is queued between the first check-in and the second.
  const sent = JSON.parse((await outbox())[1]!.payload_json as string);
  applyCaptureSkewToPayload(sent);
  // The clocks in the fourth row are off by about five seconds in opposite directions, hence a
  // tolerance of ten seconds instead of an exact match.
  expect(Math.abs(sent.interruptedAt - cutAt)).toBeLessThan(10_000);
});

// The second check-in is for another project and still ends the first visit, because open entries
// are looked up by company and worker only.
test('a visit left open is interrupted by the next check-in, which depends on that interruption', async () => {
  const { store, sessions, entries, outbox, time } = await openTestStore();
  const first = await store.commitCheckIn(checkIn('1'));
  time.now = NINE + 2 * HOUR;
  const next = { projectId: 'other', checkInTs: NINE + 2 * HOUR, payloadHash: 'native' };
  const second = await store.commitCheckIn(checkIn('2', next));

  expect((await sessions()).map((row) => row.status)).toEqual(['interrupted_local', 'active_local']);
  const operationId = `interruption:${first.entryId}:0`;
  expect(await entries()).toMatchObject([
    {
      operational_state: 'interrupted',
      interrupted_at: NINE + 2 * HOUR,
      interruption_reason: 'pre_checkin_stranded_recovery',
      interruption_operation_id: operationId,
      local_revision: 1,
      needs_review: 1,
      check_out_ts: null,
    },
    { entry_id: second.entryId, operational_state: null },
  ]);
  const [, interruption, dependent] = await outbox();
  expect(interruption).toMatchObject({ outbox_id: `outbox_interruption_${operationId}`, session_generation: 4 });
  // The command carried the hash 'native', but adding the dependency changes the payload, so the
  // hash must be dropped.
  expect(dependent).toMatchObject({ payload_hash: null, created_at: Number(interruption!.created_at) + 1 });
  const dependency = {
    operationId,
    idempotencyKey: operationId,
    mobileSessionId: first.sessionId,
    mobileSegmentId: first.entryId,
  };
  expect(JSON.parse(dependent!.payload_json as string).dependsOnInterruption).toEqual(dependency);

  // The interrupted visit can still be closed, by who knows which interruption it answers.
  const late = { expectedLocalRevision: 1, resolvesInterruptionOperationId: operationId, payloadHash: 'native' };
  // The interruption raised the entry's revision from 0 to 1. A check-out that still expects 0 was
  // made without knowing of it and must not close the visit.
  await expect(store.commitCheckOut(checkOut(first, 'out', { ...late, expectedLocalRevision: 0 }))).rejects.toThrow(
    'offline_v2_checkout_interruption_revision_conflict',
  );
  await store.commitCheckOut(checkOut(first, 'out', late));
  expect((await sessions())[0]).toMatchObject({ status: 'closed_local' });
  const closing = (await outbox()).at(-1)!;
  expect(closing.payload_hash).toBeNull();
  expect(JSON.parse(closing.payload_json as string).resolvesInterruptionOperationId).toBe(operationId);
});

test('a session without an open entry does not keep its worker from checking in', async () => {
  const { store, database, sessions, outbox } = await openTestStore();
  const stale = await store.commitCheckIn(checkIn('1'));
  // Closes the entry behind the store's back, so that its session stays active with no open entry
  // to interrupt.
  await database.run(`UPDATE time_entries_v2 SET check_out_ts = ?, operational_state = 'closed' WHERE entry_id = ?`, [
    NINE + 1,
    stale.entryId,
  ]);
  await store.commitCheckIn(checkIn('2', { checkInTs: NINE + HOUR, payloadHash: 'native' }));
  expect((await sessions()).map((row) => row.status)).toEqual(['needs_review', 'active_local']);
  // With nothing interrupted, the new check-in is the second row in the outbox, and both its
  // payload and its hash stay as they were given.
  expect((await outbox())[1]).toMatchObject({ payload_hash: 'native', payload_json: '{"source":"mobile"}' });
});

test('a refused commit leaves the ledger as it was', async () => {
  const { store, snapshot } = await openTestStore();
  const open = await store.commitCheckIn(checkIn('1'));
  const before = await snapshot();
  // The first two attempts get as far as the open visit: the duplicate fails on insert after that
  // visit was interrupted, so the equal snapshot also proves that the interruption was rolled
  // back. A check-in one millisecond before the open visit would end it before its start. The
  // blank company is refused before a transaction begins.
  const refusals: [string, () => Promise<unknown>][] = [
    ['UNIQUE constraint failed: ', () => store.commitCheckIn(checkIn('1', { checkInTs: NINE + HOUR }))],
    ['offline_v2_interruption_invalid_command', () => store.commitCheckIn(checkIn('2', { checkInTs: NINE - 1 }))],
    ['offline_v2_commit_identity_invalid', () => store.commitCheckIn(checkIn('2', { workerId: ' ' }))],
    ['offline_v2_checkin_company_scope_required', () => store.commitCheckIn(checkIn('2', { companyId: ' ' }))],
    [
      'offline_v2_checkout_missing_local_linkage',
      () => store.commitCheckOut(checkOut(open, 'out', { workerId: 'another' })),
    ],
    [
      'Atomic transaction failed [offline_v2_commit_checkout]: offline_v2_checkout_invalid_timestamp',
      () => store.commitCheckOut(checkOut(open, 'out', { checkOutTs: NINE - 1 })),
    ],
  ];
  for (const [message, attempt] of refusals) {
    await expect(attempt()).rejects.toThrow(message);
    expect(await snapshot()).toBe(before);
  }
  // A check-out at the very moment of the check-in is allowed; only an earlier one is refused.
  await store.commitCheckOut(checkOut(open, 'out', { checkOutTs: NINE }));
  await expect(store.commitCheckOut(checkOut(open, 'again'))).rejects.toThrow('offline_v2_checkout_already_closed');
});

// SQLite names the violated columns in its message, so renaming the column or wrapping the error
// without its text would break whoever matches on it.
test('a repeated check-in names the key that the sync engine looks for', async () => {
  const { store } = await openTestStore();
  await store.commitCheckIn(checkIn('1'));
  await expect(store.commitCheckIn(checkIn('1', { checkInTs: NINE + HOUR }))).rejects.toThrow(
    /unique constraint failed: .*time_entries_v2\.idempotency_key/i,
  );
});

test('the archive of a day closes under its Romanian date, once', async () => {
  const { store, database, time } = await openTestStore();
  // Months count from 0, so this is 22:30 UTC on 1 July. Romania is three hours ahead in summer,
  // which makes it 01:30 on 2 July.
  const lateEvening = Date.UTC(2024, 6, 1, 22, 30);
  for (const id of ['1', '2']) {
    const visit = await store.commitCheckIn(checkIn(id));
    time.now += HOUR;
    await store.commitCheckOut(checkOut(visit, `out-${id}`, { checkOutTs: lateEvening }));
  }
  // The check-outs are committed at NINE + 1 and NINE + 2 hours. They share one row, which keeps
  // the earlier request time.
  expect(await database.all('SELECT day_key, requested_at FROM gps_archive_close_requests_v1')).toEqual([
    { day_key: '2024-07-02', requested_at: NINE + HOUR },
  ]);
});

describe('on a full phone', () => {
  async function fillDisk(freed: boolean) {
    // The callback uses a constant declared below it, which works because retention first runs
    // during the warm-up commit, after openTestStore has returned.
    const run = jest.fn(async () => {
      if (freed) await opened.database.exec('PRAGMA max_page_count = 1000000');
    });
    const opened = await openTestStore({ retention: { run } });
    await opened.store.commitCheckIn(checkIn('warm-up'));
    run.mockClear();
    // SQLite does not lower this limit below the current size of the database, so the file merely
    // stops growing. The note of 100,000 characters then needs pages that cannot be added.
    await opened.database.exec('PRAGMA max_page_count = 1');
    return { ...opened, run, large: checkIn('1', { checkInTs: NINE + 1, payload: { note: 'x'.repeat(100_000) } }) };
  }

  test('a check-in is saved once old rows made room', async () => {
    const { store, run, large, outbox } = await fillDisk(true);
    const saved = await store.commitCheckIn(large);
    // The warm-up commit already used up the regular pass for this moment, so the single call
    // counted here comes from the retry.
    expect(run).toHaveBeenCalledTimes(1);
    expect((await outbox()).at(-1)).toMatchObject({ outbox_id: saved.outboxId });
  });

  test('a check-in that cannot be saved says so and writes nothing', async () => {
    const { store, large, snapshot } = await fillDisk(false);
    const before = await snapshot();
    const failure = await store.commitCheckIn(large).catch((error) => error);
    expect(failure).toBeInstanceOf(OfflineV2StorageFullError);
    expect(failure).toMatchObject({ code: 'not_saved_storage_full', cause: expect.any(Error) });
    expect(await snapshot()).toBe(before);
  });
});

// A pass that fails still counts for the interval: the rejecting callback is not called again
// until 899,999 + 1 milliseconds have gone by, and none of the three kinds of write reports its
// error.
test('writes start a retention pass at most every fifteen minutes, and never fail with it', async () => {
  const run = jest.fn(async () => {
    throw new Error('no');
  });
  const { store, time, database } = await openTestStore({ retention: { run } });
  for (const [later, passes] of [
    [0, 1],
    [899_999, 1],
    [1, 2],
  ] as const) {
    time.now += later;
    await store.commitCheckIn(checkIn(`${time.now}`, { checkInTs: time.now }));
    await store.persistPolicyViolations({ ...checkIn('x'), source: 'x', alerts: [] });
    await store.setServerEntryId('none', 'none');
    expect(run).toHaveBeenCalledTimes(passes);
  }
  expect(run).toHaveBeenLastCalledWith(database, time.now);
});
