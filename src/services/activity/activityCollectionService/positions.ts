import { isValidCoordinate } from '@/utils/geoUtils';
import { GPSKalmanFilter } from './GPSKalmanFilter';
import type { CollectionFix } from './types';

const STALE_AFTER_MS = 300_000;
const WARN_EVERY_SKIPS = 3;
const NOWHERE = { latitude: Number.NaN, longitude: Number.NaN };

/** The last fix of a run, and how well the GPS has served it. */
export class Positions {
  fix: CollectionFix | null = null;
  readonly health = {
    /** Readers also know "permission_denied" and "failed", which only the native core could find out. */
    status: 'inactive',
    samplesCollected: 0,
    samplesSkipped: 0,
    consecutiveSkips: 0,
    staleLocation: false,
  };
  private readonly filter = new GPSKalmanFilter();

  accept(fix: CollectionFix): void {
    this.fix = fix;
    Object.assign(this.health, { status: 'active', staleLocation: false, consecutiveSkips: 0 });
  }

  /** The fix for a sample, old or missing as it may be. */
  use(now: number): CollectionFix | null {
    const { fix, health } = this;
    if (fix) {
      const ageMs = now - fix.timestamp;
      health.staleLocation = ageMs > STALE_AFTER_MS;
      if (health.staleLocation) {
        console.warn(`[ActivityCollection] Stale GPS location: ${Math.round(ageMs / 1000)}s old. Using anyway.`);
      }
      return fix;
    }
    health.samplesSkipped += 1;
    health.consecutiveSkips += 1;
    if (health.consecutiveSkips % WARN_EVERY_SKIPS === 0) {
      console.warn(
        `[ActivityCollection] GPS warning: ${health.consecutiveSkips} consecutive samples without location. GPS status: ${health.status}. Collecting with zero coords.`,
      );
    }
    return null;
  }

  /** The fix's own position, with the smoothed accuracy. */
  place(fix: CollectionFix | null): { latitude: number; longitude: number; accuracy: number } {
    if (!fix) return { ...NOWHERE, accuracy: 0 };
    const { latitude, longitude } = fix.coords;
    const accuracy = fix.coords.accuracy ?? 0;
    if (!isValidCoordinate(latitude, longitude)) {
      console.warn(
        `[ActivityCollection] Invalid coordinates rejected: lat=${latitude}, lng=${longitude}. Sample will be stored without location data.`,
      );
      return { ...NOWHERE, accuracy };
    }
    if (accuracy <= 0) return { latitude, longitude, accuracy };
    return {
      latitude,
      longitude,
      accuracy: this.filter.process(latitude, longitude, accuracy, fix.timestamp).accuracy,
    };
  }
}
