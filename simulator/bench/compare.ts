/** Two figures of one run: alone they say more of the machine than of the application. */
export interface Comparison {
  measured: number;
  reference: number;
}

export interface Measure extends Comparison {
  name: string;
  referenceName: string;
  /** Empty for what is counted. */
  unit: 'ms' | 's' | 'MB' | '';
  /** The most that the measured figure may be, in times of the other. */
  goal: number;
}

interface Side {
  /** Not timed. */
  prepare?(round: number): void;
  run(): Promise<unknown>;
}

export async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[values.length >> 1]!;
}

/**
 * The median time of each side. They take turns, and each goes first as often as the other, so that whatever else the
 * machine does meets both alike.
 */
export async function compare(measured: Side, reference: Side, rounds: number): Promise<Comparison> {
  const times = new Map<Side, number[]>([
    [measured, []],
    [reference, []],
  ]);
  const warmUps = rounds / 10;
  for (let round = 0; round < warmUps + rounds; round += 1) {
    for (const side of round % 2 === 0 ? [measured, reference] : [reference, measured]) {
      side.prepare?.(round);
      const time = await timeOf(side.run);
      if (round >= warmUps) times.get(side)!.push(time);
    }
  }
  return { measured: median(times.get(measured)!), reference: median(times.get(reference)!) };
}
