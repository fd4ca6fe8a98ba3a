import type { WorkSite } from '#platform/attendanceCore';
import {
  buildWorkSiteRuntimeCandidateKey,
  hasPolygonGeometry,
  resolveWorkSiteProjectId,
} from '@/services/attendanceCore/workSites';
import type { AutomationLifecycle } from '@/services/attendanceMode/pontajConfigBuilder';
import { isRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { runtimeKeyOf } from './lifecycle';
import { normalizePolygon } from './polygon';

export { normalizeAutomationLifecycleWithSites } from './lifecycle';
export { normalizePolygon, polygonSelfIntersects } from './polygon';

/** A published place; older servers name the radius otherwise. */
type SnapshotEntry = WorkSite & { candidateId: string; radiusMeters?: number | null };

function isUsable(entry: object): entry is SnapshotEntry {
  const { candidateId, name, latitude, longitude } = entry as Partial<SnapshotEntry>;
  return (
    typeof candidateId === 'string' &&
    typeof name === 'string' &&
    typeof latitude === 'number' &&
    typeof longitude === 'number'
  );
}

function toWorkSite(entry: SnapshotEntry): WorkSite {
  const { candidateId, name } = entry;
  const givenKey = trimmedOrNull(entry.runtimeCandidateKey) && entry.runtimeCandidateKey;
  const role = entry.role ?? (givenKey ? undefined : 'worksite');
  return {
    id: candidateId,
    name,
    candidateId,
    candidateName: entry.candidateName ?? name,
    runtimeCandidateKey: givenKey || buildWorkSiteRuntimeCandidateKey(candidateId, role ?? 'worksite'),
    role,
    sourceType: entry.sourceType,
    targetProjectId: entry.targetProjectId ?? candidateId,
    targetProjectName: entry.targetProjectName ?? name,
    latitude: entry.latitude,
    longitude: entry.longitude,
    radius: entry.radius ?? entry.radiusMeters,
    geofenceType: entry.geofenceType ?? undefined,
    polygon: normalizePolygon(entry.polygon),
    wakeCircle: entry.wakeCircle ?? undefined,
    assignedPriority: entry.assignedPriority,
  };
}

/** The places that the company has published for the worker, each with its role in his day. */
export function buildWorkSitesFromRuntimeSiteSnapshot(snapshot: unknown): WorkSite[] {
  const entries: object[] = recordsOf(snapshot);
  return entries.filter(isUsable).map(toWorkSite);
}

/** The same place under the same role, or the same project's own site. */
function isSameSite(one: WorkSite, other: WorkSite): boolean {
  if (runtimeKeyOf(one) === runtimeKeyOf(other)) return true;
  const areWorksites = one.role === 'worksite' && other.role === 'worksite';
  return areWorksites && resolveWorkSiteProjectId(one) === resolveWorkSiteProjectId(other);
}

const isPolygonSite = (site: WorkSite) => site.geofenceType === 'polygon' && hasPolygonGeometry(site);

/** What the place is stays; where it lies is taken from whoever knows it more exactly. */
function withBetterGeometry(site: WorkSite, other: WorkSite): WorkSite {
  const isBetter = (isPolygonSite(other) && !isPolygonSite(site)) || (isRecord(other.wakeCircle) && !site.wakeCircle);
  if (!isBetter) return site;
  return {
    ...site,
    latitude: other.latitude,
    longitude: other.longitude,
    radius: other.radius ?? site.radius,
    geofenceType: other.geofenceType ?? site.geofenceType,
    polygon: normalizePolygon(other.polygon) ?? site.polygon,
    wakeCircle: other.wakeCircle ?? site.wakeCircle,
  };
}

/** The published places first; whatever else is known of the worker's projects only fills the gaps. */
export function mergeRuntimeAndSupplementalWorkSites(sources: {
  runtimeSiteSnapshot?: unknown;
  supplementalProjectSites: readonly WorkSite[];
  automationLifecycle?: Partial<AutomationLifecycle> | null;
}): WorkSite[] {
  const merged = buildWorkSitesFromRuntimeSiteSnapshot(sources.runtimeSiteSnapshot);
  if (merged.length === 0) return [...sources.supplementalProjectSites];
  const { targetProjectId } = sources.automationLifecycle ?? {};
  const onlyProject = trimmedOrNull(targetProjectId) && targetProjectId;
  for (const site of sources.supplementalProjectSites) {
    const place = merged.findIndex((present) => isSameSite(present, site));
    if (place >= 0) merged[place] = withBetterGeometry(merged[place]!, site);
    else if (!onlyProject || resolveWorkSiteProjectId(site) === onlyProject) merged.push(site);
  }
  return merged;
}

/** Whether the phone would notice an arrival at work, and not only on the way there. */
export function hasWorksiteCoverage(sites: readonly WorkSite[]): boolean {
  return sites.some(({ role }) => role === 'worksite');
}
