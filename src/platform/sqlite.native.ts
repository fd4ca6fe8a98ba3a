import { defaultDatabaseDirectory, openDatabaseAsync, type SQLiteBindValue, type SQLiteDatabase } from 'expo-sqlite';
import { createChain } from '../utils/async';
import type { SqliteConnection, SqliteEngine, SqlValue } from './sqlite.types';

export type * from './sqlite.types';

const HEX_KEY = /^[0-9a-f]{64}$/;

const parameters = (params: readonly SqlValue[] = []) => params as SQLiteBindValue[];

function quoted(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

/**
 * The library runs the calls of one connection on several threads, and most of its calls are several steps. One after the
 * other, a statement learns its own number of changed rows and no read stands open during a commit.
 */
function connect(database: SQLiteDatabase): SqliteConnection {
  const inTurn = createChain();
  const exec = (sql: string) => inTurn(() => database.execAsync(sql));
  return {
    databasePath: database.databasePath,
    exec,
    run: (sql, params) =>
      inTurn(async () => {
        const { changes, lastInsertRowId } = await database.runAsync(sql, parameters(params));
        return { changes, lastInsertRowId };
      }),
    first: <Row>(sql: string, params?: readonly SqlValue[]) =>
      inTurn(() => database.getFirstAsync<Row>(sql, parameters(params))),
    all: <Row>(sql: string, params?: readonly SqlValue[]) =>
      inTurn(() => database.getAllAsync<Row>(sql, parameters(params))),
    async applyKey(hexKey) {
      if (!HEX_KEY.test(hexKey)) throw new Error('Database key is not 64 hex digits');
      await exec(`PRAGMA key = "x'${hexKey}'"`).catch(() => {
        throw new Error('Database key could not be applied');
      });
    },
    async attach(path, schemaName, hexKey) {
      if (hexKey !== '' && !HEX_KEY.test(hexKey)) throw new Error('Database key is not 64 hex digits');
      const key = hexKey === '' ? "''" : `"x'${hexKey}'"`;
      await exec(`ATTACH DATABASE ${quoted(path)} AS ${schemaName} KEY ${key}`).catch(() => {
        throw new Error('Database file could not be attached');
      });
    },
    async exportInto(schemaName) {
      await inTurn(() => database.getAllAsync(`SELECT sqlcipher_export(${quoted(schemaName)})`));
    },
    close: () => inTurn(() => database.closeAsync()),
  };
}

export const sqlite: SqliteEngine = {
  defaultDirectory: () => defaultDatabaseDirectory,
  existingOnlyVersion: 0,
  open: async (name, { directory } = {}) =>
    connect(await openDatabaseAsync(name, { useNewConnection: true }, directory)),
};
