/*
 * Describes what the server may send about attendance and the lifecycle that is derived from it. A
 * payload carries flat settings and, beside them, a runtime policy with nested groups that can say
 * the same things; where both speak, the flat setting wins. Nearly every server field may be null
 * or absent, so readers need a fallback for each. AutomationLifecycle is the strict counterpart:
 * its fields are all present, and null marks an unknown target or window.
 */
import type { GeoPoint, WorkSite } from '#platform/attendanceCore';
import type { PlainRecord } from '@/utils/plainData';
import type { OutsideScheduleBehavior, PontajMode } from '../pontajModeService/types';

type Maybe<T> = T | null;

/** How the working day of a worker opens and closes by itself. */
export interface AutomationLifecycle {
  /**
   * A roundtrip that lacks its target project or a place to open or close becomes manual_only,
   * with the causes in blockedReasonCodes. A payload without any policy gives site_exit_grace.
   */
  kind: 'site_exit_grace' | 'boundary_roundtrip' | 'manual_only';
  runtimeAuthority: 'unified';
  blockedReasonCodes: string[];
  startCandidateIds: string[];
  endCandidateIds: string[];
  worksiteCandidateIds: string[];
  /**
   * Runtime keys tell apart what candidate ids alone do not: the site yard in the role
   * parking_anchor has the key yard:parking_anchor, so one id can appear in several roles.
   */
  startRuntimeCandidateKeys: string[];
  endRuntimeCandidateKeys: string[];
  worksiteRuntimeCandidateKeys: string[];
  targetProjectId: string | null;
  targetProjectName: string | null;
  windowStartTsUtc: number | null;
  windowEndTsUtc: number | null;
  /**
   * True when the day opens and closes at one place, as with a parking yard on both sides.
   * Arriving there and leaving there then look alike, which is why a close strategy goes with it.
   */
  samePlaceStartStop: boolean;
  samePlaceCloseStrategy: 'departure_after_schedule_end' | 'none';
  travelBehavior: 'keep_open';
  /**
   * Repeats the worker's recording mode, for example full_auto for an empty payload.
   */
  legacyModeMirror: PontajMode;
}

export interface ServerGeofence {
  /**
   * An explicit false keeps the geofence out of the sites; null or absent leaves it in.
   */
  enabled?: Maybe<boolean>;
  projectId?: Maybe<string>;
  id?: Maybe<string>;
  projectName?: Maybe<string>;
  name?: Maybe<string>;
  latitude: number;
  longitude: number;
  /**
   * Goes before radius when both are sent: 80 here and 500 there give a site radius of 80.
   */
  radiusMeters?: Maybe<number>;
  radius?: Maybe<number>;
  geofenceType?: Maybe<string>;
  polygon?: Maybe<GeoPoint[]>;
  wakeCircle?: Maybe<GeoPoint & { radius: number }>;
}

/** What the day's sites are to the worker: where the day may open and close, and what is worked at in between. */
export interface TopologyResolution {
  topology?: Maybe<string>;
  resolutionSource?: Maybe<string>;
  issue?: Maybe<string>;
  canAutoOpen?: Maybe<boolean>;
  parkingAnchorId?: Maybe<string>;
  startBoundaryZoneId?: Maybe<string>;
  endBoundaryZoneId?: Maybe<string>;
  allowedSessionTopologies?: Maybe<string[]>;
  defaultSessionTopology?: Maybe<string>;
  dayTopologyPlanId?: Maybe<string>;
  /**
   * Its _id serves as the plan id when dayTopologyPlanId is empty here, before the policy's own
   * plan id is tried.
   */
  activePlan?: Maybe<{ _id?: Maybe<string> }>;
  plannedWorksiteIds?: Maybe<string[]>;
  eligibleWorksiteIds?: Maybe<string[]>;
  boundaryTargetProjectId?: Maybe<string>;
  boundaryTargetProjectName?: Maybe<string>;
  shiftDate?: Maybe<string>;
  windowStartTsUtc?: Maybe<number>;
  windowEndTsUtc?: Maybe<number>;
}

/**
 * Shared by the flat payload and the policy's assignmentScope group, so both spell these settings
 * alike.
 */
interface AssignmentScope {
  strictAssignmentScopeForAutoAttendance?: Maybe<boolean>;
  assignmentScopeEmpty?: Maybe<boolean>;
  assignmentScopeCount?: Maybe<number>;
}

export interface ServerRuntimePolicy {
  legacy?: Maybe<{ pontajMode?: Maybe<string>; gpsRequired?: Maybe<boolean> }>;
  attendanceProfile?: Maybe<{
    rules?: Maybe<{
      approvalPolicy?: Maybe<string>;
      locationPolicy?: Maybe<string>;
      exceptionThresholds?: Maybe<{ lunchReturnGraceMinutes?: Maybe<number>; maxSessionHours?: Maybe<number> }>;
    }>;
  }>;
  geofence?: Maybe<{ enabled?: Maybe<boolean>; radiusMeters?: Maybe<number> }>;
  schedule?: Maybe<{ outsideScheduleBehavior?: Maybe<OutsideScheduleBehavior> }>;
  assignmentScope?: Maybe<AssignmentScope & { eligibleWorksiteIds?: Maybe<string[]> }>;
  /**
   * Left unknown so that it has to be checked before use; a policy that cannot be read ends up as
   * null and grants nothing.
   */
  privacyPolicy?: unknown;
  /**
   * Either the plain name of the topology or the whole resolution, so a reader must test the type
   * first.
   */
  topology?: Maybe<string | TopologyResolution>;
  topologyResolution?: Maybe<TopologyResolution>;
  parkingAnchorId?: Maybe<string>;
  allowedSessionTopologies?: Maybe<string[]>;
  defaultSessionTopology?: Maybe<string>;
  dayTopologyPlanId?: Maybe<string>;
  scheduleSource?: Maybe<string>;
  validationIssues?: Maybe<string[]>;
}

/** The attendance settings as the server sends them. Only lists and records are checked; the reader checks the rest. */
export interface ServerPontajConfigPayload extends AssignmentScope {
  /**
   * A mode found here or in pontajMode is free text from the server. Names that are not recognised
   * map to full_auto.
   */
  mode?: Maybe<string>;
  pontajMode?: Maybe<string>;
  gpsRequired?: Maybe<boolean>;
  geofenceEnabled?: Maybe<boolean>;
  geofenceRadius?: Maybe<number>;
  outsideScheduleBehavior?: Maybe<OutsideScheduleBehavior>;
  maxShiftHours?: Maybe<number>;
  iosAutoAttendance?: Maybe<PlainRecord>;
  iosManualAttendance?: Maybe<PlainRecord>;
  siteSnapshot?: Maybe<WorkSite[]>;
  geofences?: Maybe<ServerGeofence[]>;
  automationLifecycle?: Maybe<AutomationLifecycle>;
  runtimePolicy?: Maybe<ServerRuntimePolicy>;
}
