/*
 * Stages disagreements over whose record of the open visit counts and judges how the services
 * settle them. Each exported runner hands playScenario a closure, and the scene it gets back holds
 * the state before the run, the worker id and the moment of handling. The conflict, bootstrap and
 * foreign projection scenarios refuse with a reason before anything is written, then act on the
 * real services inside leavingNothing and read scene.after() for the verdict. The convergence
 * scenario has no refusals and judges the result of a forced scanner pass instead.
 */
import { findOfflineV2Store } from '@/database/findLedger';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore, workerIdsOf } from '@/store/authStore';
import { textOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { isSameOpenVisit, playScenario, refuse, type Scene, type Verdict } from './frame';
import { INVENTED_ENTRY_PREFIX, leavingNothing } from './leftovers';
import type { QaScenarioRequest } from './request';

const MINUTE = 60_000;

/**
 * The floor of 1 keeps the result positive: 100_000 gives 40_000, while 30_000 would give -30_000
 * and becomes 1.
 */
const aMinuteBefore = (instant: number) => Math.max(1, instant - MINUTE);
/**
 * Three answers are possible: null means that no project is shown at all, which a caller must not
 * read as a mismatch.
 */
const isProject = (shown: string | null, projectId: string) => (shown === null ? null : shown === projectId);

/** The server contradicts the open visit: it stays, and the contradiction is noticed. */
async function conflict(request: QaScenarioRequest, scene: Scene): Promise<Verdict> {
  const { handledAt, before, workerId: signedInId } = scene;
  const { session } = before;
  const { serverProjectId, serverProjectName, serverCheckInTs } = request;
  const common = { project: { id: serverProjectId, name: serverProjectName }, findings: { checkInResult: null } };
  if (!session) return refuse('no_local_active_session', common);
  // The visit's own worker goes before the signed-in one, so the entry contradicts the visit under
  // the worker it belongs to.
  const workerId = session.workerId || signedInId;
  if (!workerId) return refuse('missing_worker_id', { ...common, localPreserved: true });

  // Truthy only if the request gives an id and it differs from the visit's. For a visit on 'a', a
  // requested 'b' is used as it is, while 'a' or nothing leads to an invented id, so the entry
  // still contradicts the visit.
  const isOtherProject = serverProjectId && serverProjectId !== session.projectId;
  const isOtherName = serverProjectName && serverProjectName !== session.projectName;
  const entry = {
    _id: `${INVENTED_ENTRY_PREFIX}entry_${handledAt}`,
    workerId,
    projectId: isOtherProject ? serverProjectId : `qa_server_conflict_${phoneTime.now()}`,
    projectName: isOtherName ? serverProjectName : 'QA Server Conflict Site',
    checkIn: serverCheckInTs ?? aMinuteBefore(session.checkInTime),
  };
  // Should the visit end at this very moment, the entry would be taken over in its place.
  const verdict = await leavingNothing({}, async () => {
    await timeTrackingService.reconcileWithServer(entry);
    const { session: sessionAfter, authority, nativeProjectId } = await scene.after();
    // Both halves are needed: a visit that survives without the conflict being recorded fails as
    // well. A lost visit decides the reason first, whether or not the conflict was noticed.
    const localPreserved = isSameOpenVisit(session, sessionAfter);
    const isNoticed = authority.conflicts.includes('external_server_conflict');
    const unchanged = isNoticed ? 'local_authority_preserved' : 'missing_external_server_conflict';
    // The project in the common part repeats what the request asked for, whereas
    // syntheticServerEntry shows what was really sent, including invented values.
    return {
      ...common,
      isPassed: localPreserved && isNoticed,
      reason: localPreserved ? unchanged : 'local_authority_overwritten',
      localPreserved,
      nativeProjectionPreserved: isProject(nativeProjectId, session.projectId),
      syntheticServerEntry: entry,
    };
  });
  // No screen is to go on warning of a conflict that there never was.
  await timeTrackingService.refreshActiveSessionFromStorage();
  return verdict;
}

/** The server knows an open visit that the phone lacks: it is taken over. */
async function serverBootstrap(request: QaScenarioRequest, scene: Scene): Promise<Verdict> {
  const { handledAt, before, workerId } = scene;
  const { serverProjectId, serverProjectName } = request;
  // Refusals return these nulls unchanged; the final verdict replaces only diagnosticSummary.
  const findings = { checkInResult: null, diagnosticSummary: null, migrationProbe: null };
  const early = (reason: string) =>
    refuse(reason, { project: { id: serverProjectId, name: serverProjectName }, findings });
  // An open visit would turn the takeover into a conflict, so the phone must start without one.
  if (before.session) return early('local_session_present_before_server_bootstrap');
  if (!workerId) return early('missing_worker_id');
  // Outside the ledger the entry would become a visit that could not be told from a real one.
  if (!findOfflineV2Store()) return early('server_bootstrap_not_applied');

  // Each value falls back in turn: the server field of the request, its general field, then an
  // invented one. With no check-in given and handledAt at 1_000_000, the visit starts at 940_000.
  const entry = {
    _id: `${INVENTED_ENTRY_PREFIX}bootstrap_${handledAt}`,
    workerId,
    projectId: serverProjectId ?? request.projectId ?? `qa_server_bootstrap_project_${handledAt}`,
    projectName: serverProjectName ?? request.projectName ?? 'QA Server Bootstrap Site',
    checkIn: request.serverCheckInTs ?? request.checkInTs ?? aMinuteBefore(handledAt),
  };
  return leavingNothing({}, async () => {
    await timeTrackingService.reconcileWithServer(entry);
    const { session, authority, nativeProjectId } = await scene.after();
    const { bootstrapDecision, bootstrappedFromServer, source } = authority;
    // The first comparison also guards the second: entry.projectId is a string, so equality proves
    // that session is not null. The two authority fields then show that the visit came from the
    // server into an empty phone, not from some other source.
    const isPassed =
      session?.projectId === entry.projectId &&
      session.workerId === workerId &&
      bootstrappedFromServer &&
      bootstrapDecision === 'filled_empty_local';
    return {
      isPassed,
      reason: isPassed ? 'server_bootstrap_applied' : 'server_bootstrap_not_applied',
      nativeProjectionPreserved: isProject(nativeProjectId, entry.projectId),
      syntheticServerEntry: entry,
      project: { id: entry.projectId, name: entry.projectName },
      findings: {
        ...findings,
        diagnosticSummary: { bootstrapDecision, bootstrappedFromServer, authoritySource: source },
      },
    };
  });
}

/** On a shared phone the planted session would take the place of the real one. */
async function hasVisitOnThisPhone(workerId: string): Promise<boolean> {
  const { companyId } = resolveCriticalTelemetryContext();
  const store = findOfflineV2Store();
  // A limit of 1 is enough, since only the existence of a row matters.
  const rows = await attendanceCoreModule.listUnresolvedAttendanceOutbox(1, workerId);
  // Without a company id or a store there is nothing to query, and the outbox rows alone decide.
  const visits = companyId && store ? await store.listOpenCanonicalSessions(companyId, workerId, 1) : [];
  return rows.length > 0 || visits.length > 0;
}

/** The native core shows somebody else's session: it becomes nobody's here. */
async function foreignProjection(request: QaScenarioRequest, scene: Scene): Promise<Verdict> {
  const { handledAt, before, workerId } = scene;
  const { projectId, projectName } = request;
  const early = (reason: string, diagnosticSummary: Record<string, unknown> | null) =>
    refuse(reason, { findings: { checkInResult: null, diagnosticSummary, migrationProbe: null } });
  const requested = { requestedWorkerId: workerId };
  if (before.session) return early('local_session_present_before_foreign_projection', requested);
  if (!workerId) return early('missing_worker_id', null);
  // Both are required because the adoption below uses the id as project and site, and the name for
  // both as well.
  if (!projectId || !projectName) return early('missing_project_identity', requested);
  const foreignWorkerId = request.foreignWorkerId ?? `qa_foreign_worker_${handledAt}`;
  // A planted session of a signed-in worker would not be foreign, and its rejection could not be
  // expected.
  if (workerIdsOf(useAuthStore.getState()).includes(foreignWorkerId))
    return early('foreign_worker_is_signed_in', requested);
  if (await hasVisitOnThisPhone(foreignWorkerId)) return early('foreign_worker_has_visit_here', requested);

  // The same values go to leavingNothing and into the adoption, so both speak of exactly one
  // session. Keep them in this one object.
  const planted = { workerId: foreignWorkerId, projectId, checkInTs: request.checkInTs ?? aMinuteBefore(handledAt) };
  return leavingNothing({ planted }, async () => {
    const adoptResult = await attendanceCoreModule.adoptLocalSession({
      ...planted,
      siteId: projectId,
      siteName: projectName,
      projectName,
      preserveExistingState: false,
    });
    // The core was changed directly, so the application has to read its session again before the
    // outcome is examined.
    await timeTrackingService.refreshActiveSessionFromStorage();
    const { session, authority, nativeProjectId } = await scene.after();
    // Serves the diagnostics only, which is why a failure becomes null and leaves the verdict
    // alone.
    const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
    const { source, staleNativeProjection } = authority;
    const isPassed = staleNativeProjection && source === 'none' && session === null;
    // This reason counts only once staleness was detected. If the flag is set but a session is
    // still shown, the result is 'foreign_projection_preserved_local'; without the flag it is
    // 'foreign_projection_not_detected'.
    const flagged = isPassed ? 'foreign_projection_rejected_as_stale' : 'foreign_projection_preserved_local';
    return {
      isPassed,
      reason: staleNativeProjection ? flagged : 'foreign_projection_not_detected',
      localPreserved: session === null,
      findings: {
        checkInResult: null,
        diagnosticSummary: {
          ...requested,
          foreignWorkerId,
          adoptResult,
          authoritySource: source,
          staleNativeProjection,
          nativeProjectionWorkerId: textOrNull(projection?.activeSession?.workerId),
          nativeProjectionProjectId: nativeProjectId,
        },
        migrationProbe: null,
      },
    };
  });
}

/** The records of the open visit are brought together, and really were just now. */
async function repairConvergence(_request: QaScenarioRequest, scene: Scene): Promise<Verdict> {
  // A pass that is under way would answer in the place of the one asked for.
  await Promise.allSettled(startupIntegrityScannerService.activeConvergencePromises.values());
  // Taken after the wait, so that an older result can be recognised: with askedAt at 5_000, a pass
  // with scannedAt 4_200 does not count as having run.
  const askedAt = phoneTime.now();
  const pass = await startupIntegrityScannerService.runConvergencePass({
    trigger: 'qa_repair',
    force: true,
    repairMode: 'qa',
  });
  await scene.after();
  const { scannedAt, repaired, convergenceStage, stallClass, durationMs } = pass;
  const issues = pass.issues.map(({ code }) => code);
  // A pass that lacked its tenant scope counts as not run, however recent it is.
  const hasRun = scannedAt >= askedAt && !issues.includes('tenant_scope_unavailable');
  // Lesser issues are tolerated and an empty list passes; one critical issue or any stall class
  // fails.
  const isPassed = hasRun && !stallClass && pass.issues.every(({ severity }) => severity !== 'critical');
  return {
    isPassed,
    reason: isPassed ? 'authority_convergence_repaired' : 'authority_convergence_stalled',
    localPreserved: isPassed,
    handledAt: phoneTime.now(),
    findings: {
      checkInResult: null,
      diagnosticSummary: null,
      migrationProbe: null,
      repairResult: { repaired, convergenceStage, stallClass, issues, durationMs },
    },
  };
}

export const runAttendanceConflictScenario = (request: QaScenarioRequest) =>
  playScenario(request, (scene) => conflict(request, scene));

export const runAttendanceServerBootstrapScenario = (request: QaScenarioRequest) =>
  playScenario(request, (scene) => serverBootstrap(request, scene));

export const runAttendanceForeignProjectionScenario = (request: QaScenarioRequest) =>
  playScenario(request, (scene) => foreignProjection(request, scene));

/**
 * Unlike the other runners, this one passes a third callback, which resolves at once without doing
 * anything.
 */
export const runRepairAuthorityConvergenceScenario = (request: QaScenarioRequest) =>
  playScenario(
    request,
    (scene) => repairConvergence(request, scene),
    async () => undefined,
  );
