import type { GeoPoint, WorkSite } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { type OfflineProject, offlineDb } from '@/database/asyncStorageDb';
import { resolveWorkSiteRadius } from '@/services/attendanceCore/projectWorkSites';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord } from '@/utils/plainData';

/** The ids of the projects that the office has switched on for this worker; empty while none are known. */
export async function readGeofencedScope(workerId: string | null): Promise<string[]> {
  const text = await keyValue.getItem(`@offline_geofenced_scope:${workerId ?? 'session'}`).catch(() => null);
  const ids: unknown = attempt(() => JSON.parse(text ?? 'null'));
  if (!Array.isArray(ids)) return [];
  return ids.flatMap((id) => (typeof id === 'string' && id.trim()) || []);
}

export async function readStoredProjects(companyId: string): Promise<OfflineProject[]> {
  await offlineDb.initialize();
  return offlineDb.getProjects(companyId);
}

export const storedProjectId = ({ convex_id, id }: OfflineProject) => convex_id ?? id;

function isPresent(value: unknown): boolean {
  return value !== null && value !== undefined;
}

export function isLocated({ location_lat, location_lng }: OfflineProject): boolean {
  return isPresent(location_lat) && isPresent(location_lng);
}

function parse(text: string | null | undefined): unknown {
  return attempt(() => JSON.parse(text ?? 'null'));
}

function isCircle(value: unknown): value is GeoPoint & { radius: number } {
  return isRecord(value) && [value.lat, value.lng, value.radius].every((part) => finiteOrNull(part) !== null);
}

export function siteOfStoredProject(project: OfflineProject): WorkSite {
  const id = storedProjectId(project);
  const { name, location_geofenceType } = project;
  const outline = parse(project.location_polygon);
  const polygon = Array.isArray(outline) && outline.length >= 3 ? (outline as GeoPoint[]) : undefined;
  const wakeCircle = parse(project.location_wakeCircle);
  const geofenceType = location_geofenceType ?? undefined;
  return {
    id,
    name,
    candidateId: id,
    candidateName: name,
    role: 'worksite',
    sourceType: 'project',
    targetProjectId: id,
    targetProjectName: name,
    latitude: Number(project.location_lat),
    longitude: Number(project.location_lng),
    radius: resolveWorkSiteRadius({ radius: project.location_radius, geofenceType, polygon }),
    geofenceType,
    polygon,
    wakeCircle: isCircle(wakeCircle) ? wakeCircle : undefined,
  };
}
