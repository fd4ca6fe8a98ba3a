import type { WorkSite } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { type OfflineProject, offlineDb } from '@/database/asyncStorageDb';
import { attempt } from '@/utils/attempt';
import type { TrackingOwner } from './owner';

const lastSitesKey = ({ companyId, workerId }: TrackingOwner) =>
  `@seamless_cached_worksites:company:worker:${companyId ?? 'session'}:${workerId ?? 'session'}`;

async function readList(key: string): Promise<unknown[]> {
  const text = await keyValue.getItem(key).catch(() => null);
  const list: unknown = attempt(() => JSON.parse(text ?? 'null'));
  return Array.isArray(list) ? list : [];
}

/** Where the worker was to be watched by the office's last answer; empty where there was none. */
export const readLastSites = async (owner: TrackingOwner) => (await readList(lastSitesKey(owner))) as WorkSite[];

export async function keepLastSites(owner: TrackingOwner, sites: readonly WorkSite[]): Promise<void> {
  const text = sites.length > 0 ? JSON.stringify(sites) : null;
  await keyValue.update(lastSitesKey(owner), () => text).catch(() => undefined);
}

/** The ids of the projects that the office has switched on for this worker; empty while none are known. */
export async function readGeofencedScope(workerId: string | null): Promise<string[]> {
  const ids = await readList(`@offline_geofenced_scope:${workerId ?? 'session'}`);
  return ids.flatMap((id) => (typeof id === 'string' && id.trim()) || []);
}

export async function readStoredProjects(companyId: string): Promise<OfflineProject[]> {
  await offlineDb.initialize();
  return offlineDb.getProjects(companyId);
}

function isPresent(value: unknown): boolean {
  return value !== null && value !== undefined;
}

export function isLocated({ location_lat, location_lng }: OfflineProject): boolean {
  return isPresent(location_lat) && isPresent(location_lng);
}
