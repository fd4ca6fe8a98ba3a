import type { Site } from './configuration';

export interface Spot {
  latitude: number;
  longitude: number;
}

const EARTH_RADIUS_M = 6_371_000;
const METRES_A_DEGREE = (EARTH_RADIUS_M * Math.PI) / 180;

type Point = { x: number; y: number };

/** Metres east and north of the origin; flat is exact enough over the few kilometres that matter here. */
function metresFrom(origin: Spot, spot: Spot): Point {
  const shrink = Math.cos((origin.latitude * Math.PI) / 180);
  return {
    x: (spot.longitude - origin.longitude) * METRES_A_DEGREE * shrink,
    y: (spot.latitude - origin.latitude) * METRES_A_DEGREE,
  };
}

export function metresBetween(from: Spot, to: Spot): number {
  const { x, y } = metresFrom(from, to);
  return Math.hypot(x, y);
}

/** Metres from the spot to the edge of the site: negative inside, positive outside. */
export function metresOutside(site: Pick<Site, 'latitude' | 'longitude' | 'radius' | 'polygon'>, spot: Spot): number {
  if (!site.polygon) return metresBetween(site, spot) - site.radius;
  const corners = site.polygon.map(({ lat, lng }) => metresFrom(spot, { latitude: lat, longitude: lng }));
  const edges = corners.map((corner, index): [Point, Point] => [corner, corners[(index + 1) % corners.length]!]);
  const toEdge = Math.min(...edges.map(([from, to]) => distanceToEdge(from, to)));
  return surroundsOrigin(edges) ? -toEdge : toEdge;
}

function distanceToEdge(from: Point, to: Point): number {
  const edge = { x: to.x - from.x, y: to.y - from.y };
  const squared = edge.x ** 2 + edge.y ** 2;
  const along = squared === 0 ? 0 : Math.min(1, Math.max(0, -(from.x * edge.x + from.y * edge.y) / squared));
  return Math.hypot(from.x + along * edge.x, from.y + along * edge.y);
}

/** Whether a ray from the spot to the east crosses an odd number of edges. */
function surroundsOrigin(edges: [Point, Point][]): boolean {
  const crossed = edges.filter(([from, to]) => {
    if (from.y > 0 === to.y > 0) return false;
    return from.x + ((to.x - from.x) * -from.y) / (to.y - from.y) > 0;
  });
  return crossed.length % 2 === 1;
}
