/*
 * Exercises the configuration service and its JSON parser through stored copies, changes of
 * sign-in and a clock the tests move by hand. A second service instance plays the part of a
 * restart, since only key-value storage links it to the first. Each test starts signed in as
 * `ana`, and the cases switch worker or session generation to show which stored copy may be used.
 * The last cases feed damaged text to the parser and check both the fallback and the breadcrumb it
 * leaves.
 */
import { crashReporting } from '#platform/crashReporting';
import { keyValue } from '#platform/keyValue';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { MobileConfigService, safeJsonParse } from '.';

const ana = { companyId: 'c1', workerId: 'ana', sessionGeneration: 3 };
const ion = { companyId: 'c1', workerId: 'ion', sessionGeneration: 4 };

/**
 * The mocked clock reads this variable at each call, so adding to it moves time; the new value
 * carries over into later tests.
 */
let now = 1_750_000_000_000;
beforeAll(sessionStoreStarted);
beforeEach(() => {
  jest.spyOn(Date, 'now').mockImplementation(() => now);
  signIn(ana);
});
afterEach(() => jest.restoreAllMocks());

test('settings outlive a restart, and belong to one worker alone', async () => {
  const before = new MobileConfigService();
  expect([before.getConfigValue('syncIntervalMs'), before.isStale()]).toEqual([30_000, true]);
  await before.updateFromServerResponse({ gps: { timeoutMs: 9000 } }, { syncIntervalMs: 60_000 });
  // Empty thresholds with no operational part return before anything changes, so 9000 and 60_000
  // must survive this call.
  await before.updateFromServerResponse({}, undefined);

  const service = new MobileConfigService();
  await service.initialize();
  expect(service.getGpsConfig()).toMatchObject({ timeoutMs: 9000, maxAccuracyThreshold: 50 });
  expect([service.getConfigValue('syncIntervalMs'), service.isStale()]).toEqual([60_000, false]);

  // No load follows the switch: the getters themselves notice the new owner key and fall back to
  // the defaults.
  signIn(ion);
  expect([service.getConfigValue('syncIntervalMs'), service.getGpsConfig().timeoutMs]).toEqual([30_000, 15_000]);
  await service.initialize();
  expect(service.getConfigValue('syncIntervalMs')).toBe(30_000);
  signIn(ana);
  await service.clearCache();
  await service.initialize();
  expect(service.getConfigValue('syncIntervalMs')).toBe(30_000);
});

test('a worker who signs in again while no server answers keeps the longest shift of his firm', async () => {
  const hours = (count: number) => ({ maxShiftDurationMs: count * 3_600_000 });
  await new MobileConfigService().updateFromServerResponse({}, hours(12));
  // Generations 3 and 12 now both hold a copy and 13 has none, so `ready` must take the highest
  // earlier one. They compare as numbers; as text, "3" would sort after "12" and bring back 12
  // hours.
  signIn({ ...ana, sessionGeneration: 12 });
  await new MobileConfigService().updateFromServerResponse({}, hours(24));
  signIn({ ...ana, sessionGeneration: 13 });
  const service = new MobileConfigService();
  await service.ready();
  expect(service.getOperationalConfig()).toMatchObject(hours(24));
  signIn(ion);
  await service.ready();
  expect(service.getOperationalConfig()).toMatchObject(hours(16));
});

test('what the server leaves out, or sends in a form that nobody can use, has its default', async () => {
  const service = new MobileConfigService();
  await service.updateFromServerResponse({ accident: { impactThreshold: 5 } }, { checkInCooldownMs: 9 });
  const broken = { gps: { timeoutMs: 'soon' }, lunchBreak: null };
  // Thresholds are rebuilt from the defaults, so the earlier impact threshold of 5 returns to 3.
  // The operational part is absent here, which leaves the cooldown of 9 alone.
  await service.updateFromServerResponse(broken as never);
  expect(service.getAllThresholds()).toMatchObject({
    accident: { impactThreshold: 3 },
    gps: { timeoutMs: 15_000 },
    lunchBreak: { proximityMeters: 50 },
  });
  expect(service.getConfigValue('checkInCooldownMs')).toBe(9);
});

test('newer settings are not replaced by a slow read of the older ones, nor by another worker', async () => {
  await new MobileConfigService().updateFromServerResponse({}, { maxSyncQueueSize: 1 });
  const service = new MobileConfigService();
  // Not awaited on purpose: the update must raise the revision while this read is pending, so that
  // the stored 1 is dropped in favour of 2.
  const reading = service.initialize();
  await Promise.all([reading, service.updateFromServerResponse({}, { maxSyncQueueSize: 2 })]);
  expect(service.getConfigValue('maxSyncQueueSize')).toBe(2);

  const readingForAna = service.initialize();
  // The pending read finds another owner's key when it resumes and applies nothing, leaving the
  // default of 1000.
  signIn(ion);
  await readingForAna;
  expect(service.getConfigValue('maxSyncQueueSize')).toBe(1000);
});

test('safety settings are stale ten minutes after the last answer', async () => {
  const service = new MobileConfigService();
  // The time of the last fetch is static, shared by all instances, so it is set back to zero
  // first; zero counts as not stale.
  await service.clearCache();
  expect(MobileConfigService.isSafetyCriticalStale()).toBe(false);
  await service.updateFromServerResponse({}, {});
  // Exactly 600_000 ms is still fresh; one millisecond more is stale.
  now += 600_000;
  expect(MobileConfigService.isSafetyCriticalStale()).toBe(false);
  now += 1;
  expect(MobileConfigService.isSafetyCriticalStale()).toBe(true);
  await service.clearCache();
  expect(MobileConfigService.isSafetyCriticalStale()).toBe(false);
});

test('a damaged copy leaves the defaults', async () => {
  const leave = jest.spyOn(crashReporting, 'addBreadcrumb').mockImplementation();
  // The key must match the signed-in worker and generation, or the damaged text would never be
  // read. Its outer brace is left open, so parsing fails as a whole and the interval of 1 is not
  // salvaged.
  await keyValue.setItem('@mobile_config_cache:c1:ana:3', '{"operational":{"syncIntervalMs":1}');
  const service = new MobileConfigService();
  await service.initialize();
  expect(service.getConfigValue('syncIntervalMs')).toBe(30_000);
  expect(leave).toHaveBeenCalledWith(expect.objectContaining({ message: 'mobileConfig.initialize' }));
});

// Each row pairs unparsable text with its expected preview. The 300-character token shows that
// hiding comes before the cut to 100 characters, because the field after it still appears.
test.each([
  ['{"password":"hunter2","a":1', '{"password":"[REDACTED]","a":1'],
  ['{"a":"b","x_SECRET_y": 12,"c":2', '{"a":"b","x_SECRET_y": [REDACTED],"c":2'],
  [`{"token":"${'k'.repeat(300)}","z":0`, '{"token":"[REDACTED]","z":0'],
  ['{"credentials":{"user":"u","pin":"1"}', '{"credentials":[REDACTED]'],
  ['sessionToken=abc&x=1', 'sessionToken=[REDACTED]&x=1'],
])('the secret in damaged text %# stays out of its trace', (text, inputPreview) => {
  const leave = jest.spyOn(crashReporting, 'addBreadcrumb').mockImplementation();
  expect(safeJsonParse(text, 'fallback')).toBe('fallback');
  expect(leave).toHaveBeenCalledWith({
    category: 'json.parse',
    message: 'JSON parse failed',
    level: 'warning',
    data: { inputLength: text.length, inputPreview, error: expect.not.stringContaining('{') },
  });
});
