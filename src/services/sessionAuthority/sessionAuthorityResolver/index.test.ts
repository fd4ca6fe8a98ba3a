/*
 * Checks which visit the resolver takes for the worker's own when the ledger, the pointer, the
 * native core and the server disagree, and what it then writes back to them. Small helpers bring a
 * simulated phone into a state: arrive and leave move it, materialize carries the core's outbox
 * into the ledger, and agree also writes the mirrors. A table resolves many such states before and
 * after a restart, and the later tests take up races, failed reads, wrong clocks and a change of
 * worker. The phone's time moves with the steps of a test, so their order matters.
 */
import '@simulator/testing/coreOnBoard';
import { FAR_AWAY, HOUR, MINUTE, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { SCHEMA_META_KEYS, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { type ActiveSession, activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { completeNativeCheckoutTransition } from '@/services/attendanceCore/checkoutCompletion';
import { onBoard, signIn, signOut } from '@/services/attendanceCore/testing';
import {
  CAME,
  createEngine,
  DAN,
  goTo,
  visitsInLedger,
  withNativeAttendance,
} from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { readCorrectedPayload } from '@/services/offlineSync/outboxDrain/preparation';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { type SessionAuthorityOptions, type SessionAuthorityResolution, sessionAuthorityResolver } from '.';
import { nativeProjectionNeedsIdentityBackfill, shouldPreserveNativeProjection } from './mirrors';
import { shouldBlockServerBootstrap } from './serverBootstrap';
import { mapServerEntryToActiveSession } from './sessions';

const current = withNativeAttendance();
// Passes over the core's outbox still run in these tests, but the pending counts are not worked
// out after them.
beforeEach(() => {
  Object.assign(offlineSyncService, { updatePendingCounts: async () => undefined });
});

const { workerId } = WORKER;
/**
 * Readonly because the tests share it: syncLocalMirrors writes ids into the session that it is
 * given, so it gets a copy.
 */
const SESSION: Readonly<ActiveSession> = {
  workerId,
  projectId: SITE_A.id,
  projectName: SITE_A.name,
  checkInTime: CAME,
  date: '2026-06-15',
};

/** As the time tracking service reloads the session that it holds. */
const RELOAD: SessionAuthorityOptions = {
  workerId,
  materializeNativeOutbox: false,
  bootstrapFromServer: false,
  allowDirectNativeCheckoutRecovery: false,
};

/** The native core checks the worker in. */
async function arrive(): Promise<void> {
  // Afterwards the phone stands at CAME + HOUR, an hour into the visit, and the ledger knows
  // nothing of it yet.
  current.phone.passUntil(CAME);
  goTo(current.phone, SITE_A, CAME + HOUR);
}

async function leave(): Promise<void> {
  // The check-out bears the time of leaving, not the end of this hour: after arrive it is CAME +
  // HOUR, though the phone now stands at CAME + 2 * HOUR.
  goTo(current.phone, FAR_AWAY, current.phone.now + HOUR);
}

async function materialize(): Promise<void> {
  // Until this pass has run, what arrive and leave did is known to the core alone. Tests that need
  // a check-out missing from the ledger leave it out after leave.
  await createEngine().pushAttendanceCoreOutbox();
}

async function arriveAndRecord(): Promise<void> {
  await arrive();
  await materialize();
}

/** The ledger, the pointer and the core hold the same visit. */
async function agree(): Promise<void> {
  // The session has to be resolved first, because the canonical session in the answer is what goes
  // into the mirrors.
  await arriveAndRecord();
  await sessionAuthorityResolver.syncLocalMirrors((await sessionAuthorityResolver.resolve(RELOAD)).canonicalSession);
}

/**
 * Neither the pointer nor the core hears of this visit. The changes replace single fields of
 * SESSION, and the result carries the entry's id for tests that link or close it.
 */
async function openInLedger(changes: Partial<ActiveSession> = {}) {
  const { projectId, projectName, checkInTime, date } = { ...SESSION, ...changes };
  const visit = { projectId, projectName, checkInTs: checkInTime, dateKey: date };
  return await offlineV2Store.adoptAuthoritativeLocalSession({ ...WORKER, ...visit });
}

/**
 * Ends the open visit an hour after its own arrival, wherever the phone's clock stands. There must
 * be an open one. The core is not told, so a session that it shows stays there.
 */
async function closeInLedger(): Promise<void> {
  const open = await offlineV2Store.getOpenEntryForWorker(WORKER.companyId, workerId);
  const operation = { operationId: 'by-hand', idempotencyKey: 'by-hand', hoursWorked: 1, payload: {} };
  await offlineV2Store.commitCheckOut({ ...open!, ...operation, checkOutTs: open!.checkInTs + HOUR });
}

let lock: jest.SpyInstance | undefined;

function lockLedger(): void {
  // Reads fail from here on until restart takes the mock away, not just once.
  lock = jest.spyOn(offlineV2SqliteClient, 'getDb').mockRejectedValue(new Error('SQLITE_BUSY: database is locked'));
}

/** The application and the core start again on what they had written. */
async function restart(): Promise<void> {
  // The lock has to go first. Otherwise a case that begins with a locked ledger would find it
  // locked after the restart as well, and could not show that the same session comes back.
  lock?.mockRestore();
  await offlineV2SqliteClient.destroy();
  current.phone.killCore();
}

/**
 * The changes come last and win. Changing checkIn alone leaves checkInTime, which comes from
 * SESSION, at CAME.
 */
const serverEntry = (changes: object = {}) => ({ _id: 'server-1', ...SESSION, checkIn: CAME, ...changes });

/** The phone's clock was wrong, and the server has set the check-in right. */
const CORRECTED = serverEntry({ checkIn: CAME - 8 * MINUTE });

async function agreeWithServer(): Promise<void> {
  await agree();
  const [open] = await offlineV2Store.listOpenCanonicalSessions(WORKER.companyId, workerId);
  // The id is the one that serverEntry carries by default. Through it the server's entry and the
  // ledger's visit count as the same, though their arrivals may lie eight minutes apart.
  await offlineV2Store.setServerEntryId(open!.entryId, 'server-1');
}

/**
 * One state of the four sources and the answer it must give. The options are laid over RELOAD, so
 * a case names only what it needs otherwise.
 */
interface Case {
  prepare(): Promise<unknown>;
  options?: SessionAuthorityOptions;
  /**
   * Left out, it means SITE_A; null means that no session may be found. The two are different,
   * because a default value replaces undefined but not null.
   */
  site?: string | null;
  expected: Partial<SessionAuthorityResolution>;
  /** What the first answer has settled. */
  afterRestart?: Pick<SessionAuthorityResolution, 'conflicts'>;
  /**
   * Looked at after the first answer and before the restart. Left out, it demands that the pointer
   * is gone by then.
   */
  isPointerKept?: boolean;
}

/**
 * The key of each case becomes the name of its test.
 */
const CASES: Record<string, Case> = {
  'nothing anywhere': {
    // Even the phone's time is left alone here, so this shows the answer for an untouched phone.
    prepare: async () => undefined,
    site: null,
    expected: { source: 'none', conflicts: [], bootstrapDecision: 'not_applicable' },
  },
  'all agree': { prepare: agree, expected: { source: 'offline_v2', conflicts: [] }, isPointerKept: true },
  'all agree, the server too': {
    prepare: agreeWithServer,
    options: { serverEntry: serverEntry({ checkIn: CAME - 8 * MINUTE }) },
    expected: { source: 'offline_v2', conflicts: [], bootstrapDecision: 'skipped_existing_local' },
    isPointerKept: true,
  },
  'only the ledger': { prepare: () => openInLedger(), expected: { source: 'offline_v2', conflicts: [] } },
  'a pointer to a visit that is closed': {
    async prepare() {
      // The check-out reaches the ledger, but the mirrors are not written again after it. So the
      // pointer still names the visit when resolve is asked.
      await agree();
      await leave();
      await materialize();
    },
    site: null,
    expected: { source: 'none', conflicts: [] },
  },
  'a pointer to a visit that the ledger lacks': {
    // No entry has this id. A pointer by itself does not bring a visit into being: the answer is
    // none, and the pointer is removed.
    prepare: () => activeSessionPointer.write({ ...SESSION, offlineV2EntryId: 'gone' }),
    site: null,
    expected: { source: 'none', conflicts: [] },
  },
  'a colleague’s pointer': {
    async prepare() {
      await openInLedger();
      // Site and worker both differ from the visit in the ledger, so an answer taken from this
      // pointer would show at once.
      await activeSessionPointer.write({ ...SESSION, workerId: 'dan', projectId: SITE_B.id });
    },
    expected: { source: 'offline_v2', conflicts: [] },
  },
  'a pointer that fits two visits': {
    async prepare() {
      // The two arrivals lie 600 milliseconds apart on the same site, and the pointer below has no
      // entry id to tell them apart. The doubt is reported, the visit at CAME is still the answer,
      // and the pointer stays.
      await openInLedger({ checkInTime: CAME - 600 });
      await offlineV2Store.commitCheckIn({
        ...WORKER,
        projectId: SITE_A.id,
        projectName: SITE_A.name,
        checkInTs: CAME,
        dateKey: '2026-06-15',
        operationId: 'again',
        idempotencyKey: 'again',
        payload: {},
      });
      await activeSessionPointer.write(SESSION);
    },
    expected: { source: 'offline_v2', conflicts: ['ambiguous_local_linkage'] },
    isPointerKept: true,
  },
  'a session that only the native core has': {
    prepare: arrive,
    expected: { source: 'native_projection', conflicts: ['native_materialization_incomplete'] },
    afterRestart: { conflicts: [] },
  },
  'a session that the core still holds after its visit was closed': {
    async prepare() {
      await arriveAndRecord();
      // Closing by hand goes past the core, which therefore goes on showing the session. The
      // ledger's word counts: the session is reported as stale and not taken up again.
      await closeInLedger();
    },
    site: null,
    expected: { source: 'none', conflicts: ['stale_native_projection'], staleNativeProjection: true },
  },
  'a colleague’s session in the core': {
    async prepare() {
      await arriveAndRecord();
      // The core still holds the first worker's session when Dan signs in. For him it is stale,
      // and it must not become his own.
      signIn(DAN);
    },
    options: { workerId: 'dan' },
    site: null,
    expected: { source: 'none', conflicts: ['stale_native_projection'], staleNativeProjection: true },
  },
  'a visit that only the server has': {
    // The phone is brought to the server's check-in first. Otherwise the visit to be taken over
    // would begin later than the phone's present time.
    prepare: async () => current.phone.passUntil(CAME),
    options: { bootstrapFromServer: true, serverEntry: serverEntry() },
    expected: { source: 'server_bootstrap', conflicts: [], bootstrapDecision: 'filled_empty_local' },
  },
  'a visit that only the server has, and that is not wanted': {
    // RELOAD switches the bootstrap off, and the decision says so: disabled. In the next case it
    // is switched on but the entry has a check-out, which gives unavailable.
    prepare: async () => undefined,
    options: { serverEntry: serverEntry() },
    site: null,
    expected: { source: 'none', conflicts: [], bootstrapDecision: 'disabled' },
  },
  'a visit that the server has closed': {
    prepare: async () => undefined,
    options: { bootstrapFromServer: true, serverEntry: serverEntry({ checkOut: CAME + HOUR }) },
    site: null,
    expected: { source: 'none', conflicts: [], bootstrapDecision: 'unavailable' },
  },
  'another visit on the server': {
    prepare: agree,
    options: { bootstrapFromServer: true, serverEntry: serverEntry({ projectId: SITE_B.id, projectName: 'Bloc B' }) },
    expected: {
      source: 'offline_v2',
      conflicts: ['external_server_conflict'],
      degradedState: 'same_worker_dual_device_conflict',
      serverConflictRelation: 'other_project',
      serverConflictProjectName: 'Bloc B',
      bootstrapDecision: 'skipped_existing_local',
    },
    isPointerKept: true,
  },
  'a ledger that cannot be read, while all agree': {
    async prepare() {
      await agreeWithServer();
      // The lock comes last, since reaching agreement needs the ledger. A ledger that cannot be
      // read does not prove that a visit is gone, so session and pointer are kept, and the
      // server's earlier arrival does not replace them although the bootstrap is allowed.
      lockLedger();
    },
    options: { bootstrapFromServer: true, serverEntry: CORRECTED },
    expected: { source: 'offline_v2', conflicts: [], staleNativeProjection: false },
    isPointerKept: true,
  },
  'a pointer while nobody’s company is known': {
    async prepare() {
      await agree();
      // Without a company the ledger cannot be asked for this worker. There is no session then,
      // but the pointer stays and the core's session is not called stale, so both are still there
      // after the next sign-in.
      signOut();
    },
    site: null,
    expected: { source: 'none', conflicts: [], staleNativeProjection: false },
    isPointerKept: true,
  },
};

test.each(Object.entries(CASES))('%s: the same session before and after a restart', async (_, given) => {
  const { prepare, options, site = SITE_A.id, expected, afterRestart, isPointerKept = false } = given;
  await prepare();
  // A null site passes through as null, which further down demands a canonicalSession of exactly
  // null.
  const visit = site && { workerId, projectId: site, checkInTime: CAME };
  const canonical = visit ? expect.objectContaining(visit) : null;
  const resolve = () => sessionAuthorityResolver.resolve({ ...RELOAD, ...options });

  expect(await resolve()).toMatchObject({ canonicalSession: canonical, ...expected });
  // This has to be read before the restart and the second answer, because it is the first answer's
  // effect on the pointer that is checked.
  expect((await activeSessionPointer.read()).session !== null).toBe(isPointerKept);
  await restart();
  // The first answer can settle a conflict. A session that only the core has is reported as
  // native_materialization_incomplete at first, and the second answer no longer reports anything.
  const { conflicts } = { ...expected, ...afterRestart };
  expect(await resolve()).toMatchObject({ canonicalSession: canonical, conflicts });
});

test('a ledger that could not be listed is not written into', async () => {
  // Another visit is open at another site, an hour earlier. Were the core's session written while
  // the list is unknown, the ledger would end up with two visits; the single one at the end shows
  // that it was not.
  await openInLedger({ projectId: SITE_B.id, projectName: SITE_B.name, checkInTime: CAME - HOUR });
  await arrive();
  jest.spyOn(offlineV2Store, 'listOpenCanonicalSessions').mockRejectedValueOnce(new Error('busy'));
  const resolution = await sessionAuthorityResolver.resolve(RELOAD);
  expect(resolution).toMatchObject({ source: 'none', staleNativeProjection: false });
  expect(await visitsInLedger()).toHaveLength(1);
});

test('a pointer that was written meanwhile stays', async () => {
  await activeSessionPointer.write({ ...SESSION, offlineV2EntryId: 'gone' });
  // Kept before the spy takes its place, so that the mock can still call the real lookup and does
  // not call itself.
  const link = offlineV2Store.resolveEntryLinkage;
  jest.spyOn(offlineV2Store, 'resolveEntryLinkage').mockImplementation(async (query) => {
    // The write falls between the resolver's reading of the pointer and its verdict on it. The old
    // pointer leads to no entry and would be removed, but by then another one stands there, and
    // that one must survive.
    await activeSessionPointer.write({ ...SESSION, checkInTime: CAME + HOUR });
    return await link(query);
  });
  await sessionAuthorityResolver.resolve(RELOAD);
  expect((await activeSessionPointer.read()).session).toMatchObject({ checkInTime: CAME + HOUR });
});

test('a native check-in is one visit when a reload comes in the middle of its pass', async () => {
  await arrive();
  // The pass asks the ledger for an open entry, and the reload starts when it has its answer but
  // has not yet acted on it. If both then wrote the check-in, there would be two visits.
  const readOpenEntry = offlineV2Store.getOpenEntryForWorker;
  let reload: Promise<unknown> | undefined;
  jest.spyOn(offlineV2Store, 'getOpenEntryForWorker').mockImplementationOnce(async (...owner) => {
    const none = await readOpenEntry(...owner);
    reload = sessionAuthorityResolver.resolve(RELOAD);
    // The timer is needed in case the reload itself waits for the pass: waiting for the reload
    // alone would then never end. After 200 milliseconds at most the pass goes on with its old
    // answer.
    await Promise.race([reload, new Promise((resume) => setTimeout(resume, 200))]);
    return none;
  });
  await offlineSyncService.pushAttendanceCoreOutbox();
  expect(await reload).toMatchObject({ canonicalSession: { checkInTime: CAME } });
  // One visit with one operation: neither a second entry nor a second check-in for the same one.
  expect(await visitsInLedger()).toMatchObject([{ checkIn: CAME, checkOut: null, operations: 'checkin_create' }]);
});

test('several open visits are reported, and the newest is the one', async () => {
  await openInLedger();
  const [newest] = await offlineV2Store.listOpenCanonicalSessions(WORKER.companyId, workerId);
  // This older visit stands only in the stubbed list, as a copy of the real one with another id
  // and an arrival an hour earlier.
  const older = { ...newest!, entryId: 'older', checkInTs: CAME - HOUR };
  jest.spyOn(offlineV2Store, 'listOpenCanonicalSessions').mockResolvedValue([newest!, older]);
  const { canonicalSession, conflicts } = await sessionAuthorityResolver.resolve(RELOAD);
  expect([canonicalSession?.localEntryId, conflicts]).toEqual([newest!.entryId, ['multiple_local_open_entries']]);
});

test('what stands under the core’s own name is removed', async () => {
  await openInLedger();
  const database = await offlineV2SqliteClient.getDb();
  // The worker's name stands in all three tables, so it is changed in each. The ledger then holds
  // the same visit as before, but under the core's name.
  for (const table of ['sessions', 'time_entries_v2', 'outbox_v2']) {
    await database.run(`UPDATE ${table} SET worker_id = 'native_attendance_core'`);
  }
  await activeSessionPointer.write({ ...SESSION, workerId: 'native_attendance_core' });
  // The question is asked for the real worker, and the foreign rows and the pointer are removed
  // all the same, without a conflict being reported.
  expect(await sessionAuthorityResolver.resolve(RELOAD)).toMatchObject({ source: 'none', conflicts: [] });
  expect(await visitsInLedger()).toEqual([]);
  expect((await activeSessionPointer.read()).session).toBeNull();
});

describe('a native check-out that has not come into the ledger', () => {
  // Only the check-in is carried into the ledger. There is no pass after leave, so the departure
  // is known to the core alone.
  const checkedOut = async () => {
    await arriveAndRecord();
    await leave();
  };

  test('is only reported on a reload', async () => {
    await checkedOut();
    // RELOAD allows neither a pass nor direct completion. The visit therefore stays open and
    // remains the answer, while the recoverable check-out is reported beside it.
    const resolution = await sessionAuthorityResolver.resolve(RELOAD);
    expect(resolution).toMatchObject({
      source: 'offline_v2',
      conflicts: ['native_materialization_incomplete'],
      nativeMaterializationState: 'pending',
      recoverableNativeCheckout: true,
      recoverableCheckoutSource: 'projection',
    });
    expect(await visitsInLedger()).toMatchObject([{ checkOut: null }]);
  });

  test('closes the visit where that is allowed, and comes once', async () => {
    await checkedOut();
    const direct = { ...RELOAD, allowDirectNativeCheckoutRecovery: true };
    expect(await sessionAuthorityResolver.resolve(direct)).toMatchObject({ source: 'none', canonicalSession: null });
    // The same check-out now comes a second time, on the ordinary road. The ledger must recognise
    // it: one check-in and one check-out remain, with the time of leaving.
    await materialize();
    expect(await visitsInLedger()).toMatchObject([
      { checkOut: CAME + HOUR, operations: 'checkin_create,checkout_update' },
    ]);
    expect(await sessionAuthorityResolver.resolve(direct)).toMatchObject({ source: 'none', conflicts: [] });
  });

  test('is brought in first when asked', async () => {
    await checkedOut();
    // Without RELOAD the resolver's own defaults apply. The outbox is brought in before the
    // sources are compared, so nothing is left to recover or report.
    const resolution = await sessionAuthorityResolver.resolve({ workerId });
    expect(resolution).toMatchObject({ source: 'none', conflicts: [], recoverableNativeCheckout: false });
  });
});

test('an open visit that nothing else confirms counts as stalled after three passes', async () => {
  // The visit stands in the ledger alone; neither the pointer nor the core knows it.
  await openInLedger();
  const passes = jest.spyOn(offlineSyncService, 'pushAttendanceCoreOutbox');
  // The real scan still runs inside the mock, which only counts its calls. The check below expects
  // three passes, but a single scan.
  const forceRecoveryScan = jest.fn(current.phone.module.forceRecoveryScan);
  onBoard.replaced = { forceRecoveryScan };
  const stalled = { conflicts: ['startup_materialization_stalled'], nativeMaterializationState: 'stalled' };
  expect(await sessionAuthorityResolver.resolve({ workerId })).toMatchObject(stalled);
  expect([passes.mock.calls.length, forceRecoveryScan.mock.calls.length]).toEqual([3, 1]);

  // Writing the mirrors gives the visit the confirmation that it lacked. The same question then
  // finds no conflict.
  await sessionAuthorityResolver.syncLocalMirrors({ ...SESSION });
  expect(await sessionAuthorityResolver.resolve({ workerId })).toMatchObject({ source: 'offline_v2', conflicts: [] });
});

describe('the mirrors of the session that the application holds', () => {
  // Has to be called before the step under test, because it puts the counting command in place.
  // The function that it returns reads what has been sent so far. Replacements made earlier are
  // kept, so a test can also change what the core shows.
  const commands = () => {
    const reconcileCanonicalSession = jest.fn(current.phone.module.reconcileCanonicalSession!);
    onBoard.replaced = { ...onBoard.replaced, reconcileCanonicalSession };
    return () => reconcileCanonicalSession.mock.calls.map(([{ command, reason }]) => `${command}:${reason}`);
  };

  test('a session whose check-in the core has not handed over is recorded under the name that the core gave it', async () => {
    await arrive();
    // Read before the mirrors are written, so that the name under which the core keeps its
    // check-in is at hand for the comparison.
    const [row] = await current.phone.module.listPendingAttendanceOutbox(1);
    await sessionAuthorityResolver.syncLocalMirrors({ ...SESSION });
    const [recorded, ...others] = await offlineV2Store.listReadyOutboxForWorker(WORKER.companyId, workerId);
    expect(recorded).toMatchObject({ operationId: row!.operationId, eventType: 'checkin_create' });
    // The core's own row arrives after the visit has been recorded. As both bear the same
    // operation id, one visit with one operation is left.
    await offlineSyncService.pushAttendanceCoreOutbox();
    expect(others).toEqual([]);
    expect(await visitsInLedger()).toMatchObject([{ checkIn: CAME, operations: 'checkin_create' }]);
  });

  test('a session that the ledger lacks becomes a check-in, and everybody knows its ids', async () => {
    const sent = commands();
    const session = { ...SESSION, localEntryId: 'local-1', checkInLocation: { latitude: 44.5, longitude: 26 } };
    await sessionAuthorityResolver.syncLocalMirrors(session);
    const [row] = await offlineV2Store.listReadyOutboxForWorker(WORKER.companyId, workerId);
    // The operation id is made of the origin and a name for the visit. There is no session id
    // here, so the entry id serves: recover_local_, async_storage, then _local-1.
    expect(row).toMatchObject({
      operationId: 'recover_local_async_storage_local-1',
      entryId: 'local-1',
      eventType: 'checkin_create',
      sessionGeneration: WORKER.sessionGeneration,
    });
    expect(JSON.parse(row!.payloadJson)).toMatchObject({ location: '44.5,26', recovery_origin: 'async_storage' });
    const links = { localEntryId: 'local-1', offlineV2EntryId: 'local-1', offlineV2SessionId: row!.sessionId };
    // The caller's own object has received the ids, and the pointer and the core show the same
    // ones.
    expect(session).toMatchObject(links);
    expect((await activeSessionPointer.read()).session).toMatchObject(links);
    expect((await current.phone.module.getUiProjection()).activeSession).toMatchObject({ checkInTs: CAME, ...links });
    expect(sent()).toEqual(['adopt:canonical_adopt']);

    // The core already holds this session with its ids, so a second round sends it nothing.
    await sessionAuthorityResolver.syncLocalMirrors(session);
    expect(sent()).toHaveLength(1);
  });

  test('a closed visit leaves none behind', async () => {
    const { entryId } = await openInLedger();
    await closeInLedger();
    // Written after the visit was closed, so the pointer claims a visit that the ledger knows to
    // be over.
    await activeSessionPointer.write(SESSION);
    const sent = commands();
    await sessionAuthorityResolver.syncLocalMirrors({ ...SESSION, offlineV2EntryId: entryId });
    expect((await activeSessionPointer.read()).session).toBeNull();
    // The core was not asked to adopt the session, and the ledger below has not gained a second
    // visit from it.
    expect(sent()).toEqual([]);
    expect(await visitsInLedger()).toHaveLength(1);
  });

  test('the core is asked once in two minutes to hold a session that it does not take', async () => {
    const held = { ...SESSION, checkInTime: CAME + 1 };
    // The core goes on showing no session whatever it is told, so each round finds the same reason
    // to ask again.
    onBoard.replaced = { getUiProjection: async () => ({ activeSession: null }) };
    const sent = commands();
    // The rounds come at 0, at 119,999 and at 120,000 milliseconds. The first and the last send a
    // command, and the one in the middle is a millisecond too early.
    for (const ms of [0, 119_999, 1]) {
      current.phone.pass(ms);
      await sessionAuthorityResolver.syncLocalMirrors(held);
    }
    expect(sent()).toHaveLength(2);
  });

  test('a ledger that cannot be read changes nothing, and revives no visit that is gone', async () => {
    const sent = commands();
    const session = { ...SESSION, offlineV2EntryId: 'gone' };
    const read = jest.spyOn(offlineV2Store, 'resolveEntryLinkage').mockRejectedValueOnce(new Error('busy'));
    // The very same object comes back: as long as the lookup fails, the session is passed on
    // untouched and not given up.
    expect(await sessionAuthorityResolver.prepareSessionForMirrors(session)).toBe(session);
    // The first failure is used up by the call above, so the next one needs its own.
    read.mockRejectedValueOnce(new Error('busy'));
    await sessionAuthorityResolver.syncLocalMirrors(session);
    expect((await activeSessionPointer.read()).session).toMatchObject(SESSION);
    expect([sent(), await visitsInLedger()]).toEqual([[], []]);

    // The ledger can be read again and has no such entry. Only now is the session given up, and
    // the pointer with it.
    expect(await sessionAuthorityResolver.prepareSessionForMirrors(session)).toBeNull();
    await sessionAuthorityResolver.syncLocalMirrors(session);
    expect((await activeSessionPointer.read()).session).toBeNull();
  });
});

// The two booleans say whether the core's session is left as it is and whether it still lacks
// links. They are separate questions: a session in pending_exit without links is left alone and
// yet needs them. Another entry link or an arrival 1.5 seconds apart is not excused by that state.
test.each<[string, object, boolean, boolean]>([
  ['the same links', { localEntryId: 'e', offlineV2EntryId: 'e', offlineV2SessionId: 's' }, true, false],
  ['no entry link', { localEntryId: 'e', offlineV2SessionId: 's' }, false, true],
  ['no link while the worker may be leaving', { state: 'pending_exit' }, true, true],
  ['no link while its check-in is under way', { materializationState: 'pending' }, true, true],
  ['another link', { state: 'pending_exit', offlineV2EntryId: 'x' }, false, true],
  ['another check-in', { startedAt: CAME + 1500, state: 'pending_exit' }, false, true],
])('a core that shows the session with %s', (_, shown, isPreserved, needsLinks) => {
  const activeSession = { ...SESSION, state: 'active', startedAt: CAME, ...shown };
  // The target has all its links, so whatever is missing can only be missing on the core's side.
  const target = { ...SESSION, localEntryId: 'e', offlineV2EntryId: 'e', offlineV2SessionId: 's' };
  expect(shouldPreserveNativeProjection({ activeSession }, target)).toBe(isPreserved);
  expect(nativeProjectionNeedsIdentityBackfill({ activeSession }, target)).toBe(needsLinks);
});

describe('the server’s open visit', () => {
  // The server's visit is at another project than the one in the ledger. True means that it is not
  // taken over.
  const blocks = (changes: object = {}) =>
    shouldBlockServerBootstrap(workerId, mapServerEntryToActiveSession(serverEntry({ projectId: 'p-b', ...changes })));

  test('is not taken over against an open visit of the day, or one that was touched just now', async () => {
    const { entryId } = await openInLedger();
    current.phone.passUntil(CAME + 10 * HOUR);
    expect(await blocks()).toBe(true);
    // With the server's id on the ledger's visit, both are the same one, and nothing stands in the
    // way. The other id below is a different visit and is held back again.
    await offlineV2Store.setServerEntryId(entryId, 'server-1');
    expect(await blocks()).toBe(false);
    expect(await blocks({ _id: 'server-2' })).toBe(true);
    // Seventeen hours after its arrival the ledger's visit no longer holds the server's back.
    // Giving it a new server id touches it, and from then on it does so again.
    current.phone.passUntil(CAME + 17 * HOUR);
    expect(await blocks({ _id: 'server-2' })).toBe(false);
    await offlineV2Store.setServerEntryId(entryId, 'server-3');
    expect(await blocks({ _id: 'server-2' })).toBe(true);
  });

  test('stays where it is while the ledger cannot be read, and when this phone knows its end', async () => {
    const options = { ...RELOAD, bootstrapFromServer: true, serverEntry: serverEntry() };
    const unavailable = { source: 'none', bootstrapDecision: 'unavailable', conflicts: [] };
    // Two different reasons must lead to the same answer: first the ledger cannot be read, then,
    // after the restart, it holds the same visit as closed.
    lockLedger();
    expect(await sessionAuthorityResolver.resolve(options)).toMatchObject(unavailable);
    await restart();
    await openInLedger();
    await closeInLedger();
    expect(await sessionAuthorityResolver.resolve(options)).toMatchObject(unavailable);
  });
});

test('a shift that was worked and ended without a network does not begin again because the office has booked it, too', async () => {
  await openInLedger();
  await closeInLedger();
  // The ledger's visit ran from CAME to CAME + HOUR and has no server id. The server's begins
  // eight minutes earlier and is still open. It must be recognised as the same shift, or the
  // worker would be checked in again an hour after leaving.
  current.phone.passUntil(CAME + 2 * HOUR);
  const options = { ...RELOAD, bootstrapFromServer: true, serverEntry: CORRECTED };
  expect(await sessionAuthorityResolver.resolve(options)).toMatchObject({ canonicalSession: null, source: 'none' });
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed' }]);
});

test.each<[string, boolean, object | null]>([
  ['refused', false, null],
  ['carried out', true, { effectiveState: 'cold_armed' }],
])('a command to clear the core’s session that was %s', async (_, applied, expected) => {
  // The state comes with the answer in both rows, but it is passed on only if the command was
  // applied; a refusal gives null.
  const providerState = { providerRuntime: null, effectiveState: 'cold_armed' };
  const clearStaleProjection = jest.fn();
  onBoard.replaced = { reconcileCanonicalSession: async () => ({ applied, providerState }), clearStaleProjection };
  const state = await sessionAuthorityResolver.clearStaleNativeProjection('force_reset', SESSION);
  expect(state).toEqual(expected && expect.objectContaining(expected));
  // The other way of clearing must stay unused, above all after a refusal: it would carry out what
  // the core has just declined.
  expect(clearStaleProjection).not.toHaveBeenCalled();
});

test('a worker who has just left keeps his check-out, though somebody else takes the phone', async () => {
  const { phone } = current;
  await agree();
  const leftAt = phone.now;
  // He has been away for just two minutes when his colleague signs in, and no pass has brought a
  // departure into the ledger.
  goTo(phone, FAR_AWAY, leftAt + 2 * MINUTE);

  signIn(DAN);
  const { staleNativeProjection, nativeProjectionSession } = await sessionAuthorityResolver.resolve({
    ...RELOAD,
    workerId: DAN.workerId,
  });
  expect(staleNativeProjection).toBe(true);
  // The core is told to drop the session and is then set up for Dan, with an hour passing under
  // his name. None of this may lose the first worker's departure.
  await sessionAuthorityResolver.clearStaleNativeProjection('no_canonical_local_session', nativeProjectionSession);
  await phone.module.configure({ workerId: DAN.workerId, currentWorkerId: DAN.workerId }, [SITE_A]);
  phone.pass(HOUR);

  signIn();
  await phone.module.configure({ workerId, currentWorkerId: workerId }, [SITE_A]);
  phone.pass(10 * MINUTE);
  await materialize();
  // The check-out bears the moment of leaving, not that of the clearing or of his return to the
  // phone.
  expect(await visitsInLedger()).toMatchObject([{ workerId, checkOut: leftAt }]);
});

/** What the server will be told, in its own time. */
async function toBeSent() {
  const rows = await offlineV2Store.listReadyOutboxForWorker(WORKER.companyId, workerId, 10, Number.MAX_SAFE_INTEGER);
  return rows.map(readCorrectedPayload);
}

// Each row marks the end in one way only, so each of these signs must be enough by itself.
test.each([
  { state: 'closed' },
  { state: 'interrupted' },
  { operationalState: 'interrupted' },
  { checkOutTs: CAME + HOUR },
  { transitionSemantics: 'session_interrupted' },
])('a visit that the core still shows after its end is not written into a new ledger as open: %j', async (end) => {
  await arrive();
  const { activeSession } = await current.phone.module.getUiProjection();
  onBoard.replaced = {
    // A real session of the core is given the sign of its end, and the queue is empty. So nothing
    // but that sign can keep the visit from being recorded as open.
    getUiProjection: async () => ({ activeSession: { ...activeSession, ...end } }),
    listUnresolvedAttendanceOutbox: async () => [],
  };
  expect((await sessionAuthorityResolver.resolve(RELOAD)).canonicalSession).toBeNull();
  expect(await visitsInLedger()).toEqual([]);
});

test('a held visit that the ledger lacks is written into it by the clock of its arrival, not by that of now', async () => {
  current.phone.passUntil(CAME + HOUR);
  // The phone's clock is right by now, so its present error is 0. The arrival was noted two hours
  // too early by a clock that was two hours behind: CAME - 2 * HOUR with an offset of 2 * HOUR
  // gives CAME. With today's offset it would stay two hours too early.
  serverTimeOffsetService.setServerTime(current.phone.now);
  await sessionAuthorityResolver.syncLocalMirrors({
    ...SESSION,
    checkInTime: CAME - 2 * HOUR,
    clockOffsetMs: 2 * HOUR,
  });
  serverTimeOffsetService.reset();
  expect(await toBeSent()).toMatchObject([{ check_in: CAME }]);
});

/** The office has opened a visit, and the phone takes it over. */
async function takeOverFromServer(): Promise<void> {
  // The phone comes to know of the visit an hour after it began, so the arrival must be taken from
  // the server's entry and not from the phone's present time.
  current.phone.passUntil(CAME + HOUR);
  const options = { ...RELOAD, bootstrapFromServer: true, serverEntry: serverEntry() };
  await sessionAuthorityResolver.syncLocalMirrors((await sessionAuthorityResolver.resolve(options)).canonicalSession);
}

describe.each([HOUR, -HOUR])('on a phone whose clock is wrong by %i ms', (wrongBy) => {
  const DIRECT = { ...RELOAD, allowDirectNativeCheckoutRecovery: true };
  // The core still shows the check-out, but its row cannot be found, so recovery has to work from
  // the projection alone.
  const hideQueue = () => Object.assign(onBoard.replaced, { listUnresolvedAttendanceOutbox: async () => [] });

  beforeEach(() => {
    const { phone } = current;
    // The core's wall clock and the application's clock are set wrong by the same amount, while
    // the server gives the true time. The known offset is therefore -wrongBy, and phone.now goes
    // on telling the true time.
    phone.wallError = wrongBy;
    jest.mocked(clock.now).mockImplementation(() => phone.now + wrongBy);
    serverTimeOffsetService.setServerTime(phone.now);
  });
  afterEach(() => serverTimeOffsetService.reset());

  test.each([
    ['that waits in the core’s queue', () => undefined],
    ['that the core only shows', hideQueue],
  ])('a check-out %s is booked in the server’s time', async (_, prepare) => {
    await arriveAndRecord();
    await leave();
    prepare();
    await sessionAuthorityResolver.resolve(DIRECT);
    // Both ways must give the same two payloads. The check-out repeats the arrival, so the two
    // times have to be corrected alike.
    expect(await toBeSent()).toMatchObject([{ check_in: CAME }, { check_in: CAME, check_out: CAME + HOUR }]);
  });

  test('a visit that the office opened ends when the worker ends it', async () => {
    await takeOverFromServer();
    // For a clock an hour ahead the visit is held as begun at CAME + HOUR and ends at CAME + 9 *
    // HOUR. That leaves 8 hours, and the correction brings both ends back to true time.
    current.phone.passUntil(CAME + 8 * HOUR);
    await current.phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
    await materialize();
    expect(await toBeSent()).toMatchObject([{ check_in: CAME, check_out: CAME + 8 * HOUR, hours_worked: 8 }]);
  });

  test('a visit that is taken over where only the core has kept the server’s time has its hours', async () => {
    const { phone } = current;
    // The server's time is handed to the core and then forgotten by the application. The visit can
    // get its right arrival only if the core is asked for the time.
    phone.module.setServerTimeAnchor!(phone.now, phone.module.getElapsedRealtimeMs!());
    serverTimeOffsetService.reset();
    await takeOverFromServer();
    phone.passUntil(CAME + 8 * HOUR);
    await phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
    await materialize();
    expect(await toBeSent()).toMatchObject([{ check_in: CAME, check_out: CAME + 8 * HOUR, hours_worked: 8 }]);
  });

  test('a visit that is taken over twice at once begins at one time, by a clock that is known', async () => {
    current.phone.passUntil(CAME + HOUR);
    const options = { ...RELOAD, bootstrapFromServer: true, serverEntry: serverEntry() };
    // Neither call can rely on the other having finished. Both must name the same arrival, CAME +
    // wrongBy, together with the offset -wrongBy that leads back to CAME.
    const both = await Promise.all([1, 2].map(() => sessionAuthorityResolver.resolve(options)));
    const visit = { checkInTime: CAME + wrongBy, clockOffsetMs: -wrongBy };
    expect(both).toMatchObject([{ canonicalSession: visit }, { canonicalSession: visit }]);
  });

  test('a visit that is taken over before the server’s time is known gains no hours', async () => {
    const { phone } = current;
    const takeOver = async () => {
      const options = { ...RELOAD, bootstrapFromServer: true, serverEntry: serverEntry() };
      const { canonicalSession } = await sessionAuthorityResolver.resolve(options);
      await sessionAuthorityResolver.syncLocalMirrors(canonicalSession);
    };
    // The first round takes the visit over with no offset known, and the second comes when the
    // server's time is there. The departure must still be booked at CAME + 8 * HOUR.
    serverTimeOffsetService.reset();
    phone.passUntil(CAME + 10 * MINUTE);
    await takeOver();
    serverTimeOffsetService.setServerTime(phone.now);
    await takeOver();
    phone.passUntil(CAME + 8 * HOUR);
    await phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
    await materialize();
    expect(await toBeSent()).toMatchObject([{ check_out: CAME + 8 * HOUR }]);
  });
});

test.each([0, 1])(
  'a check-out that the core doubts is left to people, after %i failed reads of its queue',
  async (failures) => {
    await arriveAndRecord();
    // The doubt about this check-out comes from the request for approval and travels with the
    // core's row. It has to be found again in what is sent.
    await current.phone.module.submitManualFallback({
      action: 'checkout',
      ...WORKER,
      requiresSupervisorApproval: true,
    });
    const options = { ...RELOAD, allowDirectNativeCheckoutRecovery: true };
    if (failures > 0) {
      // With the queue unreadable the core still shows the check-out, but its doubts are out of
      // reach. Whatever this round does, the later one must still send the check-out for review.
      onBoard.replaced.listUnresolvedAttendanceOutbox = () => Promise.reject(new Error('database is locked'));
      await sessionAuthorityResolver.syncLocalMirrors(
        (await sessionAuthorityResolver.resolve(options)).canonicalSession,
      );
      expect((await current.phone.module.getUiProjection())?.activeSession).toBeNull();
      // Removing the replacement gives the core its own queue back, so the next answer can read
      // the row.
      delete onBoard.replaced.listUnresolvedAttendanceOutbox;
    }
    await sessionAuthorityResolver.resolve(options);
    // The second payload is the check-out; the first one is the check-in.
    expect((await toBeSent())[1]).toMatchObject({ requiresReview: true, reviewReason: 'manual_confirmation' });
  },
);

test('a visit that the office opened and nobody ended is interrupted, and a late check-out still settles it', async () => {
  await takeOverFromServer();
  // Seventeen hours are longer than a shift may last. The only operation is the interruption,
  // because the check-in was the server's and was not made on this phone.
  current.phone.passUntil(CAME + 17 * HOUR);
  await materialize();
  expect(await visitsInLedger()).toMatchObject([{ state: 'interrupted', operations: 'session_interrupted' }]);

  // A visit that was taken over bears the server's id as its entry id, and by it the late
  // check-out finds the interrupted visit.
  const visit = { ...WORKER, projectId: SITE_A.id, checkInTs: CAME, localEntryId: 'server-1' };
  const checkOut = { ...visit, nativeTransitionId: 'late', checkOutTs: CAME + 8 * HOUR };
  await completeNativeCheckoutTransition(checkOut, { claimOwner: 'test', offlineV2Store });
  // The real departure replaces the interruption and closes the visit after 8 hours.
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed', checkOut: CAME + 8 * HOUR }]);
});

test.each([
  ['was taken back', false],
  ['went with a damaged ledger', true],
])('a visit that %s is taken from the core: %p', async (_, isLost) => {
  await agree();
  // In both rows the ledger is empty while the core still shows the visit. By that alone the two
  // cannot be told apart.
  await offlineV2Store.clearAllData();
  const db = await offlineV2SqliteClient.getDb();
  // The note of a quarantined ledger makes the difference. With it the visit counts as lost and is
  // written again from the core; without it the visit was taken back and must not return.
  if (isLost) await writeSchemaMeta(db, SCHEMA_META_KEYS.quarantinePath, 'offline_v2.db.corrupt.1');
  await sessionAuthorityResolver.resolve(RELOAD);
  const visit = { projectId: SITE_A.id, checkIn: CAME, checkOut: null };
  expect(await visitsInLedger()).toMatchObject(isLost ? [visit] : []);
});

test('a visit stays in the core while the ledger cannot say whether it was lost', async () => {
  await agree();
  await offlineV2Store.clearAllData();
  // The ledger can be read, but the question whether it lost the visit fails. In this doubt the
  // core's session is not called stale, since clearing it could remove the last trace of the
  // visit.
  jest.spyOn(offlineV2Store, 'hasLostVisitOf').mockRejectedValue(new Error('SQLITE_BUSY: database is locked'));
  expect(await sessionAuthorityResolver.resolve(RELOAD)).toMatchObject({
    nativeProjectionSession: { projectId: SITE_A.id },
    staleNativeProjection: false,
  });
});
