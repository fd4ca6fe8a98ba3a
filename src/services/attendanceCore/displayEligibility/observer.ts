import { attempt } from '@/utils/attempt';
import { type TimerHandle, timers } from '@/utils/time';
import { FIX_LIFE_MS } from './decisions';
import {
  createNativeDisplayInput,
  displayContextKey,
  displayOwnerKey,
  type NativeDisplayFilter,
  type NativeDisplayInput,
  readNativeAttendanceDisplay,
} from './reader';

const CHECK_EVERY_MS = 5000;

/**
 * Shows the worker's position as the native core last saw it, and takes it back (null) as soon as it is old, the hours
 * end or another worker signs in. Answers its stop.
 */
export function observeNativeAttendanceDisplay(
  listener: (position: { latitude: number; longitude: number } | null) => void,
  filter: NativeDisplayFilter = {},
  input: NativeDisplayInput = createNativeDisplayInput(filter),
): () => void {
  const firstOwner = attempt(() => displayOwnerKey(input.readContext()));
  let isStopped = false;
  let expiry: TimerHandle | null = null;

  const withdraw = () => {
    timers.clearTimeout(expiry);
    if (!isStopped) attempt(() => listener(null));
  };
  /** The position to show and for how long, or null. */
  const look = () => {
    const display = firstOwner ? readNativeAttendanceDisplay(input) : null;
    const context = input.readContext();
    if (!display || display.ownerKey !== firstOwner || displayContextKey(context) !== display.contextKey) return null;
    const { latitude, longitude, at } = display.fix;
    const remainingMs = Math.min(display.cutoffAt, at + FIX_LIFE_MS) - context.now;
    return remainingMs > 0 ? { position: { latitude, longitude }, remainingMs } : null;
  };
  const check = () => {
    if (isStopped) return;
    const shown = attempt(look);
    if (!shown) {
      withdraw();
      return;
    }
    timers.clearTimeout(expiry);
    expiry = timers.setTimeout(withdraw, shown.remainingMs);
    attempt(() => listener(shown.position));
  };

  withdraw();
  const unsubscribe = attempt(() =>
    input.subscribe(() => {
      withdraw();
      check();
    }),
  );
  const repeated = timers.setInterval(check, CHECK_EVERY_MS);
  check();

  return () => {
    if (isStopped) return;
    withdraw();
    isStopped = true;
    attempt(() => unsubscribe?.());
    timers.clearInterval(repeated);
  };
}
