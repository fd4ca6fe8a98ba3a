/*
 * Brings an automation lifecycle into line with the sites that are watched. The sites are sorted
 * by role into lists of ids and runtime keys; these are compared with the lifecycle's own lists
 * and decide whether it is returned nearly as it is, completed, or promoted to a boundary round
 * trip. The input is not changed, as the result is a new object.
 */
import type { WorkSite, WorkSiteRole } from '#platform/attendanceCore';
import {
  resolveWorkSiteCandidateId,
  resolveWorkSiteProjectId,
  resolveWorkSiteRuntimeCandidateKey,
} from '@/services/attendanceCore/workSites';
import type { AutomationLifecycle, RuntimePolicyMetadata } from '@/services/attendanceMode/pontajConfigBuilder';
import { trimmedOrNull } from '@/utils/plainData';

const OBSOLETE_BLOCK = 'runtime_authority_not_unified';

/**
 * Keeps the order of first appearance and returns the texts untrimmed; whatever trimmedOrNull
 * turns into null is left out.
 */
function uniqueTexts(values: readonly unknown[]): string[] {
  return [...new Set(values)].filter((value): value is string => trimmedOrNull(value) !== null);
}

export function runtimeKeyOf(site: WorkSite): string | null {
  return resolveWorkSiteRuntimeCandidateKey(site, { defaultRole: 'worksite' });
}

/** The lists by which the core knows where a day begins, ends and is spent. */
function listSites(sites: readonly WorkSite[]) {
  // Goes role by role, so boundary places precede parking anchors. An anchor P and a worksite W
  // give start [P], end [P] and worksites [W]; a site without a role is in no list.
  const named = (name: (site: WorkSite) => string | null, ...roles: WorkSiteRole[]) =>
    uniqueTexts(roles.flatMap((role) => sites.filter((site) => site.role === role).map(name)));
  return {
    startCandidateIds: named(resolveWorkSiteCandidateId, 'boundary_start', 'parking_anchor'),
    endCandidateIds: named(resolveWorkSiteCandidateId, 'boundary_end', 'parking_anchor'),
    worksiteCandidateIds: named(resolveWorkSiteCandidateId, 'worksite'),
    startRuntimeCandidateKeys: named(runtimeKeyOf, 'boundary_start', 'parking_anchor'),
    endRuntimeCandidateKeys: named(runtimeKeyOf, 'boundary_end', 'parking_anchor'),
    worksiteRuntimeCandidateKeys: named(runtimeKeyOf, 'worksite'),
  };
}

const KEY_LISTS = ['startRuntimeCandidateKeys', 'endRuntimeCandidateKeys', 'worksiteRuntimeCandidateKeys'] as const;

/** The lifecycle was compiled before all sites were known. This brings it into line with those that are watched. */
export function normalizeAutomationLifecycleWithSites(input: {
  automationLifecycle?: AutomationLifecycle | null;
  runtimePolicyMetadata?: Partial<RuntimePolicyMetadata> | null;
  workSites: readonly WorkSite[];
}): AutomationLifecycle | null {
  const { automationLifecycle: lifecycle, workSites } = input;
  if (!lifecycle) return null;
  const metadata = input.runtimePolicyMetadata ?? {};
  const lists = listSites(workSites);
  const codes = uniqueTexts(lifecycle.blockedReasonCodes ?? []);
  // Dropped because the result declares the unified authority itself. A lifecycle blocked by this
  // code alone ends with an empty list and can be promoted.
  const blockedReasonCodes = codes.filter((code) => code !== OBSOLETE_BLOCK);
  const unified = { ...lifecycle, runtimeAuthority: 'unified', blockedReasonCodes } as const;

  // A parking round trip needs its target named by the lifecycle or the metadata; for other
  // topologies the first watched worksite stands in.
  const isRoundTrip = metadata.topology === 'parking_roundtrip';
  const targetProjectId =
    lifecycle.targetProjectId ??
    metadata.boundaryTargetProjectId ??
    (isRoundTrip ? null : (lists.worksiteCandidateIds[0] ?? null));
  // Start, end and worksite must each have at least one key, otherwise the round trip would lack
  // one of its parts.
  const isReady = isRoundTrip && Boolean(targetProjectId) && KEY_LISTS.every((name) => lists[name].length > 0);
  const isPromoted = lifecycle.kind !== 'boundary_roundtrip' && isReady && blockedReasonCodes.length === 0;
  // Compares lengths: 1 worksite key against 2 watched worksites is incomplete, and a missing list
  // is incomplete even against an empty one.
  const isComplete = KEY_LISTS.every((name) => lifecycle[name]?.length === lists[name].length);
  // Here the lifecycle keeps its own lists and target; the target derived above is not written
  // into it.
  if (!isPromoted && isComplete) return unified;

  const target = workSites.find((site) => resolveWorkSiteProjectId(site) === targetProjectId);
  const { startBoundaryZoneId, endBoundaryZoneId } = metadata;
  // Two zone ids count as the same place only if they are present and equal; this also selects the
  // close strategy below.
  const samePlaceStartStop =
    lifecycle.samePlaceStartStop === true || (!!startBoundaryZoneId && startBoundaryZoneId === endBoundaryZoneId);
  // The lists are spread after the lifecycle so that the watched sites replace its older ones. For
  // names and window times, the lifecycle's own values go before the metadata.
  return {
    ...unified,
    ...lists,
    kind: isPromoted ? 'boundary_roundtrip' : lifecycle.kind,
    targetProjectId,
    targetProjectName:
      lifecycle.targetProjectName ?? metadata.boundaryTargetProjectName ?? target?.targetProjectName ?? null,
    samePlaceStartStop,
    samePlaceCloseStrategy: samePlaceStartStop ? 'departure_after_schedule_end' : 'none',
    windowStartTsUtc: lifecycle.windowStartTsUtc ?? metadata.windowStartTsUtc ?? null,
    windowEndTsUtc: lifecycle.windowEndTsUtc ?? metadata.windowEndTsUtc ?? null,
    travelBehavior: 'keep_open',
  };
}
