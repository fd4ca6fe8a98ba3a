/*
 * Holds the expectations that each activity is scored against, and merges temporary overrides into
 * them. An entry gives ranges for the accelerometer figures and, for gyroscope, barometer, GPS and
 * steps, further expectations with a weight. getEffectivePattern lays an override over an entry
 * and leaves the table as it was. In scoreFusedPattern the accelerometer points count in full,
 * while the points of the other four parts are multiplied by their weight, so a weight says how
 * much a part can add and not how likely the activity is.
 */
import type { ActivityType } from '../activityTypes';
import type { Range } from '../signal';
import type { RotationType } from './metrics';

/** What the rules expect of one activity. A null expectation is not scored. */
export interface ActivityPattern {
  /** Of the acceleration, in g and Hz. */
  magnitudeRange: Range;
  /**
   * Variance of the length of the acceleration, so it grows with the force of the movement
   * whichever way the phone is turned. It is worth 15 points, as is the frequency, against 20 for
   * the magnitude.
   */
  varianceRange: Range;
  /**
   * Compared with half the rate at which the magnitude crosses its mean, so this is the rhythm of
   * the shaking and not a count of steps.
   */
  frequencyRange: Range;
  /**
   * Scored by strict equality with a measured boolean, so null can never match and its 5 points
   * are out of reach. An activity with null here and in verticalEmphasis gets at most 50 of the 60
   * accelerometer points.
   */
  isRepetitive: boolean | null;
  /**
   * True expects the z axis to vary more than the horizontal length does; false expects it to vary
   * as much or less. The comparison is made on the phone's own axes as they are read.
   */
  verticalEmphasis: boolean | null;
  /**
   * The rate is worth 15 points and a listed type 10, both before the weight. With weight 0.2 a
   * full match adds 25 * 0.2 = 5. The order of the listed types does not matter.
   */
  gyro: { rotationRange: Range; rotationType: readonly RotationType[]; weight: number };
  /** Metres. */
  baro: { altitudeChangeRange: Range; expectAscent: boolean | null; weight: number };
  /** Metres a second. */
  gps: { speedRange: Range; weight: number };
  /** Steps a second. */
  steps: { rateRange: Range; weight: number };
}

/**
 * The nested parts of a pattern. Naming them here makes PatternOverride treat them one level
 * deeper than the plain fields; a new weighted part must be added here and to the merge in
 * getEffectivePattern.
 */
type SensorPart = 'gyro' | 'baro' | 'gps' | 'steps';

/**
 * Any field may be left out, inside the four parts as well, so an override can change one weight
 * without repeating the rest.
 */
export type PatternOverride = Partial<Omit<ActivityPattern, SensorPart>> & {
  [Part in SensorPart]?: Partial<ActivityPattern[Part]>;
};

/**
 * Ranges and type lists are replaced whole and not merged bound by bound. An override of { steps:
 * { weight: 9 } } on walking keeps its rateRange of [0.3, 2.5] and changes the weight from 0.4 to
 * 9.
 */
export function getEffectivePattern(pattern: ActivityPattern, override: PatternOverride | undefined): ActivityPattern {
  // Without an override the table's own object is handed out, so callers must treat the result as
  // read-only.
  if (!override) return pattern;
  // The four parts must come after the spread of the override. Otherwise a partial part would
  // stand in place of the full one and lose the fields it does not name. Spreading a part that is
  // absent adds nothing.
  return {
    ...pattern,
    ...override,
    gyro: { ...pattern.gyro, ...override.gyro },
    baro: { ...pattern.baro, ...override.baro },
    gps: { ...pattern.gps, ...override.gps },
    steps: { ...pattern.steps, ...override.steps },
  };
}

/**
 * The Record type demands an entry for every ActivityType, so a new activity does not compile
 * without one. Ranges overlap on purpose of scoring: several activities may fit and the highest
 * total wins. The reachable totals differ. Walking can get 60 for acceleration, 5 for gyroscope, 1
 * for barometer, 3 for GPS and 4 for steps, 73 in all; stairs_up can get 60 + 7.5 + 9 + 1.5 + 4 =
 * 82. Changing a weight therefore shifts an activity against all its rivals. The entry for unknown
 * has zero weights and is left out of the contest by classifyWithFusion.
 */
export const ACTIVITY_PATTERNS: Readonly<Record<ActivityType, ActivityPattern>> = {
  stationary: {
    magnitudeRange: [0.95, 1.05],
    varianceRange: [0, 0.02],
    frequencyRange: [0, 0.5],
    isRepetitive: null,
    verticalEmphasis: null,
    gyro: { rotationRange: [0, 0.1], rotationType: ['none'], weight: 0.3 },
    baro: { altitudeChangeRange: [-0.1, 0.1], expectAscent: null, weight: 0.2 },
    gps: { speedRange: [0, 0.3], weight: 0.3 },
    steps: { rateRange: [0, 0.1], weight: 0.3 },
  },
  walking: {
    magnitudeRange: [0.8, 1.3],
    varianceRange: [0, 0.3],
    frequencyRange: [0, 2.5],
    isRepetitive: true,
    verticalEmphasis: false,
    gyro: { rotationRange: [0.1, 0.8], rotationType: ['body'], weight: 0.2 },
    baro: { altitudeChangeRange: [-0.5, 0.5], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [0.5, 2.5], weight: 0.2 },
    steps: { rateRange: [0.3, 2.5], weight: 0.4 },
  },
  running: {
    magnitudeRange: [1, 2],
    varianceRange: [0.3, 1],
    frequencyRange: [2.5, 4],
    isRepetitive: true,
    verticalEmphasis: false,
    gyro: { rotationRange: [0.3, 1.5], rotationType: ['body'], weight: 0.2 },
    baro: { altitudeChangeRange: [-0.5, 0.5], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [2, 8], weight: 0.3 },
    steps: { rateRange: [1, 4], weight: 0.5 },
  },
  climbing: {
    magnitudeRange: [0.9, 1.5],
    varianceRange: [0.1, 0.5],
    frequencyRange: [0.5, 2],
    isRepetitive: true,
    verticalEmphasis: true,
    gyro: { rotationRange: [0.2, 1], rotationType: ['body', 'arm'], weight: 0.3 },
    baro: { altitudeChangeRange: [0.5, 10], expectAscent: true, weight: 0.5 },
    gps: { speedRange: [0, 1], weight: 0.1 },
    steps: { rateRange: [0.3, 2], weight: 0.3 },
  },
  stairs_up: {
    magnitudeRange: [0.95, 1.6],
    varianceRange: [0.12, 0.6],
    frequencyRange: [0.8, 2.2],
    isRepetitive: true,
    verticalEmphasis: true,
    gyro: { rotationRange: [0.2, 1.1], rotationType: ['body', 'arm'], weight: 0.3 },
    baro: { altitudeChangeRange: [0.6, 12], expectAscent: true, weight: 0.6 },
    gps: { speedRange: [0, 1.2], weight: 0.1 },
    steps: { rateRange: [0.6, 2.3], weight: 0.4 },
  },
  stairs_down: {
    magnitudeRange: [0.85, 1.45],
    varianceRange: [0.08, 0.55],
    frequencyRange: [0.7, 2],
    isRepetitive: true,
    verticalEmphasis: true,
    gyro: { rotationRange: [0.15, 1], rotationType: ['body', 'arm'], weight: 0.3 },
    baro: { altitudeChangeRange: [-12, -0.6], expectAscent: false, weight: 0.6 },
    gps: { speedRange: [0, 1.2], weight: 0.1 },
    steps: { rateRange: [0.6, 2.3], weight: 0.4 },
  },
  lifting: {
    magnitudeRange: [1.2, 2.5],
    varianceRange: [0.2, 0.8],
    frequencyRange: [0.1, 0.5],
    isRepetitive: false,
    verticalEmphasis: true,
    gyro: { rotationRange: [0.3, 1.5], rotationType: ['arm', 'body'], weight: 0.4 },
    baro: { altitudeChangeRange: [-0.3, 0.5], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [0, 0.5], weight: 0.1 },
    steps: { rateRange: [0, 0.5], weight: 0.1 },
  },
  shoveling: {
    magnitudeRange: [1, 1.8],
    varianceRange: [0.15, 0.6],
    frequencyRange: [0.4, 1.2],
    isRepetitive: true,
    verticalEmphasis: null,
    gyro: { rotationRange: [0.5, 2], rotationType: ['arm', 'wrist'], weight: 0.4 },
    baro: { altitudeChangeRange: [-0.2, 0.2], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [0, 0.5], weight: 0.1 },
    steps: { rateRange: [0, 0.5], weight: 0.1 },
  },
  hammering: {
    magnitudeRange: [1.5, 3],
    varianceRange: [0.5, 1.5],
    frequencyRange: [0.5, 2],
    isRepetitive: true,
    verticalEmphasis: null,
    gyro: { rotationRange: [1, 4], rotationType: ['wrist'], weight: 0.5 },
    baro: { altitudeChangeRange: [-0.1, 0.1], expectAscent: null, weight: 0.05 },
    gps: { speedRange: [0, 0.5], weight: 0.1 },
    steps: { rateRange: [0, 0.3], weight: 0.1 },
  },
  carrying: {
    magnitudeRange: [0.9, 1.2],
    varianceRange: [0.03, 0.15],
    frequencyRange: [1, 2],
    isRepetitive: true,
    verticalEmphasis: false,
    gyro: { rotationRange: [0.05, 0.3], rotationType: ['body'], weight: 0.4 },
    baro: { altitudeChangeRange: [-0.3, 0.3], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [0.3, 2], weight: 0.2 },
    steps: { rateRange: [0.3, 2], weight: 0.3 },
  },
  bending: {
    magnitudeRange: [0.8, 1.4],
    varianceRange: [0.1, 0.4],
    frequencyRange: [0.2, 0.8],
    isRepetitive: true,
    verticalEmphasis: true,
    gyro: { rotationRange: [0.5, 2], rotationType: ['body'], weight: 0.5 },
    baro: { altitudeChangeRange: [-0.5, 0.5], expectAscent: null, weight: 0.2 },
    gps: { speedRange: [0, 0.5], weight: 0.1 },
    steps: { rateRange: [0, 0.5], weight: 0.1 },
  },
  reaching_up: {
    magnitudeRange: [0.9, 1.3],
    varianceRange: [0.05, 0.25],
    frequencyRange: [0.3, 1.5],
    isRepetitive: null,
    verticalEmphasis: true,
    gyro: { rotationRange: [0.3, 1.2], rotationType: ['arm'], weight: 0.4 },
    baro: { altitudeChangeRange: [-0.1, 0.3], expectAscent: null, weight: 0.2 },
    gps: { speedRange: [0, 0.5], weight: 0.1 },
    steps: { rateRange: [0, 0.5], weight: 0.1 },
  },
  operating_machine: {
    magnitudeRange: [0.95, 1.15],
    varianceRange: [0.01, 0.08],
    frequencyRange: [5, 20],
    isRepetitive: null,
    verticalEmphasis: null,
    gyro: { rotationRange: [0.05, 0.5], rotationType: ['none', 'wrist'], weight: 0.3 },
    baro: { altitudeChangeRange: [-0.2, 0.2], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [0, 2], weight: 0.1 },
    steps: { rateRange: [0, 0.3], weight: 0.1 },
  },
  standing_work: {
    magnitudeRange: [0.95, 1.2],
    varianceRange: [0.03, 0.2],
    frequencyRange: [0.1, 1.2],
    isRepetitive: null,
    verticalEmphasis: null,
    gyro: { rotationRange: [0.05, 0.9], rotationType: ['none', 'wrist', 'arm'], weight: 0.4 },
    baro: { altitudeChangeRange: [-0.2, 0.2], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [0, 0.6], weight: 0.2 },
    steps: { rateRange: [0, 0.4], weight: 0.4 },
  },
  cycling: {
    magnitudeRange: [0.9, 1.7],
    varianceRange: [0.08, 0.5],
    frequencyRange: [0.6, 2.2],
    isRepetitive: true,
    verticalEmphasis: false,
    gyro: { rotationRange: [0.05, 0.6], rotationType: ['none', 'body'], weight: 0.3 },
    baro: { altitudeChangeRange: [-2, 2], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [2.5, 10], weight: 0.8 },
    steps: { rateRange: [0, 0.4], weight: 0.5 },
  },
  vehicle: {
    magnitudeRange: [0.9, 1.2],
    varianceRange: [0.02, 0.15],
    frequencyRange: [0, 5],
    isRepetitive: null,
    verticalEmphasis: null,
    gyro: { rotationRange: [0, 0.3], rotationType: ['none'], weight: 0.2 },
    baro: { altitudeChangeRange: [-2, 2], expectAscent: null, weight: 0.1 },
    gps: { speedRange: [3, 100], weight: 0.8 },
    steps: { rateRange: [0, 0.1], weight: 0.3 },
  },
  unknown: {
    magnitudeRange: [0, 10],
    varianceRange: [0, 10],
    frequencyRange: [0, 50],
    isRepetitive: null,
    verticalEmphasis: null,
    gyro: { rotationRange: [0, 10], rotationType: ['none', 'wrist', 'arm', 'body'], weight: 0 },
    baro: { altitudeChangeRange: [-100, 100], expectAscent: null, weight: 0 },
    gps: { speedRange: [0, 100], weight: 0 },
    steps: { rateRange: [0, 10], weight: 0 },
  },
};
