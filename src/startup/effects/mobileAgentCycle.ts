/*
 * Runs the agent's cycle for a signed-in session: at the start, when the application becomes
 * active, and when the network returns, with a second try 35 seconds later. These triggers share
 * one runOnceMoreWhenAsked function, so cycles do not overlap and a request during one leads to
 * another after it.
 */
import { appState } from '#platform/appState';
import { network } from '#platform/network';
import { saysOffline } from '@/services/foundation/phoneOnline';
import { ensureMobileAgentRelease1Configured } from '@/services/mobileAgent/bridge';
import { CapturedSession } from '@/store/signedIn';
import { waitForStoredSession } from '@/store/storedSession';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { type TimerHandle, timers } from '@/utils/time';
import type { StartupEffect } from './runner';

/** What failed on a connection that had only just come back is due again by then. */
const AFTER_RECONNECTION_MS = 35_000;

/** Tells the backend what this phone can do, without which it sends no command, and then exchanges what waits. */
export const runMobileAgent: StartupEffect = {
  name: 'mobile_agent_cycle',
  // As text, the session is compared by its content and not by the identity of the object.
  watches: ({ session }) => [JSON.stringify(new CapturedSession(session)), session.sessionToken === null],
  start({ session }) {
    if (!session.sessionToken) return undefined;
    const host = ensureMobileAgentRelease1Configured();
    let isStopped = false;
    const cycle = runOnceMoreWhenAsked(async () => {
      await host.publishCapabilities().catch(() => undefined);
      await waitForStoredSession();
      // The effect may have been stopped during the two waits above.
      if (!isStopped) await host.handleWake().catch(() => undefined);
    });
    void cycle();

    const stopAppState = appState.subscribe((state) => {
      if (state === 'active') void cycle();
    });
    let wasOnline: boolean | null = null;
    let again: TimerHandle | null = null;
    const stopNetwork = network.subscribe((state) => {
      const isOnline = !saysOffline(state);
      // Null means nothing reported yet: a first "online" does not count as a return, since the
      // start has already begun a cycle.
      const isBack = isOnline && wasOnline === false;
      wasOnline = isOnline;
      if (!isBack) return;
      void cycle();
      // On a flickering connection the delay counts from the latest return, and one retry is
      // pending at most.
      timers.clearTimeout(again);
      again = timers.setTimeout(cycle, AFTER_RECONNECTION_MS);
    });
    return () => {
      isStopped = true;
      timers.clearTimeout(again);
      stopAppState();
      stopNetwork();
    };
  },
};
