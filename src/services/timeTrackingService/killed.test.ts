/*
 * Checks that a tap cut short by a kill ends in one visit, for both actions and both moments. Each
 * case kills a first process, then lets a second one carry on in the same folder.
 */
import { phoneProcesses } from '../../../simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '../../platform/node/phoneFolder';
import type { Action } from './killed.scenario';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

/**
 * One element stands for one visit, so a second visit would lengthen the list and fail the
 * comparison.
 */
const CHECKED_IN = { isCheckedIn: true, operations: ['checkin_create'] };
const CHECKED_OUT = { isCheckedIn: false, operations: ['checkin_create,checkout_update'] };

test.each<[Action, number, object]>([
  ['checkIn', 0, { wasDone: false, ...CHECKED_IN }],
  ['checkIn', 1, { wasDone: true, ...CHECKED_IN }],
  ['checkOut', 0, { wasDone: false, ...CHECKED_OUT }],
  ['checkOut', 1, { wasDone: true, ...CHECKED_OUT }],
])('a process killed in a %s, at step %d, leaves one visit', async (action, deadlyStep, expected) => {
  const folder = newTemporaryPhoneFolder();
  const first = await scenario.start(folder, 'tapAndDie', [action, deadlyStep]);
  // Proves that the kill happened, and keeps the second process from starting while the first
  // still runs.
  await expect(first.answer).rejects.toThrow('SIGKILL');
  expect(await scenario.run(folder, 'startAgain', action)).toEqual(expected);
});
