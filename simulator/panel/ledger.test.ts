/*
 * Writes a visit through the application's own store and reads it back through the panel's way,
 * both on the same phone folder.
 */
import { offlineV2Store } from '@/database/offlineV2';
import { checkIn } from '@/database/offlineV2/store/testing';
import { phoneFolder } from '@/platform/node/phoneFolder';
import { readLedger } from './ledger';

test('the panel sees a visit that the running application has just written into its encrypted ledger', async () => {
  // Before the first check-in the ledger has to come back empty, not fail.
  expect(await readLedger(phoneFolder())).toEqual({ entries: [], outbox: [], points: [] });
  const { entryId } = await offlineV2Store.commitCheckIn(checkIn('in'));
  const ledger = await readLedger(phoneFolder());
  expect(ledger.entries).toMatchObject([{ entry_id: entryId, check_out_ts: null }]);
  expect(ledger.outbox).toMatchObject([{ event_type: expect.any(String), state: 'pending' }]);
});
