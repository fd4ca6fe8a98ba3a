import { appState } from '#platform/appState';
import { fieldSubjectSyncState } from '@/services/fieldWork/fieldSubjects/syncState';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import {
  ensureMobileAgentRelease1Configured,
  hasMobileAgentRelease1FieldSubjectsLeft,
  subscribeMobileAgentTaskTransitions,
} from '@/services/mobileAgent/bridge';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { type TimerHandle, timers } from '@/utils/time';
import type { StartupEffect } from './runner';

const AFTER_FAILURE_MS = 35_000;

/** Each wake of the agent brings a page of what the office has handed the worker: the others follow at once. */
export const bringAllFieldWork: StartupEffect = {
  name: 'field_work_pages',
  watches: ({ session }) => [session.sessionToken === null],
  start({ session }) {
    if (!session.sessionToken) return undefined;
    let isStopped = false;
    let again: TimerHandle | null = null;
    let isWaking = false;
    const bring = runOnceMoreWhenAsked(async () => {
      timers.clearTimeout(again);
      while (!isStopped && (await hasMobileAgentRelease1FieldSubjectsLeft())) {
        isWaking = true;
        const wake = await ensureMobileAgentRelease1Configured()
          .handleWake()
          .catch(() => undefined);
        isWaking = false;
        const sync = fieldSubjectSyncState(wake);
        if (sync === 'partial' || sync === 'complete') continue;
        // The agent's own cycle comes with the network and with the screens, and the rest follows it.
        const isAwaited = sync !== 'disabled' && appState.current() === 'active' && (await phoneIsOnline());
        if (isAwaited && !isStopped) again = timers.setTimeout(bring, AFTER_FAILURE_MS);
        return;
      }
    });
    // A wake tells of changes also where it has brought nothing: followed by the next one, it would never end.
    const stop = subscribeMobileAgentTaskTransitions(() => void (!isWaking && bring()));
    return () => {
      isStopped = true;
      timers.clearTimeout(again);
      stop();
    };
  },
};
