import { existsSync } from 'node:fs';
import { availableParallelism } from 'node:os';

const MEMORY_DISK = '/dev/shm';

/** Those that the environment names, "17" or "1-40,52", or else the given ones. */
export function numbersToPlay(variable: string, usual: string): number[] {
  const ranges: string = process.env[variable] ?? usual;
  return ranges.split(',').flatMap((range) => {
    const [first, last = first] = range.split('-').map(Number) as [number, number?];
    return Array.from({ length: last - first + 1 }, (_, place) => first + place);
  });
}

/** Plays them side by side, and answers the failures. DISORDER_AT_ONCE says how many at a time. */
export async function playNumbered<Failure>(
  numbers: readonly number[],
  play: (number: number) => Promise<Failure | null>,
  atOnce = Number(process.env.DISORDER_AT_ONCE ?? availableParallelism()),
): Promise<Failure[]> {
  // These phones write a lot and keep nothing.
  if (existsSync(MEMORY_DISK)) process.env.TMPDIR = MEMORY_DISK;
  const failures: Failure[] = [];
  const waiting = [...numbers];
  const playOneAfterTheOther = async () => {
    for (let number = waiting.shift(); number !== undefined; number = waiting.shift()) {
      const failure = await play(number);
      if (failure) failures.push(failure);
    }
  };
  await Promise.all(Array.from({ length: atOnce }, playOneAfterTheOther));
  return failures;
}
