/*
 * Runs completeNativeCheckoutTransition against a real test ledger and checks both the answer and
 * the rows it leaves behind. Most cases start from openVisit, which commits one check-in at nine
 * and hands back a `complete` helper, row readers and a way to reopen the visit. Time is moved by
 * hand through the ledger's clock, and wrapped stores stand between an owner and the ledger to
 * interrupt or crash it. The cases share one concern: however often, late or concurrently a native
 * check-out is reported, one visit gets at most one check-out, and evidence that does not fit
 * changes no attendance.
 */
import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import type { OfflineV2Store } from '@/database/offlineV2';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from '@/database/offlineV2/store/testing';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { completeNativeCheckoutTransition, type NativeCheckoutCompletionRequest, type NativeCheckoutStore } from '.';
import { CAME, checkInOf, checkOutOf, LEFT, recordWorkday } from './testing';

const FIVE = NINE + 8 * HOUR;
/**
 * Fits the check-in that openVisit commits: same worker, site, arrival and generation 4. Both
 * native ids are given, so the claim key is the transition id, `t1`, and the derived operation is
 * `native_checkout_complete_t1`.
 */
const REQUEST: NativeCheckoutCompletionRequest = {
  ...OWNER,
  projectId: 'site',
  checkInTs: NINE,
  checkOutTs: FIVE,
  sessionGeneration: 4,
  nativeTransitionId: 't1',
  nativeOutboxId: 'o1',
};

type Request = Partial<NativeCheckoutCompletionRequest>;

afterEach(() => jest.restoreAllMocks());

/** A worker who came at nine and has not left yet. */
async function openVisit() {
  // The ledger's own tools are passed on with the result, so a test can move `time.now`, run SQL
  // or read rows of the same database that `complete` writes to.
  const ledger = await openTestStore();
  const { store, database, outbox } = ledger;
  const visit = await store.commitCheckIn(checkIn('in'));
  // Changes are spread over REQUEST, so a field given as undefined replaces the default instead of
  // keeping it. The owner and the store can be swapped per call, which lets two callers meet on
  // one ledger.
  const complete = (changes: Request = {}, claimOwner = 'sync', offlineV2Store: NativeCheckoutStore = store) =>
    completeNativeCheckoutTransition({ ...REQUEST, ...changes }, { claimOwner, offlineV2Store });
  return {
    ...ledger,
    visit,
    complete,
    // The outbox holds the row of the check-in as well, so the check-outs have to be picked out
    // before they are counted.
    checkOuts: async () => (await outbox()).filter((row) => row.event_type === 'checkout_update'),
    claims: () => database.all('SELECT * FROM native_checkout_claims_v2'),
    // Rewinds the session and the time entry but leaves the outbox and the claims alone. That
    // yields a ledger in which a check-out is recorded although its visit is open, a state that
    // the normal path does not leave.
    async reopen() {
      await database.exec(`UPDATE sessions SET status = 'active_local', check_out_ts = NULL;
        UPDATE time_entries_v2 SET check_out_ts = NULL, operational_state = 'active'`);
    },
  };
}

/**
 * A snapshot for "nothing has changed" checks. Claims are left out on purpose of the comparison: a
 * refused attempt may still have taken or updated its claim, and that is not a change of
 * attendance.
 */
async function attendanceIn({
  sessions,
  entries,
  outbox,
}: Pick<Awaited<ReturnType<typeof openTestStore>>, 'sessions' | 'entries' | 'outbox'>) {
  return { sessions: await sessions(), entries: await entries(), outbox: await outbox() };
}

test('closes the open visit and queues its check-out with the evidence of the native core', async () => {
  const { complete, entries, checkOuts, claims, visit } = await openVisit();
  // The blanks around the hash must be gone in the stored row. The arrival sent below is one
  // second late, which is still within the tolerance, and the entry keeps the ledger's own NINE.
  const evidence: Request = { payloadHash: ' hash ', sourceLabel: 'native_outbox_recovery', reasonCode: 'left_site' };
  expect(await complete({ ...evidence, checkInTs: NINE + 1000 })).toMatchObject({
    reason: 'completed',
    completed: true,
    closedSuccess: false,
    terminal: true,
    claimKey: 't1',
    operationId: 'native_checkout_complete_t1',
    linkageStatus: 'single_compatible',
    claimState: 'done',
    claimStateBefore: null,
    entry: { entryId: visit.entryId, checkInTs: NINE, checkOutTs: FIVE, sessionStatus: 'closed_local' },
    outboxRow: { state: 'pending', idempotencyKey: 'native_checkout_complete_t1', payloadHash: 'hash' },
  });
  expect(await entries()).toMatchObject([{ check_out_ts: FIVE, hours_worked: 8, operational_state: 'closed' }]);
  const [row] = await checkOuts();
  // Compared with toEqual, so a field that is added to or dropped from the payload fails here. The
  // hours come from the ledger's arrival: NINE to FIVE is 8, not the slightly shorter time since
  // the arrival that the request names.
  expect(JSON.parse(row!.payload_json as string)).toEqual({
    companyId: 'company',
    company_id: 'company',
    worker_id: 'worker',
    project_id: 'site',
    check_out: FIVE,
    check_in: NINE,
    sessionGeneration: 4,
    session_generation: 4,
    hours_worked: 8,
    source: 'attendance_core_native_commit',
    recovery_origin: 'native_outbox_recovery',
    operation_id: 'native_checkout_complete_t1',
    fallback_reason_code: 'left_site',
    native_transition_id: 't1',
    native_outbox_id: 'o1',
    claim_key: 't1',
    completion_owner: 'sync',
  });
  expect(await claims()).toMatchObject([{ claim_state: 'done', last_resolution_kind: 'single_compatible' }]);
  // A different owner gets no claim, since this one has ended, and is still told `completed`,
  // because the ledger shows the visit closed.
  expect(await complete({}, 'other')).toMatchObject({ reason: 'completed', claimStateBefore: 'done' });
});

test.each([
  ['was set right since', 0, FIVE + 2 * HOUR, undefined],
  // Started again without a network, and nobody has learnt it yet.
  ['nobody knows', null, FIVE, true],
])(
  'a core that does not say how wrong the clock was has told his departure by that of now, which %s: eight hours',
  async (_, now, checkOutTs, requiresReview) => {
    // The check-in row is given a clock offset of 7,200,000 ms, two hours, while the request names
    // none. With a present offset of 0, a departure told as FIVE plus two hours must be recorded
    // as FIVE. With an unknown offset the told time stays as it is and the payload asks for a
    // review.
    const { complete, checkOuts, entries, database } = await openVisit();
    await database.run(
      `UPDATE outbox_v2 SET payload_json = json_set(payload_json, '$.device_clock_offset_ms', 7200000)`,
    );
    jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(now);
    await complete({ checkOutTs });
    const [row] = await checkOuts();
    const payload = JSON.parse(row!.payload_json as string);
    expect(payload).toMatchObject({ check_in: NINE, check_out: FIVE, device_clock_offset_ms: 2 * HOUR });
    expect(payload.requiresReview).toBe(requiresReview);
    expect(await entries()).toMatchObject([{ hours_worked: 8 }]);
  },
);

test.each([
  { tookOver: 2 * HOUR, noticedAt: NINE, told: undefined, now: 2 * HOUR, offset: 2 * HOUR, end: FIVE },
  { tookOver: HOUR, noticedAt: NINE, told: HOUR, now: 5 * HOUR, offset: HOUR, end: FIVE },
  { tookOver: 0, noticedAt: NINE - HOUR, told: 2 * HOUR, now: 0, offset: 0, end: FIVE + 2 * HOUR },
  { tookOver: 0, noticedAt: NINE, told: undefined, now: 2 * HOUR, offset: 0, end: FIVE + 2 * HOUR },
  { tookOver: 0, noticedAt: NINE + HOUR, told: 12, now: 17, offset: 12, end: FIVE },
])(
  'a departure from a visit by the kiosk, or by the office, is in the clock of that, whatever the phone’s was set to since: %j',
  async ({ tookOver, noticedAt, told, now, offset, end }) => {
    const { store, outbox } = await openTestStore();
    const visit = { ...OWNER, projectId: 'site', projectName: 'Site', dateKey: '2024-07-01', serverEntryId: 'server' };
    // The visit's own offset is the server's arrival minus the phone's, that is `tookOver`. The
    // expected end is FIVE plus the core's offset minus the visit's: told two hours against a
    // visit offset of 0 gives FIVE plus two hours, and one hour against one hour gives FIVE. In
    // the last row a difference of 12 ms leaves the end untouched.
    const { entryId } = await store.mirrorServerCheckIn({ ...visit, checkInTs: NINE + tookOver, phoneCheckInTs: NINE });
    // The present offset counts only where the core told none. In the second row it is five hours,
    // yet the one hour that was told decides.
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(now);
    const request = { ...REQUEST, checkInTs: noticedAt, localEntryId: entryId, deviceClockOffsetMs: told };
    await completeNativeCheckoutTransition(request, { claimOwner: 'sync', offlineV2Store: store });
    const [row] = await outbox();
    const payload = JSON.parse(row!.payload_json as string);
    expect(payload).toMatchObject({ check_out: end, device_clock_offset_ms: offset });
  },
);

describe('an owner that falls asleep', () => {
  const CALLS = [
    'updateNativeCheckoutClaim',
    'getOutboxByOperationId',
    'commitCheckOut',
    'resolveEntryLinkage',
  ] as const;

  /** Lets somebody else act right before the owner's n-th call to the ledger. */
  function interrupted(store: OfflineV2Store, before: number, act: () => Promise<unknown>): NativeCheckoutStore {
    // One counter runs over all wrapped methods, so `before` means the n-th ledger call of the
    // attempt, whichever method that is. An undisturbed attempt makes eight: acquire the claim,
    // read the operation, find the visit, note it in the claim, commit, look again, read the
    // operation again, end the claim.
    let calls = 0;
    const wrapped: Record<string, unknown> = {};
    for (const name of [...CALLS, 'acquireNativeCheckoutClaim', 'getCheckInOutboxForEntry'] as const) {
      wrapped[name] = async (...args: never[]) => {
        calls += 1;
        // Compared for equality, so the other owner acts once. Its own calls go to the unwrapped
        // store and do not move the counter.
        if (calls === before) await act();
        return (store[name] as (...given: never[]) => unknown)(...args);
      };
    }
    return wrapped as unknown as NativeCheckoutStore;
  }

  // Each of the eight points is tried twice. With `native-operation` the sleeper and the other
  // owner use different operation names for the same visit, so a lookup by name does not find the
  // other's check-out and the state of the visit has to prevent a second one.
  test.each(
    [1, 2, 3, 4, 5, 6, 7, 8].flatMap((call) => [
      [call, undefined],
      [call, 'native-operation'],
    ]) as [number, string | undefined][],
  )('before its ledger call %i cannot close the visit again (its operation: %s)', async (call, operationId) => {
    const { complete, store, time, entries, checkOuts, claims } = await openVisit();
    const sleepy = interrupted(store, call, async () => {
      // One millisecond more than the default minute after which a claim is stale, so the other
      // owner may take it over.
      time.now += 60_001;
      await complete({}, 'recovery');
    });
    // The sleeper may finish normally or be refused by the ledger. Any other error fails the test,
    // as the expectation inside the catch handler throws.
    await complete({ operationId }, 'sync', sleepy).catch((error) =>
      expect(error.message).toContain('offline_v2_checkout_already_closed'),
    );
    expect(await complete({ operationId })).toMatchObject({ completed: true, terminal: true });
    expect(await complete({}, 'recovery')).toMatchObject({ completed: true, terminal: true });
    // Revision 1 shows that the entry was changed once after its check-in. One check-out row and
    // one claim must remain, whoever won.
    expect(await entries()).toMatchObject([{ check_out_ts: FIVE, hours_worked: 8, local_revision: 1 }]);
    expect([(await checkOuts()).length, (await claims()).length]).toEqual([1, 1]);
  });
});

test('leaves a check-out to the owner at work, until that was silent for a minute', async () => {
  const { complete, time, store, checkOuts } = await openVisit();
  // Fails at the commit, after the claim was taken and the visit was noted in it. This is what a
  // process killed at that point leaves behind: a held claim and an open visit.
  const crash = { ...store, commitCheckOut: () => Promise.reject(new Error('disk')) } as NativeCheckoutStore;
  await expect(complete({}, 'sync', crash)).rejects.toThrow('disk');
  time.now += 59_000;
  // The entry id in the answer below can only come from the claim, since an attempt that finds the
  // claim held does not search for the visit. Its departure is the one in the request; nothing has
  // been committed.
  const { entryId } = (await store.getNativeCheckoutClaim('company', 't1'))!;
  expect(await complete({}, 'recovery')).toMatchObject({
    reason: 'claim_owned_elsewhere',
    claimedByOther: true,
    terminal: false,
    claimState: 'claimed',
    entry: { entryId, checkOutTs: FIVE },
  });
  expect(await checkOuts()).toEqual([]);
  // Together with the 59 seconds before, 61 seconds have passed, more than the minute that
  // protects the first owner.
  time.now += 2000;
  expect(await complete({}, 'recovery')).toMatchObject({ completed: true, claimOwnerBefore: 'sync' });
});

test('waits for a visit that is not here yet, and knows the transition again under its other id', async () => {
  const { store, complete, claims } = await openVisit();
  // Another site and a later arrival than the open visit, so nothing in the ledger fits yet.
  const early = { projectId: 'next', checkInTs: FIVE, checkOutTs: FIVE + HOUR };
  // A blank transition id counts as none, so the claim is made under `o1`. The attempt is not
  // terminal: the check-in may still arrive.
  expect(await complete({ ...early, nativeTransitionId: ' ' })).toMatchObject({
    reason: 'missing',
    claimKey: 'o1',
    claimState: 'retry_waiting_linkage',
    terminal: false,
  });
  expect(await claims()).toMatchObject([{ last_error_code: 'native_checkout_waiting_for_matching_session' }]);
  await store.commitCheckIn(checkIn('next', early));
  // The answer names the key derived from this request, `t1`, while the claim row below keeps `o1`
  // and merely learns the transition id. A second row would let the same check-out be claimed
  // twice.
  expect(await complete(early)).toMatchObject({ reason: 'completed', claimKey: 't1' });
  expect(await claims()).toMatchObject([
    { claim_key: 'o1', native_transition_id: 't1', claim_state: 'done', last_error_code: null },
  ]);
});

test('accepts a visit that something else has closed', async () => {
  const { complete, store, visit, checkOuts, claims } = await openVisit();
  // Closed by hand after one hour, under an operation of its own. The native departure at FIVE
  // must not overwrite that.
  await store.commitCheckOut(checkOut(visit, 'by-hand', { checkOutTs: NINE + HOUR, hoursWorked: 1 }));
  const closed = { reason: 'closed', completed: true, closedSuccess: true, claimState: 'closed_success' };
  // The outbox row is null because no row carries the native operation's name; the existing one
  // belongs to `op-by-hand`.
  expect(await complete()).toMatchObject({ ...closed, outboxRow: null, entry: { checkOutTs: NINE + HOUR } });
  expect(await complete()).toMatchObject({ ...closed, claimStateBefore: 'closed_success' });
  expect([await checkOuts(), await claims()]).toMatchObject([[{ operation_id: 'op-by-hand' }], [{}]]);
});

test.each([
  ['pending', { reason: 'local_close_missing', terminal: false }, 'existing_inflight_open_local'],
  ['done', { reason: 'local_close_missing', terminal: false }, 'existing_done_open_local'],
  ['dead_letter', { reason: 'dead_letter', terminal: true, completed: false }, 'dead_letter'],
  ['resolved_by_review', 'native_checkout_completion_replay_unavailable:t2', 'exact'],
])('never queues an operation twice whose row is %s while the visit is open', async (state, expected, kind) => {
  // A pending or done row already stands for the check-out, so the attempt waits for the local
  // close. A dead letter ends it. `resolved_by_review` is neither, so the attempt goes on to the
  // commit, which refuses the repeated operation; the claim then still shows `exact`, noted before
  // the commit.
  const { complete, database, reopen, checkOuts, store, visit } = await openVisit();
  const operation = { operationId: 'native-operation', offlineV2EntryId: visit.entryId };
  await complete(operation);
  await reopen();
  await database.run(
    "UPDATE outbox_v2 SET state = ?, last_error_code = 'refused' WHERE event_type = 'checkout_update'",
    [state],
  );
  // New native ids make a fresh claim, whereas the operation id stays the same. So the existing
  // row is met through the operation, not through a claim that has ended.
  const again = complete({ ...operation, nativeTransitionId: 't2', nativeOutboxId: 'o2' });
  if (typeof expected === 'string') await expect(again).rejects.toThrow(expected);
  else expect(await again).toMatchObject({ ...expected, outboxRow: { state } });
  expect(await store.getNativeCheckoutClaim('company', 't2')).toMatchObject({ lastResolutionKind: kind });
  expect(await checkOuts()).toHaveLength(1);
  // The first claim has ended: it stays so, and says on every attempt what is missing.
  expect(await complete(operation)).toMatchObject({ reason: 'local_close_missing', claimStateBefore: 'done' });
});

describe('a hint at the right one of two visits', () => {
  test.each<[string, (older: { entryId: string }) => object, object]>([
    [
      'is followed within a second',
      () => ({ checkInTs: NINE + 1000 }),
      { reason: 'completed', canonicalHintUsed: true },
    ],
    ['is ignored beyond it', () => ({ checkInTs: NINE + 1001 }), { reason: 'ambiguous', canonicalHintUsed: false }],
    ['is ignored for another worker', () => ({ workerId: 'x' }), { reason: 'ambiguous', canonicalHintUsed: false }],
    ['is ignored when incomplete', () => ({ sessionId: ' ' }), { reason: 'ambiguous', canonicalHintUsed: false }],
    ['may be ambiguous itself', ({ entryId }) => ({ entryId }), { reason: 'ambiguous', canonicalHintUsed: true }],
  ])('%s', async (_, change, expected) => {
    const { complete, store, visit: older } = await openVisit();
    // Half a second after the first visit, so both lie within a second of the request's arrival at
    // NINE. Without a usable hint the search is ambiguous, which is how the cases show whether the
    // hint was followed.
    const { entryId, sessionId } = await store.commitCheckIn(checkIn('again', { checkInTs: NINE + 500 }));
    // The changes come last and spoil one field each. In the last case the entry is that of the
    // older visit and the session that of the newer one, so the hint is followed and contradicts
    // itself.
    const hint = { ...OWNER, projectId: 'site', checkInTs: NINE + 500, entryId, sessionId, ...change(older) };
    expect(await complete({ canonicalLinkageHint: hint })).toMatchObject(expected);
  });

  test('does not stand in the way when it leads nowhere', async () => {
    const { complete } = await openVisit();
    // The hint is exactly 1000 ms before the request's arrival and is therefore tried, but lies
    // 1001 ms before the visit and names unknown ids. The second search uses the request's own
    // arrival, 1 ms off, and finds the visit.
    const hint = { ...OWNER, projectId: 'site', checkInTs: NINE - 1001, entryId: 'gone', sessionId: 'gone' };
    expect(await complete({ canonicalLinkageHint: hint, checkInTs: NINE - 1 })).toMatchObject({
      reason: 'completed',
      canonicalHintUsed: false,
    });
  });
});

describe('an interrupted visit', () => {
  async function interruptedVisit() {
    const ledger = await openVisit();
    // Cut at ten by a technical limit, with the visit still at revision 0. The operation name
    // given here must reappear in the check-out that settles the interruption.
    await ledger.store.commitSessionInterruption({
      ...OWNER,
      ...ledger.visit,
      projectId: 'site',
      checkInTs: NINE,
      interruptedAt: NINE + HOUR,
      interruptionReason: 'max_shift_timeout',
      operationId: 'interruption',
      idempotencyKey: 'interruption',
      expectedLocalRevision: 0,
      sessionGeneration: 4,
    });
    return ledger;
  }

  test('is closed under the generation of its check-in when it is surely the same', async () => {
    const { complete, visit, checkOuts, entries } = await interruptedVisit();
    // The entry id proves which visit is meant. The request names no generation, so the 4 expected
    // below has to come from the check-in.
    const exact = { offlineV2EntryId: visit.entryId, sessionGeneration: null };
    expect(await complete(exact)).toMatchObject({ reason: 'completed', linkageStatus: 'interrupted' });
    const [row] = await checkOuts();
    expect(row).toMatchObject({ session_generation: 4 });
    expect(JSON.parse(row!.payload_json as string)).toMatchObject({ resolvesInterruptionOperationId: 'interruption' });
    // Eight hours run from nine to five; the interruption at ten does not shorten them.
    expect(await entries()).toMatchObject([{ hours_worked: 8, operational_state: 'closed' }]);
  });

  test('that began at the kiosk is closed by the core, which noticed the worker later', async () => {
    const { store, entries } = await openTestStore();
    const arrival = { ...OWNER, projectId: 'site', checkInTs: NINE };
    const server = { projectName: 'Site', dateKey: '2024-07-01', serverEntryId: 'server' };
    const visit = await store.mirrorServerCheckIn({ ...arrival, ...server });
    const interruption = { interruptedAt: NINE + HOUR, interruptionReason: 'max_shift_timeout' };
    const names = { operationId: 'interruption', idempotencyKey: 'interruption', expectedLocalRevision: 0 };
    await store.commitSessionInterruption({ ...arrival, ...visit, ...interruption, ...names });
    // The core's arrival is an hour later than the kiosk's. Here the entry id and an arrival
    // during the visit are enough, and the hours still count from the kiosk's NINE.
    const noticed = { ...REQUEST, checkInTs: NINE + HOUR, localEntryId: visit.entryId };
    await completeNativeCheckoutTransition(noticed, { claimOwner: 'sync', offlineV2Store: store });
    expect(await entries()).toMatchObject([{ hours_worked: 8, operational_state: 'closed' }]);
  });

  // In turn: no id, so the visit was matched by worker, site and time alone; the right id with an
  // arrival 1 ms off; and generation 5 where the check-in has 4.
  test.each<[string, (entryId: string) => Request]>([
    ['native_checkout_interruption_exact_linkage_required', () => ({})],
    ['native_checkout_interruption_exact_linkage_required', (id) => ({ localEntryId: id, checkInTs: NINE + 1 })],
    ['native_checkout_interruption_original_operation_mismatch', (id) => ({ localEntryId: id, sessionGeneration: 5 })],
  ])('is otherwise left alone: %s', async (code, change) => {
    const { complete, visit, ...ledger } = await interruptedVisit();
    const before = await attendanceIn(ledger);
    await expect(complete(change(visit.entryId))).rejects.toThrow(code);
    expect(await attendanceIn(ledger)).toEqual(before);
  });
});

describe('a native answer that cannot be right', () => {
  type Payload = Record<string, unknown>;
  const missing = 'missing';
  let workday: Awaited<ReturnType<typeof recordWorkday>>;
  beforeAll(async () => {
    // Recorded once and shared by the cases, so none of them may alter its rows.
    workday = await recordWorkday();
  });

  // The first case and the last three are answered with a reason, the five between them reject
  // with an error. The departure in words is a numeric string: it must be refused, not converted.
  test.each<[string, Payload, string]>([
    ['no ids at all', { nativeTransitionId: ' ', operationId: null }, 'missing_claim_key'],
    ['no departure', { checkOutTs: null }, 'native_checkout_missing_departure_evidence'],
    ['a departure in words', { checkOutTs: `${LEFT}` }, 'native_checkout_missing_departure_evidence'],
    ['no arrival, as older cores write it', { checkInTs: undefined }, 'native_checkout_missing_departure_evidence'],
    ['a departure before the arrival', { checkOutTs: CAME - 1 }, 'native_checkout_missing_departure_evidence'],
    ['a technical stop', { reasonCode: 'max_shift_timeout' }, 'native_checkout_technical_stop_requires_interruption'],
    ['another worker', { workerId: 'ion' }, missing],
    ['another site', { projectId: 'p-b' }, missing],
    ['an earlier visit', { checkInTs: CAME - HOUR }, missing],
  ])('changes no visit and says why: %s', async (name, change, reason) => {
    const { cameRow, leftRow } = workday;
    const ledger = await openTestStore();
    const { store } = ledger;
    await store.commitCheckIn(checkInOf(cameRow));
    const before = await attendanceIn(ledger);
    // A new row with a new payload, so that emptying its outbox id on the next line does not reach
    // the shared workday.
    const row: NativeAttendanceOutboxRow = { ...leftRow, payload: { ...leftRow.payload, ...change } };
    if (name === 'no ids at all') row.outboxId = '';
    // Folds an answered reason and a thrown message into one string, so the table can name either.
    const outcome = await completeNativeCheckoutTransition(checkOutOf(row), {
      claimOwner: 'sync',
      offlineV2Store: store,
    }).then(
      (completion) => completion.reason,
      (error: Error) => error.message,
    );
    expect(outcome).toBe(reason);
    expect(await attendanceIn(ledger)).toEqual(before);
  });
});
