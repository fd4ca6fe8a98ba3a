/*
 * Checks how stored rows become shown entries, which days and workers a list covers, and how the
 * running time is written. The list test goes through the real offline database, while the clock
 * is fixed wherever the result depends on the present.
 */
import { clock } from '#platform/clock';
import { offlineDb } from '@/database/asyncStorageDb';
import { sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { TimeTrackingService } from '.';
import { mapLocalToTimeEntry } from './entries';

const HOUR = 3_600_000;
/** The start of 17 March 2026 in Bucharest. */
const DAY = Date.UTC(2026, 2, 16, 22);

const row = { id: 'e', worker_id: 'ana', project_id: 'p', date: DAY, check_in: DAY + 8 * HOUR, synced: 1 as const };

// The strict comparison also proves that empty fields are left out: a key holding undefined would
// fail. The status 'active' is shown as 'pending'.
test('an entry is shown on its Romanian day', () => {
  expect(mapLocalToTimeEntry({ ...row, convex_id: 's', status: 'active', notes: '' })).toStrictEqual({
    id: 'e',
    convexId: 's',
    workerId: 'ana',
    projectId: 'p',
    date: '2026-03-17',
    checkIn: '2026-03-17T06:00:00.000Z',
    hoursWorked: 0,
    status: 'pending',
    isDirty: false,
  });
});

// Cut-off JSON, a missing longitude and a place name all give no location rather than half a one.
test.each([
  ['44.4,26.1', { latitude: 44.4, longitude: 26.1 }],
  ['{"latitude":44.4,"longitude":26.1}', { latitude: 44.4, longitude: 26.1 }],
  ['{"latitude":44.4', undefined],
  ['44.4,', undefined],
  ['Titan', undefined],
])('the location %j is %j', (location, expected) => {
  expect(mapLocalToTimeEntry({ ...row, location }).location).toEqual(expected);
});

test('the last seven days of one worker, newest first', async () => {
  await sessionStoreStarted();
  signIn();
  await offlineDb.initialize();
  const store = (id: string, daysAgo: number, worker_id = 'ana') =>
    offlineDb.insertTimeEntry({ ...row, id, worker_id, date: DAY - daysAgo * 24 * HOUR, created_at: 1 });
  // The week reaches from today to six days back, so the row of seven days ago falls just outside.
  // The rows go in oldest first, so the expected order cannot come from the insertion.
  await Promise.all([store('older', 7), store('monday', 1), store('today', 0), store('his', 0, 'dan')]);
  jest.spyOn(clock, 'now').mockReturnValue(DAY + 12 * HOUR);
  const service = new TimeTrackingService();
  expect((await service.getWeekEntries()).map(({ id }) => id)).toEqual(['today', 'monday']);
  // A named worker takes precedence over the signed-in one.
  expect((await service.getTodayEntries('dan')).map(({ id }) => id)).toEqual(['his']);
  signOut();
  // Once signed out, even a named worker yields nothing.
  expect(await service.getWeekEntries('ana')).toEqual([]);
});

test('the time since the check-in reads like a clock', () => {
  jest.spyOn(clock, 'now').mockReturnValue(DAY);
  const service = new TimeTrackingService();
  // Ages in milliseconds: 3,725.9 seconds are cut to 1 h 2 min 5 s, 100 hours do not roll over
  // into days, and a check-in five seconds ahead shows zero.
  const shown = [3_725_900, 360_000_000, -5000].map((age) => {
    const checkInTime = DAY - age;
    service.activeSession = { workerId: 'ana', projectId: 'p', projectName: '', date: '', checkInTime };
    return service.getElapsedFormatted();
  });
  expect(shown).toEqual(['01:02:05', '100:00:00', '00:00:00']);
});
