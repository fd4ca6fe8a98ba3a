import { appState } from '#platform/appState';
import { network } from '#platform/network';
import { fieldSubjectSyncState } from '@/services/fieldWork/fieldSubjects/syncState';
import { saysOffline } from '@/services/foundation/phoneOnline';
import { ensureMobileAgentRelease1Configured } from '@/services/mobileAgent/bridge';
import { CapturedSession } from '@/store/signedIn';
import { waitForStoredSession } from '@/store/storedSession';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { type TimerHandle, timers } from '@/utils/time';
import type { StartupEffect } from './runner';

/** What failed on a connection that had only just come back is due again by then. */
const AFTER_FAILURE_MS = 35_000;
/** More than a worker has; it ends what a server would go on telling for ever. */
const MOST_PAGES = 100;

/** Tells the backend what this phone can do, without which it sends no command, and then exchanges what waits. */
export const runMobileAgent: StartupEffect = {
  name: 'mobile_agent_cycle',
  watches: ({ session }) => [JSON.stringify(new CapturedSession(session)), session.sessionToken === null],
  start({ session }) {
    if (!session.sessionToken) return undefined;
    const host = ensureMobileAgentRelease1Configured();
    let isStopped = false;
    let again: TimerHandle | null = null;
    const cycleLater = () => {
      timers.clearTimeout(again);
      if (!isStopped) again = timers.setTimeout(cycle, AFTER_FAILURE_MS);
    };
    let hasMore = false;
    const cycle = runOnceMoreWhenAsked(async () => {
      await host.publishCapabilities().catch(() => undefined);
      await waitForStoredSession();
      // Each wake brings a page of what the office has handed him, and a phone that is new to him has none of it.
      for (let page = 0; page < MOST_PAGES && !isStopped; page += 1) {
        const sync = fieldSubjectSyncState(await host.handleWake().catch(() => undefined));
        const hasFailed = sync === 'error' || sync === 'unknown';
        if (hasFailed && hasMore) cycleLater();
        if (!hasFailed) hasMore = sync === 'partial';
        if (hasFailed || !hasMore) return;
      }
    });
    void cycle();

    const stopAppState = appState.subscribe((state) => {
      if (state === 'active') void cycle();
    });
    let wasOnline: boolean | null = null;
    const stopNetwork = network.subscribe((state) => {
      const isOnline = !saysOffline(state);
      const isBack = isOnline && wasOnline === false;
      wasOnline = isOnline;
      if (!isBack) return;
      void cycle();
      cycleLater();
    });
    return () => {
      isStopped = true;
      timers.clearTimeout(again);
      stopAppState();
      stopNetwork();
    };
  },
};
