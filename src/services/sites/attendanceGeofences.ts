import type { OfflineProject } from '@/database/asyncStorageDb';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';

/** A project as the phone keeps it; it gets its id when it is stored. */
export type StoredProject = Omit<OfflineProject, 'id'> & Partial<Pick<OfflineProject, 'id'>>;

/** A project of the server, or one that the phone keeps. */
export type ProjectRecord = Partial<BootstrapProject> | Partial<StoredProject>;

const isGiven = (value: unknown) => value !== null && value !== undefined;

export function isGeofenceEnabled(project: ProjectRecord | null | undefined): boolean {
  const { geofenceEnabled, geofence_enabled: storedFlag } = { ...project } as Partial<BootstrapProject & StoredProject>;
  const flag: unknown = geofenceEnabled ?? storedFlag;
  return flag === true || flag === 1;
}

export function hasGeofenceLocation(project: ProjectRecord | null | undefined): boolean {
  const { location, location_lat, location_lng } = { ...project } as Partial<BootstrapProject & StoredProject>;
  return isGiven(location?.lat) || isGiven(location?.lng) || (isGiven(location_lat) && isGiven(location_lng));
}

export function isAttendanceGeofence(project: ProjectRecord | null | undefined): boolean {
  return hasGeofenceLocation(project) && isGeofenceEnabled(project);
}

export function filterAttendanceGeofences<Project extends ProjectRecord>(
  projects: readonly Project[] | null | undefined,
): Project[] {
  return Array.isArray(projects) ? projects.filter(isAttendanceGeofence) : [];
}

/** Of the projects on the phone, those at which the worker's attendance was last watched. */
export function selectScopedAttendanceGeofences(
  projects: readonly StoredProject[] | null | undefined,
  ids: readonly unknown[] | null | undefined,
): StoredProject[] {
  if (!Array.isArray(projects) || !Array.isArray(ids)) return [];
  const scope = new Set(ids.map(String));
  return projects.filter(
    (project) =>
      [project.convex_id, project.id].some((id) => scope.has(String(id ?? ''))) && isGeofenceEnabled(project),
  );
}
