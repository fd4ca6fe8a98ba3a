import type { SqliteConnection, SqlValue } from '#platform/sqlite';

interface Statement {
  call: 'exec' | 'run' | 'first' | 'all';
  sql: string;
  values: readonly SqlValue[];
}

/** The same connection, which also notes what it is asked. */
export function record(connection: SqliteConnection): { connection: SqliteConnection; statements: Statement[] } {
  const statements: Statement[] = [];
  const noting =
    (call: Statement['call']) =>
    (sql: string, values: readonly SqlValue[] = []) => {
      statements.push({ call, sql, values });
      return connection[call](sql, values);
    };
  const calls = { exec: noting('exec'), run: noting('run'), first: noting('first'), all: noting('all') };
  return { connection: Object.assign(Object.create(connection), calls), statements };
}

export async function replay(connection: SqliteConnection, statements: readonly Statement[]): Promise<void> {
  for (const { call, sql, values } of statements) await connection[call](sql, values);
}

/** The same statements for other rows: ids end in 24 random digits, of which the last eight are exchanged. */
export function withOtherIds(statements: readonly Statement[], number: number): Statement[] {
  const end = number.toString(16).padStart(8, '0');
  const exchange = (value: SqlValue) =>
    typeof value === 'string' ? value.replace(/([0-9a-f]{16})[0-9a-f]{8}(?![0-9a-f])/g, `$1${end}`) : value;
  return statements.map((statement) => ({ ...statement, values: statement.values.map(exchange) }));
}
