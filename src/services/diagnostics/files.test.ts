/*
 * Exercises the chunked log against the simulated phone's file storage: appending, reading the
 * newest lines, and pruning into one compacted file. Lines are mostly consecutive numbers, so a
 * lost, doubled or misplaced one shows at once. The clock is set by hand because chunk names carry
 * the time and their sorting decides which is oldest. Storage faults and the folder are cleared
 * before each test.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { appendChunkFile, LOG_BOUNDS, pruneChunkDirectory, readNewestChunkLines } from './files';

const FOLDER = `${files.documentsDirectory()}diagnostics/test/`;

const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => String(from + at));
const append = (from: number, to: number) => appendChunkFile(FOLDER, 'runtime', numbers(from, to));
const contents = async () => {
  const names = (await files.list(FOLDER)).sort();
  return Promise.all(names.map(async (name) => [name, await files.readText(FOLDER + name)]));
};

/** Two chunks of one millisecond would sort by chance. */
async function appendEach(count: number, size: number): Promise<void> {
  for (let chunk = 0; chunk < count; chunk += 1) {
    jest.setSystemTime(chunk + 1e12);
    await append(chunk * size + 1, (chunk + 1) * size);
  }
}

beforeEach(async () => {
  // These stay real because no test advances the fake timers, and file work waiting on them would
  // never finish.
  jest.useFakeTimers({ doNotFake: ['nextTick', 'setImmediate', 'queueMicrotask'] });
  phone.storage.setFaults([]);
  await files.remove(FOLDER);
});
afterEach(() => {
  phone.storage.setFaults([]);
  jest.useRealTimers();
});

test('a log keeps its newest lines in order, in one file', async () => {
  await appendEach(1, 400);
  await pruneChunkDirectory(FOLDER, LOG_BOUNDS);
  jest.setSystemTime(2e12);
  await append(401, 410);
  await files.writeText(`${FOLDER}compacted.jsonl.a1b2.part`, 'left by a kill');
  // Ten lines come from the new chunk and the last two from the compacted file.
  expect(await readNewestChunkLines(FOLDER, 12)).toEqual(numbers(399, 410));
  // A limit below one is raised to one.
  expect(await readNewestChunkLines(FOLDER, 0)).toEqual(['410']);

  await pruneChunkDirectory(FOLDER, LOG_BOUNDS);
  // Of 410 lines the newest 400 stay, 11 to 410, and the unfinished file is gone.
  expect(await contents()).toEqual([['compacted.jsonl', `${numbers(11, 410).join('\n')}\n`]]);
});

test('a kill while chunks are folded doubles no line', async () => {
  await append(1, 3);
  await files.writeText(`${FOLDER}compacted.jsonl`, `${numbers(0, 3).join('\n')}\n`);
  await pruneChunkDirectory(FOLDER, LOG_BOUNDS);
  expect(await contents()).toEqual([['compacted.jsonl', '0\n1\n2\n3\n']]);
});

test('the same event twice in one millisecond is told twice', async () => {
  // Only lines found in the compacted file are dropped from newer chunks, so repeats within one
  // chunk survive.
  await appendChunkFile(FOLDER, 'runtime', ['tap', 'tap', 'tap']);
  expect(await readNewestChunkLines(FOLDER, 10)).toEqual(['tap', 'tap', 'tap']);
  await pruneChunkDirectory(FOLDER, LOG_BOUNDS);
  expect(await contents()).toEqual([['compacted.jsonl', 'tap\ntap\ntap\n']]);
});

test('of too many chunks the oldest go', async () => {
  await appendEach(25, 2);
  await pruneChunkDirectory(FOLDER, LOG_BOUNDS);
  // Twenty of 25 chunks stay. The five oldest held two lines each, so 1 to 10 are gone.
  expect(await readNewestChunkLines(FOLDER, 400)).toEqual(numbers(11, 50));
});

test('a log that cannot be read whole is left as it is', async () => {
  await appendEach(25, 2);
  const before = await contents();
  // Names are sorted oldest first, so index 20 lies among the 20 newest, which the prune has to
  // read.
  const [unreadable] = before[20]!;
  phone.storage.setFaults([{ store: 'files', operation: 'read', matching: unreadable, effect: 'fail' }]);
  await pruneChunkDirectory(FOLDER, LOG_BOUNDS);
  // The reader skips the faulty chunk with its two lines; the prune gives up before removing
  // anything.
  expect(await readNewestChunkLines(FOLDER, 400)).toHaveLength(48);
  // Lifted first, as comparing the contents reads every file.
  phone.storage.setFaults([]);
  expect(await contents()).toEqual(before);
});
