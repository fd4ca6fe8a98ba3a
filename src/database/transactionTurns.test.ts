/*
 * Checks that each database client reports its opening as work out of turn, so that
 * `betweenTransactions` waits for it.
 */
import { mobileAgentV1SqliteClient } from './mobileAgentV1';
import { offlineV2SqliteClient } from './offlineV2';
import { betweenTransactions } from './transactionTurns';
import { worksiteQuantitiesV1SqliteClient } from './worksiteQuantities/client';

test.each([
  ['the ledger', offlineV2SqliteClient],
  ['the store between office and worker', mobileAgentV1SqliteClient],
  ['the quantities', worksiteQuantitiesV1SqliteClient],
])('nobody ends the JavaScript while %s is opened, and perhaps brought to a new version', async (_, client) => {
  let isOpen = false;
  const opening = client.getDb().then(() => {
    isOpen = true;
  });
  await betweenTransactions(async () => {
    // Lets the `then` above run first: the wait may end in the same round of promise callbacks
    // that sets `isOpen`.
    await new Promise(setImmediate);
    expect(isOpen).toBe(true);
  });
  await opening;
});
