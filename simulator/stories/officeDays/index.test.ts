import { rmSync } from 'node:fs';
import { newPlayedPhoneFolder, numbersToPlay, playNumbered } from '../../testing/numbered';
import { phoneProcesses } from '../../testing/phoneProcess';
import { tell } from './day';

/**
 * Whole days of a worker, of his phone and of an office that does what it can do from its panel. Each number is a day of
 * its own, and always the same one:
 *
 *     OFFICE_DAYS=1-600 npx jest --selectProjects disorder -- officeDays     # more of them
 *     OFFICE_DAYS=17 npx jest --selectProjects disorder -- officeDays        # one, told aloud
 */
const numbers = numbersToPlay(
  'OFFICE_DAYS',
  '1-8,10-18,195,304,306,307,310,311,314,315,318-320,323,334,339,340,352,363,515,1005-1007,2134,3001,3008,3030-3032,3083,4001,4012,4049,4231,4380,8026,9001-9006,10007,10012,10014,10015,10105,20006,20011,20014,20015,20819,51108,100004,100017,100020,100026,200001,200005,200009-200011,200016,200019,200021,300001,300005,300007,300010,400002,400019,400033,400049',
);
const LIMIT_MS = 120_000 + numbers.length * 30_000;

const scenario = phoneProcesses<typeof import('./day.scenario')>(require.resolve('./day.scenario'));

/** As somebody can read it who looks for the cause. */
function retold(number: number) {
  const { happenings, ...day } = tell(number);
  return { ...day, story: happenings.map(({ at, ...what }) => `${at} ${JSON.stringify(what)}`) };
}

async function play(number: number): Promise<object | null> {
  const folder = newPlayedPhoneFolder();
  try {
    const differences = await scenario.live(folder, 'live', number, numbers.length === 1);
    return differences.length > 0 ? { replayWith: `OFFICE_DAYS=${number}`, differences, ...retold(number) } : null;
  } catch (error) {
    return { replayWith: `OFFICE_DAYS=${number}`, error: String(error), ...retold(number) };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

test(
  'whatever the office does meanwhile, a worker has each of his hours once, and his phone tells him no other',
  async () => {
    expect(await playNumbered(numbers, play)).toEqual([]);
  },
  LIMIT_MS,
);
