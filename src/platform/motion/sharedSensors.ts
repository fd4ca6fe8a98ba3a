/*
 * Lets many listeners share a sensor that can run at only one interval. Each sensor has its own
 * set of subscribers: a change to the set starts, re-times or stops the sensor, and each reading
 * goes to those who are due. The sharing is set up once per sensor, so all callers of the
 * resulting function join the same sets.
 */
import type { MotionPort, SensorName, SensorReadings, SensorSubscription } from './motion.types';

/** Starts a sensor, which knows one interval for all who listen. */
export type StartSensor<Reading> = (intervalMs: number, listener: (reading: Reading) => void) => SensorSubscription;

interface Subscriber<Reading> {
  intervalMs: number;
  dueAt: number;
  listener(reading: Reading): void;
}

/** Runs the sensor at the fastest wish, and leaves readings out for those who want fewer. */
function share<Reading>(start: StartSensor<Reading>): StartSensor<Reading> {
  const subscribers = new Set<Subscriber<Reading>>();
  let running: SensorSubscription | null = null;
  let fastest = 0;

  const deliver = (reading: Reading) => {
    const now = performance.now();
    // Readings never come on the dot: the one nearest to a subscriber's time is his.
    const slack = fastest / 2;
    for (const subscriber of subscribers) {
      if (subscriber.intervalMs > fastest && now + slack < subscriber.dueAt) continue;
      // Counting on from the old due time keeps small deviations from adding up; after a longer
      // gap it starts again from now. With readings every 50 ms, an interval of 120 is served at
      // 50, 150, 300 and 400, having been due at 170, 290 and 410.
      subscriber.dueAt = (now - subscriber.dueAt > slack ? now : subscriber.dueAt) + subscriber.intervalMs;
      // The fastest subscriber takes every reading, so a sensor running ahead of its interval
      // would push his due time ever further out, and he would fall silent once someone faster
      // joined.
      subscriber.dueAt = Math.min(subscriber.dueAt, now + slack + subscriber.intervalMs);
      subscriber.listener(reading);
    }
  };
  const follow = () => {
    const before = fastest;
    fastest = Math.min(...[...subscribers].map(({ intervalMs }) => intervalMs));
    if (subscribers.size === 0) {
      running?.remove();
      running = null;
    } else if (!running) running = start(fastest, deliver);
    else if (fastest !== before) running.setInterval(fastest);
  };

  return (intervalMs, listener) => {
    const subscriber = { intervalMs, dueAt: Number.NEGATIVE_INFINITY, listener };
    subscribers.add(subscriber);
    try {
      follow();
    } catch (error) {
      // Left in the set, a subscriber who never got his subscription would still count towards the
      // fastest interval.
      subscribers.delete(subscriber);
      throw error;
    }
    return {
      setInterval(next) {
        subscriber.intervalMs = next;
        follow();
      },
      remove() {
        subscribers.delete(subscriber);
        follow();
      },
    };
  };
}

type Sensors = { [Name in SensorName]: StartSensor<SensorReadings[Name]> };

export function shareSensors(sensors: Sensors): MotionPort['subscribe'] {
  const shared: Sensors = {
    accelerometer: share(sensors.accelerometer),
    gyroscope: share(sensors.gyroscope),
    deviceMotion: share(sensors.deviceMotion),
    barometer: share(sensors.barometer),
  };
  return (sensor, intervalMs, listener) => shared[sensor](intervalMs, listener);
}
