import { appState } from '#platform/appState';
import { whenOnline } from '@/services/foundation/phoneOnline';
import { drainPendingSubmissions, sendLeftProblemPhotos } from '@/services/submissions';
import { workerPrivateSessionKey } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { timers } from '@/utils/time';
import type { StartupEffect } from './runner';

/** A network that lets nothing through tells nobody when it does again. */
const AGAIN_MS = 120_000;

/** Disputes, leave and photos of problems reach the office without the worker opening their screens again. */
export function createSubmissionSync(): StartupEffect {
  let isWanted = false;
  const drain = runOnceMoreWhenAsked(async () => {
    if (isWanted) await drainPendingSubmissions();
  });
  return {
    name: 'pending_submissions',
    watches: ({ session }) => [workerPrivateSessionKey(session)],
    start({ session }) {
      if (workerPrivateSessionKey(session) === null) return undefined;
      isWanted = true;
      const sendAll = () => {
        void drain();
        // Not every two minutes: on a slow network a large one would begin anew each time.
        void sendLeftProblemPhotos();
      };
      sendAll();
      const stops = [whenOnline(sendAll), appState.subscribe((state) => state === 'active' && sendAll())];
      const again = timers.setInterval(
        () => void drainPendingSubmissions({ force: false }).catch(() => undefined),
        AGAIN_MS,
      );
      return () => {
        isWanted = false;
        timers.clearInterval(again);
        for (const stop of stops) stop();
      };
    },
  };
}
