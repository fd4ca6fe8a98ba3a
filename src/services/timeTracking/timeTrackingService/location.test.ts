/*
 * Checks when a position may be taken, noted and used again, against a simulated phone that stands
 * at one place with its permission granted. Time is a plain variable that the tests move, and the
 * stored position is removed before each test, so that what one has noted cannot serve the next.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, MINUTE, MORNING, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { publishedPolicy, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { TimeTrackingService } from '.';
import { isValidLocationCoordinate } from './location';

const KEY = '@time_tracking_last_location';
const HERE = { latitude: 44.43, longitude: 26.1 };
const request = { workerId: WORKER.workerId, projectId: SITE_A.id, entryId: 'e' };

let now: number;
let service: TimeTrackingService;

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  now = MORNING + HOUR;
  // The mock reads the variable at each call, so assigning to it is enough to move the time.
  jest.spyOn(Date, 'now').mockImplementation(() => now);
  signIn();
  await keyValue.removeItem(KEY);
  const privacyPolicy = publishedPolicy([{ from: MORNING, to: MORNING + 8 * HOUR }]);
  await pontajModeService.setConfig({ privacyPolicy, privacyDutyStop: null });
  phone.permissions.set('locationForeground', 'granted');
  phone.position.place(HERE);
  service = new TimeTrackingService();
});
afterEach(() => jest.restoreAllMocks());

test('a fix is noted, and serves for five minutes when there is no other', async () => {
  expect(await service.getCurrentLocation(request)).toEqual(HERE);
  phone.permissions.set('locationForeground', 'denied');
  // With the permission gone the answer comes from storage. An age of exactly 300,000 ms still
  // counts, and one millisecond more does not.
  now += 5 * MINUTE;
  expect(await service.getCurrentLocation(request)).toEqual(HERE);
  now += 1;
  expect(await service.getCurrentLocation(request)).toBeNull();
});

test('outside his hours the worker is not looked for', async () => {
  now = MORNING - MINUTE;
  expect(await service.getCurrentLocation(request)).toBeNull();
  // Nothing may be left in storage either, or a later fallback could find it.
  expect(await keyValue.getItem(KEY)).toBeNull();
});

const noted = { ...HERE, ...request, capturedAt: MORNING + HOUR - MINUTE, sessionId: null };

// Each row changes one field of a position that would serve. The one from the future has an age of
// minus 1000 ms, and latitude 91 lies beyond the limit of 90.
test.each<[string, object, boolean]>([
  ['of this very visit', {}, true],
  ['of another visit', { entryId: 'f' }, false],
  ['of a colleague', { workerId: 'dan' }, false],
  ['from the future', { capturedAt: MORNING + HOUR + 1000 }, false],
  ['that is none', { latitude: 91 }, false],
])('a noted position %s', async (_, changes, isUsed) => {
  await keyValue.setItem(KEY, JSON.stringify({ ...noted, ...changes }));
  expect(await service.getLocationFallback(request)).toEqual(isUsed ? HERE : null);
});

test('after the worker has ended his duty only what was noted before may be used', async () => {
  await keyValue.setItem(KEY, JSON.stringify(noted));
  await service.stopExplicitDuty();
  // The same stored position is refused twice and then given, so only the third argument makes the
  // difference.
  expect(await service.getCurrentLocation(request)).toBeNull();
  expect(await service.getLocationFallback(request)).toBeNull();
  expect(await service.getLocationFallback(request, true)).toEqual(HERE);
});

test('the ends of the earth are valid', () => {
  expect([isValidLocationCoordinate(90, -180), isValidLocationCoordinate(90.0001, 0)]).toEqual([true, false]);
});
