import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { createDice } from '../../testing/dice';
import { newPlayedPhoneFolder, numbersToPlay, playNumbered } from '../../testing/numbered';
import { phoneProcesses } from '../../testing/phoneProcess';
import { findDifferences } from '../disorder/differences';
import { hasCore, tell } from '../disorder/story';

/**
 * The old phone is lost somewhere in a story in which everything goes wrong that can, and its copy goes onto a new one.
 * Only a core makes copies: stories on phones without one are passed over.
 *
 *     RESTORES=1-500 npx jest --selectProjects disorder -- lostPhones
 */
const numbers = numbersToPlay('RESTORES', '1-20');
const AT_ONCE = 4;
const LIMIT_MS = 120_000 + numbers.length * 15_000;

const phones = phoneProcesses<typeof import('./phones.scenario')>(require.resolve('./phones.scenario'));

async function play(number: number): Promise<object | null> {
  const differences = hasCore(tell(number).phone) ? await findAllDifferences(number) : [];
  return differences.length > 0 ? { replayWith: `RESTORES=${number}`, differences } : null;
}

async function findAllDifferences(number: number): Promise<string[]> {
  const { evening } = tell(number);
  const [oldPhone, newPhone] = [newPlayedPhoneFolder(), newPlayedPhoneFolder()];
  try {
    const lostAt = 1 + createDice(number).below(evening);
    const { worker, visits, now } = await phones.live(oldPhone, 'liveAndCopy', number, lostAt);
    const { restored, ...end } = await phones.run(newPhone, 'restore', join(oldPhone, 'backend'), worker, now);
    if (restored.stage !== 'complete') return [JSON.stringify(restored)];
    const own = visits.filter((visit) => visit.worker === worker);
    return findDifferences({ ...end, visits: own, whileSpoilt: end.onServer, refusedPacks: [] });
  } catch (error) {
    return [String(error)];
  } finally {
    for (const folder of [oldPhone, newPhone]) rmSync(folder, { recursive: true });
  }
}

test(
  'wherever a phone is lost, its copy becomes the ledger of the next one, and the office has every hour once',
  async () => {
    expect(await playNumbered(numbers, play, AT_ONCE)).toEqual([]);
  },
  LIMIT_MS,
);
