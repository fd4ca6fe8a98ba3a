import { rmSync } from 'node:fs';
import { newPlayedPhoneFolder, numbersToPlay, playNumbered } from '../../testing/numbered';
import { phoneProcesses } from '../../testing/phoneProcess';
import { takesWorkerOffSite } from './desk';
import { findDifferences, findPaperDifferences, findTrackDifferences } from './differences';
import { tell } from './story';

/**
 * Stories in which everything goes wrong that can; in the end the server has to hold exactly what the workers did and
 * handed in. Each number is a story of its own, and always the same one:
 *
 *     DISORDER=1-5000 npx jest --selectProjects disorder -- stories/disorder     # more of them
 *     DISORDER=17 npx jest --selectProjects disorder -- stories/disorder         # one, told aloud
 *
 * DISORDER_AT_ONCE says how many are played side by side.
 */
const numbers = numbersToPlay('DISORDER', '1-200');
const LIMIT_MS = 120_000 + numbers.length * 10_000;

const scenario = phoneProcesses<typeof import('./life.scenario')>(require.resolve('./life.scenario'));

async function play(number: number): Promise<object | null> {
  const differences = await findAllDifferences(number);
  return differences.length > 0 ? { replayWith: `DISORDER=${number}`, differences, ...tell(number) } : null;
}

async function findAllDifferences(number: number): Promise<string[]> {
  const folder = newPlayedPhoneFolder();
  try {
    const end = await scenario.live(folder, 'live', number, numbers.length === 1);
    const { paper, steps } = tell(number);
    const has = (what: string) => steps.some((step) => step.do === what);
    const mayHaveGaps = has('endSubject') && takesWorkerOffSite(paper);
    const tracks = has('handIn') ? findTrackDifferences(end, mayHaveGaps) : [];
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
    expect(await playNumbered(numbers, play)).toEqual([]);
  },
  LIMIT_MS,
);
