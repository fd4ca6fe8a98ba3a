import { haversineDistance } from '@/utils/geoUtils';
import { pairsOf, sum } from './signal';

export interface Place {
  latitude: number;
  longitude: number;
}

type MaybePlace = { latitude?: number | null; longitude?: number | null };

/** A missing position is null in a stored row and NaN in a sample. */
export function hasPosition<T extends MaybePlace>(point: T): point is T & Place {
  return Number.isFinite(point.latitude) && Number.isFinite(point.longitude);
}

/** Metres; 0 when either has no position. */
export function distanceBetween(from: MaybePlace, to: MaybePlace): number {
  return hasPosition(from) && hasPosition(to) ? haversineDistance(from, to) : 0;
}

/** Nothing is bridged across a point without a position. */
export function pathLength(points: readonly MaybePlace[]): number {
  return sum(pairsOf(points).map(([from, to]) => distanceBetween(from, to)));
}

export function boundsOf(places: readonly Place[]) {
  if (places.length === 0) return null;
  const [latitudes, longitudes] = [places.map((at) => at.latitude), places.map((at) => at.longitude)];
  return {
    south: Math.min(...latitudes),
    north: Math.max(...latitudes),
    west: Math.min(...longitudes),
    east: Math.max(...longitudes),
  };
}
