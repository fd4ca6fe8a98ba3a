/*
 * Takes a snapshot of the rows of three old tables and later compares the tables with it, cell by
 * cell. Both readings use the same order by key and the same limit, so rows can be matched by
 * their index.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { LegacyTenantScopeHold } from './hold';

const MOST_ROWS = 5000;

type LegacyRow = Record<string, SqlValue>;

export interface LegacyScopeTableSnapshot {
  table: string;
  keyColumn: string;
  columns: string[];
  rows: LegacyRow[];
}

const INVENTORIED_TABLES = [
  { table: 'sessions', keyColumn: 'session_id' },
  { table: 'time_entries_v2', keyColumn: 'entry_id' },
  { table: 'outbox_v2', keyColumn: 'outbox_id' },
];

function readRows(db: SqliteConnection, table: string, keyColumn: string, columns: string): Promise<LegacyRow[]> {
  // One row more than allowed is read to tell a full inventory from one too large: 5000 rows pass,
  // 5001 throw. It also shows a row added to a table that had exactly 5000.
  return db.all<LegacyRow>(`SELECT ${columns} FROM ${table} ORDER BY ${keyColumn} LIMIT ${MOST_ROWS + 1}`);
}

/** Every row that step 20 could attribute. A table that the file does not have yet is left out. */
export async function takeInventory(db: SqliteConnection): Promise<LegacyScopeTableSnapshot[]> {
  const inventory: LegacyScopeTableSnapshot[] = [];
  for (const { table, keyColumn } of INVENTORIED_TABLES) {
    const exists = await db.first("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", [table]);
    if (!exists) continue;
    const rows = await readRows(db, table, keyColumn, '*');
    if (rows.length > MOST_ROWS) throw new LegacyTenantScopeHold('legacy_scope_inventory_limit');
    // The names come from the first row, so an empty table has none. They are later put into a
    // SELECT without quotes, hence the narrow pattern: a name with a digit or capital is refused.
    const columns = Object.keys(rows[0] ?? {}).sort();
    if (!columns.every((column) => /^[a-z_]+$/.test(column))) {
      throw new LegacyTenantScopeHold('legacy_scope_unknown_schema');
    }
    inventory.push({ table, keyColumn, columns, rows });
  }
  return inventory;
}

/** Columns that a step added since do not count; everything that was read has to be there as it was. */
export async function assertInventoryUnchanged(
  db: SqliteConnection,
  inventory: readonly LegacyScopeTableSnapshot[],
): Promise<void> {
  for (const { table, keyColumn, columns, rows } of inventory) {
    // Without known columns the list would be empty and the SELECT invalid, so it falls back to
    // '*'. The table then has to be still empty, as the lengths are compared first.
    const now = await readRows(db, table, keyColumn, columns.join(', ') || '*');
    const isUnchanged =
      now.length === rows.length &&
      now.every((row, index) => columns.every((column) => row[column] === rows[index][column]));
    if (!isUnchanged) throw new LegacyTenantScopeHold('legacy_scope_inventory_changed');
  }
}
