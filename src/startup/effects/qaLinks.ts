/*
 * Takes links that concern testing, writes each to the link journal and the startup log, and lets
 * scenario links run. An automation link is only noted, since the router opens its screen. A
 * scenario link passes the permission check first, then gets a run where no person has to agree,
 * and is handed to the scenario service unless the router shows it. The same run ids go into the
 * journal, the log under way and the incident report. What decides and runs is passed in as an
 * object, so followQaLink does not depend on one implementation.
 */
import { diagnosticsIncidentEngine } from '@/services/diagnostics/incidents/engine';
import { parseQaRunInputFromUrl } from '@/services/diagnostics/runContext/qaLink';
import { runContextService } from '@/services/diagnostics/runContext/runContextService';
import type { QaRunContext } from '@/services/diagnostics/runContext/sessions';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { parseAutomationPath } from '@/services/qa/automation/links';
import { asksBeforeQaRun, isQaRootDiagnosticsEnabled, qaScenarioService } from '@/services/qa/scenarios';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { type AuthState, consentOwner } from '@/store/authStore';
import { type ParsedLink, parseLink } from '@/utils/parseLink';
import { emitLink, type ReceivedLink, recordLink, targetOf, withoutSecrets } from './linkJournal';

/** Who may run scenarios by a link, and who runs them. */
export interface QaLinks {
  isAllowed(url: string): boolean;
  /** A person has to agree first, and until then nothing of a run may begin. */
  asksFirst(): boolean;
  openRun(url: string): Promise<QaRunContext | null>;
  /** False when no scenario was run. */
  run(url: string): Promise<boolean>;
}

export const qaLinks: QaLinks = {
  isAllowed: isQaRootDiagnosticsEnabled,
  asksFirst: asksBeforeQaRun,
  openRun: (url) => qaScenarioService.openRun(url, 'qa_deep_link'),
  run: (url) => qaScenarioService.maybeHandleUrl(url),
};

/** The router opens the automation's own screen, which decides whether the link may do anything. */
export function noteAutomationLink(link: ReceivedLink, session: AuthState | undefined): void {
  const { url, source } = link;
  const { action } = parseAutomationPath(url);
  recordLink(link, 'automation', { matchedRoute: targetOf(withoutSecrets(url)) });
  logStartupStage('deep_link_automation_deferred_to_router', { action, source });
  // Nobody waits for the telemetry, and its failure is swallowed, so it cannot hold up the link.
  // Without a session the event goes out with no owner.
  void authTransitionTelemetryService
    .captureEvent({
      eventCode: 'route_automation_deep_link_received',
      source: 'root_layout',
      ...(session && consentOwner(session)),
      metadata: { source, url, action },
    })
    .catch(() => undefined);
}

/** As the router sees it, which passes over a slash at the end. */
const isQaRoute = ({ path, hostname }: ParsedLink) => path?.replace(/\/+$/, '') === 'qa' || hostname === 'qa';

/**
 * A path of "qa/" counts as "qa", and so does the hostname "qa". A link to some other place still
 * counts when run input can be read from it.
 */
export const isQaLink = (url: string) => isQaRoute(parseLink(url)) || parseQaRunInputFromUrl(url) !== null;

export async function followQaLink(link: ReceivedLink, qa: QaLinks): Promise<void> {
  const { url, source } = link;
  const parsed = withoutSecrets(url);
  const target = targetOf(parsed);
  const isRoute = isQaRoute(parsed);
  // This comes before anything is opened or run. A link that is not allowed leaves a journal entry
  // and a log line, and nothing else.
  if (!qa.isAllowed(url)) {
    recordLink(link, 'qa_disabled', { unmatchedRoute: target });
    logStartupStage('deep_link_qa_diagnostics_disabled', { source });
    return;
  }

  // Null has two causes here: a person has still to agree, or the run could not be opened. In both
  // cases the link goes on with null ids, and isOwnLog stays false.
  const run = qa.asksFirst() ? null : await qa.openRun(url).catch(() => null);
  const ids = { runId: run?.runId ?? null, scenarioId: run?.scenarioId ?? null };
  recordLink(link, 'qa', { ...ids, matchedRoute: isRoute ? 'qa' : target, maybeHandleInvoked: !isRoute });
  // The log under way may be that of another link by now.
  const isOwnLog = () => run !== null && runContextService.getCachedContext()?.runId === run.runId;
  if (isOwnLog()) await emitLink(link, { ...ids, matchedRoute: 'qa' });
  // The router shows this screen by itself, so qa.run is not called for it, and the journal entry
  // above says maybeHandleInvoked false.
  if (isRoute) {
    logStartupStage('deep_link_qa_route_deferred_to_router', { source, ...ids });
    return;
  }

  const isHandled = await qa.run(url);
  const place = isHandled ? { matchedRoute: target } : { unmatchedRoute: target };
  const outcome = { ...ids, ...place, maybeHandleInvoked: true, maybeHandleResult: isHandled };
  // Asked again, because another link may have opened its own run while this scenario was being
  // handled. The outcome would then land in the wrong log.
  if (isOwnLog()) await emitLink(link, outcome);
  recordLink(link, 'qa', outcome, run?.runId);
  if (isHandled) {
    logStartupStage('deep_link_qa_scenario_handled', { source, ...ids });
  } else if (run) {
    // The incident is filed under the run's id, so a link that was not handled and has no run gets
    // no report. A failed report does not fail the link.
    const failure = { sessionId: run.runId, routeId: target, reasonCode: 'qa_scenario_unhandled' };
    await diagnosticsIncidentEngine.recordRouteHandoffFailure(failure).catch(() => undefined);
  }
}
