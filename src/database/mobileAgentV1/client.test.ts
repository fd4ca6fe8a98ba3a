/*
 * Runs the client against real database files in temporary folders, through opening, migrating,
 * failing and closing. Each test makes its own phone, whose helper counts the openings and keeps
 * the connections, so a test can ask afterwards whether one was closed. Faults are put into a
 * connection after the opener returns it and before the client first uses it.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SqliteConnection } from '#platform/sqlite';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { MobileAgentV1EncryptedDatabaseOpener } from '../encryptedDatabaseOpener';
import { MobileAgentV1SqliteClient } from './client';
import { readMeta, writeMeta } from './meta';
import { assertMobileAgentV1MigrationChain, MOBILE_AGENT_V1_MIGRATIONS } from './schema/migrations';

function newPhone() {
  const folder = newTemporaryPhoneFolder();
  const opener = new MobileAgentV1EncryptedDatabaseOpener(() => storageOf(folder));
  const connections: SqliteConnection[] = [];
  const open = jest.fn(async (tamper?: (db: SqliteConnection) => void) => {
    const opened = await opener.open();
    connections.push(opened.db);
    tamper?.(opened.db);
    return opened;
  });
  const clientWith = (tamper?: (db: SqliteConnection) => void) =>
    new MobileAgentV1SqliteClient({ open: () => open(tamper) });
  return { file: join(folder, 'databases/mobile_agent_v1.db'), opener, open, connections, clientWith };
}

const countOf = async (db: SqliteConnection, type: string) =>
  (await db.all("SELECT name FROM sqlite_master WHERE type = ? AND name NOT LIKE 'sqlite_%'", [type])).length;

// Both calls are made before the first opening settles, so they must wait for the same attempt.
test('callers share one opening, which makes the whole schema', async () => {
  const { open, clientWith } = newPhone();
  const client = clientWith();
  const [db, same] = await Promise.all([client.getDb(), client.getDb()]);
  expect(same).toBe(db);
  expect(open).toHaveBeenCalledTimes(1);
  expect(await readMeta(db, 'schema_version')).toBe('6');
  expect([await countOf(db, 'table'), await countOf(db, 'index')]).toEqual([13, 21]);
  // SQLite enforces foreign keys only on a connection that has switched them on; the refusal shows
  // that the client did, as no command "x" exists.
  await expect(
    db.run(
      "INSERT INTO mobile_agent_command_journal_v1 (command_id, stage, outcome, created_at) VALUES ('x', '', '', 1)",
    ),
  ).rejects.toThrow('FOREIGN KEY');
  await client.destroy();
});

// The file already has the whole schema when its version is set back. From "3", the later steps
// therefore run over tables and indexes that exist, and must bear that.
test.each([
  ['3', '6'],
  ['abc', '6'],
  ['2.5', '6'],
  ['7', 'MobileAgentV1 schema 7 is newer than app-supported 6; OTA downgrade blocked'],
])('a file of version "%s" ends in "%s"', async (stored, outcome) => {
  const client = newPhone().clientWith();
  await writeMeta(await client.getDb(), 'schema_version', stored, 1);
  await client.destroy();
  const version = client.getDb().then((db) => readMeta(db, 'schema_version'));
  expect(await version.catch((error: Error) => error.message)).toBe(outcome);
  await client.destroy();
});

test('a step that fails is undone alone, and the next use goes on from there', async () => {
  const { opener, clientWith } = newPhone();
  let isFull = true;
  // Only the statement that names this index fails, which lets the steps before it commit. The
  // flag is read at each call, so clearing it later cures the next opening too.
  const client = clientWith((db) => {
    const exec = db.exec.bind(db);
    db.exec = (sql) =>
      isFull && sql.includes('idx_media_manifest_thread') ? Promise.reject(new Error('full')) : exec(sql);
  });
  await expect(client.initialize()).rejects.toThrow('full');
  // Opened past the client, so no migration runs and the file shows what the failure left: version
  // 4, and 11 of the 13 tables.
  const { db } = await opener.open();
  expect([await readMeta(db, 'schema_version'), await countOf(db, 'table')]).toEqual(['4', 11]);
  await db.close();

  isFull = false;
  expect(await countOf(await client.getDb(), 'table')).toBe(13);
  await client.destroy();
});

test('a failed integrity check closes the connection', async () => {
  const { connections, clientWith } = newPhone();
  // The integrity check is the client's first use of this method, so the single mocked answer goes
  // to it.
  const client = clientWith((db) => jest.spyOn(db, 'first').mockResolvedValueOnce({ quick_check: 'Page 3 is lost' }));
  await expect(client.initialize()).rejects.toThrow('MobileAgentV1 database integrity check failed: Page 3 is lost');
  await expect(connections[0]!.all('SELECT 1')).rejects.toThrow();
});

test('a file that cannot be opened is not replaced', async () => {
  const { file, clientWith } = newPhone();
  const client = clientWith();
  await client.initialize();
  await client.destroy();
  // Overwrites the first 512 bytes in the buffer itself, so the same buffer can be compared with
  // the file afterwards.
  const damaged = readFileSync(file).fill(0xa5, 0, 512);
  writeFileSync(file, damaged);
  await expect(client.initialize()).rejects.toMatchObject({ name: 'MobileAgentV1EncryptionError' });
  expect(readFileSync(file).equals(damaged)).toBe(true);
});

test('destroyed while it opens, it leaves no connection open', async () => {
  const { connections, clientWith } = newPhone();
  const client = clientWith();
  // The expectation is attached before destroy is called, so the rejection has a handler when it
  // comes. getDb fails because its attempt is no longer the current one once the opening is done.
  const asked = expect(client.getDb()).rejects.toThrow('not initialized');
  await client.destroy();
  await asked;
  await expect(connections[0]!.all('SELECT 1')).rejects.toThrow();
});

// Without its first step the chain starts at 2; the first five steps have no gap, but stop short
// of schema version 6.
test('a chain of migrations with a gap, or with too few steps, is refused', () => {
  expect(() => assertMobileAgentV1MigrationChain(MOBILE_AGENT_V1_MIGRATIONS.slice(1))).toThrow(
    'expected 1, received 2',
  );
  expect(() => assertMobileAgentV1MigrationChain(MOBILE_AGENT_V1_MIGRATIONS.slice(0, 5))).toThrow('ends at 5');
});
