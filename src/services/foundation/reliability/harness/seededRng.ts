const MULTIPLIER = 1_664_525;
const INCREMENT = 1_013_904_223;
const MODULUS = 2 ** 32;

export type SeededRng = () => number;

/** The same seed gives the same draws, each from 0 up to but not including 1. */
export function createSeededRng(seed: number): SeededRng {
  let state = seed >>> 0 || 1;
  return () => {
    state = (Math.imul(MULTIPLIER, state) + INCREMENT) >>> 0;
    return state / MODULUS;
  };
}

export function randomIntInclusive(random: SeededRng, one: number, other: number): number {
  const lowest = Math.min(one, other);
  return Math.floor(random() * (Math.max(one, other) - lowest + 1)) + lowest;
}
