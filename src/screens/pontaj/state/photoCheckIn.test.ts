import { SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';

const scenario = phoneProcesses<typeof import('./photoCheckIn.scenario')>(require.resolve('./photoCheckIn.scenario'));

const RECORDED = { told: ['Pontaj salvat pentru verificare'], recorded: [4], asked: [] };
const ASKED = { told: ['Pontaj neconfirmat', 'Salvată pe telefon'], recorded: [], asked: [SITE_A.id] };

test.concurrent.each([
  ['is finished by the next start, and counts from the press', true, 4, RECORDED],
  ['is the office’s to verify when that comes late', true, 30, ASKED],
  ['is asked about when there is no picture', false, 0, ASKED],
])('a check-in behind whose camera the application was ended %s', async (_, isUsed, minutesLater, expected) => {
  const folder = newTemporaryPhoneFolder();
  await expect(scenario.run(folder, 'dieBehindCamera', isUsed)).rejects.toThrow('SIGKILL');
  const colleague = { ...WORKER, workerId: 'dan' };
  expect(await scenario.run(folder, 'startAgain', 0, colleague)).toEqual({ told: [], recorded: [], asked: [] });
  expect(await scenario.run(folder, 'startAgain', minutesLater)).toEqual(expected);
});
