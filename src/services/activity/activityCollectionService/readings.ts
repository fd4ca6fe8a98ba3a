/*
 * Turns a run into plain objects for callers outside, who thus need not hold the run itself. Most
 * functions accept null and answer with nulls, zeros or defaults when nothing is running. Where
 * two runs are passed, the first is the current one and supplies live values, while the second may
 * already have ended. Only the segment delta writes to the run: it moves the mark from which the
 * next delta is measured.
 */
import { getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { finiteOrNull } from '@/utils/plainData';
import { getActivityEmoji, getActivityLabel } from './labels';
import { Positions } from './positions';
import { checkGeofence } from './rules';
import { type CollectionRun, UNCLASSIFIED } from './run';

/**
 * These types follow the functions' return values, so adding or renaming a field there changes
 * what importers see.
 */
export type GpsHealth = ReturnType<typeof gpsHealthOf>;
export type ActivityCollectionState = ReturnType<typeof stateOf>;
export type SegmentDeltaSnapshot = ReturnType<typeof takeSegmentDelta>;
export type ActivityRealTimeUpdate = ReturnType<typeof realTimeUpdateOf>;
// What others may know of a run. Of one that has ended remain its floors, its intensity and how the GPS served it.

type Run = CollectionRun | null;

/**
 * The raw last fix, however old and without a check of its coordinates. Null until the run has a
 * fix.
 */
export function lastLocationOf(run: Run): { latitude: number; longitude: number } | null {
  const coords = run?.positions.fix?.coords;
  return coords ? { latitude: coords.latitude, longitude: coords.longitude } : null;
}

/**
 * Null means unknown: no run or no fix yet. With a fix but no geofence the answer is true.
 */
export function isOnSite(run: Run): boolean | null {
  const place = lastLocationOf(run);
  return run && place && checkGeofence(run.context.geofence, place);
}

/**
 * The health counters are copied, so a caller's object does not change with later fixes. The
 * position fields come from the current run and turn null once it stops.
 */
export function gpsHealthOf(run: Run, latest: Run) {
  const fix = run?.positions.fix;
  return {
    ...(latest?.positions ?? new Positions()).health,
    lastLocationTimestamp: fix?.timestamp ?? null,
    accuracy: fix?.coords.accuracy ?? null,
    lastLatitude: fix?.coords.latitude ?? null,
    lastLongitude: fix?.coords.longitude ?? null,
    backgroundPermissionMissing: false,
  };
}

export function stateOf(run: Run, latest: Run) {
  const { activity, confidence } = run?.classified ?? UNCLASSIFIED;
  const { workerId = null, projectId = null, timeEntryId = null } = run?.context ?? {};
  return {
    isCollecting: run?.phase === 'collecting',
    sampleCount: run?.history.samples.length ?? 0,
    currentSteps: run?.steps ?? 0,
    floorsClimbed: latest?.floorCounter.floors ?? 0,
    totalDistanceMeters: run?.distance ?? 0,
    currentActivity: activity,
    currentConfidence: confidence,
    currentIntensity: (latest?.classified ?? UNCLASSIFIED).intensity,
    workerId,
    projectId,
    timeEntryId,
    // With which the run was started; the other turns into the server's.
    localEntryId: run?.localEntryId ?? null,
    sessionStartTime: run?.startedAt ?? null,
    gpsStatus: gpsHealthOf(run, latest).status,
  };
}

/** Since the last call. */
export function takeSegmentDelta(run: Run) {
  const totals = { steps: run?.steps ?? 0, distance: run?.distance ?? 0, floors: run?.floorCounter.floors ?? 0 };
  // The first call has no earlier mark and compares the totals with themselves, giving zero
  // deltas. If it saw 120 steps and the next sees 150, that one reports 30.
  const told = run?.told ?? totals;
  // The mark moves even if the caller drops the result, so a second consumer would take steps away
  // from the first.
  if (run) run.told = totals;
  return {
    location: lastLocationOf(run),
    stepsDelta: Math.max(0, totals.steps - told.steps),
    distanceDelta: Math.max(0, totals.distance - told.distance),
    pressureHpa: run?.floorCounter.latest?.pressureHpa ?? null,
    floorsDelta: Math.max(0, totals.floors - told.floors),
    gpsSpeedMps: Math.max(0, finiteOrNull(run?.positions.fix?.coords.speed) ?? 0),
  };
}

/**
 * Unlike the other readings this needs a run, and an unknown site answer is passed on as false.
 */
export function realTimeUpdateOf(run: CollectionRun) {
  const { context, classified, positions } = run;
  const place = lastLocationOf(run);
  return {
    workerId: context.workerId,
    projectId: context.projectId,
    timestamp: getAttendancePrivacyNow(),
    location: place && { ...place, accuracy: positions.fix?.coords.accuracy ?? 0 },
    ...classified,
    activityEmoji: getActivityEmoji(classified.activity),
    activityLabel: getActivityLabel(classified.activity),
    stepsSinceCheckin: run.steps,
    isOnSite: isOnSite(run) ?? false,
  };
}
