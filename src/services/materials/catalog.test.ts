/*
 * Checks the list of recent picks and the catalogue search through a failing store, a failing
 * backend and a lost network.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { singleCalls } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { readRecentMaterialPicks, rememberMaterialPick, searchMaterialCatalog } from './catalog';

const remember = (materialId: string) => rememberMaterialPick('ion', { materialId, name: materialId });
const remembered = async () => (await readRecentMaterialPicks('ion')).map(({ name }) => name).join('');

test('the last eight picks are kept, each once, and a failed read loses none of them', async () => {
  await keyValue.setItem('@material_catalog_recent_v1:ion', '[{"name":"no id"},7]');
  await Promise.all([...'abcdefghic'].map(remember));
  // Ten picks made at once, nine of them different: the second c moves to the front, and a, the
  // oldest, drops out.
  expect(await remembered()).toBe('cihgfedb');
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', matching: 'catalog', times: 1, effect: 'fail' }]);
  await remember('x');
  // The one failed read costs x its place, and the eight before it stay as they were.
  expect(await remembered()).toBe('cihgfedb');
  expect(await readRecentMaterialPicks('andrei')).toEqual([]);
});

test('the backend is asked with at most 80 letters, and not at all without a network', async () => {
  const session = { token: () => 't' } as CapturedSession;
  const query = jest
    .spyOn(singleCalls, 'query')
    .mockResolvedValueOnce(null)
    .mockRejectedValueOnce(new Error('Server Error'));
  expect(await searchMaterialCatalog(session, ` ${'a'.repeat(81)}`)).toEqual({ kind: 'ready', rows: [] });
  expect(await searchMaterialCatalog(session, ' ')).toEqual({ kind: 'unavailable' });
  phone.network.disconnect();
  expect(await searchMaterialCatalog(session, 'var')).toEqual({ kind: 'unavailable' });
  // Two calls for three searches: the blank one goes out without `search`, and the one after the
  // disconnect never reaches the backend.
  expect(query.mock.calls.map(([, args]) => args)).toEqual([
    { sessionToken: 't', search: 'a'.repeat(80) },
    { sessionToken: 't' },
  ]);
});
