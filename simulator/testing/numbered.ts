import { existsSync, statfsSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';

const MEMORY_DISK = '/dev/shm';
/** Each phone takes some 10 MB, and containers often have a memory disk of 64. */
const ROOM_FOR_PHONES = 2 ** 30;

/** Of a phone that writes a lot and keeps nothing. */
export function newPlayedPhoneFolder(): string {
  const { bavail, bsize } = existsSync(MEMORY_DISK) ? statfsSync(MEMORY_DISK) : { bavail: 0, bsize: 0 };
  return newTemporaryPhoneFolder(bavail * bsize > ROOM_FOR_PHONES ? MEMORY_DISK : undefined);
}

/** Those that the environment names, "17" or "1-40,52", or else the given ones. */
export function numbersToPlay(variable: string, usual: string): number[] {
  const ranges: string = process.env[variable] ?? usual;
  return ranges.split(',').flatMap((range) => {
    const [first, last = first] = range.split('-').map((end) => Number.parseInt(end, 10)) as [number, number?];
    if (!(first <= last)) throw new Error(`${variable}: "${range}" names no numbers. Write "17" or "1-40,52"`);
    return Array.from({ length: last - first + 1 }, (_, place) => first + place);
  });
}

/** Plays them side by side, and answers the failures. DISORDER_AT_ONCE says how many at a time. */
export async function playNumbered<Failure>(
  numbers: readonly number[],
  play: (number: number) => Promise<Failure | null>,
  atOnce = Number(process.env.DISORDER_AT_ONCE) || availableParallelism(),
): Promise<Failure[]> {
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
