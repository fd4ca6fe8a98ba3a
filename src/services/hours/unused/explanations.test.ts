/*
 * These tests pin the results of four pure functions: the causes of a missed check-in, the state
 * of a running shift, the one-line sync status and the counts of the safety scene. The current
 * time is passed in as a plain number, so no clock has to be faked and no test depends on another.
 * Romanian titles are compared literally in several cases, so rewording one in the source breaks
 * its test.
 */
import { deriveOvertimeGuard } from './overtimeGuard';
import { deriveSafetyScene, deriveSyncSafety } from './syncSafety';
import { deriveWhyNot, type WhyNotInput } from './whyNot';

const HOUR = 3_600_000;

describe('why a worker was not checked in', () => {
  const explain = (input: Partial<WhyNotInput>) =>
    deriveWhyNot({ permissions: { location: 'granted' }, now: 1000, ...input });

  test('every cause is named, the most basic first', () => {
    // The decision time of 5000 lies after the current time of 1000, so the age is held at 0
    // instead of becoming -4000. The unknown reason code still yields a cause, with the general
    // title.
    const { causes, lastDecisionAgeMs } = explain({
      permissions: { location: 'denied', locationServices: 'denied', batteryOptimization: 'denied' },
      isMocked: true,
      nearestSite: { dist: 140.4, radius: 100 },
      projection: { blockingReasonCode: 'something_new', lastDecisionAt: 5000 },
    });
    expect(causes.map(({ kind, fix }) => `${kind} ${fix.action}`)).toEqual([
      'permission_location permissions',
      'location_services_off permissions',
      'battery_restricted permissions',
      'mock_location none',
      'outside_zone none',
      'engine_blocked support',
    ]);
    // The distance of 140.4 is rounded to 140, and a site without a name is called "zona de
    // lucru".
    expect(causes[4]!.title).toBe('Ești la ~140m de zona de lucru — pontajul pornește când intri în zonă (100m).');
    expect(lastDecisionAgeMs).toBe(0);
  });

  test('on the very edge of the zone nothing is wrong', () => {
    // Only a distance greater than the radius counts as outside, so 100 against 100 gives no
    // cause.
    expect(explain({ nearestSite: { dist: 100, radius: 100 } }).causes).toMatchObject([{ kind: 'no_known_problem' }]);
  });
});

// Limits of 0, -1 and undefined all fall back to 12 hours. In the last row the limit of 6 is
// reached before eight hours are, and it wins.
test.each([
  [0, 7.99, 'ok', 8 * HOUR],
  [-1, 8, 'approaching_8h', null],
  [undefined, 12, 'over_max', null],
  [6, 6, 'over_max', null],
])('a shift of at most %s hours after %f', (maxShiftHours, hours, state, etaTo8h) => {
  expect(deriveOvertimeGuard({ maxShiftHours }, 0, hours * HOUR)).toMatchObject({ state, etaTo8h });
});

// The first row gives 1 + max(3, 2) = 4, with the text '3' read as a number, and it outranks being
// offline. A count of -2 or 'many' is taken as 0.
test.each([
  [
    { failedCount: 1, needsReviewCount: '3', deadLetterCount: 2, isOnline: false },
    '4 pontaje au nevoie de o verificare',
  ],
  [{ pendingCount: 6, isOnline: false }, 'Orele tale sunt salvate pe telefon'],
  [{ pendingCount: 1, failedCount: -2 }, 'Un pontaj se trimite…'],
  [{ pendingCount: 'many' }, 'Toate pontajele trimise'],
])('how safe attendance is with %j', (status, title) => {
  expect(deriveSyncSafety(status).title).toBe(title);
});

// Offline, 6 + 7 = 13 are sheltered: 8 are shown and 5 overflow.
test('the scene caps its counts, and offline what waits is sheltered', () => {
  const counts = { shelteredCount: 6, pendingCount: 7, needsAttention: 9 };
  expect(deriveSafetyScene(counts)).toMatchObject({ sheltered: 6, enroute: 4, exposed: 5, heroNumber: 9 });
  expect(deriveSafetyScene({ ...counts, kind: 'offline_safe' })).toMatchObject({
    sheltered: 8,
    enroute: 0,
    overflow: { sheltered: 5, exposed: 4 },
  });
});
