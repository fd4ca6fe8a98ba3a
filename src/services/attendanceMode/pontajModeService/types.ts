import type { AttendancePrivacyDutyStop, AttendancePrivacyPolicy, WorkSite } from '#platform/attendanceCore';
import type { NoticeType } from '@/services/notifications/kinds';
import type { CapturedSession, SignIn } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import type { AutomationLifecycle, RuntimePolicyMetadata } from '../pontajConfigBuilder';

export type PontajMode =
  'full_auto' | 'scheduled_auto' | 'semi_auto' | 'manual' | 'gps_required' | 'supervisor_approval';

export type OutsideScheduleBehavior = 'block' | 'flag_not_block';

/** Stands for a stop that cannot be read: it ends every sensing. */
export interface InvalidDutyStop {
  invalid: true;
}

/** How the company wants this worker's attendance recorded. */
export interface PontajConfig {
  mode: PontajMode;
  geofenceEnabled: boolean;
  /** Metres, for sites without a usable radius of their own. */
  geofenceRadius: number;
  requirePhoto: boolean;
  requireNotes: boolean;
  autoCheckoutAfterMinutes: number;
  allowWorkerOverride: boolean;
  notifyOnGeofenceEntry: boolean;
  notifyOnGeofenceExit: boolean;
  outsideScheduleBehavior: OutsideScheduleBehavior;
  autoCheckoutGracePeriodMs: number;
  gpsRequired?: boolean;
  maxShiftHours?: number;
  strictAssignmentScopeForAutoAttendance: boolean;
  /** The server confirmed that the worker has no assigned site. */
  assignmentScopeEmpty: boolean;
  assignmentScopeCount: number | null;
  iosAutoAttendance: PlainRecord | null;
  iosManualAttendance: PlainRecord | null;
  siteSnapshot: WorkSite[] | null;
  automationLifecycle: AutomationLifecycle | null;
  runtimePolicyMetadata: RuntimePolicyMetadata | null;
  privacyPolicy: AttendancePrivacyPolicy | null;
  /** The worker's own end of duty; never changed by the server. */
  privacyDutyStop: AttendancePrivacyDutyStop | InvalidDutyStop | null;
  privacyPolicyHistory: AttendancePrivacyPolicy[];
  canSelfClock: boolean;
  requiresSupervisorApproval: boolean;
  /** How long a worker may be away from his site without ending his visit there; null when the company grants no break. */
  lunchReturnGraceMinutes: number | null;
  sameSiteBreakGraceMs: number | null;
  runtimeAuthority: 'unified';
}

/** "unavailable": neither the phone nor the server could say how this worker's attendance is recorded. */
export type RuntimeConfigStatus = 'unresolved' | 'resolved' | 'unavailable';

export interface RuntimeConfigHydration {
  owner: CapturedSession;
  status: RuntimeConfigStatus;
}

export interface PontajConfigView extends PontajConfig {
  runtimeConfigHydration: RuntimeConfigStatus;
  runtimeOwner: SignIn | null;
}

export type PontajSessionSource = 'auto_geofence' | 'manual' | 'semi_auto';

export interface PontajCurrentSession {
  entryId: string;
  workerId: string;
  projectId: string;
  checkInTime: number;
  /** Latitude, comma, longitude. */
  checkInLocation?: string;
  source: PontajSessionSource;
  status: 'active' | 'pending_approval';
  /** A local time entry stands behind it, not the native core. */
  isLocal: boolean;
}

export interface PontajPendingSuggestion {
  projectId: string;
  timestamp: number;
  location: string;
  expiresAt: number;
}

export interface PontajGeofenceEvent {
  projectId: string;
  projectName: string;
  latitude: number;
  longitude: number;
  isEntering: boolean;
  timestamp: number;
}

export interface PontajCheckInOptions {
  auto: boolean;
  location?: string | null;
  notes?: string | null;
  source?: PontajSessionSource;
}

export interface PontajCheckOutOptions {
  auto?: boolean;
  location?: string | null;
  notes?: string | null;
  locationCapturedAt?: number | null;
}

/** Who runs the repeated readings outside a site: the native core, or this service. */
export type AttendanceAutomationAuthority = 'seamless' | 'pontaj_mode';

export type SeamlessPontajMode = 'full_auto' | 'scheduled_auto' | 'semi_auto' | 'manual';

export interface SeamlessTrackingRef {
  setPontajMode(mode: SeamlessPontajMode): unknown;
}

export interface PontajNoticeAction {
  identifier: string;
  title: string;
  options?: { isDestructive?: boolean; isAuthenticationRequired?: boolean };
}

export type PontajNoticeData = { type: NoticeType; notificationId?: string } & PlainRecord;
