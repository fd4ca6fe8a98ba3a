import { appState } from '#platform/appState';
import { network } from '#platform/network';
import { isOnline } from '@/services/offlineSync/network';
import { drainPendingSubmissions } from '@/services/submissions';
import { signInKey } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import type { StartupEffect } from './runner';

/** Disputes and leave reach the office without the worker opening their screens again. */
export function createSubmissionSync(): StartupEffect {
  let isWanted = false;
  const drain = runOnceMoreWhenAsked(async () => {
    if (isWanted) await drainPendingSubmissions();
  });
  return {
    name: 'pending_submissions',
    watches: ({ session }) => [signInKey(session)],
    start({ session }) {
      if (signInKey(session) === null) return undefined;
      isWanted = true;
      void drain();
      const stops = [
        network.subscribe((state) => isOnline(state) && void drain()),
        appState.subscribe((state) => state === 'active' && void drain()),
      ];
      return () => {
        isWanted = false;
        for (const stop of stops) stop();
      };
    },
  };
}
