/*
 * Checks the zone outline, the limits of the zoom and the steadiness of the framing camera, using
 * sites near 44.4° north.
 */
import { haversineDistance } from '@/utils/geoUtils';
import { resolveSiteMapCamera, resolveSiteMapTarget, zoneFeature } from './geometry';

const site = (radiusM: number) => ({ name: null, lat: 44.4, lng: 26.1, radiusM, polygon: null });

test('a zone is a closed ring at its radius, and never too small to be seen', () => {
  // A radius of 2 m is raised to 5, which the distance check below measures for each position.
  const ring = zoneFeature(site(2)).geometry.coordinates[0]!;
  expect([ring.length, ring.at(-1)]).toEqual([65, ring[0]]);
  for (const [lng, lat] of ring) expect(haversineDistance(44.4, 26.1, lat!, lng!)).toBeCloseTo(5, 1);

  const corners = [
    { lat: 1, lng: 2 },
    { lat: 3, lng: 4 },
    { lat: 5, lng: 2 },
  ];
  // An open triangle and one that already repeats its first corner must give the same four
  // positions.
  for (const polygon of [corners, [...corners, corners[0]!]]) {
    expect(zoneFeature({ ...site(100), polygon }).geometry.coordinates).toEqual([
      [
        [2, 1],
        [4, 3],
        [2, 5],
        [2, 1],
      ],
    ]);
  }
});

// The spans are 90, 250 and 12500 m: the first hits the upper limit of 17.5, the last the lower
// one of 15.5.
test.each([
  [20, 17.5],
  [100, 17.03],
  [5000, 15.5],
])('following the worker at a site of %d m has zoom %d', (radiusM, zoom) => {
  // The 8 km to the site must not widen the view while following.
  const worker = { workerLat: 44.4, workerLng: 26.2, distanceM: 8000, followWorker: true };
  expect(resolveSiteMapCamera({ ...worker, site: site(radiusM) })).toEqual({
    center: [26.2, 44.4],
    zoom: expect.closeTo(zoom),
  });
});

test('a camera that frames worker and site stays put for a few steps', () => {
  const at = (workerLat: number) =>
    resolveSiteMapTarget(
      resolveSiteMapCamera({ workerLat, workerLng: 26.1, site: site(100), distanceM: 450, followWorker: false }),
      false,
    );
  // The midpoints 44.402 and 44.4021 both round to 44.402.
  expect([at(44.404), at(44.4042)]).toEqual(Array(2).fill({ center: [26.1, 44.402], zoom: 15.5 }));
});
