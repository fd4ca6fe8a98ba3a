/*
 * Reads a project's place from either of its two shapes and finds the project that a position
 * belongs to. placeOf brings both shapes to one form, siteOfProject makes a site of it, and
 * measure adds the distance for the nearest and zone searches. chooseProjectAt joins the two
 * searches, the zone going first. The order of the given projects matters, since it settles ties
 * and overlapping outlines. Narrowing by the native core's entries is a separate step that a
 * caller applies to the list.
 */
import type { GeoPoint } from '#platform/attendanceCore';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { attempt } from '@/utils/attempt';
import { haversineDistance, isValidCoordinate, pointInPolygon } from '@/utils/geoUtils';
import { finiteOrNull, numberOrNull } from '@/utils/plainData';
import type { ProjectRecord, StoredProject } from './attendanceGeofences';

export interface Coordinates {
  latitude: number;
  longitude: number;
}

/** A work site as a map draws it. */
export interface MapSite {
  name: string | null;
  lat: number;
  lng: number;
  /**
   * In metres; siteOfProject puts the default here for a radius that is missing or not above zero.
   */
  radiusM: number;
  /**
   * From siteOfProject, at least three points or null.
   */
  polygon: GeoPoint[] | null;
}

export const DEFAULT_SITE_RADIUS_M = 100;
/**
 * Differs from the site default on purpose of use: a project without a radius gets a site of 100
 * m, yet its zone reaches 300 m, so a worker 290 m away is still in it.
 */
const DEFAULT_ZONE_RADIUS_M = 300;
/** Outside every zone, a site still counts as the worker's up to here. */
const NEAREST_SITE_LIMIT_M = 1500;

/**
 * Only a cast: nothing is checked at run time, so each field may be missing and has to be tested
 * where it is read.
 */
const fieldsOf = (project: ProjectRecord) => project as Partial<BootstrapProject & StoredProject>;

export function radiusOrDefault(value: unknown): number {
  const radius = numberOrNull(value) ?? 0;
  return radius > 0 ? radius : DEFAULT_SITE_RADIUS_M;
}

export function projectIdOf(project: ProjectRecord): string | null {
  // The first id that is not null or undefined wins, in this order.
  const { _id, convex_id, id } = fieldsOf(project);
  return _id ?? convex_id ?? id ?? null;
}

/** The server nests a project's place, the phone keeps it in columns. */
function placeOf(project: ProjectRecord) {
  // The fallback works field by field: a nested place that lacks only its radius still takes the
  // one from the column.
  const { location, ...row } = fieldsOf(project);
  const outline: unknown = location?.polygon ?? row.location_polygon;
  // The column holds the outline as JSON text. Whatever doesn't come out as a list of three or
  // more points becomes null below.
  const polygon: unknown = typeof outline === 'string' ? attempt(() => JSON.parse(outline)) : outline;
  // The declared type and the usable outline are kept apart, because the zone search must tell a
  // polygon with broken points from a circle.
  return {
    lat: location?.lat ?? row.location_lat,
    lng: location?.lng ?? row.location_lng,
    radius: location?.radius ?? row.location_radius,
    isPolygon: (location?.geofenceType ?? row.location_geofenceType) === 'polygon',
    polygon: Array.isArray(polygon) && polygon.length >= 3 ? (polygon as GeoPoint[]) : null,
  };
}

export function siteOfProject(project: ProjectRecord): MapSite | null {
  const place = placeOf(project);
  const [lat, lng] = [numberOrNull(place.lat), numberOrNull(place.lng)];
  // Tested against null, as 0 is a real latitude and longitude.
  if (lat === null || lng === null) return null;
  return { name: project.name ?? null, lat, lng, radiusM: radiusOrDefault(place.radius), polygon: place.polygon };
}

/** Where directions can lead. */
export function getCoords(project: ProjectRecord): Coordinates | null {
  const place = placeOf(project);
  const [latitude, longitude] = [finiteOrNull(place.lat), finiteOrNull(place.lng)];
  // Stricter than siteOfProject: numbers outside the range of the earth, such as a latitude of 91,
  // give null here.
  return latitude !== null && longitude !== null && isValidCoordinate(latitude, longitude)
    ? { latitude, longitude }
    : null;
}

/**
 * Measured to the site's centre, also when it has an outline.
 */
export function distanceToSite({ latitude, longitude }: Coordinates, site: MapSite): number {
  return haversineDistance(latitude, longitude, site.lat, site.lng);
}

interface MeasuredProject {
  project: ProjectRecord;
  site: MapSite;
  distanceM: number;
}

function measure(position: Coordinates, projects: readonly ProjectRecord[]): MeasuredProject[] {
  // A project without a readable place drops out, and the rest keep their order, on which ties and
  // the first matching outline depend.
  return projects.flatMap((project) => {
    const site = siteOfProject(project);
    return site ? { project, site, distanceM: distanceToSite(position, site) } : [];
  });
}

/** Of two that are equally near, the earlier. */
function nearestOf(measured: MeasuredProject[]): MeasuredProject | null {
  // With <= the earlier one stays: of 80, 50 and 50 m the first 50 is kept. An empty list gives
  // null.
  return measured.reduce<MeasuredProject | null>(
    (best, one) => (best && best.distanceM <= one.distanceM ? best : one),
    null,
  );
}

/**
 * Sets no limit, so the answer may be far away; chooseProjectAt applies one.
 */
export function resolveNearestProjectByDistance(position: Coordinates | null, projects: readonly ProjectRecord[]) {
  return position && nearestOf(measure(position, projects));
}

/** The project in whose zone a position lies. An outline counts only by containment, a circle only by distance. */
export function resolveScopedProjectZone(
  position: Coordinates | null,
  projects: readonly ProjectRecord[],
): ProjectRecord | null {
  if (!position) return null;
  // Adds the radius as it was stored. The site's own radius already has the 100 m default in it,
  // which would hide that none was given and shrink the zone from 300 m.
  const measured = measure(position, projects).map((one) => ({ ...one, ...placeOf(one.project) }));
  // The first match in list order wins, however far its centre is.
  const outlined = measured.find(
    ({ isPolygon, polygon }) => isPolygon && polygon && pointInPolygon(position.latitude, position.longitude, polygon),
  );
  // A circle must have neither the polygon type nor an outline. A distance equal to the radius is
  // still inside.
  const circles = measured.filter(
    ({ isPolygon, polygon, radius, distanceM }) =>
      !isPolygon && !polygon && distanceM <= (finiteOrNull(radius) ?? DEFAULT_ZONE_RADIUS_M),
  );
  return (outlined ?? nearestOf(circles))?.project ?? null;
}

/** Where a worker at this position checks in. */
export function chooseProjectAt(position: Coordinates, projects: readonly ProjectRecord[]): ProjectRecord | null {
  const nearest = resolveNearestProjectByDistance(position, projects);
  const isNear = nearest !== null && nearest.distanceM <= NEAREST_SITE_LIMIT_M;
  // The 1500 m limit binds only the fallback: a circle of 2000 m radius still takes a worker 1800
  // m from its centre.
  return resolveScopedProjectZone(position, projects) ?? (isNear ? nearest.project : null);
}

/** A key of the native core is a project's id, perhaps followed by ":" and a role. */
function identifiersIn(record: object, fields: readonly string[]): string[] {
  return fields.flatMap((field) => {
    const value = (record as Record<string, unknown>)[field];
    const text = typeof value === 'string' ? value.trim() : '';
    // " a:b " yields "a:b" and "a". A key without a colon yields itself twice, which does no harm
    // in a set or a search; blank texts and values of other types yield nothing.
    return [text, text.split(':')[0]!].filter(Boolean);
  });
}

/** The projects that the native core watches; all of them while it names none. */
export function filterProjectsByNativeSiteCache(
  projects: readonly ProjectRecord[],
  entries: readonly Record<string, unknown>[],
): readonly ProjectRecord[] {
  const watched = new Set(
    entries.flatMap((entry) => identifiersIn(entry, ['siteId', 'runtimeCandidateKey', 'candidateId', 'projectId'])),
  );
  // Without this, an empty set would filter out every project. Keys that match no project do give
  // an empty list.
  if (watched.size === 0) return projects;
  // Both sides are cut at the colon, so keys with different roles still meet in the bare id.
  return projects.filter((project) =>
    identifiersIn(project, ['_id', 'id', 'convex_id', 'projectId', 'runtimeCandidateKey']).some((id) =>
      watched.has(id),
    ),
  );
}
