/*
 * Checks the gate that lets a photo or recording leave the phone only after the worker's
 * attendance. The engine is real, but its sync is a mock and the places where attendance waits are
 * read from plain variables that a test fills before it asks. A first table covers work that calls
 * for a sync or does not, a second one the states in which the gate refuses without trying one.
 * Everything is rebuilt before each test, because the cases change the engine, the session and the
 * stores in place.
 */
import { type NetworkState, network } from '#platform/network';
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { useAuthStore } from '@/store/authStore';
import { OfflineSyncService } from './offlineSyncService';
import { replaceOfflineSyncPartners } from './partners';

const OWNER = { companyId: 'firma-1', workerId: 'ana', sessionGeneration: 3 };
const ONLINE: NetworkState = { isConnected: true, isInternetReachable: null, type: 'wifi' };
const OFFLINE: NetworkState = { isConnected: false, isInternetReachable: false, type: 'none' };

/** What waits on the phone, place by place. */
let waiting: { native: unknown[]; processing: number; ready: object[]; legacy: Partial<SyncQueueItem>[] };
/**
 * Kept apart from the other places, since such rows are judged by their number of tries and do not
 * lead to a sync.
 */
let retrying: { retryCount: number }[];
let engine: OfflineSyncService;
const sync = jest.fn();

beforeAll(sessionStoreStarted);
beforeEach(() => {
  signIn(OWNER);
  useAuthStore.setState({ needsReLogin: false, upgradeRequired: false });
  waiting = { native: [], processing: 0, ready: [], legacy: [] };
  retrying = [];
  // The answer is read from the variable at the time of the call, so a case can replace the whole
  // list after this set-up, even by null.
  jest
    .spyOn(attendanceCoreModule, 'listPendingAttendanceOutbox')
    .mockImplementation(async () => waiting.native as never);
  jest.spyOn(network, 'fetch').mockResolvedValue(ONLINE);
  replaceOfflineSyncPartners({ offlineDb: { getSyncQueueDebug: async () => waiting.legacy } as never });
  engine = new OfflineSyncService();
  // Set by hand, as the gate refuses an engine that has not started.
  engine.initialized = true;
  const store = {
    getOutboxCountsForWorker: async () => ({ processing: waiting.processing }),
    listReadyOutboxForWorker: async () => waiting.ready,
    listWaitingOutboxForWorker: async () => retrying,
  };
  Object.defineProperty(engine, 'offlineV2Store', { get: () => store });
  sync.mockReset().mockResolvedValue(undefined);
  Object.assign(engine, { sync });
});
afterEach(() => jest.restoreAllMocks());

/**
 * The row belongs to a colleague, but its reason says that it was made at a kiosk. Such a row
 * leaves with a manager who is signed in, and so his photo has to wait for it, while a plain
 * worker's does not.
 */
const AT_KIOSK = { workerId: 'dan', payload: { companyId: OWNER.companyId, reasonCode: 'kiosk_checkin' } };
const signInAs = (role: string) => useAuthStore.setState({ user: { ...useAuthStore.getState().user!, role } as never });

const row = (table_name: string, worker_id: string) => ({
  table_name,
  status: 'failed' as const,
  data: JSON.stringify({ worker_id, company_id: OWNER.companyId }),
});

// The flag says whether the place holds work that goes before the photo. A colleague's attendance
// and telemetry do not count, because waiting for them would hold the photo back for rows that
// this sync would not send.
test.each<[string, () => unknown, boolean]>([
  ['attendance in the native core', () => waiting.native.push({}), true],
  ['attendance of a colleague in the native core', () => waiting.native.push({ workerId: 'dan' }), false],
  ['own attendance behind a colleague’s', () => waiting.native.push({ workerId: 'dan' }, { workerId: 'ana' }), true],
  ['attendance of a colleague at the kiosk, for a worker', () => waiting.native.push(AT_KIOSK), false],
  [
    'attendance of a colleague at the kiosk, for the manager who sends it',
    () => {
      waiting.native.push(AT_KIOSK);
      signInAs('manager');
    },
    true,
  ],
  ['attendance on its way', () => Object.assign(waiting, { processing: 1 }), true],
  ['attendance in the ledger', () => waiting.ready.push({}), true],
  ['attendance in the older queue', () => waiting.legacy.push(row('time_entries', 'ana')), true],
  ['attendance of somebody else', () => waiting.legacy.push(row('time_entries', 'dan')), false],
  ['telemetry', () => waiting.legacy.push(row('device_telemetry', 'ana')), false],
])('whether a photo waits for %s', async (_, put, expected) => {
  put();
  // The mocked sync sends nothing at first, so the work is still there on the second look and the
  // answer is no. Where nothing waited, the answer is yes without a sync.
  expect(await engine.prepareForMediaUpload(OWNER)).toBe(!expected);
  expect(sync).toHaveBeenCalledTimes(expected ? 1 : 0);

  // From here a sync empties the places, and the same question is answered with yes: the gate
  // looks again after its sync instead of trusting the first look.
  sync.mockImplementation(async () => Object.assign(waiting, { native: [], processing: 0, ready: [], legacy: [] }));
  expect(await engine.prepareForMediaUpload(OWNER)).toBe(true);
});

// Two kinds of refusal stand here: the engine or the session is not ready, or a store gives an
// answer that cannot be believed. An unreadable list or a count of NaN has to stop the photo,
// since it could hide attendance. A row with 9 tries still has one to come, so it stops the photo
// too.
test.each<[string, () => unknown]>([
  ['before the engine has started', () => Object.assign(engine, { initialized: false })],
  ['during a sync', () => engine.takeSyncLock()],
  ['while the worker checks in', () => engine.timeEntryMutex.acquire()],
  ['while native attendance is recorded', () => Object.assign(engine, { nativeAttendanceMaterializationPending: 1 })],
  ['while attendance waits for its next try', () => retrying.push({ retryCount: 9 })],
  ['before the worker has signed in again', () => useAuthStore.setState({ needsReLogin: true })],
  ['after another sign-in', () => useAuthStore.setState({ sessionGeneration: 4 })],
  ['without a network', () => jest.mocked(network.fetch).mockResolvedValue(OFFLINE)],
  ['when a store cannot be read', () => Object.assign(waiting, { native: null })],
  ['when the ledger’s count makes no sense', () => Object.assign(waiting, { processing: Number.NaN })],
  ['when the ledger answers no list', () => Object.assign(waiting, { ready: {} })],
])('nothing is uploaded %s', async (_, prepare) => {
  prepare();
  expect(await engine.prepareForMediaUpload(OWNER)).toBe(false);
  expect(sync).not.toHaveBeenCalled();
});

// The tenth try is the border: at 9 the row still holds the photo back, at 10 it is left to people
// and may wait for good.
test('attendance that the server goes on refusing does not hold a photo back for ever', async () => {
  retrying.push({ retryCount: 10 });
  expect(await engine.prepareForMediaUpload(OWNER)).toBe(true);
});
