import { phoneLink } from '../web/phoneLink';
import type { SqliteConnection, SqliteEngine } from './sqlite.types';

export type * from './sqlite.types';

export const sqlite: SqliteEngine = {
  defaultDirectory: () => phoneLink().state.folders.databases,
  existingOnlyVersion: 1,
  async open(name, options) {
    const { databases } = phoneLink().services;
    const { connection, databasePath } = await databases.open(name, options);
    const opened: SqliteConnection = {
      databasePath,
      exec: (sql) => databases.exec(connection, sql),
      run: (sql, params) => databases.run(connection, sql, params),
      first: <Row>(sql: string, params?: Parameters<SqliteConnection['first']>[1]) =>
        databases.first(connection, sql, params) as Promise<Row | null>,
      all: <Row>(sql: string, params?: Parameters<SqliteConnection['all']>[1]) =>
        databases.all(connection, sql, params) as Promise<Row[]>,
      applyKey: (hexKey) => databases.applyKey(connection, hexKey),
      attach: (path, schemaName, hexKey) => databases.attach(connection, path, schemaName, hexKey),
      exportInto: (schemaName) => databases.exportInto(connection, schemaName),
      assertFileIdentity: () => databases.assertFileIdentity(connection),
      close: () => databases.close(connection),
    };
    return opened;
  },
};
