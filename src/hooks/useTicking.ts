import { useSyncExternalStore } from 'react';
import { officeToday, onDayChange, onOfficeDayChange, romaniaToday } from '@/utils/dayChange';
import { timers } from '@/utils/time';

function everySecond(run: () => void): () => void {
  const timer = timers.setInterval(run, 1000);
  return () => timers.clearInterval(timer);
}

const never = () => () => undefined;

/** A number that follows the clock, read anew each second while it runs. */
export function useTicking(isRunning: boolean, read: () => number): number {
  return useSyncExternalStore(isRunning ? everySecond : never, read, read);
}

/** Today by the phone's clock, as its visits have it, on every screen the same from midnight on. */
export function useRomaniaToday(): string {
  return useSyncExternalStore(onDayChange, romaniaToday, romaniaToday);
}

/** Today as the office has it. */
export function useOfficeToday(): string {
  return useSyncExternalStore(onOfficeDayChange, officeToday, officeToday);
}
