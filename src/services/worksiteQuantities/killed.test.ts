/*
 * Checks that a kill at a chosen write neither loses nor doubles a quantity or its photos. A case
 * first saves three lines offline in a fresh folder, lets a process die, then sends from the same
 * folder without a fault. What counts is both what the backend holds and which photos the phone
 * still keeps.
 */
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { withBackend } from '@/store/testing';
import type { Death } from './killed.scenario';
import { pouredConcrete } from './testing';

const VASILE = 'worker_vasile_munteanu';

const backend = withBackend();
const scenario = phoneProcesses<typeof import('./killed.scenario')>(require.resolve('./killed.scenario'));
const { projectId } = pouredConcrete();

async function savedOffline(death: Death | null) {
  // The cases share the backend, and an earlier one's quantities would show up in arrived().
  backend().change((db) => {
    for (const { _id } of db.all('siteQuantities')) db.remove('siteQuantities', _id);
  });
  const folder = newTemporaryPhoneFolder();
  const saving = scenario.run(folder, 'saveOffline', backend().controls.createSignInLink({ workerId: VASILE }), death);
  // A fault that never struck fails here, instead of passing for an undisturbed save.
  if (death) await expect(saving).rejects.toThrow('SIGKILL');
  else await saving;
  return folder;
}

/** By line, oldest first, with the number of different photos. */
const arrived = () =>
  backend()
    .controls.listSiteQuantities({ projectId })
    .map(({ lineCode, photoStorageIds }) => `${lineCode} with ${new Set(photoStorageIds).size}`)
    .reverse();

// Each line has two photos, so with 3 the fourth note is lost, that of the second photo of 01.02.
// With "SET state" and 1, the backend has recorded 01.02 but the phone does not know it, and sends
// it again under the same operation key.
test.each<[string, Death['store'], string, number]>([
  ['notes the first photo', 'databases', 'SET photo_storage_ids_json', 0],
  ['notes a later photo', 'databases', 'SET photo_storage_ids_json', 3],
  ['notes that a quantity has arrived', 'databases', 'SET state', 1],
  ['removes a photo that has arrived', 'files', 'worksite-quantities-v1', 0],
])(
  'killed before it %s, the phone sends each quantity once, with all its photos',
  async (_, store, matching, after) => {
    const folder = await savedOffline(null);
    await expect(scenario.run(folder, 'send', { store, matching, after })).rejects.toThrow('SIGKILL');
    expect(await scenario.run(folder, 'send', null)).toEqual(['sent', 'sent', 'sent']);
    expect(arrived()).toEqual(['01.01 with 2', '01.02 with 2', '01.03 with 2']);
    expect(await scenario.run(folder, 'listKeptPhotos')).toEqual([]);
  },
);

test.each<[string, Death['store'], string, number]>([
  ['moves its second photo', 'files', '.jpeg', 7],
  ['stores its row', 'databases', 'INSERT INTO quantity_outbox', 1],
])('killed while it saves, before it %s, the phone keeps what was saved before', async (_, store, matching, after) => {
  const folder = await savedOffline({ store, matching, after });
  // Only 01.01 had its row. Photos kept for 01.02 belong to no row, and go as strays before the
  // sending.
  expect(await scenario.run(folder, 'send', null)).toEqual(['sent']);
  expect(arrived()).toEqual(['01.01 with 2']);
  expect(await scenario.run(folder, 'listKeptPhotos')).toEqual([]);
});

test('killed while a correction takes the place of what was refused, the phone does not keep both', async () => {
  const folder = await savedOffline(null);
  const death: Death = { store: 'databases', matching: 'DELETE FROM quantity_outbox', after: 0 };
  await expect(scenario.run(folder, 'correctRefused', death)).rejects.toThrow('SIGKILL');
  // Newest first, so the refused 01.01 is last. A fourth state would mean that its replacement,
  // 01.04, was stored beside it.
  expect(await scenario.run(folder, 'send', null)).toEqual(['sent', 'sent', 'rejected']);
  expect(arrived()).toEqual(['01.02 with 2', '01.03 with 2']);
  // The two photos of the refused quantity, which its row still needs.
  expect(await scenario.run(folder, 'listKeptPhotos')).toHaveLength(2);
});
