/*
 * Keeps where the worker is and plays the phone's location service on top of it. `place` and
 * `walkTo` both go through `move`, which stores the place, measures it and hands the position to
 * the listeners: watches, a `current` that is still waiting, and whoever joined through `onMove`.
 * Listeners get the exact position, and the service coarsens it by permission as it goes out. A
 * walk is a repeating timer that also sets the gait in `motion`.
 */
import type { LocationPort, Position } from '@/platform/location/location.types';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { ApplicationHost } from './applicationHost';
import type { MotionPart } from './motion';
import type { Keep } from './parts';
import type { Permissions } from './permissions';
import type { SimulatedTime } from './time';

export interface Place {
  latitude: number;
  longitude: number;
  accuracy?: number;
  mocked?: boolean;
}

type Spot = Pick<Place, 'latitude' | 'longitude'>;

interface PositionState {
  /** Null where the phone finds no satellites. */
  place: Place | null;
  /**
   * The latest position measured on a move. It stays when the satellites go, so `lastKnown` can
   * still answer.
   */
  last: Position | null;
}

const EARTH_RADIUS_M = 6_371_000;
const STEP_MS = 1_000;
const WALKING_SPEED = 1.4;
const USUAL_ACCURACY_M = 8;
const APPROXIMATE_ACCURACY_M = 2_000;
/** Approximate positions come from a grid of about two kilometres. */
const APPROXIMATE_GRID_DEGREES = 0.02;

/**
 * Takes the ground as flat, which does for short ways, and narrows the longitude by the cosine of
 * the mean latitude. 0.0009 degrees to the north are 0.0000157 radians, times the radius about 100
 * metres.
 */
function metresBetween(from: Spot, to: Spot): number {
  const radians = Math.PI / 180;
  const north = (to.latitude - from.latitude) * radians;
  const east = (to.longitude - from.longitude) * radians * Math.cos(((from.latitude + to.latitude) / 2) * radians);
  return Math.hypot(north, east) * EARTH_RADIUS_M;
}

/**
 * 44.4268 / 0.02 is 2221.34, rounded to 2221, which gives 44.42.
 */
const onGrid = (degrees: number) => Math.round(degrees / APPROXIMATE_GRID_DEGREES) * APPROXIMATE_GRID_DEGREES;

/** Where the worker stands and walks, and what the phone tells of it. */
export function createPosition(
  keep: Keep,
  time: SimulatedTime,
  permissions: Permissions,
  host: ApplicationHost,
  motion: MotionPart,
) {
  const kept = keep<PositionState>('position', {
    place: { latitude: 44.4268, longitude: 26.1025 },
    last: null,
  });
  const listeners = new Set<(position: Position) => void>();
  const watches = new Map<number, { stop(): void }>();
  let lastWatch = 0;
  let walk: object | null = null;

  const measure = (speed = motion.speed()): Position | null => {
    const { place } = kept.value;
    if (!place) return null;
    return {
      latitude: place.latitude,
      longitude: place.longitude,
      accuracy: place.accuracy ?? USUAL_ACCURACY_M,
      altitude: null,
      speed,
      heading: null,
      timestamp: time.wallClock(),
      mocked: place.mocked ?? false,
    };
  };
  const move = (place: Place | null, speed?: number) => {
    kept.change({ place });
    const position = measure(speed);
    if (!position) return;
    kept.change({ last: position });
    // Goes over a copy, since listeners may come and go while they are called; one that is added
    // meanwhile waits for the next move.
    for (const listener of [...listeners]) listener(position);
  };
  const endWalk = () => {
    // Without a walk the gait is left alone, so putting the worker elsewhere does not end one that
    // was set through the motion controls.
    if (!walk) return;
    time.clearInterval(walk);
    walk = null;
    motion.travelAt(0);
  };
  const asAllowed = (position: Position): Position =>
    permissions.read('locationForeground').accuracy === 'fine'
      ? position
      : {
          ...position,
          latitude: onGrid(position.latitude),
          longitude: onGrid(position.longitude),
          accuracy: APPROXIMATE_ACCURACY_M,
        };
  const assertAllowed = () => {
    if (permissions.read('locationForeground').status !== 'granted') {
      throw new Error('Not authorized to use location services');
    }
    if (!permissions.state.locationServices) {
      throw new Error('Location request failed due to unsatisfied device settings');
    }
  };

  const service: PhoneServices['location'] = {
    async current() {
      assertAllowed();
      const now = measure();
      if (now) return asAllowed(now);
      // Without satellites the answer waits, with no time limit, for the next move that has a
      // place, and is coarsened by the permission of that moment.
      return new Promise((found) => {
        const listener = (position: Position) => {
          listeners.delete(listener);
          found(asAllowed(position));
        };
        listeners.add(listener);
      });
    },
    async providers() {
      const isOn = permissions.state.locationServices;
      return { gpsAvailable: isOn, networkAvailable: isOn };
    },
    async lastKnown() {
      assertAllowed();
      return kept.value.last && asAllowed(kept.value.last);
    },
    async watch({ distanceMeters = 0, intervalMs = 0 }: Parameters<LocationPort['watch']>[0]) {
      assertAllowed();
      lastWatch += 1;
      const watch = lastWatch;
      let told: Position | null = null;
      const listener = (position: Position) => {
        // Both limits count from the last position told, not the last one heard, so small steps
        // add up. At 1.4 m/s and a limit of 20 metres, the 14th step (19.6) is still dropped and
        // the 15th (21) is told.
        if (told && metresBetween(told, position) < distanceMeters) return;
        if (told && position.timestamp - told.timestamp < intervalMs) return;
        told = position;
        host.emit('position', { watch, position: asAllowed(position) });
      };
      listeners.add(listener);
      watches.set(watch, { stop: () => listeners.delete(listener) });
      // A new watch hears the present position at once, if there is one.
      const now = measure();
      if (now) listener(now);
      return watch;
    },
    async unwatch(watch) {
      watches.get(watch)?.stop();
      watches.delete(watch);
    },
  };

  return {
    service,
    endWatches() {
      for (const watch of watches.values()) watch.stop();
      watches.clear();
    },
    /** Null while the phone finds no satellites. */
    measure,
    onMove(listener: (position: Position) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    control: {
      state: () => kept.value,
      /** Puts the worker there at once; null takes the satellites away. */
      place(place: Place | null) {
        endWalk();
        move(place);
      },
      /** Walks there in a straight line; metres a second. */
      walkTo(target: Place, speed = WALKING_SPEED) {
        // Stops the timer of an earlier walk without `endWalk`, which would put the gait to
        // 'still' for a moment between the two walks.
        time.clearInterval(walk);
        motion.travelAt(speed);
        let at = time.now();
        walk = time.setInterval(() => {
          // With no place to start from, the target takes its part: the distance is 0 and the
          // first step arrives.
          const from = kept.value.place ?? target;
          const distance = metresBetween(from, target);
          // Reckoned from the simulated time since the last step, not from `STEP_MS`. A step that
          // comes after 3 seconds covers 4.2 metres at 1.4 m/s.
          const covered = ((time.now() - at) / 1_000) * speed;
          at = time.now();
          if (covered >= distance) {
            // Comes before the last move, so that the arrival is measured with the gait already
            // 'still'.
            endWalk();
            move(target);
            return;
          }
          // The distance is above zero here, since a distance of 0 has already counted as arrival.
          // With 2 of 100 metres covered, the part is 0.02 of what is left, not of the whole walk.
          const part = covered / distance;
          move(
            {
              ...target,
              latitude: from.latitude + (target.latitude - from.latitude) * part,
              longitude: from.longitude + (target.longitude - from.longitude) * part,
            },
            speed,
          );
        }, STEP_MS);
      },
    },
  };
}

export type PositionPart = ReturnType<typeof createPosition>;
