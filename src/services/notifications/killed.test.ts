/*
 * Plays each case in several phone processes over one storage folder: the first hears of a pending
 * dispute, the second dies at a planned key-value write while it hears the approval, and a last
 * one hears the approval again.
 */
import { phoneProcesses } from '../../../simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '../../platform/node/phoneFolder';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

test('a process that dies while it tells news leaves them to the next one, which tells them once', async () => {
  const dieAt = async (write: number) => {
    const folder = newTemporaryPhoneFolder();
    await scenario.run(folder, 'hear', 'pending');
    const death = { store: 'keyValue', operation: 'write', effect: 'die', after: write } as const;
    const dying = await scenario.start(folder, 'hear', ['approved', [death]]);
    const isAlive = await dying.answer.then(
      () => true,
      () => false,
    );
    await dying.kill();
    return { isAlive, told: await scenario.run(folder, 'hear', 'approved') };
  };
  const found = await Promise.all(Array.from({ length: 10 }, (_, write) => dieAt(write)));

  // Both outcomes must occur: a false proves that the fault struck, a true that the ten positions,
  // 0 to 9, reach past the last write of a run.
  expect(found.map(({ isAlive }) => isAlive)).toEqual(expect.arrayContaining([false, true]));
  const once = ['dispute:d1#approved'];
  expect(found.map(({ told }) => told)).toEqual(found.map(() => ({ feed: once, tray: once })));
});
