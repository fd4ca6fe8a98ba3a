import { useEffect, useState } from 'react';
import { clock } from '#platform/clock';

/** The time, read anew each minute while it runs. */
export function useMinuteClock(isRunning = true): number {
  const [now, setNow] = useState(() => clock.now());
  useEffect(() => {
    if (!isRunning) return;
    const timer = clock.setInterval(() => setNow(clock.now()), 60_000);
    return () => clock.clearInterval(timer);
  }, [isRunning]);
  return now;
}
