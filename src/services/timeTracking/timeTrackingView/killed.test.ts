/*
 * Kills the application right before or right after the core's command, then starts it again on
 * the same phone folder and checks that one visit results, with no operation recorded twice.
 */
import { SITE_A } from '@simulator/testing/attendanceCore';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import type { ManualAction } from './nativeManualCommand';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

const CHECKED_IN = { isHeld: true, isCheckedIn: true, at: SITE_A.id, operations: ['checkin_create'] };
/**
 * One string, because both operations belong to a single visit; two visits would give two strings.
 */
const CHECKED_OUT = { isHeld: false, isCheckedIn: false, operations: ['checkin_create,checkout_update'] };

test.concurrent.each<[ManualAction, number, object]>([
  ['checkin', 0, { wasDone: false, ...CHECKED_IN }],
  ['checkin', 1, { wasDone: true, ...CHECKED_IN }],
  ['checkout', 0, { wasDone: false, ...CHECKED_OUT }],
  ['checkout', 1, { wasDone: true, ...CHECKED_OUT }],
])('after a %s in which the application died, at step %d, every screen says what was recorded', async (...args) => {
  const [action, deadlyStep, expected] = args;
  // The cases run concurrently, so each has a folder of its own, which its two processes use in
  // turn.
  const folder = newTemporaryPhoneFolder();
  const first = await scenario.start(folder, 'tapAndDie', [action, deadlyStep]);
  await expect(first.answer).rejects.toThrow('SIGKILL');
  expect(await scenario.run(folder, 'lookAgain', action)).toEqual(expected);
});
