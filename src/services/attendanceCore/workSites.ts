/*
 * Answers questions about a work site from its optional fields: its key, project, radius and
 * shape, and where a scheduled shift begins. The functions are pure and keep no state. The
 * scheduled choice builds on the others: it keeps the sites of one project, ranks them by runtime
 * key, role and id, and settles ties by assigned priority.
 */
import type { WorkSite, WorkSiteRole } from '#platform/attendanceCore';

export type { WorkSite, WorkSiteRole };

type Maybe<T> = T | null | undefined;

function nonBlank(value: unknown): string | null {
  // The value comes back untrimmed: ' k ' stays ' k ', since keys are compared exactly.
  return typeof value === 'string' && value.trim() ? value : null;
}

export function resolveWorkSiteCandidateId(site: Maybe<WorkSite>): string | null {
  return site?.candidateId || site?.id || null;
}

/** Names a site together with its role, so that one candidate can stand in a list under several roles. */
export function buildWorkSiteRuntimeCandidateKey(candidateId: string, role: WorkSiteRole): string {
  return `${candidateId}:${role}`;
}

export function resolveWorkSiteRuntimeCandidateKey(
  site: Maybe<WorkSite>,
  options: { defaultRole?: WorkSiteRole | null } = {},
): string | null {
  if (!site) return null;
  const held = nonBlank(site.runtimeCandidateKey);
  // A key that the site already carries wins over candidate, role and default role.
  if (held) return held;
  const base = nonBlank(site.candidateId) ?? nonBlank(site.id);
  const role = site.role || options.defaultRole;
  // Without a role the result is the site's id, not its candidate: id 's1' with candidate 'c1'
  // gives 's1'.
  return base && role ? buildWorkSiteRuntimeCandidateKey(base, role) : nonBlank(site.id);
}

export function resolveWorkSiteProjectId(site: Maybe<WorkSite>): string | null {
  return site?.targetProjectId || site?.id || null;
}

export function resolveWorkSiteProjectName(site: Maybe<WorkSite>): string | null {
  return site?.targetProjectName || site?.name || null;
}

/** Lower priorities first, sites without one last. */
export function compareAssignedPriority(one: WorkSite, other: WorkSite): number {
  return (one.assignedPriority ?? Number.MAX_SAFE_INTEGER) - (other.assignedPriority ?? Number.MAX_SAFE_INTEGER);
}

export function hasPolygonGeometry(site: Maybe<Pick<WorkSite, 'polygon'>>): boolean {
  return Array.isArray(site?.polygon) && site.polygon.length >= 3;
}

/** The site's own radius in metres, 0 included, else the one that fits its shape. */
export function resolveWorkSiteEffectiveRadius(
  site: Pick<WorkSite, 'radius' | 'geofenceType' | 'polygon'>,
  options: { defaultRadiusM: number; polygonFallbackRadiusM: number; requirePolygonCoordinates?: boolean },
): number {
  // Undefined, null and NaN all fail this test and fall through to the defaults.
  if (Number.isFinite(site.radius)) return site.radius as number;
  const signs = [site.geofenceType === 'polygon', hasPolygonGeometry(site)];
  // By default the declared type or the drawn shape is enough; the strict option wants both.
  const isPolygon = options.requirePolygonCoordinates ? signs.every(Boolean) : signs.some(Boolean);
  return isPolygon ? options.polygonFallbackRadiusM : options.defaultRadiusM;
}

/** A zone on the way to a project, as against the project's own site. */
export function isBoundaryRuntimeSite(site: Maybe<Pick<WorkSite, 'role'>>): boolean {
  return site?.role === 'boundary_start' || site?.role === 'boundary_end' || site?.role === 'parking_anchor';
}

/**
 * The position in a list is the rank of the role, lowest first.
 */
const ROLES_BY_PREFERENCE = {
  roundTrip: ['boundary_start', 'parking_anchor', 'worksite', 'boundary_end'],
  other: ['worksite', 'boundary_start', 'parking_anchor', 'boundary_end'],
};

/** Where a shift begins that the schedule starts: on a round trip where the journey starts, else at the project's site. */
export function resolveScheduledCheckInSite(input: {
  projectId: string;
  sites: readonly WorkSite[];
  automationLifecycle: { kind?: string | null; startRuntimeCandidateKeys: readonly unknown[] };
}): WorkSite | null {
  const projectId = typeof input.projectId === 'string' ? input.projectId.trim() : '';
  if (!projectId) return null;
  const { kind, startRuntimeCandidateKeys } = input.automationLifecycle;
  // A null left among the keys would match a site that has no key and rank it first.
  const startKeys = startRuntimeCandidateKeys.filter((key) => nonBlank(key) !== null);
  const roles = kind === 'boundary_roundtrip' ? ROLES_BY_PREFERENCE.roundTrip : ROLES_BY_PREFERENCE.other;

  const ranked = input.sites
    .filter((site) => site.id === projectId || resolveWorkSiteProjectId(site) === projectId)
    .map((site) => {
      // An unknown or missing role gives -1, which is turned into the list's length so that it
      // ranks last instead of first.
      const roleIndex = roles.indexOf(site.role ?? '');
      const rank = [
        startKeys.includes(resolveWorkSiteRuntimeCandidateKey(site)) ? 0 : 1,
        roleIndex === -1 ? roles.length : roleIndex,
        site.id === projectId ? 0 : 1,
      ];
      return { site, rank };
    })
    .sort((a, b) => {
      // The first differing place decides, so [0, 3, 1] beats [1, 0, 0]. If all places are equal,
      // the assigned priority decides, and after that the input order stays.
      const decisive = a.rank.findIndex((value, index) => value !== b.rank[index]);
      return decisive === -1 ? compareAssignedPriority(a.site, b.site) : a.rank[decisive]! - b.rank[decisive]!;
    });
  return ranked[0]?.site ?? null;
}
