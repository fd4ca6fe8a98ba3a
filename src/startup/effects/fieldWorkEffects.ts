import { fieldSubjectSyncState } from '@/services/fieldWork/fieldSubjects/syncState';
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
    let pause: TimerHandle | null = null;
    const bring = runOnceMoreWhenAsked(async () => {
      // A wake that brings nothing tells of changes, too: without the pause it would lead to the next one at once.
      while (!isStopped && !pause && (await hasMobileAgentRelease1FieldSubjectsLeft())) {
        const wake = await ensureMobileAgentRelease1Configured()
          .handleWake()
          .catch(() => undefined);
        const sync = fieldSubjectSyncState(wake);
        if (isStopped || sync === 'partial' || sync === 'complete') continue;
        pause = timers.setTimeout(() => {
          pause = null;
          if (sync !== 'disabled') void bring();
        }, AFTER_FAILURE_MS);
      }
    });
    const stop = subscribeMobileAgentTaskTransitions(() => void bring());
    return () => {
      isStopped = true;
      timers.clearTimeout(pause);
      stop();
    };
  },
};
