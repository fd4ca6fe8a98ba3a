/*
 * Flattens the server's runtime policy and its nested day resolution into one record with a
 * definite value, list or null for each field. The day resolution is picked first, then each field
 * takes the first usable source, and which of the two sources goes first differs from field to
 * field. The sites are passed through as they came.
 */
import type { WorkSite } from '#platform/attendanceCore';
import { isRecord } from '@/utils/plainData';
import type { ServerRuntimePolicy, TopologyResolution } from './types';

/**
 * An empty string still wins over a later source. A topology sent as a record is no string, so the
 * day's own topology name is taken instead.
 */
const firstText = (...values: unknown[]): string | null =>
  values.find((value): value is string => typeof value === 'string') ?? null;

/**
 * An empty list wins over a later filled one, and the entries themselves are not checked.
 */
const firstList = (...values: unknown[]): string[] => values.find(Array.isArray) ?? [];

/**
 * The policy's topology field may hold the whole resolution instead of a name; it is used where
 * topologyResolution is no record.
 */
function topologyResolutionOf(policy: ServerRuntimePolicy): TopologyResolution {
  return [policy.topologyResolution, policy.topology].find(isRecord) ?? {};
}

export type RuntimePolicyMetadata = NonNullable<ReturnType<typeof extractAttendanceRuntimePolicyMetadata>>;

export function extractAttendanceRuntimePolicyMetadata(
  policy: ServerRuntimePolicy | null | undefined,
  siteSnapshot: WorkSite[],
) {
  if (!policy || typeof policy !== 'object') return null;
  const day = topologyResolutionOf(policy);
  // For canAutoOpen just an explicit false counts as no; null or a missing value leaves it true.
  return {
    topology: firstText(policy.topology, day.topology),
    topologySource: day.resolutionSource ?? 'none',
    issue: day.issue ?? 'none',
    canAutoOpen: day.canAutoOpen !== false,
    parkingAnchorId: day.parkingAnchorId ?? policy.parkingAnchorId ?? null,
    startBoundaryZoneId: day.startBoundaryZoneId ?? null,
    endBoundaryZoneId: day.endBoundaryZoneId ?? null,
    allowedSessionTopologies: firstList(policy.allowedSessionTopologies, day.allowedSessionTopologies),
    defaultSessionTopology: day.defaultSessionTopology ?? policy.defaultSessionTopology ?? null,
    dayTopologyPlanId: day.dayTopologyPlanId ?? day.activePlan?._id ?? policy.dayTopologyPlanId ?? null,
    plannedWorksiteIds: firstList(day.plannedWorksiteIds),
    eligibleWorksiteIds: firstList(policy.assignmentScope?.eligibleWorksiteIds, day.eligibleWorksiteIds),
    boundaryTargetProjectId: day.boundaryTargetProjectId ?? null,
    boundaryTargetProjectName: day.boundaryTargetProjectName ?? null,
    siteCandidates: siteSnapshot,
    shiftDate: day.shiftDate ?? null,
    windowStartTsUtc: day.windowStartTsUtc ?? null,
    windowEndTsUtc: day.windowEndTsUtc ?? null,
    scheduleSource: firstText(policy.scheduleSource),
    validationIssues: firstList(policy.validationIssues),
    runtimeAuthority: 'unified',
  };
}
