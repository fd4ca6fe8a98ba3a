/*
 * Checks the site lookup at its limits, with positions placed by metres north of a base point, and
 * the geometry helpers that it relies on. Sites default to a 100 m circle, and the usual radius is
 * 300 m.
 */
import type { WorkSite } from '#platform/attendanceCore';
import { haversineDistance, isValidCoordinate, pointInPolygon } from '@/utils/geoUtils';
import { findSite, siteBoundariesOf } from './siteLookup';

const LATITUDE = 44;
/**
 * One metre northwards, in degrees of latitude.
 */
const METRE = 1 / 111_194.93;
const north = (metres: number) => ({ latitude: LATITUDE + metres * METRE, longitude: 26 });

const site = (id: string, more: Partial<WorkSite> = {}): WorkSite => ({
  id,
  name: id,
  latitude: LATITUDE,
  longitude: 26,
  radius: 100,
  ...more,
});
const find = (sites: WorkSite[], metresNorth: number, accuracy?: number) =>
  findSite(siteBoundariesOf({ siteSnapshot: sites, geofenceRadius: 300 }), { ...north(metresNorth), accuracy })
    ?.projectId;

// At 40 m accuracy the margin is 18 m, so 118 passes and 119 fails. At 80 m the margin stops at
// 30, but the fix is weak: 160 lies 60 m from the edge, less than 80, while 181 lies 81 m away.
test.each<[number, number | undefined, boolean]>([
  [100, undefined, true],
  [101, undefined, false],
  [118, 40, true],
  [119, 40, false],
  [160, 80, true],
  [181, 80, false],
])('%i m from a site of 100 m, within %s m: %s', (metres, accuracy, isInside) => {
  expect(find([site('a')], metres, accuracy)).toBe(isInside ? 'a' : undefined);
});

test('the nearest of several sites counts, and a site without a radius takes the usual one', () => {
  // With 200 m accuracy both sites are possible, and 60 m beats 150 m although the farther one is
  // listed first. At 359 m the distance to the near site is 299, within the usual 300.
  const sites = [site('far', north(-150)), site('near', { ...north(60), radius: 0, targetProjectId: 'project' })];
  expect(find(sites, 0, 200)).toBe('project');
  expect(find(sites, 359)).toBe('project');
  expect(find([site('nowhere', { latitude: Number.NaN })], 0)).toBeUndefined();
});

test('a polygon counts by its outline, not by its centre', () => {
  const corner = (x: number, y: number) => ({ lat: LATITUDE + y * METRE, lng: 26 + x * METRE });
  // The corner at the centre cuts a notch into the north side, so 50 m north is outside despite
  // the 500 m radius. The south edge is 55 m from -155 and 65 m from -165, on either side of the
  // 60 m accuracy.
  const outline = [corner(-100, -100), corner(100, -100), corner(100, 100), corner(0, 0), corner(-100, 100)];
  const sites = [site('a', { geofenceType: 'polygon', polygon: outline, radius: 500 })];
  expect(find(sites, -50)).toBe('a');
  expect(find(sites, 50)).toBeUndefined();
  expect(find(sites, -155, 60)).toBe('a');
  expect(find(sites, -165, 60)).toBeUndefined();
  expect(pointInPolygon(LATITUDE + 50 * METRE, 26 + 80 * METRE, outline)).toBe(true);
});

test('distances and usable positions', () => {
  const [bucharest, cluj] = [
    { latitude: 44.4268, longitude: 26.1025 },
    { latitude: 46.7712, longitude: 23.6236 },
  ];
  expect(haversineDistance(bucharest, cluj) / 1000).toBeCloseTo(324, 0);
  expect(haversineDistance(44.4268, 26.1025, 46.7712, 23.6236)).toBe(haversineDistance(bucharest, cluj));
  expect(haversineDistance(bucharest, bucharest)).toBe(0);
  expect([isValidCoordinate(44, 26), isValidCoordinate(0, 0), isValidCoordinate(91, 26)]).toEqual([true, false, false]);
});
