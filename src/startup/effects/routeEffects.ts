/*
 * Follows the route on the screen and reports it to the visibility service, the startup log and
 * the sign-in telemetry. Two effects share the pending startup handoff: one completes it when the
 * route trail satisfies it, the other gives it up after a time limit, and whichever comes first
 * clears it. Paths are redacted before they are recorded, while routes are classified by the path
 * as it is.
 */
import { redactSecretsInString } from '@/config/redaction';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { consentOwner } from '@/store/authStore';
import { phoneTime, timers } from '@/utils/time';
import {
  classifyRoute,
  deriveVisibleScreenId,
  extractActiveRouteTrail,
  isExcludedRoute,
  isWorkerShellRoute,
} from '../navigation';
import { clearStartupHandoff, doesRouteTrailSatisfyStartupHandoff, getPendingStartupHandoff } from '../startupHandoff';
import type { ShellView, StartupEffect } from './runner';

/**
 * Counted from the start of the effect, not of the handoff. The logged stallLagMs is reckoned from
 * startedAt and can therefore be longer than 2500.
 */
const HANDOFF_LIMIT_MS = 2_500;

const trailOf = ({ navigation }: ShellView) => extractActiveRouteTrail(navigation);
/**
 * One string can be compared by value, where a newly built array would differ each time. The trail
 * "a", "b" becomes "a>b", and an empty trail becomes null.
 */
const trailText = (view: ShellView) => trailOf(view).join('>') || null;
const navigationKey = ({ navigation }: ShellView) => navigation?.key;
const shownPath = ({ pathname }: ShellView) => redactSecretsInString(pathname);

export const followVisibleRoute: StartupEffect = {
  name: 'visible_route',
  // The trail is watched beside the key, since the worker may move to another screen while the
  // navigator's key stays the same.
  watches: (view) => [view.session.isLoading, view.session.isAuthenticated, navigationKey(view), trailText(view)],
  start(view) {
    const trail = trailOf(view);
    const routeId = shownPath(view);
    routeVisibilityService.setRoute({ routeId, screenId: deriveVisibleScreenId(routeId, trail) });
    logStartupStage('root_layout_nav_state_change', {
      isLoading: view.session.isLoading,
      isAuthenticated: view.session.isAuthenticated,
      navReady: Boolean(navigationKey(view)),
      activeRoute: trail.at(-1) ?? null,
      routeTrail: trailText(view),
    });
    return undefined;
  },
};

export const completeHandoff: StartupEffect = {
  name: 'handoff_completion',
  watches: (view) => [view.pathname, view.handoff, trailText(view)],
  start(view) {
    const { handoff } = view;
    // The trail decides, not the pathname. Until it satisfies the handoff nothing is cleared, and
    // the next change of path, trail or handoff brings another look.
    if (!handoff || !doesRouteTrailSatisfyStartupHandoff(trailOf(view), handoff)) return undefined;
    logStartupStage('entry_route_handoff_completed', {
      ...handoff.details,
      targetRoute: handoff.targetRoute,
      routeTrail: trailText(view),
      pathname: shownPath(view),
      completionLagMs: phoneTime.now() - handoff.startedAt,
    });
    clearStartupHandoff();
    return undefined;
  },
};

export const giveUpHandoff: StartupEffect = {
  name: 'handoff_stall',
  watches: (view) => [view.pathname, view.handoff, trailText(view)],
  start(view) {
    const { handoff } = view;
    if (!handoff) return undefined;
    // The view is the one that the effect began with, so the trail and the path in the log are
    // those from before the wait.
    const timer = timers.setTimeout(() => {
      // By now the handoff may have been completed, or another may have taken its place. Only the
      // one that this timer was set for may be cleared.
      if (getPendingStartupHandoff()?.id !== handoff.id) return;
      logStartupStage('entry_route_handoff_stalled', {
        ...handoff.details,
        targetRoute: handoff.targetRoute,
        routeTrail: trailText(view),
        pathname: shownPath(view),
        stallLagMs: phoneTime.now() - handoff.startedAt,
      });
      clearStartupHandoff();
    }, HANDOFF_LIMIT_MS);
    // A change of route or handoff ends this wait, so an old timer does not run on beside the new
    // one.
    return () => timers.clearTimeout(timer);
  },
};

/** Every route that a worker reaches goes to the sign-in timeline, and one that nobody planned for stands out there. */
export function createRouteTelemetry(): StartupEffect {
  // Kept outside the effect's start, because it has to outlast each run. It belongs to this one
  // telemetry effect.
  let previousRoute: string | null = null;
  return {
    name: 'route_telemetry',
    watches: (view) => {
      // The owner is watched, too: another worker on the same path is observed anew, under his own
      // ids.
      const { companyId, workerId } = consentOwner(view.session);
      const { isAuthenticated } = view.session;
      return [view.pathname, isAuthenticated, navigationKey(view), trailText(view), companyId, workerId];
    },
    start(view) {
      const { isAuthenticated } = view.session;
      const path = view.pathname;
      const routes = { previousRoute, currentRoute: shownPath(view) };
      // The first run gives null and "/a", a move to "/b" then gives "/a" and "/b". When only the
      // session changes on "/b", both are "/b".
      previousRoute = routes.currentRoute;
      const capture = (eventCode: string, metadata: Record<string, unknown>, severity?: 'warning') =>
        void authTransitionTelemetryService
          .captureEvent({
            eventCode,
            severity,
            source: 'root_layout',
            ...consentOwner(view.session),
            metadata: { ...routes, ...metadata },
          })
          .catch(() => undefined);

      capture('route_navigation_state_observed', {
        routeClass: classifyRoute(path),
        isWorkerShellRoute: isWorkerShellRoute(path),
        isExcludedRoute: isExcludedRoute(path),
        isAuthenticated,
        navReady: Boolean(navigationKey(view)),
      });
      // Somebody who is not signed in, or a path that is still null or empty, raises no warning.
      // The observation above is sent in every case.
      if (isAuthenticated && path && !isWorkerShellRoute(path) && !isExcludedRoute(path)) {
        capture('route_unmatched_detected', { routeTrail: trailText(view) }, 'warning');
      }
      return undefined;
    },
  };
}
