/*
 * Turns errors and messages into crash events, completed with the user, tags and breadcrumbs
 * gathered so far, and leaves them with the phone's records. Until init is given options with a
 * dsn, captures and breadcrumbs are dropped, whereas user and tags are kept from the start.
 */
import type { CrashEvent, CrashReportingOptions, CrashReportingPort } from '../crashReporting/crashReporting.types';
import type { PhoneLink } from './phoneLink';

const KEPT_BREADCRUMBS = 100;

type Context = Parameters<CrashReportingPort['captureException']>[1];

/** Builds the events that the crash service would receive, and leaves them with the simulated phone. */
export function simulatedCrashReporting(link: () => PhoneLink, now: () => number): CrashReportingPort {
  let options: CrashReportingOptions | null = null;
  let user: CrashEvent | null = null;
  const tags: Record<string, string | undefined> = {};
  let breadcrumbs: CrashEvent[] = [];

  const capture = (event: CrashEvent, level: string, context: Context = {}) => {
    if (!options) return;
    // The context's tags win over general ones of the same name, and its level over the caller's
    // 'error' or 'info'.
    const outgoing = options.beforeSend({
      ...event,
      timestamp: now() / 1000,
      level: context.level ?? level,
      environment: options.environment,
      release: options.release,
      dist: options.dist,
      user,
      tags: { ...tags, ...context.tags },
      extra: { ...context.extra },
      breadcrumbs: [...breadcrumbs],
    });
    // A failed delivery is swallowed, so that reporting a crash raises no unhandled rejection of
    // its own.
    link()
      .services.records.crash(outgoing)
      .catch(() => undefined);
  };

  return {
    init(next) {
      options = next.dsn ? next : null;
    },
    setUser(next) {
      user = next;
    },
    setTag(name, value) {
      tags[name] = value;
    },
    captureException(error, context) {
      // JavaScript can throw any value: a thrown 'x' is reported as type Error with message 'x'
      // and no stack.
      const { name, message, stack } =
        error instanceof Error ? error : { name: 'Error', message: String(error), stack: undefined };
      capture({ exception: { values: [{ type: name, value: message, stack }] } }, 'error', context);
    },
    captureMessage(message, context) {
      capture({ message }, 'info', context);
    },
    addBreadcrumb(breadcrumb) {
      if (!options) return;
      const left = options.beforeBreadcrumb({ ...breadcrumb, timestamp: now() / 1000 });
      // The 101st breadcrumb pushes out the oldest.
      breadcrumbs = [...breadcrumbs, left].slice(-KEPT_BREADCRUMBS);
    },
  };
}
