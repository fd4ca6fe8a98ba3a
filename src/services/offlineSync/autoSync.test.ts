/*
 * Drives the timer of automatic synchronisation with a fake clock and counts how often the
 * engine's sync is called in each period. The sync itself is replaced by a mock, so only the
 * decision to run is tested. A fixed device id keeps the added delay constant, which makes the
 * period exact.
 */
import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import { OfflineSyncService } from './offlineSyncService';
import { replaceOfflineSyncPartners } from './partners';

const SECOND = 1000;
/** 30 seconds, and what the phone "abc" adds to them. */
const PERIOD = 32_875;

let engine: OfflineSyncService;
let configured: unknown;
const sync = jest.fn(async () => undefined);

beforeEach(() => {
  jest.useFakeTimers({ now: Date.UTC(2026, 5, 15) });
  jest.spyOn(deviceIdentityService, 'getCachedDeviceId').mockReturnValue('abc');
  // Read anew at each call, so a test can still change it before starting the engine.
  configured = 30 * SECOND;
  replaceOfflineSyncPartners({ mobileConfigService: { getConfigValue: () => configured } });
  sync.mockClear();
  engine = Object.assign(new OfflineSyncService(), { sync });
  engine.status.isOnline = true;
});
afterEach(() => {
  engine.stopAutoSync();
  jest.useRealTimers();
  jest.restoreAllMocks();
});

/** How many syncs each of the next periods brings. */
function syncsIn(periods: number, ms = PERIOD): number[] {
  return Array.from({ length: periods }, () => {
    sync.mockClear();
    jest.advanceTimersByTime(ms);
    return sync.mock.calls.length;
  });
}

// The first turn syncs. The next three come 32.875, 65.75 and 98.625 seconds later, all under two
// minutes, and the fourth at 131.5 seconds syncs again.
test('a phone with nothing to send synchronises every two minutes at most, one with attendance at every turn', () => {
  engine.startAutoSync();
  expect(syncsIn(6)).toEqual([1, 0, 0, 0, 1, 0]);
  engine.status.criticalPendingCount = 1;
  expect(syncsIn(3)).toEqual([1, 1, 1]);
  engine.status.isOnline = false;
  expect(syncsIn(1)).toEqual([0]);
  engine.stopAutoSync();
  engine.status.isOnline = true;
  expect(syncsIn(2)).toEqual([0, 0]);
});

test.each([
  ['an interval of its own has no idle pause', () => engine.startAutoSync(60 * SECOND), [1, 1, 1]],
  ['a configured interval of 0 means five minutes', () => engine.startAutoSync(), [0, 0, 0, 0, 1]],
])('%s', (_, start, expected) => {
  // Zero is no usable interval, and without a device id the turns fall on whole minutes, so the
  // five-minute fallback shows in the fifth.
  configured = 0;
  jest.mocked(deviceIdentityService.getCachedDeviceId).mockReturnValue(null);
  start();
  expect(syncsIn(expected.length, 60 * SECOND)).toEqual(expected);
});

test('a clock that was set back stops nothing', () => {
  engine.startAutoSync();
  expect(syncsIn(1)).toEqual([1]);
  jest.setSystemTime(Date.UTC(2026, 5, 14));
  expect(syncsIn(1)).toEqual([1]);
});

// The lock is taken at the start, and the fourth turn, at 131.5 seconds, is the first to find it
// stale.
test('a pass that hangs is replaced by the turn after its two minutes', () => {
  engine.startAutoSync();
  engine.takeSyncLock();
  expect(syncsIn(4)).toEqual([0, 0, 0, 1]);
});
