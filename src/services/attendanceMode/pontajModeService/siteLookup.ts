/*
 * Decides at which work site a position may lie. siteBoundariesOf turns the stored snapshot into
 * uniform boundaries, and findSite tests these as circles or polygons, allowing for the accuracy
 * of the fix, and keeps the nearest match. All functions are pure and work in metres.
 */
import type { GeoPoint } from '#platform/attendanceCore';
import { haversineDistance, pointInPolygon } from '@/utils/geoUtils';
import type { PontajConfig } from './types';

const WEAK_ACCURACY_M = 50;
const METRES_PER_DEGREE = 111_320;

export interface PontajSiteBoundary {
  projectId: string;
  projectName: string;
  latitude: number;
  longitude: number;
  radius: number;
  geofenceType: string | null;
  polygon: GeoPoint[] | null;
}

const isPositive = (value: unknown): value is number => Number.isFinite(value) && Number(value) > 0;

export function siteBoundariesOf({
  siteSnapshot,
  geofenceRadius,
}: Pick<PontajConfig, 'siteSnapshot' | 'geofenceRadius'>): PontajSiteBoundary[] {
  // Sites without finite coordinates are left out, since no distance to them can be computed.
  return (siteSnapshot ?? [])
    .filter((site) => Number.isFinite(site.latitude) && Number.isFinite(site.longitude))
    .map((site) => ({
      projectId: site.targetProjectId || site.candidateId || site.id,
      projectName: site.targetProjectName || site.candidateName || site.name,
      latitude: site.latitude,
      longitude: site.longitude,
      radius: isPositive(site.radius) ? site.radius : geofenceRadius,
      geofenceType: site.geofenceType ?? null,
      polygon: Array.isArray(site.polygon) ? site.polygon : null,
    }));
}

/** How far a position is from the outline of a polygon, inside or outside. */
export function polygonBoundaryDistanceMeters(
  latitude: number,
  longitude: number,
  polygon: readonly GeoPoint[],
): number {
  // Corners are placed on a flat plane with the position at its origin. A degree of longitude
  // shrinks with latitude: at 60 degrees it is half as long, 55,660 m.
  const metresPerLongitude = METRES_PER_DEGREE * Math.cos((latitude * Math.PI) / 180);
  const corners = polygon.map(({ lat, lng }) => ({
    x: (lng - longitude) * metresPerLongitude,
    y: (lat - latitude) * METRES_PER_DEGREE,
  }));
  const distances = corners.map((start, index) => {
    const end = corners[(index + 1) % corners.length]!;
    const [dx, dy] = [end.x - start.x, end.y - start.y];
    // Finds the nearest point of the edge as a share of its length, limited to 0 to 1 so that it
    // stays between the corners. From (-100, 55) to (100, 55) the share is 0.5 and the distance
    // 55. The "|| 1" avoids dividing by zero when two corners coincide.
    const along = -(start.x * dx + start.y * dy) / (dx * dx + dy * dy || 1);
    const share = Math.min(Math.max(along, 0), 1);
    return Math.hypot(start.x + share * dx, start.y + share * dy);
  });
  return Math.min(...distances);
}

/** The nearest site at which a position may lie. A weak fix counts for every site that it cannot rule out. */
export function findSite(
  sites: readonly PontajSiteBoundary[],
  position: { latitude: number; longitude: number; accuracy?: number | null },
): PontajSiteBoundary | null {
  const { latitude, longitude } = position;
  const accuracy = isPositive(position.accuracy) ? position.accuracy : 0;
  // Accuracy 10 gives 8, 40 gives 18 and 80 gives 30; without a usable accuracy there is no
  // margin.
  const margin = accuracy ? Math.min(Math.max(Math.round(0.45 * accuracy), 8), 30) : 0;
  const isUncertain = (metresToBoundary: number) => accuracy > WEAK_ACCURACY_M && accuracy > metresToBoundary;

  const mayContain = ({ geofenceType, polygon, radius }: PontajSiteBoundary, distance: number) => {
    // A polygon with fewer than three corners encloses nothing, so such a site is tested as a
    // circle.
    if (geofenceType === 'polygon' && polygon && polygon.length >= 3) {
      return (
        pointInPolygon(latitude, longitude, polygon) ||
        isUncertain(polygonBoundaryDistanceMeters(latitude, longitude, polygon))
      );
    }
    return (isPositive(radius) && distance <= radius + margin) || isUncertain(Math.abs(distance - radius));
  };

  let nearest: PontajSiteBoundary | null = null;
  let nearestDistance = Number.POSITIVE_INFINITY;
  for (const site of sites) {
    const distance = haversineDistance(latitude, longitude, site.latitude, site.longitude);
    // Distance is measured to the site's own point, for polygons too. The strict comparison keeps
    // the earlier site on a tie.
    if (distance < nearestDistance && mayContain(site, distance)) {
      nearest = site;
      nearestDistance = distance;
    }
  }
  return nearest;
}
