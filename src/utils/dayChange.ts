import { clock, type TimerHandle } from '#platform/clock';
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from './romaniaDay';

/** How soon a change of the phone's clock is noticed. */
const CLOCK_CHECK_MS = 60_000;

export function romaniaToday(): string {
  return toRomaniaDateKey(clock.now());
}

/** Runs whenever another day has begun in Romania, also because the phone's clock was set. Answers its stop. */
export function onDayChange(run: () => void): () => void {
  let day = romaniaToday();
  let timer: TimerHandle | null = null;
  const wait = () => {
    const untilMidnight = getRomaniaDayStart(addDaysToKey(day, 1)) - clock.now();
    timer = clock.setTimeout(look, Math.min(untilMidnight, CLOCK_CHECK_MS));
  };
  const look = () => {
    const isSame = day === romaniaToday();
    day = romaniaToday();
    wait();
    if (!isSame) run();
  };
  wait();
  return () => clock.clearTimeout(timer);
}
