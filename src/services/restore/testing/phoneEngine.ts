import { type SqliteConnection, type SqliteOpenOptions, sqlite } from '#platform/sqlite';

/**
 * Import this first. Node's engine opens existing files only and knows them again, which the phone's cannot; and nothing
 * of a restore may need to attach or export a database.
 */
const openOnNode = sqlite.open.bind(sqlite);

const refuse = () => Promise.reject(new Error('Not on the phone'));
const WITHOUT = { assertFileIdentity: undefined, attach: refuse, exportInto: refuse };

async function open(name: string, { directory }: SqliteOpenOptions = {}): Promise<SqliteConnection> {
  return Object.assign(await openOnNode(name, { directory }), WITHOUT);
}

Object.assign(sqlite, { existingOnlyVersion: 0, open });
