import type { SqliteConnection } from '#platform/sqlite';
import { owesRollback, rollBack } from '../../rollback';
import { MobileAgentV1TransactionQueue } from '../transactionQueue';

export interface ConnectionSource {
  getDb(): Promise<SqliteConnection>;
}

type Work<T> = (db: SqliteConnection) => Promise<T>;

/** One for all stores of the process. */
export const transactions = new MobileAgentV1TransactionQueue();

export async function transact<T>(source: ConnectionSource, label: string, work: Work<T>): Promise<T> {
  const db = await source.getDb();
  return transactions.run(db, label, () => work(db));
}

/** Between transactions: a read sees all writes asked for before it, and a write cannot vanish with another's rollback. */
export async function takeTurn<T>(source: ConnectionSource, work: Work<T>): Promise<T> {
  const db = await source.getDb();
  return transactions.read(async () => {
    if (owesRollback(db)) await rollBack(db);
    return work(db);
  });
}
