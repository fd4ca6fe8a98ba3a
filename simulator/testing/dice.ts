/**
 * Turns a seed into a repeatable row of fractions, from which whole numbers, odds and list picks
 * are drawn.
 */
export type Dice = ReturnType<typeof createDice>;

/** Throws the same for the same seed. */
export function createDice(seed: number) {
  let state = seed | 0;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  // The limit itself never comes up: 6 gives 0 to 5.
  const below = (limit: number) => Math.floor(next() * limit);
  return {
    below,
    oneIn: (count: number) => below(count) === 0,
    anyOf: <T>(list: readonly T[]): T => list[below(list.length)]!,
  };
}
