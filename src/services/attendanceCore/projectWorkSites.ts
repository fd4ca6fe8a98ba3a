/*
 * Decides for which projects a worker's attendance is automatic, and turns those that have
 * coordinates into work sites for the attendance core. One admission rule and one location test
 * serve both the builder and the counter, so an admitted project is either built into a site or
 * counted as missing its geometry, as long as both are given the same worker.
 */
import type { GeoPoint, WorkSite } from '#platform/attendanceCore';
import { getPolygonFallbackRadiusM } from '@/config/featureFlags';
import { DEFAULT_GEOFENCE_RADIUS_M } from '@/utils/syncConstants';
import { buildWorkSiteRuntimeCandidateKey, resolveWorkSiteEffectiveRadius } from './workSites';

export interface ProjectLocation {
  lat?: number | null;
  lng?: number | null;
  /** Metres. */
  radius?: number | null;
  geofenceType?: string | null;
  polygon?: GeoPoint[] | null;
  wakeCircle?: WorkSite['wakeCircle'];
}

/** What of a project decides whether and where attendance at it is automatic. */
export interface ProjectWithLocation {
  _id: string;
  name: string;
  /** "all", "none" or "specific". */
  autoCheckInMode?: string | null;
  geofenceEnabled?: boolean | null;
  allowedWorkerIds?: string[] | null;
  location?: ProjectLocation | null;
}

/** In metres, for a polygon site without a radius of its own. */
export const AUTO_CHECKIN_POLYGON_FALLBACK_RADIUS_M = getPolygonFallbackRadiusM();

/**
 * An explicit mode wins over the geofence flag. A missing or empty one falls back to the flag,
 * where only an explicit false means nobody. The mode "specific" without a list admits nobody, and
 * an unknown mode admits everybody.
 */
export function includeProjectForAutoCheckIn(project: ProjectWithLocation, workerId?: string): boolean {
  const mode = project.autoCheckInMode || (project.geofenceEnabled === false ? 'none' : 'all');
  if (mode === 'specific') return project.allowedWorkerIds?.includes(workerId ?? '') ?? false;
  return mode !== 'none';
}

export function resolveWorkSiteRadius(location: ProjectLocation | null | undefined): number | undefined {
  if (!location) return undefined;
  return resolveWorkSiteEffectiveRadius(location, {
    defaultRadiusM: DEFAULT_GEOFENCE_RADIUS_M,
    polygonFallbackRadiusM: AUTO_CHECKIN_POLYGON_FALLBACK_RADIUS_M,
  });
}

/**
 * Compares with null and undefined because 0 is a valid coordinate: a truthiness test would drop a
 * site on the equator.
 */
function isLocated(project: ProjectWithLocation): boolean {
  const { lat, lng } = project.location ?? {};
  return lat !== null && lat !== undefined && lng !== null && lng !== undefined;
}

export function countProjectsMissingGeometry(projects: readonly ProjectWithLocation[], workerId?: string): number {
  return projects.filter((project) => includeProjectForAutoCheckIn(project, workerId) && !isLocated(project)).length;
}

/**
 * The location test in the filter is what makes the non-null assertions in the mapping hold.
 */
export function buildWorkSitesFromProjects(projects: readonly ProjectWithLocation[], workerId?: string): WorkSite[] {
  return projects
    .filter((project) => includeProjectForAutoCheckIn(project, workerId) && isLocated(project))
    .map(({ _id, name, location }) => ({
      id: _id,
      name,
      candidateId: _id,
      candidateName: name,
      runtimeCandidateKey: buildWorkSiteRuntimeCandidateKey(_id, 'worksite'),
      role: 'worksite',
      sourceType: 'project',
      targetProjectId: _id,
      targetProjectName: name,
      latitude: location!.lat!,
      longitude: location!.lng!,
      radius: resolveWorkSiteRadius(location),
      geofenceType: location!.geofenceType,
      polygon: location!.polygon,
      wakeCircle: location!.wakeCircle,
    }));
}
