import type { SqliteConnection } from '#platform/sqlite';

/** For the time before a connection is published: nobody else writes on it yet, so there is no turn to wait for. */
export async function runOpeningTransaction(db: SqliteConnection, work: () => Promise<void>): Promise<void> {
  await db.exec('BEGIN IMMEDIATE');
  try {
    await work();
    await db.exec('COMMIT');
  } catch (error) {
    await db.exec('ROLLBACK').catch(() => undefined);
    throw error;
  }
}
