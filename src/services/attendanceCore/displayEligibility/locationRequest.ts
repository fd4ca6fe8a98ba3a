/*
 * Takes the first position that a watch delivers and stamps it with the privacy clock. The
 * eligibility key and the clock readings from the beginning are the yardstick: they are compared
 * again before the watch starts, when the subscription reports a change and when a position
 * arrives. Each ending goes through one function, which settles the promise once and releases the
 * watch, the subscription and the timer.
 */
import type { LocationPort, Position } from '#platform/location';
import { attempt } from '@/utils/attempt';
import { type TimerHandle, timers } from '@/utils/time';
import { type DisplayEligibility, pontajDisplayEligibilityKey } from './decisions';
import type { DisplayPosition } from './position';

const CLOCK_TOLERANCE_MS = 1000;
const MAX_POSITION_AGE_MS = 10_000;

export interface RequestedDisplayPosition extends DisplayPosition {
  /** As the phone stamped it. */
  attendanceDisplayRawTimestamp: number;
  /**
   * The eligibility key under which the position was granted.
   */
  attendanceDisplayScopeKey: string;
}

export interface DisplayLocationRequest {
  location: Pick<LocationPort, 'watch'>;
  options: Parameters<LocationPort['watch']>[0];
  timeoutMs: number;
  readEligibility(): DisplayEligibility;
  subscribe(listener: () => void): () => void;
  /** The privacy clock. */
  now(): number;
  deviceNow(): number;
  /** A clock that nobody can set; null where there is none. */
  elapsedNow(): number | null;
}

interface Clocks {
  now: number;
  deviceNow: number;
  elapsed: number | null;
}

function readClocks({ now, deviceNow, elapsedNow }: DisplayLocationRequest): Clocks {
  return { now: now(), deviceNow: deviceNow(), elapsed: elapsedNow() };
}

/** A clock that was set meanwhile could make an old position look new. */
function haveRunTogether(before: Clocks, after: Clocks): boolean {
  // Without an elapsed clock there is nothing to measure the others by, so the request ends with
  // null.
  if (!Number.isFinite(before.elapsed) || !Number.isFinite(after.elapsed)) return false;
  // If 2,000 ms have elapsed while the device clock advanced by 3,001, the difference of 1,001
  // exceeds the tolerance.
  const passed = after.elapsed! - before.elapsed!;
  const differences = [after.now - before.now - passed, after.deviceNow - before.deviceNow - passed];
  return passed >= 0 && differences.every((difference) => Math.abs(difference) <= CLOCK_TOLERANCE_MS);
}

/**
 * Asks the phone for one position, to be displayed only. Whatever makes the display void meanwhile, or the position
 * old, ends the request with null.
 */
export function createPontajDisplayLocationRequest(input: DisplayLocationRequest): {
  promise: Promise<RequestedDisplayPosition | null>;
  cancel(): void;
} {
  const granted = attempt(input.readEligibility);
  const key = pontajDisplayEligibilityKey(granted);
  const begun = attempt(() => readClocks(input));

  let isFinished = false;
  let watch: { remove(): void } | undefined;
  let unsubscribe: (() => void) | undefined;
  let timeout: TimerHandle | null = null;
  let settle: (position: RequestedDisplayPosition | null) => void;
  const promise = new Promise<RequestedDisplayPosition | null>((resolve) => {
    settle = resolve;
  });

  const finish = (position: RequestedDisplayPosition | null) => {
    if (isFinished) return;
    // Set before the cleanup, so that a callback fired by remove or unsubscribe cannot finish the
    // request again.
    isFinished = true;
    attempt(() => watch?.remove());
    attempt(() => unsubscribe?.());
    timers.clearTimeout(timeout);
    settle(position);
  };
  /** The present time, while everything still is as it was at the beginning. */
  const stillCurrent = (): Clocks | undefined =>
    attempt(() => {
      const clocks = readClocks(input);
      const isCurrent =
        key !== null &&
        pontajDisplayEligibilityKey(input.readEligibility()) === key &&
        haveRunTogether(begun!, clocks) &&
        clocks.now < granted!.cutoffAt!;
      return isCurrent ? clocks : undefined;
    });
  const accept = (position: Position): RequestedDisplayPosition | null => {
    const clocks = stillCurrent();
    if (!clocks || !granted?.interval) return null;
    const age = clocks.deviceNow - position.timestamp;
    // The age is measured on the device clock, which stamped the position, and then subtracted
    // from the privacy time. A constant offset between the two clocks therefore does no harm.
    const takenAt = clocks.now - age;
    const isUsable =
      age >= 0 &&
      age <= MAX_POSITION_AGE_MS &&
      granted.interval.startTsUtc <= takenAt &&
      takenAt < granted.cutoffAt! &&
      Number.isFinite(position.latitude) &&
      Number.isFinite(position.longitude);
    if (!isUsable) return null;
    const { latitude, longitude, accuracy, altitude, heading, speed, timestamp } = position;
    return {
      timestamp: takenAt,
      coords: { latitude, longitude, accuracy, altitude, altitudeAccuracy: null, heading, speed },
      attendanceDisplayRawTimestamp: timestamp,
      attendanceDisplayScopeKey: key!,
    };
  };

  const start = stillCurrent();
  if (start) {
    unsubscribe = attempt(() => input.subscribe(() => !stillCurrent() && finish(null)));
    // With a timeout of 10,000 ms but 4,000 ms left until the cutoff, the request ends after
    // 4,000.
    const remainingMs = Math.max(0, Math.min(input.timeoutMs, granted!.cutoffAt! - start.now));
    timeout = timers.setTimeout(() => finish(null), remainingMs);
  }
  // Checked again, because the eligibility may have changed while the subscription was being made.
  if (start && stillCurrent()) {
    // The promise turns an error thrown by watch into a rejection. The first position ends the
    // request even when it is unusable; no second one is awaited.
    const watching = new Promise<{ remove(): void }>((resolve) =>
      resolve(input.location.watch(input.options, (position) => finish(accept(position)))),
    );
    watching.then(
      (handle) => {
        watch = handle;
        // The request may end before the handle arrives, when finish had nothing to remove yet.
        if (isFinished) attempt(() => handle.remove());
      },
      () => finish(null),
    );
  } else {
    finish(null);
  }
  return { promise, cancel: () => finish(null) };
}
