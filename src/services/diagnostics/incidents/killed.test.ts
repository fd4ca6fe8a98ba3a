/*
 * Runs one stored incident through a series of processes on the same phone folder, killing two of
 * them, and compares what each synchronisation reports with what the office holds.
 */
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { ANDREI, ION, withBackend } from '@/store/testing';

const backend = withBackend();
const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

test('an incident raised offline waits through kills for its own worker, and the office has it once', async () => {
  const office = backend().controls;
  const linkOf = (workerId: string) => office.createSignInLink({ workerId });
  const received = (workerId: string) => office.listEvidenceRecords({ workerId, kind: 'incident' });
  const folder = newTemporaryPhoneFolder();

  await scenario.killAt('raised', folder, 'raise', linkOf(ION));
  // Another worker signing in on the same phone sends nothing, because unsynced incidents are
  // picked by owner.
  expect(await scenario.run(folder, 'sync', linkOf(ANDREI))).toEqual({ synced: 0 });
  expect([...received(ION), ...received(ANDREI)]).toEqual([]);

  await expect(scenario.run(folder, 'sync', linkOf(ION), { diesBeforeItIsMarked: true })).rejects.toThrow('SIGKILL');
  // The killed process never stored the mark, so the incident goes out again with its `incidentId`
  // unchanged. Sending is no capture, so `occurrences` stays 1.
  expect(await scenario.run(folder, 'sync', linkOf(ION))).toEqual({ synced: 1 });
  expect(await scenario.run(folder, 'sync', linkOf(ION))).toEqual({ synced: 0 });
  expect(received(ION)).toMatchObject([{ incident: { occurrences: 1, captureOwner: { workerId: ION } } }]);
  expect(received(ANDREI)).toEqual([]);
});
