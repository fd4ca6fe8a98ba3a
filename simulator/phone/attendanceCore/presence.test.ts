/*
 * Checks where a fix is placed, which of two overlapping sites wins, and whether a finished visit
 * holds back a new one. The functions are called directly with fixed coordinates and times, so no
 * core has to be built.
 */
import { type Site, toSite } from './configuration';
import { NOTHING_NOTICED, type PresenceRules, placementAt, siteAround, watchForArrival } from './presence';

/**
 * One metre in degrees of latitude. It does not hold for longitude, so the metre offsets below
 * move north or south only.
 */
const METRE = 1 / 111_195;
const circle = toSite({ id: 'circle', name: 'Cerc', latitude: 44, longitude: 26, radius: 100 });
const yard = toSite({
  ...{ id: 'yard', name: 'Curte', latitude: 44.001, longitude: 26.001 },
  polygon: [
    { lat: 44, lng: 26 },
    { lat: 44, lng: 26.002 },
    { lat: 44.002, lng: 26.002 },
    { lat: 44.002, lng: 26 },
  ],
});

// At 115 metres the fix is 15 metres beyond the circle's radius of 100: outside with an accuracy
// of 10, but unclear with 40.
it.each<[Site, number, number, number, string]>([
  [circle, 44 + 99 * METRE, 26, 10, 'inside'],
  [circle, 44 + 105 * METRE, 26, 10, 'unclear'],
  [circle, 44 + 115 * METRE, 26, 10, 'outside'],
  [circle, 44 + 115 * METRE, 26, 40, 'unclear'],
  [yard, 44.0001, 26.0019, 10, 'inside'],
  [yard, 44 - 5 * METRE, 26.001, 10, 'unclear'],
  [yard, 44 - 15 * METRE, 26.001, 10, 'outside'],
])('places a fix by its distance and its doubt: %#', (site, latitude, longitude, accuracy, placement) => {
  expect(placementAt(site, { latitude, longitude, accuracy, at: 0 })).toBe(placement);
});

it('takes the deeper one of two overlapping sites', () => {
  // The middles are 120 metres apart. At 50 metres the circle's is nearer (50 against 70), at 70
  // the neighbour's (50 against 70), and 300 is outside both.
  const neighbour = toSite({ id: 'neighbour', name: 'Vecin', latitude: 44 + 120 * METRE, longitude: 26, radius: 100 });
  const at = (metres: number) => ({ latitude: 44 + metres * METRE, longitude: 26, accuracy: 5, at: 0 });
  expect([50, 70, 300].map((metres) => siteAround([neighbour, circle], at(metres))?.siteId)).toEqual([
    'circle',
    'neighbour',
    undefined,
  ]);
});

const MINUTE = 60_000;

it.each([
  ['published_schedule', 1],
  ['authorized_extension', 0],
] as const)('begins %s hours after a forgotten visit with a new one: %i', (source, visits) => {
  const at = 10 * MINUTE;
  const rules: PresenceRules = {
    timing: {
      checkInDwellMs: 0,
      outsideConsecutiveThreshold: 2,
      outsideMinDurationMs: MINUTE,
      siteSwitchCooldownMs: MINUTE,
      postCheckoutConfirmationMs: MINUTE,
    },
    breakGraceMs: 0,
    sites: [circle],
    openDuties: [
      { projectId: 'circle', startTsUtc: 0, source: 'published_schedule' },
      { projectId: 'circle', startTsUtc: at - MINUTE, source },
    ],
    watchingSince: 0,
  };
  // The visit ended at minute 8, the second duty begins at minute 9 and the fix comes at minute
  // 10. Only a published duty that begins after the end lifts the block; an extension does not.
  const presence = { ...NOTHING_NOTICED, finished: { projectId: 'circle', at: at - 2 * MINUTE } };
  const { decisions } = watchForArrival(presence, { latitude: 44, longitude: 26, accuracy: 5, at }, [circle], rules);
  expect(decisions).toHaveLength(visits);
});
