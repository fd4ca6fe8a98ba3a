import type { Vector } from '../motion/motion.types';

/** How a body moves the phone that it carries. */
export interface Gait {
  /** Swings a second. */
  hertz: number;
  /** The swing along each axis, in g. */
  shake: Vector;
  /** The swing about each axis, in rad/s. */
  turn: Vector;
  hasSteps: boolean;
  /** Over the ground and upwards, in m/s. */
  speed: number;
  climb: number;
}

const xyz = (x: number, y: number, z: number): Vector => ({ x, y, z });
const ON_THE_SPOT = { hasSteps: false, speed: 0, climb: 0 };
const ON_FOOT = { hasSteps: true, climb: 0 };

export const GAITS = {
  still: { ...ON_THE_SPOT, hertz: 0, shake: xyz(0, 0, 0), turn: xyz(0, 0, 0) },
  walking: { ...ON_FOOT, hertz: 1.9, shake: xyz(0.15, 0.3, 0.38), turn: xyz(0.15, 0.6, 0.15), speed: 1.4 },
  running: { ...ON_FOOT, hertz: 2.8, shake: xyz(0.4, 0.9, 1.4), turn: xyz(0.3, 1.2, 0.3), speed: 3.3 },
  stairsUp: { ...ON_FOOT, hertz: 1.5, shake: xyz(0.1, 0.2, 0.6), turn: xyz(0.2, 0.8, 0.2), speed: 0.4, climb: 0.25 },
  stairsDown: {
    ...ON_FOOT,
    hertz: 1.7,
    shake: xyz(0.1, 0.2, 0.55),
    turn: xyz(0.2, 0.7, 0.2),
    speed: 0.5,
    climb: -0.29,
  },
  driving: { ...ON_THE_SPOT, hertz: 1.3, shake: xyz(0.08, 0.12, 0.25), turn: xyz(0.05, 0.05, 0.08), speed: 13 },
  working: { ...ON_THE_SPOT, hertz: 0.7, shake: xyz(0.25, 0.2, 0.36), turn: xyz(0.2, 0.2, 0.7) },
} as const satisfies Record<string, Gait>;

export type GaitName = keyof typeof GAITS;

/** Catching oneself after a stumble: never still, and never as hard as a second blow. */
export const STAGGERING: Gait = { ...ON_THE_SPOT, hertz: 1.1, shake: xyz(0.3, 0.3, 1.8), turn: xyz(2, 2, 1) };

/** The worker's present gait, since when he has it (by the true time), and what he had behind him then. */
export interface Movement {
  gait: GaitName;
  since: number;
  steps: number;
  altitude: number;
}

/** No building is higher, and no pit deeper. */
const HIGHEST_M = 150;

export function progressAt({ gait, since, steps, altitude }: Movement, now: number) {
  const { hasSteps, hertz, climb } = GAITS[gait];
  const seconds = Math.max(0, now - since) / 1000;
  return {
    steps: steps + (hasSteps ? Math.floor(hertz * seconds) : 0),
    altitude: Math.max(-HIGHEST_M, Math.min(HIGHEST_M, altitude + climb * seconds)),
  };
}

const NOISE = 0.008;

/** One swing after the other, a little out of step from axis to axis, with the noise that every sensor has. */
export function swingAt({ x, y, z }: Vector, hertz: number, now: number): Vector {
  const angle = 2 * Math.PI * hertz * (now / 1000);
  const wave = (size: number, lag: number) => size * Math.sin(angle - lag) + (Math.random() - 0.5) * NOISE;
  return { x: wave(x, 0.6), y: wave(y, 0.3), z: wave(z, 0) };
}
