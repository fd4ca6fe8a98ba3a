import { cpSync } from 'node:fs';
import { phoneProcesses } from '../../../../simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '../../../platform/node/phoneFolder';
import { CAME, LEFT, recordWorkday } from './testing';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

test('a check-out that is killed before any of its changes is completed once, by whoever comes next', async () => {
  const { cameRow, leftRow } = await recordWorkday();
  const checkedIn = newTemporaryPhoneFolder();
  await scenario.run(checkedIn, 'checkIn', cameRow);

  let next = 0;
  let undisturbedFrom = Number.POSITIVE_INFINITY;
  const killOneAfterTheOther = async () => {
    while (next < undisturbedFrom) {
      const changesBefore = next++;
      const folder = newTemporaryPhoneFolder();
      cpSync(checkedIn, folder, { recursive: true });
      const first = await scenario.start(folder, 'checkOutAndDie', [leftRow, changesBefore]);
      const finished = await first.answer.catch(() => null);
      await first.kill();
      if (finished) undisturbedFrom = Math.min(undisturbedFrom, changesBefore);

      expect({ changesBefore, ...(await scenario.run(folder, 'recover', leftRow)) }).toEqual({
        changesBefore,
        completedAtOnce: true,
        completedAfterwards: true,
        visits: [{ check_in_ts: CAME, check_out_ts: LEFT, hours_worked: 8, status: 'closed_local' }],
        operations: [
          { event_type: 'checkin_create', state: 'pending' },
          { event_type: 'checkout_update', state: 'pending' },
        ],
        claims: [{ ended: 1 }],
      });
    }
  };
  await Promise.all(Array.from({ length: 6 }, killOneAfterTheOther));
  // Taking the claim, closing the visit and ending the claim are changes of their own.
  expect(undisturbedFrom).toBeGreaterThan(3);
}, 120_000);
