/*
 * Kills the phone's process before each of the four writes of a leave request, and checks that a
 * restart brings the office exactly one.
 */
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { ANDREI, withBackend } from '@/store/testing';

const backend = withBackend();
const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

// 'after' is the number of matching writes let through: the draft is written first to freeze it,
// then to empty it. In that third case the request is already queued, so the restart sends it
// twice under one id.
test.each([
  ['freezes the form', { matching: 'leave_draft', after: 0 }, 'editing'],
  ['queues the request', { matching: 'pending_submissions', after: 0 }, 'submitting'],
  ['empties the form', { matching: 'leave_draft', after: 1 }, 'submitting'],
  ['removes what was sent', { matching: 'pending_submissions', after: 1 }, 'empty'],
])('killed before it %s, the phone gives the office one leave request', async (_, write, form) => {
  const office = backend().controls;
  const count = () => office.listLeave({ workerId: ANDREI }).length;
  const [before, folder] = [count(), newTemporaryPhoneFolder()];
  const link = office.createSignInLink({ workerId: ANDREI });
  await expect(scenario.run(folder, 'submitAndDie', link, write)).rejects.toThrow('SIGKILL');
  expect(await scenario.run(folder, 'startAgain')).toEqual({ form, waiting: [] });
  expect(count()).toBe(before + 1);
});
