import { redactSecretsInString } from '@/config/redaction';
import { runContextService } from '@/services/diagnostics/runContext/runContextService';
import { runtimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';
import { type ParsedLink, parseLink } from '@/utils/parseLink';

export interface ReceivedLink {
  url: string;
  source: 'initial' | 'event';
  /** The route that was shown when it came, without secrets. */
  route: string | null;
}

export type LinkKind = 'automation' | 'qa' | 'qa_disabled' | 'auth' | 'ordinary';

/** What became of a link. */
interface LinkOutcome {
  matchedRoute?: string | null;
  unmatchedRoute?: string | null;
  maybeHandleInvoked?: boolean;
  maybeHandleResult?: boolean;
  /** Of a QA link. */
  runId?: string | null;
  scenarioId?: string | null;
}

export const targetOf = ({ path, hostname }: ParsedLink) => path ?? hostname;

/** The path of an invitation is its token, which is gone when the link is redacted before it is taken apart. */
export const withoutSecrets = (url: string) => parseLink(redactSecretsInString(url));

function describe({ url, source, route }: ReceivedLink, outcome: LinkOutcome) {
  const { path, hostname } = withoutSecrets(url);
  return {
    deliverySource: source,
    rawUrl: url,
    parsedPath: path,
    parsedHostname: hostname,
    matchedRoute: null,
    unmatchedRoute: null,
    maybeHandleInvoked: false,
    maybeHandleResult: null,
    activeRouteBefore: route,
    activeRouteAfter: route,
    ...outcome,
  };
}

/** Tells later how a link came and where it led. */
export function recordLink(link: ReceivedLink, deepLinkKind: LinkKind, outcome: LinkOutcome, runId?: string): void {
  runtimeDiagnosticsService.record({
    event: 'deep_link_transport',
    source: 'root_layout',
    routeId: link.route,
    runId,
    details: { ...describe(link, outcome), deepLinkKind },
  });
}

/** The same in the log of the QA run that the link belongs to. */
export async function emitLink(link: ReceivedLink, outcome: LinkOutcome): Promise<void> {
  const { url, route } = link;
  const details = describe(link, outcome);
  await runContextService.emitEvent({ event: 'deep_link_transport', source: 'root_layout', url, route, details });
}
