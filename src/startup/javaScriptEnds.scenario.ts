/*
 * Starts the application and registers tasks that write to its ledger, hold a transaction open,
 * restart in the middle of one, and read the rows back. Write has to run first, as it creates the
 * table that the others use.
 */
import './entry';
import { backgroundTasks } from '#platform/backgroundTasks';
import { network } from '#platform/network';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { restartApplication } from '@/services/foundation/restartApplication';
import { registerMobileAgentWake } from '@/services/notifications/attendanceWakeHandler';

backgroundTasks.register('Write', async () => {
  const ledger = await offlineV2SqliteClient.getDb();
  await runAtomicTransaction(ledger, 'write', () => ledger.exec('CREATE TABLE IF NOT EXISTS written (by INTEGER)'));
});

/** Answers when the transaction is open. It stays open for as long as the phone is offline. */
async function writeWhileOffline(): Promise<void> {
  const ledger = await offlineV2SqliteClient.getDb();
  await new Promise<void>((begun) => {
    void runAtomicTransaction(ledger, 'slow write', async () => {
      await ledger.run('INSERT INTO written VALUES (?)', [process.pid]);
      // Answers from within the transaction, so the caller goes on while the insert is not yet
      // committed.
      begun();
      await new Promise<void>((online) => network.subscribe(({ isConnected }) => isConnected && online()));
    });
  });
}

// A push that wakes the agent now opens the slow transaction.
registerMobileAgentWake(writeWhileOffline);

backgroundTasks.register('RestartWhileWriting', async () => {
  await writeWhileOffline();
  // Not awaited, and begun while the transaction is still open.
  void restartApplication();
});

backgroundTasks.register('Written', async () => (await offlineV2SqliteClient.getDb()).all('SELECT * FROM written'));
