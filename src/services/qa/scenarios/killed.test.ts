/*
 * Checks that a process killed in the middle of a scenario leaves nothing lasting on the phone.
 * Each test prepares a folder, kills a second process on it, looks at what is left while the
 * application is gone, and then expects the next start to restore the first state exactly.
 */
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';

const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));

const SITE = 'p-a';
/**
 * toMatchObject wants arrays of equal length, so this means exactly one outbox row: the real
 * arrival and nothing invented beside it.
 */
const ARRIVED = { shown: SITE, outbox: [{ event_type: 'checkin_create', project_id: SITE }] };

// Each row holds the scenario, the core call after which the process dies (null: it dies at the
// delete in the ledger), and what must still be lying about before the restart. In the first row
// the core has ended the invented visit while the ledger still has it open.
test.concurrent.each([
  ['attendance_server_bootstrap', null, { native: ['checkout'], entries: [{ check_out_ts: null }] }],
  ['attendance_foreign_projection', 'adoptLocalSession', { shown: SITE }],
] as const)('a phone that dies in "%s" keeps no visit of it, and records the next arrival', async (...given) => {
  const [name, member, leftovers] = given;
  // A folder for each case, since the cases run at the same time.
  const folder = newTemporaryPhoneFolder();
  const before = await scenario.run(folder, 'prepare', false);
  const killed = await scenario.start(folder, 'runAndDie', [name, member]);
  expect(await killed.ended).toBe('SIGKILL');
  const left = await scenario.run(folder, 'passWithoutApplication', name === 'attendance_server_bootstrap');
  // Proves that the process died late enough to leave something; without this the comparison after
  // the restart could pass with nothing to clean up.
  expect(left).toMatchObject(leftovers);

  expect(await scenario.run(folder, 'startAgain')).toEqual(before);
  expect(await scenario.run(folder, 'arrive')).toMatchObject(ARRIVED);
});

test('a phone that dies among invented sites ends no visit, and has its own sites again', async () => {
  const folder = newTemporaryPhoneFolder();
  const before = await scenario.run(folder, 'prepare', true);
  expect(before).toMatchObject(ARRIVED);
  const killed = await scenario.start(folder, 'runAndDie', ['attendance_overflow_ranking', 'configure']);
  expect(await killed.ended).toBe('SIGKILL');
  const left = await scenario.run(folder, 'passWithoutApplication', false);
  // The core still works with the invented sites, yet the real visit is shown and no transition
  // was recorded for it.
  expect(left.siteIds).toHaveLength(130);
  expect(left).toMatchObject({ shown: SITE, native: [] });

  expect(await scenario.run(folder, 'startAgain')).toEqual(before);
});
