/*
 * Kills a check-out at four points of its writing and expects the next start to leave one closed
 * visit, one check-out operation and one ended claim. Each case works on its own copy of a
 * checked-in phone folder, which lets the cases run concurrently.
 */
import { cpSync } from 'node:fs';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { CAME, LEFT, recordWorkday } from './testing';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

const CLAIM_UPDATE = 'UPDATE native_checkout_claims_v2';

async function checkIn() {
  const { cameRow, leftRow } = await recordWorkday();
  const folder = newTemporaryPhoneFolder();
  await scenario.run(folder, 'checkIn', cameRow);
  return { folder, leftRow };
}

/**
 * Holds the promise, not its result: it is set before the first await, so concurrent cases share a
 * single check-in.
 */
let checkedIn: ReturnType<typeof checkIn> | null = null;

// Every change that the check-out leaves on the phone.
test.concurrent.each([
  ['its claim is taken', 'COMMIT', 0],
  ['its claim knows the visit', CLAIM_UPDATE, 0],
  ['the visit is closed', 'COMMIT', 1],
  ['its claim is ended', CLAIM_UPDATE, 1],
])('a check-out that is killed before %s is completed once, by whoever comes next', async (_, statement, earlier) => {
  checkedIn ??= checkIn();
  const { folder: before, leftRow } = await checkedIn;
  const folder = newTemporaryPhoneFolder();
  cpSync(before, folder, { recursive: true });
  const killed = await scenario.start(folder, 'checkOutAndDie', [leftRow, statement, earlier]);
  // Without this, a case whose statement never came up would pass as an ordinary check-out.
  expect(await killed.ended).toBe('SIGKILL');

  // The lists are compared whole, so a second operation or claim left by the competing callers
  // fails the case.
  expect(await scenario.run(folder, 'recover', leftRow)).toEqual({
    completedAtOnce: true,
    completedAfterwards: true,
    visits: [{ check_in_ts: CAME, check_out_ts: LEFT, hours_worked: 8, status: 'closed_local' }],
    operations: [
      { event_type: 'checkin_create', state: 'pending' },
      { event_type: 'checkout_update', state: 'pending' },
    ],
    claims: [{ ended: 1 }],
  });
});
