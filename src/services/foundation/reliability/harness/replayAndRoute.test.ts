/*
 * Pins down what the fault replays and the route simulation yield. The replay tests take the suite
 * as a whole, then the minute count and the eligibility rules at their edges. The route tests run
 * one generated route and one written by hand, both with the default dwell, cooldown and outside
 * count. Times are offsets from one fixed start, so the outcome does not hang on the clock.
 */
import {
  buildSyntheticRouteReplay,
  buildZeverorReplayReport,
  evaluateAutoCheckInEligibility,
  runRouteSimulation,
} from '.';
import { computeWorkedMinutesFromReplay } from './replaySuite';
import type { RouteReplayPoint } from './routeSimulation';

const START = 1_700_000_000_000;
const MINUTE = 60_000;

test('none of the faults of the past has come back', () => {
  const report = buildZeverorReplayReport(START);
  // Compared before the counts, so that a failure prints which check broke.
  expect(report.results.flatMap(({ diff }) => diff)).toEqual([]);
  expect(report).toMatchObject({ generatedAt: START, total: 5, passed: 5, failed: 0, passRatePercent: 100 });
  expect(report.results[0]!.actual).toEqual({ workedMinutes: 65, finalState: 'checked_out', legalTransitions: 7 });
});

// In the second case sorting gives minutes 0, 10 and 20; the check-in at 10 replaces the one at 0,
// which leaves 20 - 10 = 10.
test.each([
  ['a check-out without a check-in', [['CHECK_OUT_CONFIRMED', 0]], 0],
  [
    'a second check-in, which begins anew, and events out of order',
    [
      ['CHECK_OUT_CONFIRMED', 20],
      ['CHECK_IN_CONFIRMED', 0],
      ['CHECK_IN_CONFIRMED', 10],
    ],
    10,
  ],
  ['a visit that never ended', [['CHECK_IN_CONFIRMED', 0]], 0],
] as const)('of %s the replay counts %p minutes', (_, events, minutes) => {
  const replay = events.map(([type, minute]) => ({ type, siteId: 'site', timestamp: START + minute * MINUTE }));
  expect(computeWorkedMinutesFromReplay(replay).workedMinutes).toBe(minutes);
});

test('automatic check-in names everything that keeps it from starting', () => {
  const ready = {
    hasAssignedOffice: true,
    hasLocationPermission: true,
    geofenceState: 'inside',
    dwellMs: 60_000,
    withinWorkingHours: true,
    mode: 'full_auto',
  };
  expect(evaluateAutoCheckInEligibility(ready)).toEqual({ eligible: true, blockers: [] });
  // One millisecond short of the dwell is enough to block. The codes come in the order of the rule
  // table, not of the changed fields.
  expect(evaluateAutoCheckInEligibility({ ...ready, dwellMs: 59_999, geofenceState: 'near' }).blockers).toEqual([
    'outside_geofence',
    'insufficient_dwell',
  ]);
});

test('a worker who goes from site to site is checked in once, switched twice and checked out at the end', () => {
  const route = buildSyntheticRouteReplay({ siteCount: 3, startTimestamp: START });
  const result = runRouteSimulation(route);
  expect(result).toMatchObject({
    totalPoints: 46,
    checkInCount: 1,
    switchCount: 2,
    checkOutCount: 1,
    suppressedDriveByCount: 0,
    visitedSiteIds: ['site_01', 'site_02', 'site_03'],
    finalActiveSiteId: null,
    pendingCandidateSiteId: null,
  });
  // Dwell of 60 s from 0, from 210 and from 420 gives the first three; the third outside point in
  // a row, at 630, ends the visit.
  expect(result.events.map(({ timestamp }) => (timestamp - START) / 1000)).toEqual([60, 270, 480, 630]);
  expect(runRouteSimulation([...route].reverse()).deterministicHash).toBe(result.deterministicHash);
  expect(runRouteSimulation(route.slice(1)).deterministicHash).not.toBe(result.deterministicHash);
});

test('a drive past another site neither switches nor starts its dwell', () => {
  const at = (second: number, siteId: string | null): RouteReplayPoint => ({
    timestamp: START + second * 1000,
    headingDeg: null,
    candidates: siteId
      ? [
          {
            siteId,
            siteName: siteId,
            distanceMeters: 10,
            effectiveRadiusMeters: 100,
            dwellMs: 0,
            isPreviousSite: false,
            headingDeltaDeg: null,
            insideGeometry: 'circle',
          },
        ]
      : [],
  });
  // Check-in falls at 60, so the yard at 90 and at 149 is only 30 s and 89 s into the 90 s
  // cooldown. Two outside points, then one more after a return, never make the three in a row that
  // a check-out needs.
  const result = runRouteSimulation([
    at(0, 'house'),
    at(60, 'house'),
    at(90, 'yard'),
    at(149, 'yard'),
    at(160, null),
    at(170, null),
    at(180, 'house'),
    at(190, null),
  ]);
  expect(result.events.map(({ type }) => type)).toEqual(['checkin', 'suppressed_driveby', 'suppressed_driveby']);
  expect(result.steps.map(({ outsideStreak }) => outsideStreak)).toEqual([0, 0, 0, 0, 1, 2, 0, 1]);
  expect(result.finalActiveSiteId).toBe('house');
});
