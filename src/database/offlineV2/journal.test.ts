/*
 * Checks the journal repository against a fresh ledger: the order of the list, the values stored
 * for empty or missing fields, and the fate of a stage whose transaction fails.
 */
import { runAtomicTransaction } from '../atomicTransaction';
import { OperationJournalRepository } from './journal';
import { openFreshLedger } from './testing/freshLedger';

test('an operation tells its stages oldest first, and a stage goes with the change that failed', async () => {
  const ledger = await openFreshLedger();
  const journal = new OperationJournalRepository(ledger);
  const stage = (name: string, more = {}) =>
    journal.append({
      ...{ operationId: 'op', aggregateType: 'outbox', aggregateId: 'o1', stage: name, outcome: 'info' },
      ...more,
    } as const);
  // Appended first but dated later, 20 against 10, so the expected list shows that the time
  // decides and not the order of insertion. The empty error code has to come back as null.
  await stage('sent', { errorCode: '', createdAt: 20 });
  await stage('committed', { metadata: { entryId: 'e1' }, createdAt: 10 });
  await expect(
    runAtomicTransaction(ledger, 'failing', async () => {
      // This append succeeds by itself; the throw after it has to take the row away again.
      await stage('lost');
      throw new Error('change failed');
    }),
  ).rejects.toThrow('change failed');

  expect(await journal.listByOperationId('op')).toMatchObject([
    { stage: 'committed', metadataJson: '{"entryId":"e1"}', createdAt: 10 },
    { stage: 'sent', errorCode: null, metadataJson: null, createdAt: 20 },
  ]);
  expect(await journal.listByOperationId('other')).toEqual([]);
  await ledger.close();
});
