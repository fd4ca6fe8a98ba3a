import type { SqliteConnection } from '#platform/sqlite';
import { errorText } from '@/utils/errorText';

/** Here the last rollback failed: whatever came next would be part of the dead transaction and vanish with it. */
const unfinished = new WeakSet<SqliteConnection>();

export function owesRollback(connection: SqliteConnection): boolean {
  return unfinished.has(connection);
}

/** Tries more than once: until it succeeds, readers see what was never committed. */
export async function rollBack(connection: SqliteConnection): Promise<void> {
  unfinished.add(connection);
  for (let triesLeft = 2; unfinished.has(connection); triesLeft -= 1) {
    try {
      await connection.exec('ROLLBACK');
      unfinished.delete(connection);
    } catch (error) {
      // After some failures the engine has ended the transaction by itself.
      if (errorText(error).includes('no transaction is active')) unfinished.delete(connection);
      else if (triesLeft === 0) throw error;
    }
  }
}
