/*
 * Declares the shapes that describe how a working day may open and close by itself; these are
 * types only, so nothing runs here. One lists the candidates and the closing behaviour, the other
 * the topology, boundaries and sites behind such a decision. Both carry a time window and the same
 * single runtimeAuthority value.
 */
import type { WorkSite } from '#platform/attendanceCore';
import type { PontajMode } from './pontajModeService/types';

/** How the working day of a worker opens and closes by itself. */
export interface AutomationLifecycle {
  kind: 'site_exit_grace' | 'boundary_roundtrip' | 'manual_only';
  runtimeAuthority: 'unified';
  blockedReasonCodes: string[];
  startCandidateIds: string[];
  endCandidateIds: string[];
  worksiteCandidateIds: string[];
  startRuntimeCandidateKeys: string[];
  endRuntimeCandidateKeys: string[];
  worksiteRuntimeCandidateKeys: string[];
  targetProjectId: string | null;
  targetProjectName: string | null;
  /**
   * Each bound can be null by itself, so check both before comparing times.
   */
  windowStartTsUtc: number | null;
  windowEndTsUtc: number | null;
  samePlaceStartStop: boolean;
  samePlaceCloseStrategy: 'departure_after_schedule_end' | 'none';
  travelBehavior: 'keep_open';
  legacyModeMirror: PontajMode;
}

export interface RuntimePolicyMetadata {
  topology: string | null;
  /**
   * Required even when topology is null.
   */
  topologySource: string;
  issue: string;
  canAutoOpen: boolean;
  parkingAnchorId: string | null;
  startBoundaryZoneId: string | null;
  endBoundaryZoneId: string | null;
  allowedSessionTopologies: string[];
  defaultSessionTopology: string | null;
  dayTopologyPlanId: string | null;
  plannedWorksiteIds: string[];
  eligibleWorksiteIds: string[];
  boundaryTargetProjectId: string | null;
  boundaryTargetProjectName: string | null;
  /**
   * Whole sites, whereas the worksite lists above hold only strings.
   */
  siteCandidates: WorkSite[];
  shiftDate: string | null;
  windowStartTsUtc: number | null;
  windowEndTsUtc: number | null;
  scheduleSource: string | null;
  validationIssues: string[];
  runtimeAuthority: 'unified';
}
