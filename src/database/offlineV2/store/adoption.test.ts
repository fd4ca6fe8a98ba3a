/*
 * Checks how the store takes over visits that come from elsewhere, remembered outside the ledger
 * or reported by the server, and how the office's word ends or withdraws a visit. Each test opens
 * its own store, brings in a visit, and often writes the office's answer straight into the
 * official attendance tables before it reads entries, outbox or journal. Those tables must be
 * prepared before a test writes to them. Times are built from NINE and HOUR, and a clock offset is
 * positive when the phone is behind.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { applyCaptureSkewToPayload, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { RESTORE_INTENT_PREFIX } from '../controlRecords/restoreCaptureHold';
import { prepareOfficialAttendanceTables } from '../officialAttendanceMirrorRepository/schema';
import { writeSchemaMeta } from '../schemaMeta';
import type { ServerCheckInMirrorCommand } from './adoption';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from './testing';

/**
 * A remembered visit carries no operation id, key or generation from its check-in, so these three
 * are taken out of the command; the store has to make its own.
 */
const { operationId: _, idempotencyKey: __, sessionGeneration: ___, ...REMEMBERED } = checkIn('x');

// Gives currentOffsetMs its real behaviour back, so that the clock error of one test does not
// reach the next.
afterEach(() => jest.restoreAllMocks());

test('a remembered visit that the ledger lacks is recorded and sent', async () => {
  const { store, sessions, entries, outbox, journalStages } = await openTestStore();
  // The uneven input shows what gets tidied: the start NINE + 0.7 is cut to NINE, the generation
  // 7.9 in the payload becomes 7 and wins over the 0 of the command, and the payload's foreign
  // company gives way to the command's.
  const adopted = await store.adoptAuthoritativeLocalSession({
    ...REMEMBERED,
    workerId: 'w 1',
    projectId: 'p/2',
    checkInTs: NINE + 0.7,
    sessionGeneration: 0,
    payload: { session_generation: 7.9, company_id: 'another', candidateRole: 'worksite' },
  });
  expect(adopted.created).toBe(true);
  expect(await sessions()).toMatchObject([{ status: 'active_local', candidate_role: 'worksite' }]);
  expect(await entries()).toMatchObject([{ entry_id: adopted.entryId, sync_state: 'pending', fallback_step: 'A' }]);
  const [row] = await outbox();
  // The key consists of worker, project and start, with the space and the slash turned into
  // underscores. Nothing in it is random, so the same visit leads to the same key.
  const operationId = `adopt_local_session_w_1_p_2_${NINE}`;
  expect(row).toMatchObject({ operation_id: operationId, idempotency_key: operationId, session_generation: 7 });
  expect(JSON.parse(row!.payload_json as string)).toMatchObject({
    worker_id: 'w 1',
    source: 'mobile',
    company_id: 'company',
    session_generation: 7,
    sessionGeneration: 7,
  });
  expect(await journalStages()).toEqual(['authoritative_local_session_adopted']);
});

test('a remembered visit that the ledger has only fills what is missing there', async () => {
  const { store, sessions, outbox } = await openTestStore();
  const visit = await store.commitCheckIn(checkIn('in', { payload: { siteName: 'Yard' } }));
  const payload = { siteName: 'Other', candidateRole: 'worksite' };
  // A start 600 ms later still means the same visit. The ledger keeps its own site name 'Yard',
  // takes the candidate role that it lacked, and sends nothing more.
  const remembered = { ...REMEMBERED, checkInTs: NINE + 600, payload };
  expect(await store.adoptAuthoritativeLocalSession(remembered)).toEqual({
    sessionId: visit.sessionId,
    entryId: visit.entryId,
    outboxId: null,
    created: false,
  });
  expect(await sessions()).toMatchObject([{ runtime_site_name: 'Yard', candidate_role: 'worksite' }]);
  expect(await outbox()).toHaveLength(1);

  // While the first visit is open, one at another project an hour later is refused. After the
  // check-out even the matching memory is refused, so an old memory cannot reopen a visit that has
  // ended.
  const elsewhere = { ...REMEMBERED, projectId: 'other', checkInTs: NINE + HOUR };
  await expect(store.adoptAuthoritativeLocalSession(elsewhere)).rejects.toThrow('offline_v2_adopt_local_session');
  await store.commitCheckOut(checkOut(visit, 'out'));
  await expect(store.adoptAuthoritativeLocalSession(remembered)).rejects.toThrow('offline_v2_adopt_visit_not_active');
});

/**
 * Gives no `until` and no recording by hand; the tests below show how either of them changes the
 * answer for the same copy of the office's row.
 */
const NOT_WATCHED = { ...OWNER, recordsByHand: false };
const ON_SERVER: ServerCheckInMirrorCommand = { ...REMEMBERED, serverEntryId: 'k57a|b' };

/**
 * Writes the office's row for the mirrored entry with an arrival at NINE, unless the test gives
 * another. OR REPLACE lets a test change the office's answer halfway through.
 */
const copyOfficial = (database: SqliteConnection, entry: object) =>
  database.run(
    `INSERT OR REPLACE INTO official_attendance_mirror
        (scope_key, entry_id, revision, fingerprint, kind, body_json, updated_at) VALUES ('', ?, 1, '', 'row', ?, 0)`,
    [ON_SERVER.serverEntryId, JSON.stringify({ checkIn: NINE, ...entry })],
  );

test('a visit that the server reports is recorded once and not sent back', async () => {
  const { store, entries, outbox, database } = await openTestStore();
  // Both calls start before either is awaited, so the second must find what the first has written
  // instead of adding an entry of its own.
  const answers = await Promise.all([store.mirrorServerCheckIn(ON_SERVER), store.mirrorServerCheckIn(ON_SERVER)]);
  expect(answers.map(({ created }) => created)).toEqual([true, false]);
  expect(answers[0]!.entryId).toBe(answers[1]!.entryId);
  expect(await entries()).toMatchObject([
    { status: 'synced', sync_state: 'synced', operation_id: 'mirror_server_checkin_k57a_b' },
  ]);
  expect(await outbox()).toEqual([]);

  // With an end in the ledger, the same report from the server is refused and does not set the
  // visit running again.
  await database.run('UPDATE time_entries_v2 SET check_out_ts = ?', [NINE + 1]);
  await expect(store.mirrorServerCheckIn(ON_SERVER)).rejects.toThrow('offline_v2_mirror_visit_not_active');
});

test('a visit that the kiosk has left to the office does not go on here, on a clock that is two hours behind', async () => {
  const { store, entries, database, outbox } = await openTestStore();
  // The phone shows two hours less than the server, so the interruption at NINE + 16 hours is
  // stored as NINE + 14 hours. The outgoing payload is in phone time as well, and
  // applyCaptureSkewToPayload adds the two hours again, so the office reads its own time.
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(2 * HOUR);
  await store.mirrorServerCheckIn({ ...ON_SERVER, phoneCheckInTs: NINE - 2 * HOUR });
  await prepareOfficialAttendanceTables(database);
  // Neither a copy that is still active nor a closed one without hoursWorked ends the visit.
  for (const unfit of [{ operationalState: 'active' }, { operationalState: 'closed', checkOut: NINE + HOUR }]) {
    await copyOfficial(database, unfit);
    expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBeNull();
  }
  await copyOfficial(database, { operationalState: 'interrupted', interruptedAt: NINE + 16 * HOUR, hoursWorked: 0 });
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBe('others');
  expect(await entries()).toMatchObject([
    { operational_state: 'interrupted', check_out_ts: null, interrupted_at: NINE + 14 * HOUR },
  ]);
  const told = JSON.parse((await outbox())[0]!.payload_json as string);
  applyCaptureSkewToPayload(told);
  expect(told.interruptedAt).toBe(NINE + 16 * HOUR);
});

/**
 * The office's arrival now lies an hour before the one it first reported, so the difference
 * between the office's and the phone's arrival no longer equals the clock error. For a phone five
 * hours ahead that difference is six hours, and an end worked out from it would be an hour off.
 */
const CORRECTED = { sourceCorrectionRevision: 1, checkIn: NINE - HOUR };

// The number is how far the phone was behind when it took the visit over. At -5 hours the arrival
// stays at NINE + 5 hours, and the office's end at NINE + 8 hours is stored as NINE + 13 hours.
test.each<[string, number, object, boolean]>([
  ['right', 0, {}, false],
  ['two hours behind', 2 * HOUR, {}, false],
  ['five hours ahead, and gives him another arrival', -5 * HOUR, CORRECTED, false],
  // A restored phone has no journal of it.
  ['an hour ahead, on a new phone', -HOUR, { humanProtectedFields: ['notes'] }, true],
  ['right, and gives him another arrival, on a new phone', 0, CORRECTED, true],
  ['right, and corrects it, on a new phone', 0, { manualEntryPolicy: { intent: 'correction' } }, true],
])(
  'the office ends a visit that was taken over by a clock which was %s: both ends stay in that, whatever it was set to since',
  async (_, behindMs, told, isRestored) => {
    const { store, entries, database } = await openTestStore();
    await store.mirrorServerCheckIn({ ...ON_SERVER, phoneCheckInTs: NINE - behindMs });
    // Without the journal, the clock error of that time has to come from what is left, and the
    // expected ends are the same.
    if (isRestored) await database.run('DELETE FROM operation_journal_v2');
    // This is the error of today and must not be used: it would put the end at NINE + 5 hours,
    // whatever the clock showed at the arrival.
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(3 * HOUR);
    await prepareOfficialAttendanceTables(database);
    await database.run(
      `INSERT INTO official_attendance_progress (scope_key, company_id, worker_id, server_scope, session_hash, protocol,
          checkpoint, revision, phase, complete, recent_from, verified_at, updated_at)
        VALUES ('', ?, ?, '', '', 2, '', 1, 'idle', 1, 0, 0, 0)`,
      [OWNER.companyId, OWNER.workerId],
    );
    await copyOfficial(database, { ...told, checkOut: NINE + 8 * HOUR, hoursWorked: 9 });
    // `until` has to reach the office's check-out: one millisecond short of it the visit goes on,
    // and at the exact time it ends.
    expect(await store.endVisitAsOfficial({ ...OWNER, until: NINE + 8 * HOUR - 1 })).toBeNull();
    expect(await store.endVisitAsOfficial({ ...OWNER, until: NINE + 8 * HOUR })).toBe('others');
    // Both ends are moved by the same amount. They lie eight hours apart while hours_worked is 9,
    // which shows that the office's figure is taken over and not worked out from the ends.
    const ends = { check_in_ts: NINE - behindMs, check_out_ts: NINE + 8 * HOUR - behindMs, hours_worked: 9 };
    expect(await entries()).toMatchObject([ends]);
  },
);

test('a visit that the office takes back does not go on here, unless this phone has recorded it', async () => {
  const { store, entries, database, journalStages } = await openTestStore();
  await prepareOfficialAttendanceTables(database);
  // Puts a withdrawal in the place of the office's row; just the reason differs from one call to
  // the next.
  const withdraw = (entryId: string, reason = 'replaced') =>
    database.run(
      `INSERT OR REPLACE INTO official_attendance_mirror
          (scope_key, entry_id, revision, fingerprint, kind, withdrawal_json, updated_at)
          VALUES ('', ?, 1, '', 'withdrawal', ?, 0)`,
      [entryId, JSON.stringify({ reason })],
    );
  await store.mirrorServerCheckIn(ON_SERVER);
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBeNull();
  // The reason decides. With 'outside_recent_scope' the visit goes on; with 'replaced' it is taken
  // out, so that no entry is left instead of a closed one.
  await withdraw(ON_SERVER.serverEntryId, 'outside_recent_scope');
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBeNull();
  await withdraw(ON_SERVER.serverEntryId);
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBe('others');
  // An answer of before comes late.
  await expect(store.mirrorServerCheckIn(ON_SERVER)).rejects.toThrow('visit_not_active');
  expect(await entries()).toEqual([]);
  expect(await journalStages()).toEqual(['server_checkin_mirrored_local', 'server_withdrawal_mirrored_local']);

  // This visit was recorded here and then linked to the server's entry 'own'. The withdrawal of
  // that entry does not end it, and its row stays.
  await store.commitCheckIn(checkIn('in'));
  await store.mirrorServerCheckIn({ ...ON_SERVER, serverEntryId: 'own' });
  await withdraw('own');
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBeNull();
  expect(await entries()).toHaveLength(1);
});

// The first number is the offset sent along with the check-in, the second what is made of it. Two
// hours and 0.4 ms count as two hours, and a whole day counts as no correction at all. The
// office's end is then moved back by the second number, so a phone two hours behind stores NINE +
// 6 hours.
test.each([
  ['right', 0, 0],
  ['two hours behind, by a part of a millisecond more', 2 * HOUR + 0.4, 2 * HOUR],
  ['a day behind, which nobody corrects', 24 * HOUR, 0],
])('a forgotten visit ends as the office says afterwards, on a clock that is %s', async (_, offsetMs, correctedMs) => {
  const { store, entries, database, time } = await openTestStore();
  await store.commitCheckIn(checkIn('in', { payload: { device_clock_offset_ms: offsetMs } }));
  // The phone has the arrival at NINE, the server at NINE plus the correction. Both must be taken
  // for one visit, or the office's end would not reach the entry made here.
  await store.mirrorServerCheckIn({ ...ON_SERVER, checkInTs: NINE + correctedMs });
  await prepareOfficialAttendanceTables(database);
  const leftAt = NINE + 8 * HOUR;
  // JSON.stringify drops a field that is undefined, so a call without a time writes a copy that
  // has no approvedAt. The time at which the phone heard of it goes into updated_at instead.
  const officeEndsItAt = async (approvedAt?: number) => {
    const body = {
      checkIn: NINE + correctedMs,
      checkOut: leftAt,
      hoursWorked: 8,
      operationalState: 'closed',
      approvedAt,
    };
    await database.run(
      `INSERT OR REPLACE INTO official_attendance_mirror
          (scope_key, entry_id, revision, fingerprint, kind, body_json, updated_at) VALUES ('', ?, 1, '', 'row', ?, ?)`,
      [ON_SERVER.serverEntryId, JSON.stringify(body), time.now],
    );
    return store.endVisitAsOfficial(NOT_WATCHED);
  };
  time.now = leftAt + 3 * HOUR;
  // He may still have been there, and will leave by himself.
  expect(await officeEndsItAt(leftAt)).toBeNull();
  // When this phone heard of it says nothing: it may have been offline.
  expect(await officeEndsItAt(undefined)).toBeNull();
  // The check-out is the same as before, but the approval now comes three hours after it. That is
  // what makes the office's end count for a visit begun on this phone.
  expect(await officeEndsItAt(time.now)).toBe('office');
  expect(await entries()).toMatchObject([
    { operational_state: 'closed', check_out_ts: leftAt - correctedMs, hours_worked: 8 },
  ]);
});

test('a visit that this phone began ends once its worker leaves by the kiosk, not when the office ends it', async () => {
  const { store, entries, database, journalStages } = await openTestStore();
  await store.commitCheckIn(checkIn('in'));
  await store.mirrorServerCheckIn(ON_SERVER);
  await prepareOfficialAttendanceTables(database);
  const closed = { operationalState: 'closed', checkOut: NINE + 3 * HOUR, hoursWorked: 3 };
  // An approval at the very time of the check-out is not enough to end a visit that this phone
  // began. The second copy has the same end but names a check-out operation, and the answer
  // becomes 'worker'.
  await copyOfficial(database, { ...closed, approvedAt: NINE + 3 * HOUR });
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBeNull();
  await copyOfficial(database, { ...closed, checkOutOperationId: 'by_the_kiosk' });
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBe('worker');
  expect(await entries()).toMatchObject([
    { operational_state: 'closed', check_out_ts: NINE + 3 * HOUR, hours_worked: 3, status: 'synced' },
  ]);
  expect(await journalStages()).toEqual(['local_checkin_commit', 'server_checkout_mirrored_local']);
});

// The second value is SQL that runs just before the question is asked. 'SELECT 1' changes nothing,
// as the first case rests on its `until`, which lies an hour past the office's check-out. The
// others alter the ledger so that something of the visit is still to be sent.
test.each([
  ['the core watches its worker', 'SELECT 1', { until: NINE + 9 * HOUR }],
  ['its end here is under way', "UPDATE outbox_v2 SET event_type = 'checkout_update'", { recordsByHand: true }],
  [
    'the server has yet to take its arrival',
    "UPDATE time_entries_v2 SET sync_state = 'pending'",
    { recordsByHand: true },
  ],
])('a visit that this phone began does not end by the kiosk while %s', async (_, change, watch) => {
  const { store, database } = await openTestStore();
  await store.commitCheckIn(checkIn('in'));
  await store.mirrorServerCheckIn(ON_SERVER);
  await prepareOfficialAttendanceTables(database);
  await copyOfficial(database, { checkOut: NINE + 3 * HOUR, hoursWorked: 3, checkOutOperationId: 'by_the_kiosk' });
  await database.exec(change);
  expect(await store.endVisitAsOfficial({ ...OWNER, ...watch })).toBeNull();
});

test('a visit that this phone began is left to the office once its worker, who records by hand, has come elsewhere by the kiosk', async () => {
  const { store, entries, database } = await openTestStore();
  await store.commitCheckIn(checkIn('in'));
  await store.mirrorServerCheckIn(ON_SERVER);
  await prepareOfficialAttendanceTables(database);
  await copyOfficial(database, { operationalState: 'interrupted', interruptedAt: NINE + 4 * HOUR });
  expect(await store.endVisitAsOfficial(NOT_WATCHED)).toBeNull();
  // The office's copy is the same as in the line before; recording by hand alone turns the refusal
  // into an end. The visit is then interrupted, with a reason of its own, and not closed.
  expect(await store.endVisitAsOfficial({ ...OWNER, recordsByHand: true })).toBe('worker');
  const left = { interrupted_at: NINE + 4 * HOUR, interruption_reason: 'left_to_office' };
  expect(await entries()).toMatchObject([{ operational_state: 'interrupted', ...left }]);
});

test('a visit that both sides know by its time is linked', async () => {
  const { store, entries } = await openTestStore();
  const visit = await store.commitCheckIn(checkIn('in'));
  const linked = { sessionId: visit.sessionId, entryId: visit.entryId, created: false };
  expect(await store.mirrorServerCheckIn(ON_SERVER)).toEqual(linked);
  // The first link stays. A second server entry with the same arrival gets the same visit as its
  // answer, but server_entry_id keeps the earlier id.
  expect(await store.mirrorServerCheckIn({ ...ON_SERVER, serverEntryId: 'later' })).toEqual(linked);
  expect(await entries()).toMatchObject([{ server_entry_id: 'k57a|b', sync_state: 'synced' }]);
});

test('a visit of this phone is linked to the office’s entry, though the clock was set right since it began', async () => {
  const { store } = await openTestStore();
  const { entryId } = await store.commitCheckIn(checkIn('in', { payload: { device_clock_offset_ms: 2 * HOUR } }));
  // The phone was two hours behind when the visit began, so its NINE is the office's NINE + 2
  // hours. The match has to use the offset sent with the check-in, since a clock that has been set
  // right shows no error any more.
  const booked = { ...ON_SERVER, checkInTs: NINE + 2 * HOUR };
  expect(await store.mirrorServerCheckIn(booked)).toMatchObject({ entryId, created: false });
});

// The last value tells whether the booking is a new visit. At NINE + 7.8 hours the site decides:
// the same one is refused, while the next one is taken. At NINE + 5 hours another site does not
// help, as the worker was still at the first.
test.each<[string, object, boolean]>([
  ['some minutes off', { checkInTs: NINE - 7 * 60_000 }, false],
  ['at the site to which it has moved him since', { projectId: 'moved' }, false],
  ['on the day before, and never ended', { checkInTs: NINE - 24 * HOUR }, false],
  ['in the afternoon, while he worked on', { checkInTs: NINE + 5 * HOUR, projectId: 'moved' }, false],
  ['shortly before that, at the same site', { checkInTs: NINE + 7.8 * HOUR }, false],
  ['after his break', { checkInTs: NINE + 8.5 * HOUR }, true],
  ['at the next site, a little early', { checkInTs: NINE + 7.8 * HOUR, projectId: 'next' }, true],
])('an arrival that the office has booked does not run once its worker has left: %s', async (_, booked, isNew) => {
  const { store, entries, time } = await openTestStore();
  const visit = await store.commitCheckIn(checkIn('in'));
  await store.commitCheckOut(checkOut(visit, 'out'));
  // Sets the present after the latest booking of the table, at NINE + 8.5 hours, so that no case
  // is about an arrival in the future.
  time.now = NINE + 9 * HOUR;
  const taken = store.mirrorServerCheckIn({ ...ON_SERVER, ...booked });
  if (isNew) expect(await taken).toMatchObject({ created: true });
  else await expect(taken).rejects.toThrow('offline_v2_mirror_visit_not_active');
  expect(await entries()).toHaveLength(isNew ? 2 : 1);
});

// The number is how many entries there are afterwards. A request that still stands holds the visit
// back and leaves 0; one that was cancelled, was rejected or belongs to another worker does not.
// Without a fourth value the request is the worker's own.
test.each([
  ['asked', {}, 0],
  ['that was cancelled', { cancellation: {} }, 1],
  ['that was rejected', { isRejected: true }, 1],
  ['by another worker', {}, 1, 'other'],
])(
  'a visit of the office’s waits for the copy of an old phone: a request %s',
  async (_, request, taken, by = REMEMBERED.workerId) => {
    const { store, entries, database } = await openTestStore();
    // The part after the prefix is a JSON array written out by hand. Another spelling would name
    // another record, and the visit in the first case would no longer wait.
    await writeSchemaMeta(database, `${RESTORE_INTENT_PREFIX}["company","${by}","install"]`, JSON.stringify(request));
    // A refusal is swallowed here because the test judges by the number of entries alone.
    await store.mirrorServerCheckIn(ON_SERVER).catch(() => undefined);
    expect(await entries()).toHaveLength(taken);
  },
);

test('an arrival runs though a visit of before has its end still to come, since the clock was set back', async () => {
  const { store, time } = await openTestStore();
  await store.commitCheckOut(checkOut(await store.commitCheckIn(checkIn('in')), 'out'));
  // The clock now shows a time before the stored check-out, so the finished visit seems to end in
  // the future. That alone must not keep out an arrival of this very moment.
  time.now = NINE + HOUR;
  expect(await store.mirrorServerCheckIn({ ...ON_SERVER, checkInTs: time.now })).toMatchObject({ created: true });
});

test('an arrival does not run once its worker has left, though the clock was set back by hours in between', async () => {
  const { store, time } = await openTestStore();
  const offset = jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
  const visit = await store.commitCheckIn(checkIn('in', { payload: { device_clock_offset_ms: 0 } }));
  await store.commitCheckOut(checkOut(visit, 'out'));
  // The visit was recorded with an offset of 0, and the phone is now eight hours behind. The
  // arrival at NINE + 5 minutes reads NINE - 7 hours 55 minutes on this clock, far from the stored
  // visit. By the server's time it falls five minutes after that visit began, and so it is
  // refused.
  offset.mockReturnValue(8 * HOUR);
  time.now = NINE + HOUR;
  const phoneCheckInTs = NINE + 5 * 60_000 - 8 * HOUR;
  const taken = store.mirrorServerCheckIn({ ...ON_SERVER, checkInTs: NINE + 5 * 60_000, phoneCheckInTs });
  await expect(taken).rejects.toThrow('offline_v2_mirror_visit_not_active');
});

test('a visit that the server never had is taken back with everything that waited for it', async () => {
  const { store, sessions, entries, outbox } = await openTestStore();
  const mirrored = await store.mirrorServerCheckIn(ON_SERVER);
  // Leaves a check-out waiting in the outbox, so that the removal has more to take along than the
  // session and its entry.
  await store.commitCheckOut(checkOut(mirrored, 'out'));
  const taken = { companyId: OWNER.companyId, serverEntryId: ON_SERVER.serverEntryId };
  // A visit is looked up by company and server entry together: the right id under another company
  // removes nothing.
  expect(await store.removeMirroredVisit({ ...taken, companyId: 'another' })).toBe(false);
  expect(await store.removeMirroredVisit(taken)).toBe(true);
  expect([await sessions(), await entries(), await outbox()]).toEqual([[], [], []]);

  // This visit began here, so it keeps its entry and its waiting outbox row. The answer is false,
  // yet the link is undone and server_entry_id is null again.
  await store.commitCheckIn(checkIn('in'));
  await store.mirrorServerCheckIn(ON_SERVER);
  expect(await store.removeMirroredVisit(taken)).toBe(false);
  expect(await entries()).toMatchObject([{ server_entry_id: null }]);
  expect(await outbox()).toHaveLength(1);
});

test('a visit without what it takes to record it is refused', async () => {
  const { store } = await openTestStore();
  const mirror = (change: Partial<ServerCheckInMirrorCommand>) =>
    store.mirrorServerCheckIn({ ...ON_SERVER, ...change });
  // Two fields are unfit here and the error names the company, so that check comes first. The
  // blank date key and the missing project name below share one message, which names the method
  // that refused them.
  await expect(mirror({ companyId: '', serverEntryId: '' })).rejects.toThrow('company_scope_required');
  await expect(mirror({ dateKey: ' ' })).rejects.toThrow('OfflineV2Store.mirrorServerCheckIn invalid input');
  await expect(mirror({ projectName: null })).rejects.toThrow('OfflineV2Store.mirrorServerCheckIn invalid input');
  await expect(store.adoptAuthoritativeLocalSession({ ...REMEMBERED, projectName: '' })).rejects.toThrow(
    'OfflineV2Store.adoptAuthoritativeLocalSession invalid input',
  );
});
