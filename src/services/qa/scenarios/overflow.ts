/*
 * Gives the native core more sites than it can watch while a visit is open, then checks that the
 * site of this visit is still among the watched ones. overflowRanking refuses early without a
 * session or a readable core state; otherwise crowd runs inside leavingNothing, which is given the
 * saved state. Diagnostics are exported once before the core is configured and once after, and
 * that order matters: only records that are new in the second export count as evidence.
 */
import type { WorkSite } from '#platform/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveWorkSiteRadius } from '@/services/attendanceCore/projectWorkSites';
import { resolveWorkSiteProjectId } from '@/services/attendanceCore/workSites';
import type { ActiveSession } from '@/services/timeTracking/timeTrackingService';
import { finiteOrNull, isRecord, type PlainRecord, recordsOf, textOrNull, trimmedOrNull } from '@/utils/plainData';
import { isSameOpenVisit, playScenario, refuse, type Scene, type Verdict } from './frame';
import { leavingNothing, type NativeCoreState, QA_VERSION_MARK, readNativeCoreState } from './leftovers';
import type { QaScenarioRequest } from './request';

export const QA_SITE_POSITION = { latitude: 47.3452567, longitude: 25.3555633 };
export const FIRST_CONFIGURATION_VERSION = 'attendance_core_shadow_v1';

const FILLER_SITES = 129;
/** As many sites as the native core can watch. */
const MOST_ARMED_SITES = 100;
const FAILED = 'qa_overflow_ranking_failed';
/**
 * The order is a preference: readArming looks for a success among all new records before it
 * settles for an attempt.
 */
const ARM_CODES = ['attendance_geofence_arm_success', 'attendance_geofence_arm_attempt'];

type Place = Pick<WorkSite, 'latitude' | 'longitude' | 'radius' | 'geofenceType' | 'polygon'>;

/**
 * Stands in when the core knows no site for the project of the visit.
 */
const QA_PLACE: Place = { ...QA_SITE_POSITION, radius: 60, geofenceType: 'circle', polygon: null };

/**
 * More sites than can be watched, the one of the open visit last in order. It stays where it really is: a core that is
 * left with this list must not find that the worker has gone.
 */
export function buildOverflowSiteSnapshot(session: ActiveSession, place = QA_PLACE): WorkSite[] {
  // The fillers run in a diagonal line in steps of 0.0015 degrees, from 47/25 to 47.192/25.192 for
  // index 128. QA_SITE_POSITION lies beyond the end of that line, so no filler shares its
  // coordinates.
  const fillers = Array.from({ length: FILLER_SITES }, (_, index) => ({
    id: `qa_overflow_site_${index}`,
    name: `QA Overflow Site ${index}`,
    latitude: 47 + index * 0.0015,
    longitude: 25 + index * 0.0015,
    radius: 50,
    assignedPriority: index,
    geofenceType: 'circle',
    polygon: null,
  }));
  // First in the array, but last by priority: 999 stands behind the fillers' 0 to 128. With the
  // 129 fillers this makes 130 sites, 30 more than MOST_ARMED_SITES.
  return [{ id: session.projectId, name: session.projectName, ...place, assignedPriority: 999 }, ...fillers];
}

/**
 * Matches by the resolved project id, because a site's own id need not be the project's. The
 * defaults fill in only fields that are undefined.
 */
function placeOf({ projectId }: ActiveSession, { sites }: NativeCoreState): Place {
  const site = sites.find((known) => resolveWorkSiteProjectId(known) === projectId);
  if (!site) return QA_PLACE;
  const { latitude, longitude, geofenceType = 'circle', polygon = null } = site;
  return { latitude, longitude, radius: resolveWorkSiteRadius(site), geofenceType, polygon };
}

/** What the core says of its watching since it was configured; an earlier record proves nothing. */
function readArming(records: PlainRecord[], earlier: ReadonlySet<string>): PlainRecord {
  // Records are compared by their JSON text, so a new one counts as new only if something in it
  // differs from every earlier one.
  const fresh = records.filter((record) => !earlier.has(JSON.stringify(record)));
  // With a fresh attempt followed by a fresh success, flatMap still puts the success first. With
  // neither, record is undefined and the payload becomes an empty object, which leaves the list of
  // armed sites empty.
  const [record] = ARM_CODES.flatMap((code) => fresh.filter((candidate) => candidate.code === code));
  return isRecord(record?.payload) ? record.payload : {};
}

async function crowd(session: ActiveSession, saved: NativeCoreState, scene: Scene): Promise<Verdict> {
  const { projectId, projectName, workerId } = session;
  const place = placeOf(session, saved);
  const { recentDiagnostics: earlier } = await attendanceCoreModule.exportDiagnostics();
  // The saved configuration comes first so that the fields below override it. The last known
  // position is set to the place of the visit, and the version gets the QA mark and the time of
  // handling appended, which sets it apart from the saved one.
  const configuration = {
    ...saved.configuration,
    version: `${saved.configuration.version ?? FIRST_CONFIGURATION_VERSION}${QA_VERSION_MARK}overflow:${scene.handledAt}`,
    workerId,
    currentWorkerId: workerId,
    autoEnabled: true,
    preserveSiteCache: false,
    lastKnownLatitude: place.latitude,
    lastKnownLongitude: place.longitude,
    lastKnownAccuracy: 10,
    lastKnownAt: scene.handledAt,
    updatedAt: scene.handledAt,
  };
  await attendanceCoreModule.configure(configuration, buildOverflowSiteSnapshot(session, place));

  const { siteCount, health, recentDiagnostics } = await attendanceCoreModule.exportDiagnostics();
  const known = new Set(recordsOf(earlier).map((record) => JSON.stringify(record)));
  const payload = readArming(recordsOf(recentDiagnostics), known);
  // Wrapping and flattening accepts a list, a single id or nothing at all; blank entries are
  // dropped.
  const armedSiteIds = [payload.siteIds].flat().filter((id) => trimmedOrNull(id) !== null);
  const activeSessionSiteId = textOrNull(payload.activeSessionSiteId);
  const armedCount = finiteOrNull(payload.armedCount) ?? finiteOrNull(health.armedGeofenceCount);
  const omittedCandidateCount = finiteOrNull(payload.omittedCandidateCount);
  // One sign is enough. If the core reports all 130 sites, the count alone proves the overflow,
  // even when the payload is empty.
  const overflow =
    payload.overflow === true ||
    payload.geofenceOverflow === true ||
    (omittedCandidateCount ?? 0) > 0 ||
    siteCount > MOST_ARMED_SITES;

  const { session: sessionAfter, nativeProjectId } = await scene.after();
  const localPreserved = isSameOpenVisit(session, sessionAfter);
  // A core that does not name the site of the active session is accepted, but one that names
  // another project is not. Either way the project itself must be in the armed list.
  const isPassed =
    overflow &&
    localPreserved &&
    [null, projectId].includes(activeSessionSiteId) &&
    armedSiteIds.includes(projectId) &&
    (armedCount ?? 0) > 0;
  const judged = isPassed ? 'overflow_current_site_armed' : 'current_site_not_armed_under_overflow';
  return {
    isPassed,
    reason: overflow ? judged : 'overflow_not_detected',
    localPreserved,
    nativeProjectionPreserved: nativeProjectId === null ? null : nativeProjectId === projectId,
    project: { id: projectId, name: projectName },
    findings: {
      checkInResult: null,
      diagnosticSummary: {
        siteCount,
        overflow,
        armedCount,
        omittedCandidateCount,
        activeSessionSiteId,
        armedSiteIds,
        rankingSource: textOrNull(payload.rankingSource),
      },
      migrationProbe: null,
    },
  };
}

async function overflowRanking(scene: Scene): Promise<Verdict> {
  const { session } = scene.before;
  const findings = { checkInResult: null, diagnosticSummary: null, migrationProbe: null };
  if (!session) return refuse('no_local_active_session', { project: {}, findings });
  const project = { id: session.projectId, name: session.projectName };
  const saved = await readNativeCoreState();
  if (!saved) return refuse(FAILED, { project, findings, localPreserved: true });
  // The error is caught inside the callback, so leavingNothing receives a verdict in both cases.
  // An error with an empty message, or a thrown value that is no Error, is reported as FAILED.
  return leavingNothing({ nativeCore: saved }, () =>
    crowd(session, saved, scene).catch(async (error) => {
      const { session: sessionAfter } = await scene.after();
      const reason = (error instanceof Error && error.message) || FAILED;
      return refuse(reason, { project, findings, localPreserved: isSameOpenVisit(session, sessionAfter) });
    }),
  );
}

export const runAttendanceOverflowRankingScenario = (request: QaScenarioRequest) =>
  playScenario(request, overflowRanking);
