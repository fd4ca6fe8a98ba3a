/*
 * Follows attendance from a simulated native core into the real ledger and checks that each stay
 * at a site ends up as one visit, however late, twice or wrongly timed the core tells of it. A
 * test moves the phone through places and hours, lets an engine take over the core's rows, and
 * reads the visits and the rows still unresolved. The phone in use is shared through current and
 * onBoard, and onBoard.replaced puts other members in place of the core's. Time has to be moved on
 * between passes, since a row that failed is not due again before its delay is over.
 */
import '@simulator/testing/coreOnBoard';
import { readFileSync, writeFileSync } from 'node:fs';
import {
  FAR_AWAY,
  HOUR,
  MINUTE,
  MORNING,
  SITE_A,
  SITE_B,
  WORKER,
  workerConfiguration,
  workingPhone,
} from '@simulator/testing/attendanceCore';
import { until } from '@simulator/testing/until';
import type { NativeOutboxAck } from '#platform/attendanceCore';
import { OfflineV2StorageFullError, offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { prepareOfficialAttendanceTables } from '@/database/offlineV2/officialAttendanceMirrorRepository/schema';
import { SCHEMA_META_KEYS } from '@/database/offlineV2/schemaMeta';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { onBoard, signIn, signOut } from '@/services/attendanceCore/testing';
import { createLocalAttendanceHistory } from '@/services/hours/localAttendanceHistory';
import { interruptForgottenVisit } from '@/services/sessionAuthority/forgottenVisit';
import { sessionAuthorityResolver } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { applyCaptureSkewToPayload, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { type OfflineSyncService, offlineSyncService } from '../offlineSyncService';
import { isOfflineV2LocalAuthorityAttendance } from '../outboxDrain/receiptErrors';
import type { MaterializationOptions } from '.';
import {
  CAME,
  copyOfficialEntry,
  createEngine,
  DAN,
  goTo,
  visitsInLedger,
  withNativeAttendance,
  work,
} from './testing';

const current = withNativeAttendance();
/**
 * Asks the phone's module directly and not through onBoard, so that members replaced for a test
 * cannot colour the result. The phone is looked up at each call, because one test puts in another.
 */
const unresolved = () => current.phone.module.listUnresolvedAttendanceOutbox(100, null);

// The copies of official entries lie in a table of their own, which must exist before it can be
// emptied. A kiosk entry left there by one test would look like a known visit to the next.
beforeEach(async () => {
  const database = await offlineV2SqliteClient.getDb();
  await prepareOfficialAttendanceTables(database);
  await database.run('DELETE FROM official_attendance_mirror');
});

// The arrival finds no visit and makes one, hence "missing"; the departure is then tied to the
// same entry. The counts are brought up to date once for the pass and not once for each row.
test('a native working day becomes one visit, and the core hears of it', async () => {
  work(current.phone);
  const engine = createEngine();
  const result = await engine.materializeAttendanceCoreOutboxToLocal();
  expect(result).toMatchObject({ pushed: 2, errors: [], deferred: false });
  const [cameIn, left] = result.rowResults;
  expect(cameIn).toMatchObject({ action: 'checkin', linkageStatus: 'missing', classification: null });
  expect(left).toMatchObject({ action: 'checkout', claimStateAfter: 'done', entryId: cameIn!.entryId });
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkin_create,checkout_update' }]);
  expect(await unresolved()).toEqual([]);
  expect(engine.updatePendingCounts).toHaveBeenCalledTimes(1);
});

// The shared engine is used here, since the list follows the ledger that it writes to.
test('the open list of his visits shows the day that somebody else took over from the core', async () => {
  work(current.phone);
  const { criticalPendingCount } = await offlineSyncService.refreshPendingStatus();
  const dateKey = toRomaniaDateKey(CAME);
  const history = createLocalAttendanceHistory();
  const stop = history.follow('day', { ...WORKER, fromDateKey: dateKey, throughDateKey: dateKey });
  // The empty page has to be there first. Otherwise the row expected below could come from the
  // first load, and would not prove that the list hears of the change.
  await until(() => expect(history.stateOf('day')).toMatchObject({ loaded: true, page: { rows: [] } }));

  await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
  // The rows have moved from the core to the ledger, and their number must neither shrink nor
  // double on the way.
  expect(offlineSyncService.getStatus()).toMatchObject({ criticalPendingCount });
  await until(() => expect(history.stateOf('day').page.rows).toMatchObject([{ checkIn: CAME }]));
  stop();
});

/**
 * The mark is written after the clearing, so that it is there whatever the clearing takes away. It
 * records that a ledger was put aside, which an empty ledger alone would not tell.
 */
async function loseLedger(): Promise<void> {
  await offlineV2Store.clearAllData();
  const database = await offlineV2SqliteClient.getDb();
  const loss = [SCHEMA_META_KEYS.quarantinePath, 'lost', current.phone.now];
  await database.run('INSERT OR REPLACE INTO schema_meta (key, value, updated_at) VALUES (?, ?, ?)', loss);
}

// The arrival was acknowledged before the loss, so the core has no row left for it. The departure
// alone must bring the whole visit back, and both rows made from it have to be marked as resting
// on the phone's own word.
test('an arrival that went with a damaged ledger comes back as one that only receipts may carry', async () => {
  const { phone } = current;
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 8 * HOUR);
  const engine = createEngine();
  await engine.materializeAttendanceCoreOutboxToLocal();
  await loseLedger();
  goTo(phone, FAR_AWAY, CAME + 8 * HOUR + 30 * MINUTE);
  await engine.materializeAttendanceCoreOutboxToLocal();
  const rows = await offlineV2Store.listReadyOutbox(10);
  expect(rows.map((row) => isOfflineV2LocalAuthorityAttendance(row, JSON.parse(row.payloadJson)))).toEqual([
    true,
    true,
  ]);
});

test('so does one by a clock that was ahead, and had been set right when the ledger was lost', async () => {
  const { phone } = current;
  // Read anew at each call, so the offset follows the clock of the phone: with the clock 5 hours
  // ahead it is minus 5 hours, and 0 once the clock is right.
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockImplementation(() => -phone.wallError);
  phone.wallError = 5 * HOUR;
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + HOUR);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  phone.wallError = 0;
  phone.passUntil(CAME + 3 * HOUR);
  await loseLedger();
  // He leaves at CAME + 3 h by the right clock, while the wrong clock read CAME + 5 h when he
  // came. Compared as they stand, the visit would end two hours before it began.
  goTo(phone, FAR_AWAY, CAME + 8 * HOUR);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkin_create,checkout_update' }]);
  expect(await unresolved()).toEqual([]);
});

/** The worker has come by the kiosk, and his phone knows it from the server. */
async function comeByKiosk(
  checkInTs: number,
  { id: projectId } = SITE_A,
  source = 'kiosk',
  phoneCheckInTs = checkInTs,
): Promise<string> {
  const visit = { companyId: WORKER.companyId, workerId: WORKER.workerId, projectId, projectName: 'A' };
  // Made from the check-in, so two visits of one test get two entries.
  const serverEntryId = `kiosk_${checkInTs}`;
  await offlineV2Store.mirrorServerCheckIn({
    ...visit,
    serverEntryId,
    checkInTs,
    phoneCheckInTs,
    dateKey: toRomaniaDateKey(checkInTs),
  });
  // The ledger is told of the visit above, but its source stands only in this copy of the official
  // entry. Tests that depend on who checked the worker in need both.
  await copyOfficialEntry(serverEntryId, { projectId, checkIn: checkInTs, source });
  return serverEntryId;
}

/** The application is ended as soon as the ledger has what the core tells, and so the core tells it again. */
async function recordTwice(rows: number): Promise<void> {
  const endApplication = () => Promise.reject(new Error('The application was ended'));
  const { updateNativeCheckoutClaim } = offlineV2Store;
  // Only an update that would change the state of the claim fails; others still reach the real
  // member, which was taken from the store before the spy replaced it. The ledger thus keeps the
  // visit, while neither the claim nor the core learns that the work was done.
  const claim = jest
    .spyOn(offlineV2Store, 'updateNativeCheckoutClaim')
    .mockImplementation((update) => (update.claimState ? endApplication() : updateNativeCheckoutClaim(update)));
  onBoard.replaced = { ackAttendanceOutboxResult: endApplication };
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  expect(await unresolved()).toHaveLength(rows);
  claim.mockRestore();
  onBoard.replaced = {};
  // An hour makes the rows due again. The new engine has nothing in memory of the first pass, as
  // after a restart, and must recognise its own visits in the ledger.
  current.phone.pass(HOUR);
  expect(await createEngine().materializeAttendanceCoreOutboxToLocal()).toMatchObject({ pushed: rows, errors: [] });
}

// The kiosk's check-in lies an hour before or five minutes after the moment at which the core
// noticed him. If the application runs, it reads the arrival by itself; if not, arrival and
// departure come in one pass.
test.each([
  [-60, true],
  [-60, false],
  [5, true],
  [5, false],
])(
  'whom the kiosk had checked in is not checked in again (%i minutes after he was noticed, the application runs: %s)',
  async (minutes, isRunning) => {
    const { phone } = current;
    const engine = createEngine();
    const checkInTs = CAME + minutes * MINUTE;
    await comeByKiosk(checkInTs);
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + 8 * HOUR);
    if (isRunning) await engine.materializeAttendanceCoreOutboxToLocal();
    goTo(phone, FAR_AWAY, CAME + 8 * HOUR + 30 * MINUTE);
    await engine.materializeAttendanceCoreOutboxToLocal();
    await engine.materializeAttendanceCoreOutboxToLocal();
    // "checkout_update" alone shows that no check-in of the phone was queued: the server has that
    // one already, and a second would count the day twice. The pass repeated above must not add
    // anything either.
    expect(await visitsInLedger()).toMatchObject([
      { checkIn: checkInTs, state: 'closed', operations: 'checkout_update' },
    ]);
    expect(await unresolved()).toEqual([]);
  },
);

// In the last case he stays at the site until CAME + 20 h. The core cuts so long a stay, and the
// visit is interrupted instead of closed.
test.each([
  { source: 'kiosk', until: CAME + 8 * HOUR + 30 * MINUTE, state: 'closed', operations: 'checkout_update' },
  { source: 'manual', until: CAME + 8 * HOUR + 30 * MINUTE, state: 'closed', operations: 'checkout_update' },
  { source: 'kiosk', until: CAME + 20 * HOUR, state: 'interrupted', operations: 'session_interrupted' },
])('whom others had checked in ($source) when the ledger was lost has one visit, $state', async (expected) => {
  const { source, until, state, operations } = expected;
  const { phone } = current;
  const engine = createEngine();
  const checkIn = CAME - HOUR;
  await comeByKiosk(checkIn, SITE_A, source);
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 8 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  await loseLedger();
  // The server tells the phone of the same visit again after the loss. The end that the core
  // reports must join this copy, as the link made by the first pass went with the ledger.
  await comeByKiosk(checkIn, SITE_A, source);
  goTo(phone, state === 'closed' ? FAR_AWAY : SITE_A, until);
  // One row is left to tell, the end, since the arrival was acknowledged before the ledger was
  // lost.
  await recordTwice(1);
  expect(await visitsInLedger()).toMatchObject([{ checkIn, state, operations }]);
  expect(await unresolved()).toEqual([]);
});

type KnownBy = 'currentOffsetMs' | 'likelyOffsetMs';
/** After a start without a network the application has measured nothing yet. */
const ONLY_BY_CORE: KnownBy = 'likelyOffsetMs';

const HAS_LEFT = { how: 'left', until: CAME + 8 * HOUR + 30 * MINUTE, state: 'closed', operations: 'checkout_update' };

test.each([
  { ...HAS_LEFT, wallError: 0 },
  { ...HAS_LEFT, wallError: 2 * HOUR },
  { ...HAS_LEFT, wallError: -2 * HOUR },
  {
    how: 'been forgotten',
    until: CAME + 20 * HOUR,
    state: 'interrupted',
    operations: 'session_interrupted',
    wallError: 0,
  },
])(
  'whom the kiosk had checked in is not checked in again when he has $how before the core heard of that (clock: $wallError)',
  async ({ until, state, operations, wallError }) => {
    const { phone } = current;
    const checkIn = CAME - HOUR;
    // The application takes its own clock to be right, so nothing corrects the time that the core
    // wrote at the arrival. The visit must be found although that time is up to two hours off.
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
    await comeByKiosk(checkIn);
    phone.wallError = wallError;
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + 4 * HOUR);
    phone.wallError = 0;
    goTo(phone, SITE_A, CAME + 8 * HOUR);
    goTo(phone, state === 'closed' ? FAR_AWAY : SITE_A, until);
    // Neither row has been read so far, so both are told, lost and told again.
    await recordTwice(2);
    expect(await visitsInLedger()).toMatchObject([{ checkIn, state, operations }]);
    expect(await unresolved()).toEqual([]);
  },
);

// The clock is wrong for the first half of the stay and is set right before the kiosk's visit
// becomes known. In the third case he stays 30 minutes with a clock 2 hours behind: the error is
// four times the stay, so the bare times cannot tell which visit he leaves.
test.each([
  ['ahead', 2 * HOUR, FAR_AWAY, 8 * HOUR],
  ['behind', -2 * HOUR, FAR_AWAY, 8 * HOUR],
  ['behind, and he leaves soon', -2 * HOUR, FAR_AWAY, 30 * MINUTE],
  ['behind, and he is forgotten', -2 * HOUR, SITE_A, 8 * HOUR],
])(
  'whom the kiosk had checked in leaves that visit, though the clock was wrong when the core noticed him: %s',
  async (_, wallError, place, stay) => {
    const { phone } = current;
    const engine = createEngine();
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
    phone.wallError = wallError;
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + stay / 2);
    phone.wallError = 0;
    await comeByKiosk(CAME - HOUR);
    goTo(phone, SITE_A, CAME + stay);
    goTo(phone, place, CAME + 20 * HOUR);
    // A row that has to wait in the first pass is due again an hour later, and the second pass
    // must not add another end for one that was recorded.
    for (let pass = 0; pass < 2; pass += 1) {
      await engine.materializeAttendanceCoreOutboxToLocal();
      phone.pass(HOUR);
    }
    const rows = await offlineV2Store.listReadyOutbox(10);
    const ends = rows.map(({ payloadJson }) => {
      const payload = JSON.parse(payloadJson);
      // Changes the payload in place, as a correction before sending, so that the ends are
      // compared by the true clock and not by the one that wrote them.
      applyCaptureSkewToPayload(payload);
      return payload.check_out ?? payload.interruptedAt;
    });
    const left = place === FAR_AWAY ? CAME + stay : null;
    // A stay that is not left is cut 16 hours after the core noticed him at CAME, and not after
    // the kiosk's check-in an hour earlier. The ledger keeps no check-out for it, hence null
    // below.
    expect(ends).toEqual([left ?? CAME + 16 * HOUR]);
    expect(await visitsInLedger()).toMatchObject([{ checkIn: CAME - HOUR, checkOut: left }]);
    expect(await unresolved()).toEqual([]);
  },
);

// The wrong clock now touches the kiosk's visit itself, as the phone took it over under that
// clock. With isNoticedBefore the arrival, too, is written and read before the clock is set right;
// knownBy says which of the two offsets knows the error.
test.each<{ wallError: number; stay: number; isNoticedBefore?: boolean; knownBy?: KnownBy }>([
  { wallError: 5 * HOUR, stay: HOUR },
  { wallError: 5 * HOUR, stay: 8 * HOUR },
  { wallError: -5 * HOUR, stay: HOUR },
  { wallError: 5 * HOUR, stay: HOUR, isNoticedBefore: true },
  { wallError: -5 * HOUR, stay: HOUR, isNoticedBefore: true },
  { wallError: -5 * HOUR, stay: HOUR, knownBy: ONLY_BY_CORE },
])(
  'whom the kiosk had checked in leaves that visit, though the clock was set right since the phone took it over: %j',
  async ({ wallError, stay, isNoticedBefore = false, knownBy = 'currentOffsetMs' }) => {
    const { phone } = current;
    jest.spyOn(serverTimeOffsetService, knownBy).mockImplementation(() => -phone.wallError);
    phone.wallError = wallError;
    // The last argument is what the phone's clock read at the check-in: with 5 hours ahead, CAME -
    // 1 h was written as CAME + 4 h.
    await comeByKiosk(CAME - HOUR, SITE_A, 'kiosk', CAME - HOUR + wallError);
    if (!isNoticedBefore) phone.wallError = 0;
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + 30 * MINUTE);
    if (isNoticedBefore) await createEngine().materializeAttendanceCoreOutboxToLocal();
    phone.wallError = 0;
    goTo(phone, SITE_A, CAME + stay);
    goTo(phone, FAR_AWAY, CAME + 12 * HOUR);
    await recordTwice(isNoticedBefore ? 1 : 2);
    const rows = await offlineV2Store.listReadyOutbox(10);
    const sent = rows.map(({ payloadJson }) => {
      const payload = JSON.parse(payloadJson);
      applyCaptureSkewToPayload(payload);
      return [payload.check_in, payload.check_out, payload.hours_worked];
    });
    // Once corrected, the visit runs from the kiosk's check-in to the departure. A stay of 1 hour
    // gives 2 hours worked and one of 8 gives 9, because he came by the kiosk an hour before the
    // core noticed him.
    expect(sent).toEqual([[CAME - HOUR, CAME + stay, stay / HOUR + 1]]);
    expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkout_update' }]);
    expect(await unresolved()).toEqual([]);
  },
);

// The lost visit can be rebuilt from its departure, but the ledger shows another visit open at the
// next site. The row waits until that one is gone.
test('a visit that went with a damaged ledger waits while the worker is at the next site by the kiosk', async () => {
  const { phone } = current;
  const engine = createEngine();
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 4 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  await loseLedger();
  goTo(phone, FAR_AWAY, CAME + 5 * HOUR);
  const serverEntryId = await comeByKiosk(CAME + 5 * HOUR, SITE_B);
  await engine.materializeAttendanceCoreOutboxToLocal();
  // With the mirrored visit taken away nothing stands in the way; the time that passes next makes
  // the waiting row due again.
  await offlineV2Store.removeMirroredVisit({ companyId: WORKER.companyId, serverEntryId });
  phone.passUntil(CAME + 6 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkin_create,checkout_update' }]);
});

// Each open visit here is at least 18 hours old at CAME + 23 h, so it is interrupted and gives
// way. The one that came by the kiosk at CAME - 3 h has an official end instead, and is closed
// with it, so five hours are enough there.
test.each<[string, Parameters<typeof comeByKiosk>, object | null]>([
  ['was forgotten the day before', [CAME - 24 * HOUR], null],
  ['at the next site is forgotten', [CAME + 5 * HOUR, SITE_B], null],
  ['of the phone itself has lost its end', [CAME - 3 * HOUR, SITE_A, 'mobile'], null],
  ['had ended before the worker came back', [CAME - 3 * HOUR], { checkOut: CAME - HOUR, hoursWorked: 2 }],
])('a visit that went with a damaged ledger does not wait for good when one that %s', async (_, other, end) => {
  const { phone } = current;
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 4 * HOUR);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  await loseLedger();
  const serverEntryId = await comeByKiosk(...other);
  if (end) await copyOfficialEntry(serverEntryId, { checkIn: other[0], ...end });
  goTo(phone, FAR_AWAY, CAME + (end ? 5 : 23) * HOUR);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  const visits = await visitsInLedger();
  expect(visits.find(({ checkIn }) => checkIn !== other[0])).toMatchObject({
    state: 'closed',
    operations: 'checkin_create,checkout_update',
  });
  expect(visits.find(({ checkIn }) => checkIn === other[0])).toMatchObject({ state: end ? 'closed' : 'interrupted' });
});

// The departure belongs to the visit that began at CAME. Closing the mirrored one from CAME - 3 h
// with it would also pay the time between the two visits.
test('whose ledger was lost when he had come back is not paid for his absence', async () => {
  const { phone } = current;
  const engine = createEngine();
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 4 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  await loseLedger();
  // The office has heard of his first visit only, and not of its end.
  const serverEntryId = await comeByKiosk(CAME - 3 * HOUR, SITE_A, 'mobile');
  goTo(phone, FAR_AWAY, CAME + 5 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  // Nothing has touched the mirrored visit: it has no end and no operation, and the departure
  // still waits. It is recorded as a visit of its own once the mirrored one is taken away.
  expect(await visitsInLedger()).toMatchObject([{ checkOut: null, operations: null }]);
  await offlineV2Store.removeMirroredVisit({ companyId: WORKER.companyId, serverEntryId });
  phone.passUntil(CAME + 6 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkin_create,checkout_update' }]);
});

/** The worker ends the visit that his phone shows, by hand and without the core. */
async function leaveByHand(checkOutTs: number): Promise<void> {
  // A visit must be open in the ledger, which the callers see to by coming by the kiosk first.
  const visit = (await offlineV2Store.getOpenEntryForWorker(WORKER.companyId, WORKER.workerId))!;
  const operation = { operationId: 'by-hand', idempotencyKey: 'by-hand', checkOutTs };
  const hoursWorked = (checkOutTs - visit.checkInTs) / HOUR;
  // The offset goes along with the operation, because the time given is that of the phone's clock
  // at this moment.
  const payload = { device_clock_offset_ms: serverTimeOffsetService.currentOffsetMs() };
  await offlineV2Store.commitCheckOut({ ...WORKER, ...visit, ...operation, hoursWorked, payload });
}

// His own word says CAME + 3 h, the core says CAME + 4 h or cuts the stay hours later. The earlier
// end stands, and the core's rows are settled without a second visit or a second operation.
test.each([
  ['left', FAR_AWAY, 5 * HOUR],
  ['is forgotten', SITE_A, 20 * HOUR],
])(
  'who ends a visit by the kiosk by hand before the core’s word of it arrives has one, also when the core says that he %s',
  async (_, place, until) => {
    const { phone } = current;
    const visit = { checkIn: CAME - HOUR, checkOut: CAME + 3 * HOUR };
    await comeByKiosk(visit.checkIn);
    phone.passUntil(CAME);
    goTo(phone, SITE_A, visit.checkOut);
    await leaveByHand(visit.checkOut);
    goTo(phone, SITE_A, CAME + 4 * HOUR);
    goTo(phone, place, CAME + until);
    // Three passes an hour apart give a row that was put off the chance to do harm later, when it
    // is offered again.
    for (let pass = 0; pass < 3; pass += 1) {
      await createEngine().materializeAttendanceCoreOutboxToLocal();
      phone.pass(HOUR);
    }
    expect(await unresolved()).toEqual([]);
    expect(await visitsInLedger()).toMatchObject([{ ...visit, state: 'closed', operations: 'checkout_update' }]);
  },
);

// Three clocks meet here: 5 hours behind at the arrival, 5 hours ahead when he ends the visit,
// right when he goes.
test('who ends a visit by the kiosk by hand has one, though the clock was set before and after', async () => {
  const { phone } = current;
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockImplementation(() => -phone.wallError);
  phone.wallError = -5 * HOUR;
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + HOUR);
  phone.wallError = 5 * HOUR;
  // By the true clock the visit runs from CAME - 1 h to CAME + 3 h; the phone wrote CAME + 4 h
  // and, below, CAME + 8 h. The arrival, written as CAME - 5 h, still belongs to it.
  await comeByKiosk(CAME - HOUR, SITE_A, 'kiosk', CAME + 4 * HOUR);
  goTo(phone, SITE_A, CAME + 3 * HOUR);
  await leaveByHand(CAME + 8 * HOUR);
  phone.wallError = 0;
  goTo(phone, FAR_AWAY, CAME + 4 * HOUR);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkout_update' }]);
  expect(await unresolved()).toEqual([]);
});

// He works from CAME to CAME + 2 h, which the fast clock writes as CAME + 5 h to CAME + 7 h. As
// written, that lies within the kiosk's visit from CAME + 4 h to CAME + 8 h; only the corrected
// times show two visits.
test.each<KnownBy>(['currentOffsetMs', ONLY_BY_CORE])(
  'who worked before he came by the kiosk has both, though a clock that was ahead told of it (%s)',
  async (knownBy) => {
    const { phone } = current;
    jest.spyOn(serverTimeOffsetService, knownBy).mockImplementation(() => -phone.wallError);
    phone.wallError = 5 * HOUR;
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + 2 * HOUR);
    goTo(phone, FAR_AWAY, CAME + 4 * HOUR);
    phone.wallError = 0;
    const atKiosk = { checkIn: CAME + 4 * HOUR, checkOut: CAME + 8 * HOUR };
    const serverEntryId = await comeByKiosk(atKiosk.checkIn);
    phone.passUntil(CAME + 6 * HOUR);
    await createEngine().materializeAttendanceCoreOutboxToLocal();
    // While the kiosk's visit is open, the earlier one has to wait and must not be merged into it.
    expect(await visitsInLedger()).toMatchObject([{ checkIn: atKiosk.checkIn, checkOut: null }]);
    await copyOfficialEntry(serverEntryId, { ...atKiosk, hoursWorked: 4 });
    phone.passUntil(CAME + 9 * HOUR);
    // Takes the end from the official copy written above. This frees the way for the earlier visit
    // in the pass that follows.
    await offlineV2Store.endVisitAsOfficial({ ...WORKER, recordsByHand: false });
    await createEngine().materializeAttendanceCoreOutboxToLocal();
    expect(await visitsInLedger()).toMatchObject([
      { ...atKiosk, state: 'closed' },
      { state: 'closed', operations: 'checkin_create,checkout_update' },
    ]);
    expect(await unresolved()).toEqual([]);
  },
);

// The second arrival, at CAME + 5 h, is written as CAME + 3 h. That is before the departure at
// CAME + 4 h which closed the first visit, and yet it has to open a new one.
test('who has left a visit by the kiosk and comes back has two, though the clock was set back in between', async () => {
  const { phone } = current;
  const engine = createEngine();
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
  await comeByKiosk(CAME - HOUR);
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 4 * HOUR);
  goTo(phone, FAR_AWAY, CAME + 5 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  phone.wallError = -2 * HOUR;
  goTo(phone, SITE_A, CAME + 7 * HOUR);
  phone.wallError = 0;
  goTo(phone, FAR_AWAY, CAME + 8 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([
    { checkIn: CAME - HOUR, operations: 'checkout_update' },
    { operations: 'checkin_create,checkout_update' },
  ]);
});

// With the clock 4 hours behind, the second stay, from CAME + 4 h to CAME + 7 h, is written as
// CAME to CAME + 3 h. Those are the very times that the core gave for the first stay, so equal
// times must not make it a repetition.
test('who has left a visit by the kiosk and comes back has two, though the clock is hours behind since', async () => {
  const { phone } = current;
  const engine = createEngine();
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockImplementation(() => -phone.wallError);
  await comeByKiosk(CAME - HOUR);
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 3 * HOUR);
  goTo(phone, FAR_AWAY, CAME + 4 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  phone.wallError = -4 * HOUR;
  goTo(phone, SITE_A, CAME + 7 * HOUR);
  goTo(phone, FAR_AWAY, CAME + 8 * HOUR);
  await engine.materializeAttendanceCoreOutboxToLocal();
  expect((await visitsInLedger()).map(({ operations }) => operations).sort()).toEqual([
    'checkin_create,checkout_update',
    'checkout_update',
  ]);
});

// The morning's visit has its official end at CAME - 1 h. With the clock 2 hours behind, the
// arrival at CAME is written as CAME - 2 h and seems to fall into that visit, but it must open
// another.
test.each([0, -2 * HOUR])('who left by the kiosk and came back has two visits (clock: %i)', async (wallError) => {
  const { phone } = current;
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
  const morning = { checkIn: CAME - 3 * HOUR, checkOut: CAME - HOUR };
  const serverEntryId = await comeByKiosk(morning.checkIn);
  await copyOfficialEntry(serverEntryId, { ...morning, hoursWorked: 2 });
  phone.wallError = wallError;
  work(phone);
  phone.wallError = 0;
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([
    { ...morning, state: 'closed' },
    { state: 'closed', operations: 'checkin_create,checkout_update' },
  ]);
});

// Only the interruption is queued, since the check-in is the server's own. The result must be the
// same whether the arrival was read during the shift or together with the cut.
test.each([true, false])(
  'a visit by the kiosk that nobody ends is left to the office (the application runs: %s)',
  async (isRunning) => {
    const { phone } = current;
    const engine = createEngine();
    await comeByKiosk(CAME - HOUR);
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + 8 * HOUR);
    if (isRunning) await engine.materializeAttendanceCoreOutboxToLocal();
    phone.passUntil(CAME + 20 * HOUR);
    await engine.materializeAttendanceCoreOutboxToLocal();
    expect(await visitsInLedger()).toMatchObject([{ state: 'interrupted', operations: 'session_interrupted' }]);
    expect(await unresolved()).toEqual([]);
  },
);

// The first pass wrote both rows into the ledger, but the core did not hear of it. When they come
// again they are recognised as recorded before anything asks whether another visit is open.
test('an arrival that is told again does not wait for the visit by the kiosk that came after it', async () => {
  work(current.phone);
  onBoard.replaced = { ackAttendanceOutboxResult: () => Promise.reject(new Error('The application was ended')) };
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  onBoard.replaced = {};
  await comeByKiosk(CAME + 9 * HOUR);
  current.phone.pass(HOUR);
  expect(await createEngine().materializeAttendanceCoreOutboxToLocal()).toMatchObject({ pushed: 2, errors: [] });
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed' }, { checkIn: CAME + 9 * HOUR, checkOut: null }]);
});

// The open visit is 24 hours old when he comes. It is interrupted without a check-out, so the
// office decides on its hours, and the new day is recorded in the same pass.
test('a visit by the kiosk that was forgotten the day before does not hold back the next day', async () => {
  await comeByKiosk(CAME - 24 * HOUR);
  work(current.phone);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([
    { state: 'interrupted', checkOut: null },
    { state: 'closed', operations: 'checkin_create,checkout_update' },
  ]);
  expect(await unresolved()).toEqual([]);
});

test('a night shift by the kiosk is one visit, though the core notices the worker only after midnight', async () => {
  const phone = await workingPhone([{ from: MORNING, to: MORNING + 48 * HOUR }]);
  // Both holders must point to the new phone: the tests read from one and the application talks to
  // the core through the other. The new phone is configured with a window of 48 hours, so that a
  // shift starting 16 hours after MORNING stays inside it.
  Object.assign(current, { phone });
  onBoard.phone = phone;
  const cameAt = MORNING + 16 * HOUR;
  await comeByKiosk(cameAt);
  phone.passUntil(cameAt + 3 * HOUR);
  goTo(phone, SITE_A, cameAt + 8 * HOUR);
  goTo(phone, FAR_AWAY, cameAt + 9 * HOUR);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([{ checkIn: cameAt, state: 'closed', operations: 'checkout_update' }]);
  expect(await unresolved()).toEqual([]);
});

// Plays two short visits under failures drawn from a seed, then lets an undisturbed engine finish.
// A run that fails can be repeated by its number.
describe('whatever goes wrong on the way', () => {
  /** The same numbers for the same seed. */
  function chancesOf(seed: number) {
    let state = seed;
    const next = () => {
      // Math.imul and the unsigned shift keep the state within 32 bits, so the result is at least
      // 0 and below 1. Seed 1 first gives about 0.236: oneIn(3) is true for it, oneIn(6) is not.
      state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
      return state / 2 ** 32;
    };
    return {
      oneIn: (count: number) => next() < 1 / count,
      anyOf: <T>(list: T[]) => list[Math.floor(next() * list.length)]!,
    };
  }

  // Failures of this kind say nothing against the row. The lock is retried after 5 seconds, the
  // others after an hour, and none may lead to a row being given up.
  const STORE_FAILURES = [
    () => new Error('Atomic transaction failed [offline_v2_commit_checkin]: SQLITE_BUSY: database is locked'),
    () => new Error('database or disk is full'),
    () => new OfflineV2StorageFullError(new Error('disk is full')),
    () => new Error('SQLITE_IOERR: disk I/O error'),
  ];

  type Asynchronous = (...args: unknown[]) => Promise<unknown>;

  /** Members fail before they do their work or after it, so that nobody knows whether it was done. */
  function unreliable<T extends object>(real: T, chances: ReturnType<typeof chancesOf>, failures: (() => Error)[]): T {
    return new Proxy(real, {
      get(target, name) {
        const member: unknown = Reflect.get(target, name);
        if (typeof member !== 'function') return member;
        return async (...args: unknown[]) => {
          // A call fails before its work with a chance of 1 in 12 and after it with the same
          // chance of the rest, together 23 in 144 or about 16 percent. The second kind matters
          // most: the work is done, but the caller has to assume that it is not.
          if (chances.oneIn(12)) throw chances.anyOf(failures)();
          // Called on the real object, so calls that it makes to its own members are not disturbed
          // a second time.
          const answer = await (member as Asynchronous).apply(target, args);
          if (chances.oneIn(12)) throw chances.anyOf(failures)();
          return answer;
        };
      },
    });
  }

  function disturb(engine: OfflineSyncService, seed: number) {
    const chances = chancesOf(seed);
    const store = unreliable(offlineV2Store, chances, STORE_FAILURES);
    Object.defineProperty(engine, 'offlineV2Store', { get: () => store, configurable: true });

    const core = unreliable(current.phone.module, chances, [() => new Error('bridge_gone')]);
    const failedForGood: unknown[] = [];
    // Only the members named here are made to fail. The others answer as usual, among them the
    // list of unresolved rows, by which a refused acknowledgement is checked.
    onBoard.replaced = {
      listPendingAttendanceOutbox: core.listPendingAttendanceOutbox,
      getUiProjection: core.getUiProjection,
      resolveCloseGuard: core.resolveCloseGuard,
      async claimPendingAttendanceOutbox(request: never) {
        const claim = await core.claimPendingAttendanceOutbox!(request);
        // The worker changes between the claim and the recording, which is the moment at which a
        // row could be written down for the wrong person.
        if (chances.oneIn(8)) signIn(DAN);
        return claim;
      },
      async ackAttendanceOutboxResult(ack: { status: string }) {
        // Kept before the acknowledgement can be refused or lost, so that a wrong verdict is
        // noticed even when the core does not hear of it.
        if (ack.status === 'failed') failedForGood.push(ack);
        if (chances.oneIn(8)) return { acked: false, reason: 'native_ack_not_applied' };
        return await core.ackAttendanceOutboxResult(ack as never);
      },
    };
    return { chances, failedForGood };
  }

  test.each(Array.from({ length: 20 }, (_, index) => index + 1))('each visit is recorded once (%i)', async (seed) => {
    const { phone } = current;
    const engine = createEngine();
    const { chances, failedForGood } = disturb(engine, seed);
    // With a worker named, or without one, the pass must come to the same visits. The start's
    // recovery is not to put it off.
    const options = { workerId: chances.oneIn(3) ? 'ana' : null, deferToStartupRecovery: false };
    const act = async () => {
      signIn(chances.oneIn(6) ? DAN : undefined);
      // A pass may break off at any of the planned failures. What counts is the state of the
      // ledger at the end, so the error itself is dropped.
      await engine.pushAttendanceCoreOutbox(25, options).catch(() => undefined);
      if (chances.oneIn(3)) await sessionAuthorityResolver.resolve({ workerId: 'ana' }).catch(() => undefined);
    };

    // Gathers the times as the core wrote them, before a pass can settle their rows. A set keeps
    // the order of insertion, so it ends as arrival, departure, arrival, departure, the order in
    // which the visits are compared.
    const times = new Set<unknown>();
    phone.passUntil(CAME);
    for (const [place, hours] of [
      [SITE_A, 3],
      [FAR_AWAY, 1],
      [SITE_B, 3],
      [FAR_AWAY, 1],
    ] as const) {
      const until = phone.now + hours * HOUR;
      // Ten minutes at the place let the core notice the change. After that a pass runs every 30
      // minutes: six passes for a stay of 3 hours, two for an hour away.
      goTo(phone, place, phone.now + 10 * MINUTE);
      while (phone.now < until) {
        for (const { payload } of await unresolved()) times.add(payload.checkOutTs ?? payload.checkInTs);
        await act();
        phone.pass(30 * MINUTE);
      }
    }

    onBoard.replaced = {};
    signIn();
    const calm = createEngine();
    for (let pass = 0; pass < 6; pass += 1) {
      await calm.pushAttendanceCoreOutbox();
      // The longest delay for a retry is an hour, so one millisecond more makes any waiting row
      // due in the next pass.
      phone.pass(HOUR + 1);
    }
    const visits = await visitsInLedger();
    // Equal lists mean that no time was lost, doubled or moved, and that the two visits did not
    // run into each other.
    expect(visits.flatMap(({ checkIn, checkOut }) => [checkIn, checkOut])).toEqual([...times]);
    expect(failedForGood).toEqual([]);
    expect(await unresolved()).toEqual([]);
    expect(
      visits.map(({ workerId, projectId, state, operations }) => [workerId, projectId, state, operations]),
    ).toEqual([
      ['ana', 'p-a', 'closed', 'checkin_create,checkout_update'],
      ['ana', 'p-b', 'closed', 'checkin_create,checkout_update'],
    ]);
  });
});

/**
 * What a test changes in the row that the application is given, and whether the answer gets
 * through.
 */
interface Offer {
  row?: object;
  payload?: object;
  /** The core does not hear what became of the row. */
  isAckLost?: boolean;
}

/** One pass over the first row of the core, changed before the application sees it. */
async function offer({ row, payload, isAckLost }: Offer = {}, options: Partial<MaterializationOptions> = {}) {
  const { module } = current.phone;
  const acks: NativeOutboxAck[] = [];
  onBoard.replaced = {
    async listPendingAttendanceOutbox() {
      const [first] = await module.listPendingAttendanceOutbox(1);
      // The payload is merged last and from the core's first row, so a payload that comes within
      // row is overridden. A test that offers a different row has to give its payload separately.
      return first ? [{ ...first, ...row, payload: { ...first.payload, ...payload } }] : [];
    },
    async ackAttendanceOutboxResult(ack: NativeOutboxAck) {
      // Noted before the loss, so a test can see an answer that the core did not get.
      acks.push(ack);
      if (isAckLost) throw new Error('bridge_gone');
      return await module.ackAttendanceOutboxResult(ack);
    },
  };
  const engine = createEngine();
  const result = await engine.pushAttendanceCoreOutbox(1, { deferToStartupRecovery: false, ...options });
  return { ...result, rowResult: result.rowResults[0], acks };
}

/**
 * Neither the row nor its payload names a company, so it can only come from the session that is
 * signed in.
 */
const UNSTAMPED = { row: { companyId: null }, payload: { companyId: null } };
const SIGNED_IN_AGAIN = { ...WORKER, sessionGeneration: 9 };

// Here the row contradicts itself or lacks what a visit needs, and no later sign-in can mend that.
// A site name of blanks counts as none.
test.each<[string, Offer, string]>([
  ['is of no known kind', { payload: { kind: 'x' } }, 'unsupported_native_outbox_payload'],
  ['names no site', { payload: { projectName: '', siteName: ' ' } }, 'native_outbox_missing_identity_fields'],
  ['contradicts its worker', { row: { workerId: 'dan' } }, 'native_outbox_worker_scope_mismatch'],
  ['contradicts its company', { row: { companyId: 'x' } }, 'native_outbox_company_scope_mismatch'],
  ['contradicts its sign-in', { row: { sessionGeneration: 2 } }, 'native_outbox_session_generation_mismatch'],
])('a row that %s can never be recorded', async (_, change, code) => {
  work(current.phone);
  const { errors, rowResult, acks } = await offer(change);
  expect(rowResult).toMatchObject({ pushed: false, errorCode: code, classification: 'checkin_outbox_unabsorbed' });
  expect(errors).toEqual([`AttendanceCore failed ${acks[0]?.outboxId}: ${code}`]);
  expect(acks).toMatchObject([{ status: 'failed', materializationState: 'failed_terminal', errorCode: code }]);
  expect(await visitsInLedger()).toEqual([]);
});

// The codes are partly those of the test above, and by their words they would be final, as they
// begin with "native_outbox_". The difference is the cause: the present session does not fit the
// row, while the row itself is sound, so it is offered again after 5 seconds.
test.each<[string, Offer, string, () => void]>([
  ['a colleague is signed in', {}, 'native_outbox_worker_scope_mismatch', () => signIn(DAN)],
  [
    'the worker is signed in to another company',
    {},
    'native_outbox_company_scope_mismatch',
    () => signIn({ ...WORKER, companyId: 'firma-2' }),
  ],
  ['nobody is there to tell its company', UNSTAMPED, 'native_outbox_company_scope_missing', signOut],
  ['only a colleague is there to tell it', UNSTAMPED, 'native_outbox_company_scope_missing', () => signIn(DAN)],
  [
    'its company is only guessed after a new sign-in',
    UNSTAMPED,
    'native_outbox_session_generation_mismatch',
    () => signIn(SIGNED_IN_AGAIN),
  ],
])('a row waits for its owner while %s', async (_, change, code, changeOwner) => {
  work(current.phone);
  changeOwner();
  const { rowResult, acks } = await offer(change, { workerId: WORKER.workerId });
  expect(rowResult).toMatchObject({ pushed: false, errorCode: code });
  expect(acks).toMatchObject([{ status: 'retrying', errorCode: code, nextRetryAt: current.phone.now + 5000 }]);

  // Once the delay is over and the owner is back, even under a newer sign-in, the unchanged row is
  // recorded.
  current.phone.pass(5000);
  signIn(SIGNED_IN_AGAIN);
  expect((await offer()).rowResult).toMatchObject({ pushed: true, action: 'checkin' });
});

test('a damaged page elsewhere in the ledger keeps the working day waiting, and does not end it', async () => {
  const { phone } = current;
  work(phone);
  const ledger = await offlineV2SqliteClient.getDb();
  const table = 'gps_archive_close_requests_v1';
  // Pages count from 1, so the number of a page times the page size is the byte at which it ends:
  // page 10 of 4096 bytes ends at 40960, and bytes 40660 to 40759 are overwritten.
  const page = await ledger.first<{ end: number }>(
    'SELECT rootpage * (SELECT page_size FROM pragma_page_size) AS end FROM sqlite_master WHERE name = ?',
    [table],
  );
  // The log is written back into the file and the cache is emptied. Otherwise SQLite could read
  // the page from either and would not meet the damage.
  await ledger.exec('PRAGMA wal_checkpoint(TRUNCATE); PRAGMA shrink_memory');
  const whole = readFileSync(ledger.databasePath);
  // Buffer.from makes a copy, so the bytes read before stay whole for the repair below.
  writeFileSync(ledger.databasePath, Buffer.from(whole).fill(7, page!.end - 300, page!.end - 200));
  await expect(ledger.all(`SELECT * FROM ${table}`)).rejects.toMatchObject({ code: 'SQLITE_CORRUPT' });

  const { pushed } = await createEngine().pushAttendanceCoreOutbox();
  const waiting = await unresolved();
  // The connection is closed before the file is put back, so the next pass opens the repaired
  // ledger afresh and does not go on with one that has met the damage.
  await offlineV2SqliteClient.destroy();
  writeFileSync(ledger.databasePath, whole);
  expect(pushed).toBe(0);
  expect(waiting).toMatchObject([{ state: 'retrying' }, { state: 'retrying' }]);

  // A failure of the storage is retried after an hour, so less time would leave both rows waiting.
  phone.pass(HOUR);
  await createEngine().pushAttendanceCoreOutbox();
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkin_create,checkout_update' }]);
});

// Words that match no list put the row off for a minute instead of ending it. The spy fails once,
// so the pass after that minute must record the whole day, whichever half had failed.
test.each(['commitCheckIn', 'commitCheckOut'] as const)(
  'a failure of %s in unknown words loses no day',
  async (commit) => {
    work(current.phone);
    jest.spyOn(offlineV2Store, commit).mockRejectedValueOnce(new Error('NativeStatement.runAsync has been rejected'));
    await createEngine().pushAttendanceCoreOutbox();
    current.phone.pass(MINUTE);
    await createEngine().pushAttendanceCoreOutbox();
    expect(await visitsInLedger()).toMatchObject([{ state: 'closed', operations: 'checkin_create,checkout_update' }]);
  },
);

// The text leaves the application on two roads, with the answer to the core and with the errors of
// the pass. The harmless beginning has to survive, because the lock named there decides that the
// row is retried.
test('a secret in the text of a failure reaches neither the core nor the caller', async () => {
  work(current.phone);
  const failure = new Error('database is locked {"sessionToken":"s3cret"}');
  jest.spyOn(offlineV2Store, 'commitCheckIn').mockRejectedValue(failure);
  const refused = await offer();
  expect(refused.acks).toMatchObject([{ status: 'retrying' }]);
  onBoard.replaced = { listPendingAttendanceOutbox: () => Promise.reject(failure) };
  const unread = await createEngine().pushAttendanceCoreOutbox();
  expect(unread.errors).toEqual([expect.stringMatching(/^native_outbox_read_failed:database is locked/)]);
  expect(JSON.stringify([refused, unread])).not.toContain('s3cret');
});

// The departure is offered before its arrival was recorded. In the first case its visit may still
// come, so it waits. In the second the reason says that the shift was cut, which must be recorded
// as an interruption, so as a check-out it is final.
test.each<[string, object, string, string]>([
  ['has no visit yet', {}, 'retrying', 'native_checkout_waiting_for_matching_session'],
  [
    'is a cut shift',
    { reasonCode: 'max_shift_timeout' },
    'failed',
    'native_checkout_technical_stop_requires_interruption',
  ],
])('a check-out that %s', async (_, change, status, errorCode) => {
  work(current.phone);
  const [, left] = await unresolved();
  const { rowResult, acks } = await offer({ row: left, payload: { ...left!.payload, ...change } });
  expect(rowResult).toMatchObject({ action: 'checkout', pushed: false, errorCode });
  expect(acks).toMatchObject([{ outboxId: left!.outboxId, status, errorCode }]);
});

// Had the row been timed by the moment of the pass, the second offer two minutes later would have
// made another visit. The time at which the core wrote the row does not change, and so both passes
// find the same entry.
test('a check-in without its time counts from when the core wrote it, and is known again', async () => {
  work(current.phone);
  const [written] = await current.phone.module.listPendingAttendanceOutbox(1);
  const withoutTime = { payload: { checkInTs: null, dateKey: null } };
  const first = await offer({ ...withoutTime, isAckLost: true });
  expect(first.rowResult).toMatchObject({ pushed: true, linkageStatus: 'missing' });
  current.phone.pass(2 * MINUTE);
  const second = await offer(withoutTime);
  expect(second.rowResult).toMatchObject({ pushed: true, entryId: first.rowResult!.entryId });
  expect(await visitsInLedger()).toMatchObject([{ checkIn: written!.createdAt, operations: 'checkin_create' }]);
});

// The command reaches the ledger twice, as when the first answer is lost. The refusal of the
// second must count as success, or the row would wait for a visit that exists.
test('a check-in that the ledger refuses as repeated was recorded before', async () => {
  work(current.phone);
  const engine = createEngine();
  const commitTwice: typeof offlineV2Store.commitCheckIn = async (command) => {
    await offlineV2Store.commitCheckIn(command);
    return await offlineV2Store.commitCheckIn(command);
  };
  // Other members come from the real store through the prototype, and the shared store itself
  // stays unchanged for the tests that follow.
  const store = Object.assign(Object.create(offlineV2Store), { commitCheckIn: commitTwice });
  Object.defineProperty(engine, 'offlineV2Store', { get: () => store });
  const { rowResults } = await engine.pushAttendanceCoreOutbox(1);
  expect(rowResults).toMatchObject([{ pushed: true, classification: 'checkin_already_materialized' }]);
  expect(await visitsInLedger()).toMatchObject([{ checkOut: null, operations: 'checkin_create' }]);
});

// The worker has one open visit at another site, and a second one must not be opened beside it.
// The check-in is put off for 5 seconds and recorded after the first has ended.
test('a check-in waits until the visit before it is closed', async () => {
  const { phone } = current;
  work(phone);
  const checkIn = CAME - HOUR;
  const earlier = await offlineV2Store.adoptAuthoritativeLocalSession({
    ...WORKER,
    projectId: SITE_B.id,
    projectName: SITE_B.name,
    checkInTs: checkIn,
    dateKey: '2026-06-15',
  });
  const waiting = await offer();
  expect(waiting.rowResult).toMatchObject({ classification: 'checkin_waiting_previous_open' });
  expect(waiting.acks).toMatchObject([{ status: 'retrying', nextRetryAt: phone.now + 5000 }]);

  // From CAME - 60 min to CAME - 1 min are 59 minutes, about 0.98 hours.
  const operation = { operationId: 'out', idempotencyKey: 'out', checkOutTs: CAME - MINUTE, hoursWorked: 0.98 };
  await offlineV2Store.commitCheckOut({ ...WORKER, ...earlier, ...operation, projectId: SITE_B.id, payload: {} });
  phone.pass(5000);
  expect((await offer()).rowResult).toMatchObject({ pushed: true });
});

test('a shift that the core cut is interrupted in the ledger, and its hours are left open', async () => {
  const { phone } = current;
  // The window has to reach far enough for the stay to be cut by its length and not by the end of
  // the working time.
  await phone.module.configure(workerConfiguration([{ from: phone.now, to: phone.now + 30 * HOUR }]), [SITE_A]);
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 17 * HOUR);
  const { rowResults } = await createEngine().pushAttendanceCoreOutbox();
  expect(rowResults).toMatchObject([
    { action: 'checkin', pushed: true },
    { action: 'session_interrupted', pushed: true, linkageStatus: 'interrupted' },
  ]);
  expect(await visitsInLedger()).toMatchObject([
    { state: 'interrupted', checkOut: null, operations: 'checkin_create,session_interrupted' },
  ]);
  expect(await unresolved()).toEqual([]);
});

describe('nothing is claimed', () => {
  // Runs after each test of this group: both rows of the working day must still be untouched in
  // the core. For this each test starts with a whole day of work.
  afterEach(async () => expect((await unresolved()).map(({ state }) => state)).toEqual(['pending', 'pending']));

  test('while the ledger cannot be opened', async () => {
    work(current.phone);
    const engine = createEngine();
    // The ledger is tried before a row is claimed. A claim made without a ledger would only keep
    // the row from the next pass.
    const open = jest.spyOn(offlineV2SqliteClient, 'getDb').mockRejectedValue(new Error('key_unavailable'));
    const result = await engine.pushAttendanceCoreOutbox();
    expect(result).toMatchObject({ pushed: 0, errors: ['offline_v2_store_unavailable'], rowResults: [] });
    open.mockRestore();
  });

  test('in the background while the start brings the records together', async () => {
    work(current.phone);
    const engine = createEngine();
    const run = { targetFingerprint: 't', repairMode: 'standard', leaseOwner: 'scan', trigger: 'start' };
    const { run: active } = await offlineV2Store.acquireAuthorityConvergenceRun({ ...WORKER, ...run });
    // Without options the pass gives way to the recovery that is running. Nothing was moved, and
    // so the counts are not worked out again.
    const deferred = await engine.materializeAttendanceCoreOutboxToLocal();
    expect(deferred).toMatchObject({ deferred: true, deferredReason: 'deferred_to_startup_recovery', rowResults: [] });
    expect(engine.updatePendingCounts).not.toHaveBeenCalled();
    const { runId, leaseOwner } = active;
    await offlineV2Store.finishAuthorityConvergenceRun({ runId, leaseOwner, status: 'abandoned', outcome: 'stalled' });
    expect(await engine.getBlockingStartupConvergenceRun()).toBeNull();
  });

  // A row that is not due yet is part of normal work and is passed over in silence; another
  // refusal is reported. The number is 0 or 1, so the same expectation covers the empty lists.
  test.each([
    ['retry_not_ready', 0],
    ['attendance_core_claim_unavailable', 1],
  ])('when the core refuses with "%s"', async (reason, reported) => {
    work(current.phone);
    onBoard.replaced = { claimPendingAttendanceOutbox: async () => ({ claimed: false, reason }) };
    const { errors, rowResults } = await createEngine().pushAttendanceCoreOutbox(1);
    expect(errors).toEqual(Array(reported).fill(expect.stringMatching(`^AttendanceCore claim failed .+: ${reason}$`)));
    expect(rowResults).toMatchObject(Array(reported).fill({ classification: 'native_claim_not_acquired' }));
  });

  // The pass starts with nobody signed in, and the colleague arrives while the list is being read.
  // The rows are not his, so they are left alone without an error.
  test('of one worker when another signs in while the rows are listed', async () => {
    work(current.phone);
    signOut();
    onBoard.replaced = {
      listPendingAttendanceOutbox(limit: number) {
        signIn(DAN);
        return current.phone.module.listPendingAttendanceOutbox(limit);
      },
    };
    expect(await createEngine().pushAttendanceCoreOutbox()).toMatchObject({ errors: [], rowResults: [] });
  });

  // Two workers have rows, and no session says whose turn it is. Taking one at random could record
  // attendance in the wrong scope, so the pass is put off as a whole.
  test('for several workers while it is not known who is meant', async () => {
    work(current.phone);
    signOut();
    const rows = await current.phone.module.listPendingAttendanceOutbox(2);
    const [mine, theirs] = rows.map((row, index) => ({ ...row, payload: { ...row.payload, workerId: `w${index}` } }));
    onBoard.replaced = { listPendingAttendanceOutbox: async () => [mine, theirs] };
    const engine = createEngine();
    expect(await engine.pushAttendanceCoreOutbox()).toMatchObject({
      deferred: true,
      deferredReason: 'deferred_multi_worker_native_materialization_requires_auth',
      errors: ['multi_worker_native_materialization_requires_auth_scope'],
    });
    // A pointer, or the only open visit, tells.
    const pointer = { workerId: 'w5', projectId: 'p', projectName: 'P', checkInTime: CAME, date: '2026-06-15' };
    // The pointer settles who is meant. Neither row belongs to w5, so the pass is no longer
    // deferred, but it still has nothing to do.
    await activeSessionPointer.write(pointer);
    expect(await engine.deriveStartupConvergenceWorkerId()).toBe('w5');
    expect(await engine.pushAttendanceCoreOutbox()).toMatchObject({ deferred: false, errors: [], rowResults: [] });
  });
});

test('the rows of colleagues do not keep the worker’s own from being reached', async () => {
  const { phone } = current;
  work(phone);
  const own = await phone.module.listPendingAttendanceOutbox(2);
  const theirs = Array.from({ length: 30 }, (_, index) => ({
    ...own[0]!,
    outboxId: `dan-${index}`,
    workerId: 'dan',
    payload: { ...own[0]!.payload, workerId: 'dan' },
  }));
  // The list is cut to the number asked for. With thirty rows of a colleague in front, the
  // worker's two are reached only by asking for 32 or more.
  onBoard.replaced = { listPendingAttendanceOutbox: async (limit: number) => [...theirs, ...own].slice(0, limit) };
  expect(await createEngine().pushAttendanceCoreOutbox()).toMatchObject({ pushed: 2, errors: [] });
});

test('rows that wait do not hide the check-out that they wait for', async () => {
  const { phone } = current;
  work(phone);
  await createEngine().pushAttendanceCoreOutbox(1);
  const [checkOut] = await phone.module.listPendingAttendanceOutbox(1);
  // Thirty copies of the departure that are already being retried stand before the real one, and
  // the core does not know their ids. The pass has to look past them to the row that can close the
  // visit.
  const waiting = Array.from({ length: 30 }, (_, n) => ({ ...checkOut!, outboxId: `later-${n}`, state: 'retrying' }));
  onBoard.replaced = { listPendingAttendanceOutbox: async (limit: number) => [...waiting, checkOut].slice(0, limit) };
  await createEngine().pushAttendanceCoreOutbox();
  expect(await visitsInLedger()).toMatchObject([{ state: 'closed' }]);
});

test('passes take turns, and say how many are outstanding', async () => {
  const engine = createEngine();
  const seen: unknown[] = [];
  const pass = (name: string) => async () => {
    seen.push([name, engine.nativeAttendanceMaterializationPending]);
    // Gives the second pass a chance to begin too early. If the passes overlapped, its entry would
    // stand before the end of the first.
    await new Promise((resume) => setImmediate(resume));
    seen.push(name);
    if (name === 'first') throw new Error(name);
  };
  const runs = ['first', 'second'].map((name) => engine.runNativeAttendanceMaterializationExclusive(pass(name)));
  await Promise.allSettled(runs);
  // The number counts the pass that runs and those that wait: 2 and then 1. The first one fails,
  // and still the second gets its turn and the count returns to 0.
  expect(seen).toEqual([['first', 2], 'first', ['second', 1], 'second']);
  expect(engine.nativeAttendanceMaterializationPending).toBe(0);
});

// The core's list does not hold the row "gone", so the first refusal counts as settled. The second
// fails because only "done" may be settled in this way, the third because its reason says nothing
// of a row that is absent.
test.each<[string, object, object | string]>([
  ['outbox_already_absent', {}, { acked: true, alreadySettled: true }],
  ['outbox_already_absent', { status: 'retrying' }, 'native_ack_not_applied:outbox_already_absent'],
  ['owner_changed', {}, 'native_ack_not_applied:owner_changed'],
])('an acknowledgement refused with "%s" (%j)', async (reason, change, expected) => {
  onBoard.replaced = { ackAttendanceOutboxResult: async () => ({ acked: false, reason }) };
  const answer = createEngine().ackNativeAttendanceOutboxResult({ outboxId: 'gone', status: 'done', ...change });
  if (typeof expected === 'string') await expect(answer).rejects.toThrow(expected);
  else expect(await answer).toMatchObject(expected);
});

// The core saw a stay of five minutes, from CAME on, and the kiosk checks him in at CAME + 12 min.
// The departure at CAME + 5 min is older than that visit and must not end it, even if the arrival
// had been tied to it.
test.each([true, false])(
  'who had gone again before he came by the kiosk is still there (the arrival was read before: %s)',
  async (isArrivalRead) => {
    const { phone } = current;
    phone.passUntil(CAME);
    goTo(phone, SITE_A, CAME + 5 * MINUTE);
    const engine = createEngine();
    const checkIn = CAME + 12 * MINUTE;
    if (isArrivalRead) {
      await comeByKiosk(checkIn);
      await engine.materializeAttendanceCoreOutboxToLocal();
    }
    goTo(phone, FAR_AWAY, checkIn);
    if (!isArrivalRead) await comeByKiosk(checkIn);
    await engine.materializeAttendanceCoreOutboxToLocal();
    await engine.materializeAttendanceCoreOutboxToLocal();
    expect(await visitsInLedger()).toMatchObject([{ checkIn, checkOut: null }]);
    expect(await unresolved()).toEqual([]);
  },
);

// Unlike before, the phone has made a visit of its own from the arrival, and the departure belongs
// to that one.
test('who had gone before he came by the kiosk ends the visit that his phone had recorded before', async () => {
  const { phone } = current;
  phone.passUntil(CAME);
  goTo(phone, SITE_A, CAME + 5 * MINUTE);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  // For a moment his clock was a day ahead.
  const visit = await offlineV2Store.getOpenEntryForWorker(WORKER.companyId, WORKER.workerId);
  // An end 24 hours after the arrival is past the longest shift, so the visit is interrupted. The
  // true departure then still closes it, and leaves the kiosk's visit open.
  await interruptForgottenVisit(offlineV2Store, visit!, CAME + 24 * HOUR);
  const checkIn = CAME + 12 * MINUTE;
  await comeByKiosk(checkIn);
  goTo(phone, FAR_AWAY, checkIn);
  await createEngine().materializeAttendanceCoreOutboxToLocal();
  expect(await visitsInLedger()).toMatchObject([
    { state: 'closed', operations: 'checkin_create,session_interrupted,checkout_update' },
    { checkIn, checkOut: null },
  ]);
  expect(await unresolved()).toEqual([]);
});
