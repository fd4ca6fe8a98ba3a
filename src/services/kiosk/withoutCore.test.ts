/*
 * Plays a worker's PINs against a kiosk that was killed or whose clock was wrong, and compares its
 * answers with the visits in the ledger. `now` is the true time, moved by `typePin`; `aheadMs` is
 * the clock's error, set by the tests. A kill puts back the kiosk's own notes and starts a new
 * service, so that the ledger knows of a step the kiosk has not heard of.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, MORNING, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { visitsInLedger } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService, replaceOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { KioskService } from './kioskService';
import { NFCService } from './nfcService';

const PIN = '0471';
const CAME = MORNING + HOUR;

let now: number;
/** How far the kiosk's clock is ahead. */
let aheadMs: number;
let kiosk: KioskService;

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  now = CAME;
  aheadMs = 0;
  jest.spyOn(clock, 'now').mockImplementation(() => now + aheadMs);
  // Runs against the clock's error: ten hours ahead gives an offset of minus ten, and clock plus
  // offset is `now` again.
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockImplementation(() => -aheadMs);
  signIn(WORKER);
  replaceOfflineSyncPartners({ offlineDb });
  await offlineV2Store.clearAllData();
  await keyValue.multiRemove(await keyValue.getAllKeys());
  await start();
  await kiosk.setProject(SITE_A.id, SITE_A.name);
  await kiosk.registerPin('dan', 'Dan', PIN);
});
afterEach(() => jest.restoreAllMocks());
afterAll(() => offlineV2SqliteClient.destroy());

async function start() {
  // What the process knew is gone, too.
  offlineSyncService.lastCheckInTimeByActor.clear();
  kiosk = new KioskService(new NFCService());
  await kiosk.initialize();
}

/**
 * Hours count from CAME, not from the PIN before, and `now` stays where this puts it.
 */
function typePin(hoursAfterArrival: number) {
  now = CAME + hoursAfterArrival * HOUR;
  return kiosk.authenticateWithPin('dan', PIN);
}

/** The ledger has what he came for, and the process dies before the kiosk has noted it. */
async function typePinAndKill(hoursAfterArrival: number) {
  const keys = ['@kiosk_active_sessions', '@kiosk_activity_log'];
  // Read before the PIN, so that writing them back takes the step from the kiosk and leaves it in
  // the ledger.
  const noted = await Promise.all(keys.map((key) => keyValue.getItem(key)));
  expect(await typePin(hoursAfterArrival)).toMatchObject({ success: true });
  for (const [index, key] of keys.entries()) await keyValue.setItem(key, noted[index] ?? '[]');
  await start();
}

test('who came to a kiosk that was killed leaves by his evening PIN', async () => {
  await typePinAndKill(0);
  // With no session noted the PIN is taken for an arrival, but the check-in that comes back dates
  // from CAME, and that difference raises the question.
  expect(await typePin(8)).toMatchObject({ question: { asks: 'isLeaving', since: CAME } });
  expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ isCheckOut: true, hoursWorked: 8 });
  expect(await visitsInLedger()).toMatchObject([{ checkIn: CAME, checkOut: CAME + 8 * HOUR }]);
});

test('who came to a kiosk that was killed comes to another site by his PIN there', async () => {
  await typePinAndKill(0);
  await kiosk.setProject(SITE_B.id, SITE_B.name);
  expect(await typePin(2)).toMatchObject({ success: true, isCheckOut: false });
  // The hours run from the arrival at the second site: 8 - 2 = 6.
  expect(await typePin(8)).toMatchObject({ isCheckOut: true, hoursWorked: 6 });
  expect(await visitsInLedger()).toMatchObject([{ state: 'interrupted' }, { checkIn: CAME + 2 * HOUR }]);
});

test('who came to a kiosk that was killed, and forgot to leave, comes by his next PIN', async () => {
  await typePinAndKill(0);
  expect(await typePin(24)).toMatchObject({ success: true, isCheckOut: false });
  expect(await visitsInLedger()).toMatchObject([{ state: 'interrupted' }, { checkIn: now, checkOut: null }]);
});

test.each([
  [15, { success: false, question: { asks: 'isBack', since: CAME + 8 * HOUR } }],
  [24, { success: true, isCheckOut: false }],
])('who left by a kiosk that was killed does not leave again %d hours after he came', async (hours, answer) => {
  await typePin(0);
  await typePinAndKill(8);
  // `toEqual` also rules out a question after 24 hours, where he is simply checked in. After 15
  // the visit does not yet count as forgotten, so he is asked.
  expect(await typePin(hours)).toEqual({ ...answer, worker: { id: 'dan', name: 'Dan' } });
  if (!answer.success) expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ success: true });
  expect((await visitsInLedger())[0]).toMatchObject({ checkIn: CAME, checkOut: CAME + 8 * HOUR });
});

test.each([
  [24, 25],
  [24, 8],
  [-24, 8],
])(
  'a visit is left to the office where the clock was %d hours ahead and is right %d hours later',
  async (ahead, hours) => {
    // The arrival is stamped CAME + ahead and the next PIN comes at CAME + hours: the stamps lie
    // 1, -16 and 32 hours apart, while 25, 8 and 8 hours have passed.
    aheadMs = ahead * HOUR;
    await typePin(0);
    aheadMs = 0;
    expect(await typePin(hours)).toMatchObject({ success: true, isCheckOut: false, isLastLeftToOffice: true });
    expect((await visitsInLedger()).map(({ state }) => state)).toContain('interrupted');
  },
);

test('a clock that was ten hours ahead when he came costs nobody an hour', async () => {
  aheadMs = 10 * HOUR;
  await typePin(0);
  aheadMs = 0;
  expect(await typePin(8)).toMatchObject({ isCheckOut: true, hoursWorked: 8 });
  // The departure is kept on the clock of the arrival: CAME + 8 on the corrected clock becomes
  // CAME + 18, and 18 - 10 gives the 8 hours. Unshifted, it would lie two hours before the
  // arrival.
  expect(await visitsInLedger()).toMatchObject([{ checkIn: CAME + 10 * HOUR, checkOut: CAME + 18 * HOUR }]);
});
