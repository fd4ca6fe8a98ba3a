import type { SqliteConnection } from '#platform/sqlite';
import { errorText } from '@/utils/errorText';
import { Listeners } from '@/utils/listeners';
import { owesRollback, rollBack } from '../rollback';
import { createTransactionTurns } from '../transactionTurns';

/**
 * The mobile agent's writes take turns here, apart from the ledger's: attendance must not wait behind a pulled page.
 * Work that waits for other work of this queue waits for ever.
 */
export class MobileAgentV1TransactionQueue {
  private readonly inTurn = createTransactionTurns();
  private readonly listeners = new Listeners<[label: string]>();

  readonly subscribe = this.listeners.add;

  /** A turn without a transaction, of which no listener is told. */
  read<T>(work: () => Promise<T>): Promise<T> {
    return this.inTurn(work);
  }

  run<T>(db: SqliteConnection, label: string, work: () => Promise<T>): Promise<T> {
    return this.inTurn(async () => {
      try {
        if (owesRollback(db)) await rollBack(db);
        await db.exec('BEGIN IMMEDIATE');
        const answer = await work();
        await db.exec('COMMIT');
        // The transaction stands, whatever a screen makes of it.
        this.listeners.tell(label);
        return answer;
      } catch (error) {
        await rollBack(db).catch(() => undefined);
        throw new Error(`MobileAgentV1 transaction failed [${label}]: ${errorText(error)}`);
      }
    });
  }
}
