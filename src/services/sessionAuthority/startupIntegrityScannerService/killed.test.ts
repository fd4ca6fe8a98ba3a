/*
 * Checks that a startup scan killed at one of five database writes holds up neither the next start
 * nor the attendance. Each case copies the same arrived phone, kills the scan there, starts again,
 * and scans once more to see that nothing is left to repair.
 */
import { cpSync } from 'node:fs';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

const AGREEMENT = { openVisits: 1, isPointerRight: true, isProjectionRight: true, activeRuns: [] };
const RUN_UPDATE = 'UPDATE authority_convergence_runs_v1';

let arrived: Promise<string> | null = null;

async function arrive(): Promise<string> {
  const folder = newTemporaryPhoneFolder();
  expect(await scenario.run(folder, 'arrive')).toEqual(['checkin']);
  return folder;
}

test.concurrent.each([
  ['its run is there', 'COMMIT', 0],
  ['the native check-in is recorded', 'COMMIT', 1],
  ['old rows are cleared away', 'COMMIT', 2],
  ['its run is renewed', RUN_UPDATE, 0],
  ['its run is ended', RUN_UPDATE, 1],
])('a scan that is killed before %s holds back no attendance', async (_, statement, earlierOnes) => {
  // The promise is kept, not its result: concurrent cases that come here before the arrival is
  // done wait for the same one.
  arrived ??= arrive();
  const folder = newTemporaryPhoneFolder();
  cpSync(await arrived, folder, { recursive: true });
  const killed = await scenario.start(folder, 'scanAndDie', [statement, earlierOnes]);
  expect(await killed.ended).toBe('SIGKILL');

  expect(await scenario.run(folder, 'startAgain')).toEqual({ deferred: false, errors: [], ...AGREEMENT });
  const nextStart = await scenario.run(folder, 'scanOnceMore');
  expect(nextStart).toEqual({ issues: [], repaired: false, stallClass: null, ...AGREEMENT });
});
