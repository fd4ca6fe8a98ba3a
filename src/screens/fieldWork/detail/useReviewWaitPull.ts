import { useEffect } from 'react';
import { appState } from '#platform/appState';
import { useLatest } from '@/hooks/useLatest';
import { timers } from '@/utils/time';

export const REVIEW_WAIT_PULL_MS = 60_000;

/** While a report waits for its review, asks for news every minute in the foreground, and on each return to it. */
export function useReviewWaitPull(active: boolean, pull: () => unknown): void {
  const latestPull = useLatest(pull);
  useEffect(() => {
    if (!active) return;
    let timer: ReturnType<typeof timers.setInterval> | undefined;
    const start = () => {
      timer ??= timers.setInterval(() => latestPull.current(), REVIEW_WAIT_PULL_MS);
    };
    const stop = () => {
      timers.clearInterval(timer);
      timer = undefined;
    };
    if (appState.current() === 'active') start();
    const stopListening = appState.subscribe((state) => {
      if (state !== 'active') return stop();
      latestPull.current();
      start();
    });
    return () => {
      stop();
      stopListening();
    };
  }, [active, latestPull]);
}
