/*
 * Carries a QA link from its arrival to a finished run. A link is admitted, waits for its turn and
 * is admitted again, since the signed-in user or the kiosk may have changed meanwhile. Its run is
 * then opened, its steps are noted as events, what earlier scenarios left is undone, and the
 * scenario is picked by its id. A scenario that throws is recorded as a fail and still counts as
 * run. Links and runs opened beforehand share one chain, so one does not begin in the middle of
 * another.
 */
import { redactSecretsInString } from '@/config/redaction';
import { diagnosticBundleService } from '@/services/diagnostics/bundle/diagnosticBundleService';
import { runContextService } from '@/services/diagnostics/runContext/runContextService';
import type { QaRunContext, QaRunTrigger } from '@/services/diagnostics/runContext/sessions';
import { useAuthStore } from '@/store/authStore';
import { isKioskOpen } from '@/store/openKiosk';
import { createChain } from '@/utils/async';
import { buildErrorResult } from './frame';
import { asksBeforeQaRun, isQaRunAgreedTo, isQaScenarioEnabled } from './gate';
import { undoLeftovers } from './leftovers';
import { runAttendanceManualCheckInScenario, runAttendanceManualCheckOutScenario } from './manualAttendance';
import { runAttendanceForensicExportScenario, runAttendanceMigrationGuardScenario } from './nativeTools';
import { runAttendanceOverflowRankingScenario } from './overflow';
import { parseAttendanceScenario, type QaScenarioRequest, type ScenarioId } from './request';
import { EVENT_SOURCE, persistResult, type QaScenarioResult } from './result';
import {
  runAttendanceConflictScenario,
  runAttendanceForeignProjectionScenario,
  runAttendanceServerBootstrapScenario,
  runRepairAuthorityConvergenceScenario,
} from './sessionAuthority';
import { runAttendanceSupportSurfaceScenario } from './supportSurface';

export { asksBeforeQaRun, isQaRootDiagnosticsEnabled } from './gate';
export { undoLeftovers } from './leftovers';
export {
  QA_ATTENDANCE_SCENARIO_RESULT_KEY,
  QA_ATTENDANCE_SCENARIO_RESULT_KEY_PREFIX,
  type QaScenarioResult,
} from './result';

/**
 * Keyed by ScenarioId, so a new id without a runner here does not compile.
 */
const SCENARIOS: Readonly<Record<ScenarioId, (request: QaScenarioRequest) => Promise<QaScenarioResult>>> = {
  attendance_manual_checkin: runAttendanceManualCheckInScenario,
  attendance_manual_checkout: runAttendanceManualCheckOutScenario,
  attendance_conflict: runAttendanceConflictScenario,
  attendance_server_bootstrap: runAttendanceServerBootstrapScenario,
  attendance_foreign_projection: runAttendanceForeignProjectionScenario,
  repair_authority_convergence: runRepairAuthorityConvergenceScenario,
  attendance_overflow_ranking: runAttendanceOverflowRankingScenario,
  attendance_support_surface: runAttendanceSupportSurfaceScenario,
  attendance_migration_guard: runAttendanceMigrationGuardScenario,
  attendance_forensic_export: runAttendanceForensicExportScenario,
};

/** Runs the attendance scenarios that QA links name on the phone's own services, one link at a time. */
export class QaScenarioService {
  /**
   * Shared by maybeHandleUrl and openRun. Code that already holds a turn must not ask for another
   * and wait for it: handle therefore calls runContextService itself and not openRun, which would
   * queue behind the turn that is waiting for it.
   */
  private readonly inTurn = createChain();

  /** True once a scenario was run, however it ended. */
  async maybeHandleUrl(url: string): Promise<boolean> {
    // Read before the first await, as is askedId, so that both describe the moment at which the
    // link came in.
    const asks = asksBeforeQaRun();
    const signedInId = () => useAuthStore.getState().user?.id;
    const askedId = signedInId();
    // Before a kiosk stands anybody.
    const mayRun = async () => isQaScenarioEnabled(url) && !(await isKioskOpen());
    // The order matters: the person is asked only about a link that may run at all, and not where
    // asking is switched off.
    const isAdmitted = (await mayRun()) && (!asks || (await isQaRunAgreedTo(url)));
    if (!isAdmitted) {
      console.info('[QAScenario] Ignored URL because QA scenarios are disabled');
      return false;
    }
    // Whoever was signed in may have left while an earlier link was at work, and nobody agrees for the next one.
    const isStillAdmitted = async () => (await mayRun()) && (!asks || signedInId() === askedId);
    // The second check runs inside the turn, not when the link is queued. A link that has lost its
    // admission by then answers false, and handle opens no run for it.
    return this.inTurn(async () => (await isStillAdmitted()) && this.handle(url));
  }

  /** Begins the run of a link without getting into the run of another one. */
  openRun(url: string, trigger: QaRunTrigger): Promise<QaRunContext | null> {
    return this.inTurn(() => runContextService.ensureRunForUrl(url, trigger));
  }

  private async handle(url: string): Promise<boolean> {
    // A run that cannot be opened does not stop the scenario: run is null, and only the export is
    // left out.
    const run = await runContextService.ensureRunForUrl(url, 'qa_route').catch(() => null);
    const note = (event: string, details: Record<string, unknown> | null, error?: string) =>
      runContextService.emitEvent({ source: EVENT_SOURCE, event, url, details, error });
    // Failing to close the run is swallowed, so it cannot turn a passed scenario into a failed
    // one.
    const complete = (status: 'pass' | 'fail') =>
      runContextService.completeRun({ status, source: EVENT_SOURCE }).catch(() => undefined);
    const exportArtifacts = async () => {
      if (run) await diagnosticBundleService.exportBundleWithResult(run.runId, { skipShare: true });
    };

    await note('received', { runId: run?.runId ?? null });
    const request = parseAttendanceScenario(url);
    // Reached where the gate lets a link through without parsing it, as it does outside
    // production. The run is closed as a fail, but the answer is false because no scenario was
    // run.
    if (!request) {
      await note('failed', null, 'qa_scenario_not_parsed');
      await complete('fail');
      return false;
    }
    const { scenarioId, projectId, projectName } = request;
    await note('parsed', { scenarioId, projectId, projectName });
    await note('validated', { scenarioId });
    console.info('[QAScenario] Handling scenario', scenarioId, redactSecretsInString(url));
    try {
      await note('dispatch_started', { scenarioId });
      // An invented visit that an earlier process left would be taken for the worker's own.
      await undoLeftovers();
      // A scenario played through playScenario has stored its own result by now, so only the catch
      // below stores one here.
      const { status, reason } = await SCENARIOS[scenarioId](request);
      await note('dispatch_completed', { scenarioId, status, reason });
      await exportArtifacts();
      await complete(status);
      console.info('[QAScenario] Scenario completed', scenarioId);
    } catch (error) {
      // Clean-up and export are inside the try as well, so their errors end here too: a planted
      // session that stays gives the reason "qa_planted_session_stays". Something thrown that is
      // no Error, or has no message, gets the general reason.
      const reason = (error instanceof Error && error.message) || 'qa_scenario_execution_failed';
      const result = await buildErrorResult(request, reason);
      await note('failed', { scenarioId }, reason);
      await persistResult(result);
      // The run is closed even when the export rejects; that rejection then goes on to the caller.
      await exportArtifacts().finally(() => complete('fail'));
      console.warn('[QAScenario] Scenario failed', scenarioId, error);
    }
    return true;
  }
}

/**
 * The one instance to use: a second one would have a chain of its own, and links could overlap.
 */
export const qaScenarioService = new QaScenarioService();
