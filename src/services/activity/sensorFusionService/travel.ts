import { haversineDistance } from '@/utils/geoUtils';
import { boundsOf, pathLength } from '../geometry';

/** How the worker gets on, by GPS and pedometer. */
export interface Travel {
  /** Metres a second; 0 when the last fix is too old. */
  speed: number;
  /** Metres along the last half minute's fixes, and across them. */
  distance: number;
  spread: number;
  hasTrack: boolean;
  stepRate: number;
}

const REMEMBERED_MS = 30_000;

export class TravelInputs {
  private fixes: { latitude: number; longitude: number; speed: number; at: number }[] = [];
  private stepRate = 0;

  addFix(speed: number, latitude: number, longitude: number, at: number): void {
    const recent = this.fixes.filter((fix) => fix.at >= at - REMEMBERED_MS);
    this.fixes = [...recent, { latitude, longitude, speed: Math.max(0, speed), at }];
  }

  setStepRate(rate: number): void {
    this.stepRate = Math.max(0, rate);
  }

  at(now: number): Travel {
    const { fixes, stepRate } = this;
    const newest = fixes.at(-1);
    const bounds = boundsOf(fixes);
    return {
      speed: newest && now - newest.at <= REMEMBERED_MS ? newest.speed : 0,
      distance: pathLength(fixes),
      spread: bounds ? haversineDistance(bounds.south, bounds.west, bounds.north, bounds.east) : 0,
      hasTrack: fixes.length >= 2,
      stepRate,
    };
  }
}
