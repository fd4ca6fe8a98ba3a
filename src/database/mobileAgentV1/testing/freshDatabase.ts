import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { MOBILE_AGENT_V1_PRAGMAS } from '../client';
import { applyMigrations, MOBILE_AGENT_V1_MIGRATIONS } from '../schema/migrations';

let opened = 0;

/** An encrypted database of its own, as a new installation has it. */
export async function openFreshAgentDatabase(): Promise<SqliteConnection> {
  opened += 1;
  const db = await sqlite.open(`fresh_mobile_agent_${opened}.db`);
  await db.applyKey('5a'.repeat(32));
  for (const pragma of MOBILE_AGENT_V1_PRAGMAS) await db.exec(pragma);
  // It never outlives its test, so no write has to wait for the disk.
  await db.exec('PRAGMA synchronous = OFF');
  await applyMigrations(db, MOBILE_AGENT_V1_MIGRATIONS);
  return db;
}

/** Copies the table's first row. Each of the changes is an SQL expression, in which `n` counts the copies. */
export async function copyFirstRow(
  db: SqliteConnection,
  table: string,
  copies: number,
  changes: Record<string, string>,
) {
  const columns = await db.all<{ name: string }>(`PRAGMA table_info(${table})`);
  await db.run(
    `INSERT INTO ${table} WITH RECURSIVE copy (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM copy WHERE n < ?)
      SELECT ${columns.map(({ name }) => changes[name] ?? name).join(', ')} FROM copy, (SELECT * FROM ${table} LIMIT 1)`,
    [copies],
  );
}
