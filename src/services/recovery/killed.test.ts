import './testing/deployment';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { SITE } from '@/services/offlineSync/testing';
import { oldPhones, withRecovery } from './testing';

const world = withRecovery();
const phone = oldPhones();

test('a phone that dies between every native call and its commit still ends with one whole, short copy', async () => {
  const folder = newTemporaryPhoneFolder();
  const session = world.newSession();
  const deaths = [
    { matching: 'INTO recovery_export_changes_v1\n       (company_id', visits: 110 },
    // Each process goes on where the one before died: a page is sealed, and the job does not know it.
    ...[0, 1, 1].map((after) => ({ matching: 'UPDATE recovery_rebase_jobs_v1 SET source_index', after })),
    { matching: 'INTO recovery_export_epochs_v1' },
    { matching: 'UPDATE recovery_rebase_jobs_v1 SET phase = ?, revision', visits: 1 },
    { matching: 'DELETE FROM recovery_export_changes_v1' },
  ];
  for (const { visits = 0, ...death } of deaths as { matching: string; after?: number; visits?: number }[]) {
    const fault = { store: 'databases', operation: 'write', effect: 'die', ...death } as const;
    const end = await phone.run(folder, 'workAndCopy', session, visits, [fault]).catch((error: Error) => error.message);
    expect([death, end]).toEqual([death, expect.stringContaining('SIGKILL')]);
  }

  const rows = await phone.run(folder, 'workAndCopy', session, 0);
  const copy = world.copy();
  expect(copy.rows).toEqual(rows);
  const records = copy.packs
    .filter((pack) => pack.projectId === SITE && pack.source === 'offline_v2')
    .flatMap((pack) => pack.records);
  expect(records.map(({ sequence }) => sequence)).toEqual(records.map((_, index) => index + 1));
  // The rows of 110 visits once each, the barrier, and the six changes of the visit that came during the rebase.
  expect(records).toHaveLength(110 * 4 + 1 + 6);
});
