/*
 * Builds the answer from which a phone learns how to record a worker's attendance. mobileConfigFor
 * joins the worker's own rules, the company's settings and the sites that attendanceSites lets
 * through, and only reads from the store. Several values stand in more than one part of the
 * answer, so they come from shared constants and objects that keep the copies equal.
 */
import type { Document, Reader } from '../store';
import { projectsOf } from './access';
import { privacyPolicyFor } from './privacyPolicy';
import { assignmentsOf, longestShiftOf } from './schedule';

/**
 * In metres, for the general settings; each site in the snapshot carries its own radius.
 */
const DEFAULT_RADIUS = 300;
/**
 * Also gives the automatic clock-out, 12 * 60 = 720 minutes. The limit in operationalConfig comes
 * from longestShiftOf instead.
 */
const LONGEST_SHIFT_HOURS = 12;

/** Everything the phone must know to record this worker's attendance. */
export function mobileConfigFor(db: Reader, worker: Document<'workers'>, now: number) {
  // A worker without rules, or with a rule left undefined, may clock himself and needs no photo.
  const { attendanceMode, attendanceRules: { canSelfClock = true, requirePhoto = false } = {} } = worker;
  // Counts only where the worker may clock himself; otherwise the approval policy is that a
  // supervisor creates the record.
  const afterCheckIn = attendanceMode === 'supervisor_approval' ? 'supervisor_after_self_checkin' : 'none';
  const sites = attendanceSites(db, worker);
  const company = db.get('companies', worker.companyId);
  const assignmentScope = {
    strictAssignmentScopeForAutoAttendance: true,
    assignmentScopeEmpty: sites.length === 0,
    assignmentScopeCount: sites.length,
  };
  // The company's activitySettings are spread last, so a syncIntervalMs among them replaces the 30
  // seconds given here. Without a company or settings the defaults stand.
  return {
    success: true,
    config: {
      pontajMode: attendanceMode,
      gpsRequired: false,
      geofenceEnabled: true,
      geofenceRadius: DEFAULT_RADIUS,
      enableGeofenceDetection: true,
      outsideScheduleBehavior: 'flag_not_block',
      maxShiftHours: LONGEST_SHIFT_HOURS,
      requirePhoto,
      autoClockOutMinutes: LONGEST_SHIFT_HOURS * 60,
    },
    ...assignmentScope,
    iosAutoAttendance: null,
    iosManualAttendance: null,
    runtimePolicy: {
      legacy: { pontajMode: attendanceMode, gpsRequired: false },
      attendanceProfile: {
        rules: {
          approvalPolicy: canSelfClock ? afterCheckIn : 'supervisor_only_can_create',
          locationPolicy: 'gps_preferred',
          exceptionThresholds: {
            lunchReturnGraceMinutes: company?.lunchReturnGraceMinutes ?? null,
            maxSessionHours: LONGEST_SHIFT_HOURS,
          },
        },
      },
      geofence: { enabled: true, radiusMeters: DEFAULT_RADIUS },
      schedule: { outsideScheduleBehavior: 'flag_not_block' },
      assignmentScope: { ...assignmentScope, eligibleWorksiteIds: sites.map((site) => site.id) },
      scheduleSource: assignmentsOf(db, worker._id).length > 0 ? 'published_schedule' : null,
      validationIssues: [],
      privacyPolicy: privacyPolicyFor(db, worker, now),
    },
    siteSnapshot: sites,
    operationalConfig: {
      geofenceRadiusMeters: DEFAULT_RADIUS,
      syncIntervalMs: 30_000,
      maxShiftDurationMs: longestShiftOf(db, worker),
      ...company?.activitySettings,
    },
  };
}

/** The sites at which the phone may record this worker by itself. */
function attendanceSites(db: Reader, worker: Document<'workers'>) {
  // A site must be assigned, geofenced and open to this worker, all three. Priorities are numbered
  // after the filter, from 0 and without gaps, in the order of projectsOf.
  const assigned = new Set(assignmentsOf(db, worker._id).map((one) => one.projectId));
  return projectsOf(db, worker)
    .filter((project) => assigned.has(project._id) && project.geofenceEnabled && takesPart(project, worker._id))
    .map(({ _id, name, location }, index) => ({
      id: _id,
      name,
      candidateId: _id,
      candidateName: name,
      runtimeCandidateKey: `${_id}:worksite`,
      role: 'worksite',
      sourceType: 'project',
      targetProjectId: _id,
      targetProjectName: name,
      latitude: location.lat,
      longitude: location.lng,
      radius: location.radius,
      geofenceType: location.geofenceType,
      polygon: location.polygon ?? null,
      wakeCircle: location.wakeCircle ?? null,
      assignedPriority: index,
    }));
}

/**
 * Any other mode, or none, keeps the worker out, and "specific" without a list admits nobody.
 */
function takesPart({ autoCheckInMode, allowedWorkerIds = [] }: Document<'projects'>, workerId: string): boolean {
  return autoCheckInMode === 'all' || (autoCheckInMode === 'specific' && allowedWorkerIds.includes(workerId));
}
