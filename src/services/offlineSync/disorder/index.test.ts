import { existsSync, rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { findDifferences, findPaperDifferences, findTrackDifferences } from './differences';
import { tell } from './story';

/**
 * Stories in which everything goes wrong that can; in the end the server has to hold exactly what the workers did and
 * handed in. Each number is a story of its own, and always the same one:
 *
 *     DISORDER=1-5000 npx jest --selectProjects disorder     # more of them
 *     DISORDER=17 npx jest --selectProjects disorder         # one, told aloud
 *
 * DISORDER_AT_ONCE says how many are played side by side.
 */
const [FIRST, LAST = FIRST] = (process.env.DISORDER ?? '1-200').split('-').map(Number) as [number, number?];
const AT_ONCE = Number(process.env.DISORDER_AT_ONCE ?? availableParallelism());
const LIMIT_MS = 120_000 + (LAST - FIRST) * 10_000;
const MEMORY_DISK = '/dev/shm';

const scenario = phoneProcesses<typeof import('./life.scenario')>(require.resolve('./life.scenario'));

async function play(number: number): Promise<string[]> {
  const folder = newTemporaryPhoneFolder();
  try {
    const end = await scenario.live(folder, 'live', number, FIRST === LAST);
    const has = (what: string) => tell(number).steps.some((step) => step.do === what);
    const tracks = has('handIn') ? findTrackDifferences(end) : [];
    return [...findDifferences(end), ...findPaperDifferences(end), ...tracks];
  } catch (error) {
    return [String(error)];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

test(
  'whatever happens to phones, networks and servers, the workers get their hours, and the office all that they hand in, once each',
  async () => {
    // These phones write a lot and keep nothing.
    if (existsSync(MEMORY_DISK)) process.env.TMPDIR = MEMORY_DISK;
    const failures: object[] = [];
    let next = FIRST;
    const playOneAfterTheOther = async () => {
      while (next <= LAST) {
        const number = next;
        next += 1;
        const differences = await play(number);
        if (differences.length > 0) failures.push({ replayWith: `DISORDER=${number}`, differences, ...tell(number) });
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, playOneAfterTheOther));
    expect(failures).toEqual([]);
  },
  LIMIT_MS,
);
