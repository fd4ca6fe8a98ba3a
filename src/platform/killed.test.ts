/*
 * Kills processes in the middle of their work and lets new ones look at the same folder. What they
 * find has to be the old state or the new one, never a mixture, and the next write has to succeed
 * on whatever the killed process left behind.
 */
import { cpSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { until } from '@simulator/testing/until';
import { newTemporaryPhoneFolder } from './node/phoneFolder';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

test('a process killed inside a transaction leaves a sound database without half of it', async () => {
  const folder = newTemporaryPhoneFolder();
  await scenario.killAt('whole day', folder, 'recordDay', 'Monday');
  await scenario.killAt('half a day', folder, 'recordDay', 'Tuesday');
  // Monday's 480 alone: the 240 that Tuesday had inserted were never committed.
  expect(await scenario.run(folder, 'readMinutes')).toEqual({ integrity: 'ok', minutes: 480 });
});

test('a process killed while it writes a long text leaves the old one whole, and at last nothing of the new one', async () => {
  const folder = newTemporaryPhoneFolder();
  const entries = () => readdirSync(join(folder, 'keyValue')).length;
  await expect(scenario.run(folder, 'writeLongText', 'a', 2)).rejects.toThrow('SIGKILL');
  // Two parts were written, but no entry names them yet, so there is no text.
  expect(await scenario.run(folder, 'readLongText')).toBeNull();
  await scenario.run(folder, 'writeLongText', 'b');
  const ofOneText = entries();
  // The last number stops just before the entry that would name the new parts, when all of them
  // lie there already.
  for (const writes of [0, 2, ofOneText - 1]) {
    await expect(scenario.run(folder, 'writeLongText', 'c', writes)).rejects.toThrow('SIGKILL');
    expect(await scenario.run(folder, 'readLongText')).toEqual(['b', 2_000_001]);
  }
  const last = await scenario.start(folder, 'writeLongText', ['d']);
  // The parts of the old text go only after the write has answered, so this waits while the
  // process is still alive.
  await until(() => expect(entries()).toBe(ofOneText));
  await last.kill();
  expect(await scenario.run(folder, 'readLongText')).toEqual(['d', 2_000_001]);
});

test('a process killed at any write of a long list leaves each member once', async () => {
  const full = newTemporaryPhoneFolder();
  const range = (first: number) => Array.from({ length: 200 }, (_, index) => first + index);
  await scenario.run(full, 'moveOn', 200);
  expect(await scenario.run(full, 'readJournal')).toEqual(range(1));

  // Each round allows one more write, until the list is written to its end.
  for (let writes = 0, isKilled = true; isKilled; writes += 1) {
    const folder = newTemporaryPhoneFolder();
    cpSync(full, folder, { recursive: true });
    isKilled = await scenario.run(folder, 'moveOn', 70, writes).then(
      () => false,
      () => true,
    );
    const found = await scenario.run(folder, 'readJournal');
    expect([range(1), range(71)]).toContainEqual(found);
    if (!isKilled) expect(found).toEqual(range(71));
    await scenario.run(folder, 'moveOn', 1);
    // Moving on by one drops the first member, so the list begins with the second one found: 2
    // after the old list, 72 after the new.
    expect(await scenario.run(folder, 'readJournal')).toEqual(range(found[1]!));
  }
});
