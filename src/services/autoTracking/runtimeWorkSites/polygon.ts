import type { GeoPoint } from '#platform/attendanceCore';
import { isRecord } from '@/utils/plainData';

function isWithin(value: unknown, bound: number): boolean {
  return typeof value === 'number' && Math.abs(value) <= bound;
}

function isPoint(point: unknown): point is GeoPoint {
  return isRecord(point) && isWithin(point.lat, 90) && isWithin(point.lng, 180);
}

/** Above 0 when the way from a over b to c turns left. */
function turn(a: GeoPoint, b: GeoPoint, c: GeoPoint): number {
  return (b.lng - a.lng) * (c.lat - a.lat) - (b.lat - a.lat) * (c.lng - a.lng);
}

/** Edges that only touch do not cross. */
function cross([a, b]: GeoPoint[], [c, d]: GeoPoint[]): boolean {
  return turn(a!, b!, c!) * turn(a!, b!, d!) < 0 && turn(c!, d!, a!) * turn(c!, d!, b!) < 0;
}

export function polygonSelfIntersects(points: readonly GeoPoint[]): boolean {
  const edges = points.map((point, index) => [point, points[(index + 1) % points.length]!]);
  return edges.some((edge, index) => edges.slice(index + 1).some((other) => cross(edge, other)));
}

/** Around the middle, counter-clockwise from the southernmost point. */
function untangle(points: readonly GeoPoint[]): GeoPoint[] {
  const mean = (of: (point: GeoPoint) => number) => points.reduce((sum, point) => sum + of(point), 0) / points.length;
  const [lat, lng] = [mean((point) => point.lat), mean((point) => point.lng)];
  const angle = (point: GeoPoint) => Math.atan2(point.lat - lat, point.lng - lng);
  const ring = [...points].sort((one, other) => angle(one) - angle(other));
  const first = ring.reduce((lowest, point) =>
    point.lat < lowest.lat || (point.lat === lowest.lat && point.lng < lowest.lng) ? point : lowest,
  );
  const start = ring.indexOf(first);
  return [...ring.slice(start), ...ring.slice(0, start)];
}

/** An outline that encloses one area, or none when fewer than three of its points can be used. */
export function normalizePolygon(points: unknown): GeoPoint[] | undefined {
  const usable = Array.isArray(points) ? points.filter(isPoint) : [];
  if (usable.length < 3) return undefined;
  return polygonSelfIntersects(usable) ? untangle(usable) : usable;
}
