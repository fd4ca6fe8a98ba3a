/*
 * Works out which single site the map shows, how far the worker is from it, and whether that site
 * may be named. derivePontajMapModel tries the visit's or the candidate's site first and falls
 * back to the nearest project. nativeGeometryToMapSite converts the native core's geometry into
 * the same MapSite shape, and the last two functions compare the native and the JavaScript view of
 * where the worker stands.
 */
import type { NativeActiveSession } from '#platform/attendanceCore';
import { numberOrNull } from '@/utils/plainData';
import type { ProjectRecord } from './attendanceGeofences';
import {
  type Coordinates,
  DEFAULT_SITE_RADIUS_M,
  distanceToSite,
  type MapSite,
  projectIdOf,
  radiusOrDefault,
  resolveNearestProjectByDistance,
  siteOfProject,
} from './projectPlace';

export interface PontajMapModel {
  /**
   * When this is null, distanceM and source are null too.
   */
  site: MapSite | null;
  /** From the worker to the site's centre. */
  distanceM: number | null;
  source: 'active' | 'candidate' | 'nearest' | null;
}

interface MapModelInput {
  isCheckedIn: boolean;
  activeSession: { projectId?: string; projectName?: string; checkInLocation?: Coordinates | null } | null;
  projects: readonly ProjectRecord[];
  workerLocation: Coordinates | null;
  nativeActiveSite: MapSite | null;
  /** In whose zone the worker stands. */
  candidateProject: ProjectRecord | null;
}

/**
 * Tries the native site, then the project of the visit, then a circle of default radius around the
 * check-in spot. The spot serves when the project is not in the list or has no place of its own.
 */
function siteOfVisit({ activeSession, projects, nativeActiveSite }: MapModelInput): MapSite | null {
  if (nativeActiveSite || !activeSession?.projectId) return nativeActiveSite;
  const { projectId, projectName = null, checkInLocation: spot } = activeSession;
  const project = projects.find((one) => projectIdOf(one) === projectId);
  const site = project && siteOfProject(project);
  if (site) return { ...site, name: site.name || projectName };
  if (!spot) return null;
  return { name: projectName, lat: spot.latitude, lng: spot.longitude, radiusM: DEFAULT_SITE_RADIUS_M, polygon: null };
}

/** The one site that the map shows beside the worker. */
export function derivePontajMapModel(input: MapModelInput): PontajMapModel {
  const { isCheckedIn, projects, workerLocation, candidateProject } = input;
  // Passes a missing site through as null or undefined, so that the ?? chain below moves on to the
  // next choice.
  const show = (site: MapSite | null | undefined, source: PontajMapModel['source']) =>
    site && { site, source, distanceM: workerLocation && distanceToSite(workerLocation, site) };
  // While checked in, the candidate is not considered: a visit whose site cannot be found goes
  // straight on to the nearest project.
  const own = isCheckedIn
    ? show(siteOfVisit(input), 'active')
    : show(workerLocation && candidateProject && siteOfProject(candidateProject), 'candidate');
  const nearest = show(resolveNearestProjectByDistance(workerLocation, projects)?.site, 'nearest');
  return own ?? nearest ?? { site: null, distanceM: null, source: null };
}

/**
 * Compares with null rather than testing for truth, so a coordinate of 0 remains valid.
 */
function pointAt(latitude: unknown, longitude: unknown) {
  const [lat, lng] = [numberOrNull(latitude), numberOrNull(longitude)];
  return lat === null || lng === null ? null : { lat, lng };
}

/** The site as the native core knew it when the visit began: the office may have moved it since. */
export function nativeGeometryToMapSite(geometry: NativeActiveSession['startedSiteGeometry']): MapSite | null {
  const shape = geometry?.finalGeometry ?? geometry?.outerWakeCircle;
  if (!shape) return null;
  const name = geometry?.siteName ?? null;
  const corners = shape.type === 'polygon' && Array.isArray(shape.polygon) ? shape.polygon : [];
  const polygon = corners.flatMap(
    (point) => pointAt(point?.lat ?? point?.latitude, point?.lng ?? point?.longitude) ?? [],
  );
  // Fewer than three readable corners enclose no area, so the shape is treated as a circle. Four
  // corners of which two cannot be read leave two, and the result is null if the circle has no
  // centre either.
  if (polygon.length < 3) {
    const centre = pointAt(shape.latitude, shape.longitude);
    return centre && { name, ...centre, radiusM: radiusOrDefault(shape.radius), polygon: null };
  }
  // Plain average of the corners, used when the shape has no usable centroid: latitudes 44.1, 44.2
  // and 44.6 give 44.3.
  const mean = (axis: 'lat' | 'lng') => polygon.reduce((sum, point) => sum + point[axis], 0) / polygon.length;
  const centre = pointAt(shape.centroidLatitude, shape.centroidLongitude) ?? { lat: mean('lat'), lng: mean('lng') };
  return { name, ...centre, radiusM: DEFAULT_SITE_RADIUS_M, polygon };
}

interface NativeNames {
  nativeSiteName?: string | null;
  /** Null says that the worker is at no site; only its absence lets the site name stand in. */
  nativeCurrentCandidateName?: string | null;
}

export function resolveMapNativeCandidateName({ nativeSiteName, nativeCurrentCandidateName }: NativeNames) {
  return (nativeCurrentCandidateName === undefined ? nativeSiteName : nativeCurrentCandidateName) ?? null;
}

/** The map names a site only when the native core, which decides, sees the worker at the same one. */
export function isMapSourceTrusted(
  input: NativeNames & {
    nativeAvailable: boolean;
    jsZoneCandidateName: string | null;
    jsZoneCandidatePresent: boolean;
  },
): boolean {
  if (!input.nativeAvailable) return true;
  // Case and outer spaces do not count, so ' Bloc A ' equals 'bloc a', and a missing name equals
  // an empty one.
  const [native, own] = [resolveMapNativeCandidateName(input), input.jsZoneCandidateName].map((name) =>
    (name ?? '').trim().toLowerCase(),
  );
  // Two missing names agree that the worker is at no site. That fails when a JavaScript candidate
  // is present but nameless, because then there is a site and no name to compare.
  return native === own && !(input.jsZoneCandidatePresent && own === '');
}
