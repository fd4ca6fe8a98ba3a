import { useEffect, useState } from 'react';
import { phoneTime, timers } from '@/utils/time';

/** The time, read anew each minute while it runs. */
export function useMinuteClock(isRunning = true): number {
  const [now, setNow] = useState(() => phoneTime.now());
  useEffect(() => {
    if (!isRunning) return;
    const timer = timers.setInterval(() => setNow(phoneTime.now()), 60_000);
    return () => timers.clearInterval(timer);
  }, [isRunning]);
  return now;
}
