import { useSyncExternalStore } from 'react';
import { clock } from '#platform/clock';
import { onDayChange, romaniaToday } from '@/utils/dayChange';

function everySecond(run: () => void): () => void {
  const timer = clock.setInterval(run, 1000);
  return () => clock.clearInterval(timer);
}

const never = () => () => undefined;

/** A number that follows the clock, read anew each second while it runs. */
export function useTicking(isRunning: boolean, read: () => number): number {
  return useSyncExternalStore(isRunning ? everySecond : never, read, read);
}

/** Today's Romania day, on every screen the same from midnight on. */
export function useRomaniaToday(): string {
  return useSyncExternalStore(onDayChange, romaniaToday, romaniaToday);
}
