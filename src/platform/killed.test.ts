import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from './node/phoneFolder';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

test('a process killed inside a transaction leaves a sound database without half of it', async () => {
  const folder = newTemporaryPhoneFolder();
  await scenario.killAt('whole day', folder, 'recordDay', 'Monday');
  await scenario.killAt('half a day', folder, 'recordDay', 'Tuesday');
  expect(await scenario.run(folder, 'readMinutes')).toEqual({ integrity: 'ok', minutes: 480 });
});
