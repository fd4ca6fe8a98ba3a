import type { SqliteConnection, SqlValue } from '#platform/sqlite';

/** Values by column name: a row as it is read, what is written into one, or what it is looked up by. */
export type Columns = Record<string, SqlValue>;

/** Clocks are set back by seconds every day: that takes no row from whoever is just sending it. */
const CLOCK_MARGIN_MS = 60_000;

/** Takes the present time. Such a row waits for nothing: its times were set by a clock that was ahead. */
export const WRITTEN_AHEAD = `updated_at - ${CLOCK_MARGIN_MS} > ?`;

/** For the code's own constants only. Everything else is bound. */
export function sqlList(constants: readonly string[]): string {
  return constants.map((constant) => `'${constant}'`).join(', ');
}

export function placeholders(values: readonly unknown[]): string {
  return values.map(() => '?').join(', ');
}

const assignments = (columns: Columns) => Object.keys(columns).map((name) => `${name} = ?`);

/** The condition that each of the columns has its value; bind `Object.values(columns)`. */
export function allEqual(columns: Columns): string {
  return assignments(columns).join(' AND ');
}

export function findRow<Row = Columns>(db: SqliteConnection, table: string, key: Columns): Promise<Row | null> {
  return db.first<Row>(`SELECT * FROM ${table} WHERE ${allEqual(key)}`, Object.values(key));
}

export function listRows(
  db: SqliteConnection,
  table: string,
  filter: Columns,
  order: string,
  limit: number,
): Promise<Columns[]> {
  const sql = `SELECT * FROM ${table} WHERE ${allEqual(filter)} ORDER BY ${order} LIMIT ?`;
  return db.all<Columns>(sql, [...Object.values(filter), limit]);
}

export async function insertRow(db: SqliteConnection, table: string, row: Columns, onConflict = ''): Promise<void> {
  const names = Object.keys(row);
  const sql = `INSERT INTO ${table} (${names.join(', ')}) VALUES (${placeholders(names)}) ${onConflict}`;
  await db.run(sql, Object.values(row));
}

/** Unlike INSERT OR IGNORE, this passes over a known key only, and still fails on a missing value. */
export function insertUnlessKnown(db: SqliteConnection, table: string, row: Columns): Promise<void> {
  return insertRow(db, table, row, 'ON CONFLICT DO NOTHING');
}

export async function updateRow(db: SqliteConnection, table: string, key: Columns, changes: Columns): Promise<void> {
  const sql = `UPDATE ${table} SET ${assignments(changes).join(', ')} WHERE ${allEqual(key)}`;
  await db.run(sql, [...Object.values(changes), ...Object.values(key)]);
}

export function hasValues(row: Columns, expected: Columns): boolean {
  return Object.entries(expected).every(([name, value]) => row[name] === value);
}
