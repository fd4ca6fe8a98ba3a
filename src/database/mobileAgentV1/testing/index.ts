/*
 * Gives each test a store over a fresh migrated database, with helpers that read its tables
 * directly. The store and the helpers share one connection, so a test sees just what the store
 * wrote. Importing this module also registers the clean-up.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { Columns } from '../../sql';
import { MobileAgentV1Store } from '../store';
import { openFreshAgentDatabase } from './freshDatabase';

export { copyFirstRow } from './freshDatabase';
export * from './samples';

const opened: SqliteConnection[] = [];

afterEach(async () => {
  // Emptying the list while closing keeps the next clean-up from closing a connection twice.
  for (const db of opened.splice(0)) await db.close();
});

/** A store over a new database file. */
export async function openTestStore() {
  const db = await openFreshAgentDatabase();
  opened.push(db);
  const rowsOf = (table: string) => db.all<Columns>(`SELECT * FROM ${table} ORDER BY rowid`);
  return {
    db,
    store: new MobileAgentV1Store({ getDb: async () => db }),
    rowsOf,
    journal: async () => (await rowsOf('mobile_agent_command_journal_v1')).map((row) => row.outcome),
    /** All that the file holds: a failed write must leave it alone. */
    async everything() {
      const tables = await db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'");
      return Promise.all(tables.map(({ name }) => rowsOf(name)));
    },
  };
}
