import type { ActivityType } from '../../activityTypes';
import type { Range } from '../../signal';

/** In g and Hz. A pattern that leaves an expectation out takes either. */
export interface AccelerometerPattern {
  magnitude: Range;
  variance: Range;
  frequency: Range;
  repeats?: boolean;
  vertical?: boolean;
}

/** In the order that settles a tie. */
export const ACCELEROMETER_ACTIVITY_PATTERNS: Readonly<Record<ActivityType, AccelerometerPattern>> = {
  stationary: { magnitude: [0.95, 1.05], variance: [0, 0.02], frequency: [0, 0.5] },
  walking: { magnitude: [0.8, 1.3], variance: [0.05, 0.3], frequency: [1.5, 2.5], repeats: true, vertical: false },
  running: { magnitude: [1, 2], variance: [0.3, 1], frequency: [2.5, 4], repeats: true, vertical: false },
  climbing: { magnitude: [0.9, 1.5], variance: [0.1, 0.5], frequency: [0.5, 2], repeats: true, vertical: true },
  stairs_up: { magnitude: [0.95, 1.6], variance: [0.12, 0.6], frequency: [0.8, 2.2], repeats: true, vertical: true },
  stairs_down: { magnitude: [0.85, 1.45], variance: [0.08, 0.55], frequency: [0.7, 2], repeats: true, vertical: true },
  lifting: { magnitude: [1.2, 2.5], variance: [0.2, 0.8], frequency: [0.1, 0.5], repeats: false, vertical: true },
  shoveling: { magnitude: [1, 1.8], variance: [0.15, 0.6], frequency: [0.4, 1.2], repeats: true },
  hammering: { magnitude: [1.5, 3], variance: [0.5, 1.5], frequency: [0.5, 2], repeats: true },
  carrying: { magnitude: [0.9, 1.2], variance: [0.03, 0.12], frequency: [1, 2], repeats: true, vertical: false },
  bending: { magnitude: [0.8, 1.4], variance: [0.1, 0.4], frequency: [0.2, 0.8], repeats: true, vertical: true },
  reaching_up: { magnitude: [0.9, 1.3], variance: [0.05, 0.25], frequency: [0.3, 1.5], vertical: true },
  operating_machine: { magnitude: [0.95, 1.15], variance: [0.01, 0.08], frequency: [5, 20] },
  cycling: { magnitude: [0.9, 1.6], variance: [0.08, 0.45], frequency: [0.6, 2.2], repeats: true, vertical: false },
  standing_work: { magnitude: [0.95, 1.2], variance: [0.03, 0.18], frequency: [0.1, 1.2] },
  vehicle: { magnitude: [0.9, 1.2], variance: [0.02, 0.15], frequency: [0, 5] },
  unknown: { magnitude: [0, 10], variance: [0, 10], frequency: [0, 50] },
};
