/*
 * Answers three questions about positions in degrees: how far apart two are, whether one lies
 * inside a polygon, and whether a pair is usable at all. The functions are independent, and
 * neither of the first two checks its input with the third.
 */
import type { GeoPoint } from '#platform/attendanceCore';

interface Coordinates {
  latitude: number;
  longitude: number;
}

const EARTH_RADIUS_M = 6_371_000;

const toRadians = (degrees: number) => (degrees * Math.PI) / 180;

/** The great-circle distance between two positions, in metres. */
export function haversineDistance(from: Coordinates, to: Coordinates): number;
export function haversineDistance(latitude1: number, longitude1: number, latitude2: number, longitude2: number): number;
/**
 * Four arguments are taken as plain numbers, two as objects, which are flattened into the same
 * order.
 */
export function haversineDistance(...positions: [Coordinates, Coordinates] | [number, number, number, number]): number {
  const [latitude1, longitude1, latitude2, longitude2] =
    positions.length === 4 ? positions : positions.flatMap(({ latitude, longitude }) => [latitude, longitude]);
  const [from, to] = [toRadians(latitude1!), toRadians(latitude2!)];
  const northSouth = Math.sin((to - from) / 2) ** 2;
  const eastWest = Math.cos(from) * Math.cos(to) * Math.sin(toRadians(longitude2! - longitude1!) / 2) ** 2;
  // Rounding can lift the sum of two opposite points above 1.
  return 2 * EARTH_RADIUS_M * Math.asin(Math.min(1, Math.sqrt(northSouth + eastWest)));
}

/**
 * Counts the edges that a line running east from the point crosses; an odd number means inside. In
 * a square from 0, 0 to 2, 2, the point 1, 1 has crossings at longitudes 0 and 2, and just the
 * second lies east of it. Fewer than three corners never enclose anything.
 */
export function pointInPolygon(latitude: number, longitude: number, polygon: readonly GeoPoint[]): boolean {
  let isInside = false;
  polygon.forEach((end, index) => {
    // For index 0 this is the last corner, which closes the polygon without repeating a corner.
    const start = polygon.at(index - 1)!;
    // Skips edges with both ends on the same side of the latitude. That includes level edges,
    // which would divide by zero below.
    if (end.lat > latitude === start.lat > latitude) return;
    const crossing = start.lng + ((end.lng - start.lng) * (latitude - start.lat)) / (end.lat - start.lat);
    if (longitude < crossing) isInside = !isInside;
  });
  return isInside;
}

/** A phone without a fix reports 0, 0, where nobody works. */
export function isValidCoordinate(latitude: number, longitude: number): boolean {
  // The limits themselves are valid, and NaN fails the comparisons.
  return Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180 && !(latitude === 0 && longitude === 0);
}
