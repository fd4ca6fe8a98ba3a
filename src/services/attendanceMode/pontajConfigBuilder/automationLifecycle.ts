/*
 * Compiles work sites, policy metadata and the attendance mode into one lifecycle record for
 * automatic tracking. Sites are first sorted by role into worksite, start and end candidates. For
 * a parking roundtrip, missing pieces are then gathered as reason codes, and these decide whether
 * the day can run automatically. For other topologies the mode alone decides that.
 */
import type { WorkSite, WorkSiteRole } from '#platform/attendanceCore';
import type { PontajMode } from '../pontajModeService/types';
import type { RuntimePolicyMetadata } from './policyMetadata';
import type { AutomationLifecycle } from './types';

const MANUAL_MODES: ReadonlySet<PontajMode> = new Set(['manual', 'gps_required', 'supervisor_approval']);

/**
 * Drops whatever is not text or is blank, and keeps the first of any duplicates in its original
 * order.
 */
const uniqueTexts = (values: readonly unknown[]): string[] => [
  ...new Set(values.filter((value): value is string => typeof value === 'string' && value.trim() !== '')),
];

/** The candidates of some sites, by the order of the roles and then of the sites. */
function candidatesWith(sites: readonly WorkSite[], ...roles: WorkSiteRole[]) {
  const chosen = roles.flatMap((role) => sites.filter((site) => site.role === role));
  return {
    ids: uniqueTexts(chosen.map((site) => site.candidateId)),
    runtimeKeys: uniqueTexts(chosen.map((site) => site.runtimeCandidateKey)),
  };
}

/** Tells the automatic tracking how this worker's day opens and closes. */
export function compileAutomationLifecycle(
  sites: readonly WorkSite[],
  metadata: RuntimePolicyMetadata | null,
  mode: PontajMode,
): AutomationLifecycle {
  const worksites = candidatesWith(sites, 'worksite');
  // A parking anchor serves both ends of the day, so a single one fills the start and the end
  // list; dedicated boundary sites come before it.
  const starts = candidatesWith(sites, 'boundary_start', 'parking_anchor');
  const ends = candidatesWith(sites, 'boundary_end', 'parking_anchor');
  // The first test matters because two missing zone ids would otherwise be equal and count as the
  // same place.
  const samePlaceStartStop =
    Boolean(metadata?.startBoundaryZoneId) && metadata?.startBoundaryZoneId === metadata?.endBoundaryZoneId;

  const isParkingRoundtrip = metadata?.topology === 'parking_roundtrip';
  // A condition that does not hold yields a non-text value, which `uniqueTexts` filters out.
  const blockedReasonCodes = uniqueTexts([
    ...(metadata?.validationIssues ?? []),
    isParkingRoundtrip && !metadata.boundaryTargetProjectId && 'boundary_target_project_missing',
    isParkingRoundtrip && starts.ids.length === 0 && 'missing_start_candidate',
    isParkingRoundtrip && ends.ids.length === 0 && 'missing_end_candidate',
  ]);
  // In a roundtrip one code is enough for manual, whatever the mode: `full_auto` without a target
  // project gives `manual_only`. Elsewhere validation issues are still reported but do not change
  // the kind.
  const isManual = isParkingRoundtrip ? blockedReasonCodes.length > 0 : MANUAL_MODES.has(mode);

  return {
    kind: isManual ? 'manual_only' : isParkingRoundtrip ? 'boundary_roundtrip' : 'site_exit_grace',
    runtimeAuthority: 'unified',
    blockedReasonCodes,
    startCandidateIds: starts.ids,
    endCandidateIds: ends.ids,
    worksiteCandidateIds: worksites.ids,
    startRuntimeCandidateKeys: starts.runtimeKeys,
    endRuntimeCandidateKeys: ends.runtimeKeys,
    worksiteRuntimeCandidateKeys: worksites.runtimeKeys,
    targetProjectId: metadata?.boundaryTargetProjectId ?? null,
    targetProjectName: metadata?.boundaryTargetProjectName ?? null,
    windowStartTsUtc: metadata?.windowStartTsUtc ?? null,
    windowEndTsUtc: metadata?.windowEndTsUtc ?? null,
    samePlaceStartStop,
    samePlaceCloseStrategy: samePlaceStartStop ? 'departure_after_schedule_end' : 'none',
    travelBehavior: 'keep_open',
    legacyModeMirror: mode,
  };
}
