/*
 * Checks that a kill at eight points around the claims and acknowledgements costs nothing and
 * doubles nothing. One recorded working day is copied for each point, a process dies on the copy,
 * and a second one starts there. Every second run must report the same closed visit, no errors and
 * an empty outbox.
 */
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { CAME, LEFT, recordWorkday } from '@/services/attendanceCore/checkoutCompletion/testing';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

/** Claim and acknowledgement of the check-in and of the check-out, each before and after. */
const STEPS = Array.from({ length: 8 }, (_, step) => step);

test('a process killed between the core and the ledger leaves a working day that is recorded once', async () => {
  const { phone } = await recordWorkday();
  const killAndStartAgain = async (deadlyStep: number) => {
    const folder = newTemporaryPhoneFolder();
    cpSync(phone.folder, join(folder, 'attendanceCore'), { recursive: true });
    const first = await scenario.start(folder, 'materializeAndDie', [deadlyStep]);
    // The death itself is expected: a step that is never reached would let the process answer, and
    // the test would fail here.
    await expect(first.answer).rejects.toThrow('SIGKILL');
    return await scenario.run(folder, 'startAgain');
  };
  const visit = { workerId: 'ana', projectId: 'p-a', checkIn: CAME, checkOut: LEFT, state: 'closed' };
  const operations = 'checkin_create,checkout_update';
  const whole = { errors: [], waiting: [], visits: [{ ...visit, operations }] };
  expect(await Promise.all(STEPS.map(killAndStartAgain))).toEqual(STEPS.map(() => whole));
});
