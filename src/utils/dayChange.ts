import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from './romaniaDay';
import { officeTime, phoneTime, type TimerHandle, timers } from './time';

/** How soon a change of the phone's clock is noticed. */
const CLOCK_CHECK_MS = 60_000;

/** The day of the phone's clock, by which visits are recorded. */
export const romaniaToday = () => toRomaniaDateKey(phoneTime.now());

/** The day under which the office files what comes now. */
export const officeToday = () => toRomaniaDateKey(officeTime.now());

/** Runs whenever another day has begun in Romania, also because the phone's clock was set. Answers its stop. */
export function onDayChange(run: () => void, now = (): number => phoneTime.now()): () => void {
  const today = () => toRomaniaDateKey(now());
  let day = today();
  let timer: TimerHandle | null = null;
  const wait = () => {
    const untilMidnight = getRomaniaDayStart(addDaysToKey(day, 1)) - now();
    timer = timers.setTimeout(look, Math.min(untilMidnight, CLOCK_CHECK_MS));
  };
  const look = () => {
    const isSame = day === today();
    day = today();
    wait();
    if (!isSame) run();
  };
  wait();
  return () => timers.clearTimeout(timer);
}

export const onOfficeDayChange = (run: () => void) => onDayChange(run, officeTime.now);
