/*
 * Runs the scanner against the simulated phone, the ledger, the older tables and the stored
 * pointer, and checks that they agree afterwards. Most tests first write records through the
 * helpers, then scan, then read back the issue codes, the pointer and the rows of the convergence
 * runs. The scanner is new for each test, whereas the phone and its clock are reached through one
 * shared object. Long timers are held back and run by hand, so waiting for a silent run takes no
 * real time. Where a test needs an answer that the records would not give, it replaces the
 * resolver or single functions of the native core.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, MINUTE, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { entry } from '@/database/asyncStorageDb/testing';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import {
  type ActiveSession,
  activeSessionPointer,
  buildStoredActiveSessionPayload,
} from '@/services/attendanceCore/activeSessionPointer';
import { onBoard, signIn, signOut } from '@/services/attendanceCore/testing';
import { CAME, DAN, withNativeAttendance, work } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { sessionAuthorityResolver } from '../sessionAuthorityResolver';
import { StartupIntegrityScannerService, type StartupIntegrityScanResult } from '.';

const current = withNativeAttendance();
/**
 * Taken before the spy is installed; calling clock.setTimeout inside its own replacement would
 * recurse without end.
 */
const setTimer = clock.setTimeout;
const LAST_SCAN = '@startup_integrity_last_scan_v1';
const PRESERVED = '@logout_preserved_critical_sync_v1';

let scanner: StartupIntegrityScannerService;
/** Runs what the application has put off for longer than a moment. */
let runPutOff: () => void;

beforeEach(async () => {
  // A new instance stands for a new process: its boot flag, heartbeat time and map of passes under
  // way start empty.
  scanner = new StartupIntegrityScannerService();
  jest.spyOn(console, 'log').mockImplementation();
  await offlineDb.clearAllData();
  const putOff: (() => void)[] = [];
  // splice empties the list before anything runs, so a callback that puts off another one leaves
  // it for the next call. The callbacks are not awaited, which is why a test has to wait for their
  // effect itself.
  runPutOff = () => putOff.splice(0).forEach((run) => void run());
  jest.spyOn(clock, 'setTimeout').mockImplementation((run, delayMs) => {
    // The wait for a silent run can last 45,001 ms and is held back here; timers of up to 30
    // seconds still run by themselves.
    const isPutOff = delayMs > 30_000;
    if (isPutOff) putOff.push(run);
    // A held-back timer still returns a real handle, from a timer that does nothing. Delays of
    // exactly 500 ms are cut to 0 to keep the tests fast; other short delays stay as they are.
    return setTimer(isPutOff ? () => undefined : run, isPutOff || delayMs === 500 ? 0 : delayMs);
  });
});

/**
 * Commits an open visit to the ledger only, without touching pointer or native core. Operation id
 * and key are made of worker and project, so two visits in one test need a different worker or
 * project to be distinct operations.
 */
const checkIn = (projectId = SITE_A.id, checkInTs = CAME, { companyId, workerId } = WORKER) =>
  offlineV2Store.commitCheckIn({
    companyId,
    workerId,
    projectId,
    projectName: `Name of ${projectId}`,
    checkInTs,
    dateKey: '2026-06-15',
    operationId: `check-in-${workerId}-${projectId}`,
    idempotencyKey: `key-${workerId}-${projectId}`,
    payload: {},
  });

/**
 * Writes a visit to the older tables. The changes are spread last and can override any default,
 * for instance adding check_out to make the visit an ended one.
 */
const checkInBefore = (id: string, changes: Parameters<typeof entry>[1]) =>
  offlineDb.insertTimeEntry(
    entry(id, {
      company_id: WORKER.companyId,
      worker_id: WORKER.workerId,
      project_id: SITE_A.id,
      check_in: CAME,
      ...changes,
    }),
  );

/**
 * Writes a pointer that by default matches the visit of checkIn in worker, project and time, but
 * carries no entry id unless the changes give one.
 */
const pointTo = (changes: Partial<ActiveSession>) =>
  activeSessionPointer.write(
    buildStoredActiveSessionPayload({
      workerId: WORKER.workerId,
      projectId: SITE_A.id,
      projectName: SITE_A.name,
      checkInTime: CAME,
      date: '2026-06-15',
      ...changes,
    }),
  );

const codesOf = ({ issues }: StartupIntegrityScanResult) => issues.map(({ code }) => code);

/**
 * The runs come in the order of their insertion, so the expected arrays below also say which run
 * came first.
 */
async function runs() {
  const database = await offlineV2SqliteClient.getDb();
  return await database.all(
    'SELECT status, outcome, error_code AS errorCode FROM authority_convergence_runs_v1 ORDER BY rowid',
  );
}

async function shownVisit() {
  return (await current.phone.module.getUiProjection()).activeSession;
}

// The pass repairs in two steps: it rebuilds the pointer from the ledger, then hands the session
// to the native core. The order of the issues reflects that.
test('a visit that only the ledger knows is the one that pointer and native core show, also after the next start', async () => {
  const { entryId, sessionId } = await checkIn();
  const first = await scanner.runStartupScan();
  expect(first).toMatchObject({
    activeSessionDetected: true,
    repaired: true,
    issues: [
      {
        code: 'active_session_missing_recovered',
        details: { source: 'offline_v2', sessionId: `v2-${entryId}` },
      },
      { code: 'native_projection_repaired', details: { workerId: WORKER.workerId, projectId: SITE_A.id } },
    ],
  });
  expect((await activeSessionPointer.read()).session).toMatchObject({
    offlineV2EntryId: entryId,
    offlineV2SessionId: sessionId,
    checkInTime: CAME,
    date: '2026-06-15',
  });
  expect(await shownVisit()).toMatchObject({ projectId: SITE_A.id, checkInTs: CAME, offlineV2EntryId: entryId });

  // Without force, the first scanner would answer from its stored result. A new instance really
  // scans, and an empty list of issues then proves that the first repair lasted.
  const next = await new StartupIntegrityScannerService().runStartupScan();
  expect(next).toMatchObject({ activeSessionDetected: true, repaired: false, issues: [] });
  expect(await runs()).toMatchObject([{ outcome: 'repaired' }, { outcome: 'converged', status: 'completed' }]);
});

// Opposite direction to the test before: the native core knows more than the ledger, and the pass
// has to bring check-in and check-out over.
test('a whole working day that the native core recorded meanwhile leaves nothing open', async () => {
  work(current.phone);
  expect(await scanner.runStartupScan()).toMatchObject({ issues: [], activeSessionDetected: false, stallClass: null });
  const database = await offlineV2SqliteClient.getDb();
  // With a precision of 0, closeTo accepts less than half an hour of difference from 8 hours.
  expect(await database.all('SELECT check_in_ts, hours_worked FROM time_entries_v2')).toEqual([
    { check_in_ts: expect.any(Number), hours_worked: expect.closeTo(8, 0) },
  ]);
  // An empty list shows that the check-out was also settled in the core and would not be brought
  // over a second time.
  expect(await current.phone.module.listUnresolvedAttendanceOutbox(10, null)).toEqual([]);
});

describe('the pointer', () => {
  // Another site and five hours earlier than the ledger visit, so a pointer led to one of these
  // rows would be noticed by its project.
  const otherCheckIn = { project_id: SITE_B.id, check_in: CAME - 5 * HOUR };
  const cases: [string, () => Promise<unknown>, string[], Partial<ActiveSession> | null][] = [
    [
      'is rebuilt from the older tables when nothing else is there',
      () => checkInBefore('local-1', {}),
      ['active_session_missing_recovered'],
      { localEntryId: 'local-1', checkInTime: CAME },
    ],
    [
      'is led back to the one open visit',
      async () => {
        await checkIn();
        // Only the project is wrong; the check-in time still matches. That is enough for a relink.
        await pointTo({ projectId: 'elsewhere' });
      },
      ['active_session_relinked'],
      { projectId: SITE_A.id },
    ],
    [
      'stays when it is some minutes off its visit',
      async () => {
        await checkIn();
        // Four minutes of difference are tolerated. The extra field marks the pointer that was
        // written here, so finding it again shows that it was not replaced by a rebuilt one.
        await pointTo({ checkInTime: CAME + 4 * MINUTE, declaredPlacement: 'kept' });
      },
      [],
      { declaredPlacement: 'kept' },
    ],
    [
      'is removed when it names nothing',
      () => pointTo({}),
      ['active_session_orphan_needs_review', 'active_session_stale_cleared'],
      null,
    ],
    [
      'ignores what the server sent of an old visit',
      async () => {
        await checkIn();
        await pointTo({});
        // Two open rows in the older tables next to one visit in the ledger: they must neither win
        // over the ledger nor be reported as several open visits.
        await checkInBefore('server-1', { ...otherCheckIn, convex_id: 'server-1', synced: 1 });
        await checkInBefore('unsent', { ...otherCheckIn });
      },
      [],
      { projectId: SITE_A.id },
    ],
  ];
  test.each(cases)('%s', async (_, prepare, codes, pointer) => {
    // Nothing but the pointer is looked at here: the core shows whatever it should.
    jest.spyOn(sessionAuthorityResolver, 'resolve').mockResolvedValue({ nativeMaterializationState: 'clean' } as never);
    await prepare();
    const result = await scanner.runStartupScan();
    // The replaced resolver names no session although some cases leave a visit open in the ledger.
    // The finding this can cause has nothing to do with the pointer and is taken out before
    // comparing.
    expect(codesOf(result).filter((code) => code !== 'offline_v2_open_without_native_owner')).toEqual(codes);
    const { session } = await activeSessionPointer.read();
    if (pointer) expect(session).toMatchObject(pointer);
    else expect(session).toBeNull();
  });

  // A pointer without a row is an orphan when the ledger is on, but not here. Only a row that
  // shows the visit as ended may remove it.
  test('stands on its own on a phone without the ledger, until its visit has ended: it may only be in the queue', async () => {
    process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';
    try {
      // No row local-1 exists yet, so the first scan has nothing to confirm or refute the pointer
      // with.
      await pointTo({ localEntryId: 'local-1' });
      await scanner.runStartupScan();
      expect((await activeSessionPointer.read()).session).toMatchObject({ localEntryId: 'local-1' });
      await checkInBefore('local-1', { check_out: CAME + HOUR });
      // Force is needed because this scanner has already scanned; otherwise the stored result
      // would come back and the new row would go unseen.
      await scanner.runStartupScan({ force: true });
      expect((await activeSessionPointer.read()).session).toBeNull();
    } finally {
      // The flag is process-wide, and left in place it would switch the ledger off for the tests
      // that follow.
      delete process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED;
    }
  });

  test('survives a ledger that cannot be read', async () => {
    await pointTo({ offlineV2EntryId: 'unread' });
    const database = await offlineV2SqliteClient.getDb();
    // A failed read must not be taken for an empty ledger: treating the visit as missing would
    // clear the pointer of an open session.
    jest.spyOn(database, 'all').mockRejectedValue(new Error('database is locked'));
    await scanner.runStartupScan();
    expect((await activeSessionPointer.read()).session).toMatchObject({ offlineV2EntryId: 'unread' });
  });

  // The check-in is slipped into the replay of interrupted operations, after the scan was started.
  // A pass that judged the new pointer by records read earlier would call it an orphan and remove
  // it.
  test('survives a check-in that comes while the scan begins', async () => {
    // Kept before the spy replaces it, so that the real replay still runs after the check-in.
    const replay = offlineV2Store.replayInterruptedOperations;
    jest.spyOn(offlineV2Store, 'replayInterruptedOperations').mockImplementation(async (...args) => {
      const { entryId } = await checkIn();
      await pointTo({ offlineV2EntryId: entryId });
      return await replay(...args);
    });
    expect(codesOf(await scanner.runStartupScan())).not.toContain('active_session_orphan_needs_review');
    expect((await activeSessionPointer.read()).session).toMatchObject({ checkInTime: CAME });
  });
});

// With two candidates any choice could be wrong, so no pointer is rebuilt. The old pointer names
// neither of them and is still cleared.
test('of several open visits in the older tables none is chosen, and the run ends as stalled', async () => {
  await checkInBefore('one', {});
  await checkInBefore('two', { project_id: SITE_B.id });
  await pointTo({ projectId: 'elsewhere', localEntryId: 'gone' });
  const result = await scanner.runStartupScan();
  expect(codesOf(result)).toEqual([
    'multiple_open_entries_legacy',
    'active_session_orphan_needs_review',
    'active_session_stale_cleared',
  ]);
  // repaired is true because the pointer was cleared, even though critical findings remain. It
  // does not mean that all is well.
  expect(result).toMatchObject({ activeSessionDetected: false, repaired: true });
  // Two of the findings are critical; the run records the code of the first one.
  expect(await runs()).toEqual([
    { status: 'abandoned', outcome: 'stalled', errorCode: 'multiple_open_entries_legacy' },
  ]);
});

// Both ways of giving the session to the core answer with a refusal instead of an error, which is
// why the reported error is null.
test('a native core that never shows the session is asked three times and then reported', async () => {
  await checkIn();
  const refreshProviderRuntime = jest.fn();
  onBoard.replaced = {
    reconcileCanonicalSession: async () => ({ applied: false }),
    adoptLocalSession: async () => ({ adopted: false }),
    refreshProviderRuntime,
  };
  const resolve = jest.spyOn(sessionAuthorityResolver, 'resolve');
  const result = await scanner.runStartupScan();
  expect(result).toMatchObject({
    convergenceStage: 'restore_native_projection',
    stallClass: 'native_projection_re_adoption_failed',
  });
  expect(result.issues.at(-1)).toMatchObject({
    code: 'native_projection_re_adoption_failed',
    details: { attempts: 3, error: null, projectId: SITE_A.id },
  });
  // One resolution before the first attempt and one for each of the three attempts.
  expect(resolve).toHaveBeenCalledTimes(1 + 3);
  // As the session did not arrive in the core, its provider runtime is left alone.
  expect(refreshProviderRuntime).not.toHaveBeenCalled();
});

// The first scan fills pointer and native core with the session of one worker; the second runs for
// another, to whom neither belongs.
test('a session of another worker in the native core is cleared, and what was kept for them is told', async () => {
  await checkIn();
  await scanner.runStartupScan();
  const other = { ...WORKER, workerId: 'dan' };
  signIn(other);
  const summary = { hasCritical: true, totalCritical: 2 };
  await keyValue.setItem(PRESERVED, JSON.stringify({ workerId: WORKER.workerId, summary }));
  // The boot flag belongs to the scanner and not to the worker, so even after a change of worker
  // the second scan has to be forced.
  const result = await scanner.runStartupScan({ force: true });
  expect(codesOf(result)).toEqual([
    'active_session_orphan_needs_review',
    'active_session_stale_cleared',
    'stale_native_projection_cleared',
    'foreign_worker_preserved_rows_present',
  ]);
  // The count is totalCritical of the kept summary; breakdown is null because that summary has
  // none.
  expect(result.issues.at(-1)?.details).toEqual({ count: 2, preservedWorkerId: WORKER.workerId, breakdown: null });
});

// Resolver and diagnostics are replaced and no records are written, so stage, stall class and
// codes follow from these answers alone.
describe('what the pass makes of the answers', () => {
  const canonicalSession = {
    workerId: WORKER.workerId,
    projectId: SITE_A.id,
    projectName: '',
    checkInTime: CAME,
    date: '',
  };
  // Canonical session and native projection are the same object, so no difference between them can
  // start a repair.
  const settled = {
    canonicalSession,
    nativeProjectionSession: canonicalSession,
    nativeMaterializationState: 'clean',
    recoverableNativeCheckout: false,
    staleNativeProjection: false,
  };
  const unabsorbed = { ...settled, recoverableNativeCheckout: true };
  const verifying = { health: { providerRuntime: 'native_exit_verify', outboxDepth: 1 } };

  // Stall class and issues are separate results: the second and fourth rows have a class but no
  // issue. These two also share the empty diagnostics and the stage; the recoverable check-out
  // alone changes the class.
  test.each([
    ['an exit that is being verified', settled, verifying, 'finalize', null, []],
    [
      'a session that nobody watches',
      settled,
      {},
      'rearm_exit_surveillance',
      'recovered_active_without_exit_monitor',
      [],
    ],
    [
      'a check-out that makes no progress',
      { ...unabsorbed, nativeMaterializationState: 'stalled' },
      verifying,
      'absorb_checkout',
      'checkout_outbox_unabsorbed',
      ['claim_unresolved_no_progress'],
    ],
    ['a check-out that the core only shows', unabsorbed, {}, 'rearm_exit_surveillance', 'checkout_outbox_missing', []],
  ])('%s', async (_, resolution, diagnostics, convergenceStage, stallClass, codes) => {
    jest.spyOn(sessionAuthorityResolver, 'resolve').mockResolvedValue(resolution as never);
    onBoard.replaced = { exportDiagnostics: async () => diagnostics };
    const result = await scanner.runStartupScan();
    expect(result).toMatchObject({ convergenceStage, stallClass });
    expect(codesOf(result)).toEqual(codes);
  });

  // The resolver fails after the pointer has been rebuilt, so that repair has to stay in the
  // result, with scan_error behind it.
  test('a failure ends the pass with what it has found so far, and its run with it', async () => {
    await checkIn();
    jest.spyOn(sessionAuthorityResolver, 'resolve').mockRejectedValue(new Error('ledger gone'));
    const result = await scanner.runStartupScan();
    expect(codesOf(result)).toEqual(['active_session_missing_recovered', 'scan_error']);
    expect(result).toMatchObject({ convergenceStage: 'finalize', stallClass: null });
    // The incomplete result is stored as well, and a later unforced scan would return it.
    expect(await scanner.getLastScanResult()).toEqual(result);
    // Had the run stayed open, native attendance would go on waiting for it.
    expect(await runs()).toMatchObject([{ status: 'abandoned', outcome: 'stalled' }]);
  });
});

describe('the run of a process that was killed', () => {
  // Takes a run that nobody continues or ends, as a killed process would leave it. The fingerprint
  // decides whether a later pass joins this run or has to leave it.
  const acquire = (targetFingerprint: string) =>
    offlineV2Store.acquireAuthorityConvergenceRun({
      ...WORKER,
      targetFingerprint,
      repairMode: 'standard',
      leaseOwner: 'killed',
      trigger: 'startup_scan',
      staleAfterMs: 45_000,
      now: current.phone.now,
    });
  // Tells whether native attendance is held up by an open run; it is the effect that matters to
  // the worker.
  const isDeferred = async () => (await offlineSyncService.materializeAttendanceCoreOutboxToLocal()).deferred;

  test('is ended by the pass that joins it', async () => {
    // The fingerprint of a phone with no pointer and no open visit. The pass computes the same one
    // and therefore joins the run.
    await acquire(`${WORKER.companyId}:${WORKER.workerId}:none:no_open_entries`);
    expect(await isDeferred()).toBe(true);
    await scanner.runStartupScan();
    expect(await runs()).toMatchObject([{ status: 'completed' }]);
    expect(await isDeferred()).toBe(false);
  });

  test.each([
    ['that worked towards another state', () => undefined],
    ['also after its worker has signed out', () => signIn({ ...WORKER, workerId: 'dan' })],
    [
      "also after the phone's clock was set back",
      () => {
        // One hour back and then 45,001 ms forward leaves the clock before the heartbeat of the
        // run. Now minus heartbeat is negative, so silence cannot be told from that difference
        // alone.
        current.phone.now -= HOUR;
      },
    ],
  ])('%s ends once it has been silent for 45 seconds', async (_, change) => {
    await acquire('something else');
    // A duration of 0 and no issues are what the scanner answers when it had to leave the run to
    // its owner and has no earlier result.
    expect(await scanner.runStartupScan()).toMatchObject({ issues: [], durationMs: 0 });
    // Nothing is stored and the boot flag stays false, so this answer does not count as a scan.
    expect([await keyValue.getItem(LAST_SCAN), scanner.hasScannedThisBoot]).toEqual([null, false]);
    expect(await isDeferred()).toBe(true);

    change();
    // One millisecond more than the 45,000 after which the run counts as silent.
    current.phone.now += 45_001;
    runPutOff();
    // The held-back callback is not awaited, and the flag turns true only once the repeated pass
    // has a result. The global setTimeout is used for the pause, not the replaced clock.
    while (!scanner.hasScannedThisBoot) await new Promise((look) => setTimeout(look, 5));
    // Two rows: the old run is closed as expired, and the repeated pass then completes one of its
    // own.
    expect(await runs()).toMatchObject([{ outcome: 'stale_lease_expired' }, { status: 'completed' }]);
    // One of the cases has signed in another worker; the question is about the worker of the
    // killed run.
    signIn();
    expect(await isDeferred()).toBe(false);
  });
});

describe('whose records are scanned', () => {
  // An open visit of exactly one worker is enough to tell whose records these are, even without a
  // session.
  test('those of the one worker with an open visit while nobody is signed in', async () => {
    await checkIn();
    signOut();
    await scanner.runStartupScan();
    const database = await offlineV2SqliteClient.getDb();
    expect(await database.first('SELECT worker_id AS id FROM authority_convergence_runs_v1')).toEqual({
      id: WORKER.workerId,
    });
  });

  // With two possible owners no company is settled on. The result is stored, but no run begins and
  // the boot flag stays false, so a later scan can still do the work.
  test("nobody's, when the open visits belong to several workers", async () => {
    await checkIn();
    await checkIn(SITE_B.id, CAME, DAN);
    signOut();
    const result = await scanner.runStartupScan();
    const details = { workerId: 'anonymous_worker', workerIdSource: 'anonymous' };
    expect(result.issues).toMatchObject([{ code: 'tenant_scope_unavailable', details }]);
    expect(await scanner.getLastScanResult()).toEqual(result);
    expect([await runs(), scanner.hasScannedThisBoot]).toEqual([[], false]);
  });
});

describe('how often', () => {
  test('one pass a worker at a time, one a process, and more only when forced', async () => {
    const pass = scanner.runStartupScan();
    // Both calls start before either pass has ended, so the second gets the result object of the
    // first.
    const [first, second] = await Promise.all([pass, scanner.runStartupScan()]);
    expect(second).toBe(first);
    // Equal but not compared by identity: this answer is read back from storage, and no further
    // run appears.
    expect(await scanner.runStartupScan()).toEqual(first);
    expect(await runs()).toHaveLength(1);
    await scanner.runStartupScan({ force: true });
    expect(await runs()).toHaveLength(2);
  });

  // The new scanner has no heartbeat time of its own and must go by the stored result. Ten minutes
  // are less than the default of fifteen; after five more the wait is exactly over and it scans.
  test('a heartbeat scans only when the last scan is long enough ago, also in a new process', async () => {
    await scanner.runStartupScan();
    const later = new StartupIntegrityScannerService();
    current.phone.now += 10 * MINUTE;
    expect(await later.runHeartbeatScan('tick')).toBeNull();
    current.phone.now += 5 * MINUTE;
    expect(await later.runHeartbeatScan('tick')).toMatchObject({ scannedAt: current.phone.now });
    current.phone.now += 59_999;
    // The requested 1,000 ms are raised to the minimum of 60,000, so 59,999 is too early and one
    // millisecond more is enough.
    expect(await later.runHeartbeatScan('tick', { minIntervalMs: 1000 })).toBeNull();
    current.phone.now += 1;
    expect(await later.runHeartbeatScan('tick', { minIntervalMs: 1000 })).not.toBeNull();
  });

  const stored = { scannedAt: 1, durationMs: 2, activeSessionDetected: false, issues: [], repaired: false };
  // An unknown stage falls back to finalize and an unknown stall class to null, but without its
  // issues the whole record is dropped. JSON.stringify leaves out a key whose value is undefined.
  test.each([
    [
      { ...stored, convergenceStage: 'lunch', stallClass: 'tired' },
      { ...stored, convergenceStage: 'finalize', stallClass: null },
    ],
    [{ ...stored, issues: undefined }, null],
    ['no record', null],
  ])('a stored result counts as far as it can be understood: %j', async (value, expected) => {
    await keyValue.setItem(LAST_SCAN, JSON.stringify(value));
    expect(await scanner.getLastScanResult()).toEqual(expected);
  });
});
