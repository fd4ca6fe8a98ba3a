/*
 * Runs the opener against files in the engine's default directory. A test lays out database files
 * and a stored key, opens, and then checks the rows, the error code and what is left on disk. Each
 * test gets a database name and key alias of its own, so that what one leaves behind does not
 * reach the next. Faults are brought in by replacing single file operations or through the storage
 * fault switch.
 */
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { secureStore } from '#platform/secureStore';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { ownStorageFaults } from '@/platform/node/storageFaults';
import { type EncryptedDatabaseProfile, MobileAgentV1EncryptedDatabaseOpener } from '.';

/**
 * 64 lowercase hex digits, so both keys pass isValidKey, and the wrong one is found out only at
 * the file itself.
 */
const KEY = 'ab'.repeat(32);
const OTHER_KEY = 'cd'.repeat(32);
let profile: EncryptedDatabaseProfile;
let opener: MobileAgentV1EncryptedDatabaseOpener;
let cases = 0;

beforeEach(() => {
  cases += 1;
  const name = `case${cases}.db`;
  profile = { databaseName: name, keyAlias: name, keychainService: 'test', displayName: 'Ledger' };
  // Undefined makes the constructor fall back on its default, the platform's own dependencies.
  opener = new MobileAgentV1EncryptedDatabaseOpener(undefined, profile);
});

const pathOf = (suffix = '') => join(sqlite.defaultDirectory(), profile.databaseName + suffix);
const storeKey = (key = KEY) => secureStore.setItem(profile.keyAlias, key, { service: profile.keychainService });
const storedKey = () => secureStore.getItem(profile.keyAlias, { service: profile.keychainService });

/**
 * Builds a file without the opener. The suffix picks its role, as '.plaintext.backup' does, and a
 * null key leaves it plaintext. The index, the table name with a quote in it and user_version 7
 * give a migration more than rows to carry over.
 */
async function write(suffix: string, key: string | null, rows = 3): Promise<void> {
  const db = await sqlite.open(profile.databaseName + suffix);
  // SQLCipher wants the key before the first statement that touches the file.
  if (key) await db.applyKey(key);
  await db.exec(`CREATE TABLE hours (id INTEGER PRIMARY KEY, note TEXT); CREATE INDEX by_note ON hours (note);
    CREATE TABLE "odd ""name" (a); PRAGMA user_version = 7`);
  for (let row = 0; row < rows; row += 1) await db.run('INSERT INTO hours (note) VALUES (?)', [`hour ${row}`]);
  await db.close();
}

const countHours = async (db: SqliteConnection) =>
  (await db.first<{ n: number }>('SELECT count(*) AS n FROM hours'))?.n;

/**
 * Maps each suffix to the file's content, '' being the primary, so two equal maps mean that no
 * file came, went or changed. The ending in the name keeps cases apart: case12.db does not start
 * with case1.db.
 */
function filesOnDisk(): Record<string, string> {
  const names = readdirSync(sqlite.defaultDirectory()).filter((name) => name.startsWith(`${profile.databaseName}`));
  return Object.fromEntries(
    names.map((name) => [
      name.slice(profile.databaseName.length),
      readFileSync(join(sqlite.defaultDirectory(), name), 'base64'),
    ]),
  );
}

test('a new database is encrypted under a new key and opens again with it', async () => {
  const first = await opener.open();
  await first.db.exec('CREATE TABLE hours (id INTEGER)');
  await first.db.close();
  expect(await storedKey()).toMatch(/^[0-9a-f]{64}$/);
  // A plaintext file holds its table names in readable form.
  expect(readFileSync(pathOf()).includes('hours')).toBe(false);
  const again = await opener.open();
  // An answer of 0, where a fresh database would have no such table, shows that the first file was
  // opened again.
  expect(await countHours(again.db)).toBe(0);
  await again.db.close();
});

test('a key that the phone forgets is there all the same: its secure store drops what it could not open just then', async () => {
  const first = await opener.open();
  await first.db.exec('CREATE TABLE hours (id INTEGER)');
  await first.db.close();
  const key = await storedKey();
  // Only the item under the alias goes. Were the key then taken as lost, the opening would end in
  // key_unavailable, because the encrypted file is still there.
  await secureStore.deleteItem(profile.keyAlias, { service: profile.keychainService });
  const again = await opener.open();
  expect(await countHours(again.db)).toBe(0);
  await again.db.close();
  expect(await storedKey()).toBe(key);
});

test('the key’s copy serves also while the phone can neither read its first place nor write there', async () => {
  const first = await opener.open();
  await first.db.close();
  ownStorageFaults.set([
    { store: 'secureStore', operation: 'read', effect: 'fail', times: 1 },
    { store: 'secureStore', operation: 'write', effect: 'fail' },
  ]);
  // Cleared even when the opening fails, or the faults would reach the tests that follow.
  const again = await opener.open().finally(() => ownStorageFaults.set([]));
  await again.db.close();
});

test('a plaintext database comes out encrypted and whole; its source goes only once the caller has confirmed', async () => {
  await write('', null);
  const { db, confirmSuccessfulInitialization } = await opener.open();
  expect(await countHours(db)).toBe(3);
  expect(await db.first('PRAGMA user_version')).toEqual({ user_version: 7 });
  // The pending file has become the primary, and the source still stands under the backup name.
  expect(Object.keys(filesOnDisk()).sort()).toEqual(['', '.plaintext.backup']);
  expect(readFileSync(pathOf()).includes('hour 1')).toBe(false);
  await confirmSuccessfulInitialization();
  expect(Object.keys(filesOnDisk())).toEqual(['']);
  await db.close();
});

// The columns are the case, the stored key, the rows in the pending copy and the form expected at
// the end. The source has 3 rows, so a copy with 2 does not match: recovery puts the source back,
// and the same opening migrates it afresh.
test.each([
  ['both copies match and the key is there: the encrypted one is promoted', KEY, 3, 'encrypted'],
  ['the encrypted copy misses a row: the source wins and is copied anew', KEY, 2, 'encrypted'],
  ['the key was never stored: the source wins', null, 3, 'encrypted'],
  ['migration is off and the copy is incomplete: the source comes back as it was', KEY, 1, 'plaintext'],
])('after a swap cut short, %s', async (_, key, copiedRows, form) => {
  await write('.plaintext.backup', null);
  await write('.encrypted.pending', KEY, copiedRows);
  if (key) await storeKey(key);
  // The expected form also sets the switch: 'plaintext' turns migration off.
  const { db } = await opener.open({ migratePlaintext: form === 'encrypted' });
  expect(await countHours(db)).toBe(3);
  await db.close();
  expect(readFileSync(pathOf()).includes('hour 1')).toBe(form === 'plaintext');
});

// The refusals come at different stages. The upper-case key fails isValidKey before recovery
// starts, the lone copy is refused by recovery, and the wrong key passes both and fails when the
// file is opened.
test.each<[string, () => Promise<unknown>, string]>([
  ['a stored key in upper case', async () => [await write('', KEY), await storeKey(KEY.toUpperCase())], 'key_invalid'],
  ['an encrypted file without its key', () => write('', KEY), 'key_unavailable'],
  ['a wrong key', async () => [await write('', KEY), await storeKey(OTHER_KEY)], 'database_unreadable'],
  [
    'only an encrypted copy',
    async () => [await write('.encrypted.pending', KEY), await storeKey()],
    'migration_recovery_ambiguous',
  ],
  [
    'two plaintext ledgers',
    async () => [await write('', null), await write('.plaintext.backup', null, 9)],
    'migration_recovery_ambiguous',
  ],
  ['a lost file whose key exists', () => storeKey(), 'database_missing_with_key'],
])('%s is refused, and nothing on disk changes', async (_, prepare, code) => {
  await prepare();
  const [before, keyBefore] = [filesOnDisk(), await storedKey()];
  // The option decides only the last case: without it, a missing file would be created anew under
  // the stored key.
  const refusal = await opener.open({ requireExistingDatabaseForStoredKey: true }).catch((error) => error);
  expect(refusal).toMatchObject({ name: 'MobileAgentV1EncryptionError', code });
  // Neither key may show up in the error or its cause. Ignoring case covers the upper-case key of
  // the first row too.
  expect(`${refusal.stack} ${refusal.cause?.stack}`).not.toMatch(new RegExp(`${KEY}|${OTHER_KEY}`, 'i'));
  expect(filesOnDisk()).toEqual(before);
  // With two plaintext ledgers this is null both times: the backup is noticed before a key would
  // be made.
  expect(await storedKey()).toBe(keyBefore);
});

test('with migration off a plaintext ledger stays as it is, and confirming it spares the backup beside it', async () => {
  await write('', null);
  // 9 rows against 3, so the count below tells which of the two files was opened.
  await write('.plaintext.backup', null, 9);
  const { db, confirmSuccessfulInitialization } = await opener.open({ migratePlaintext: false });
  await confirmSuccessfulInitialization();
  expect(await countHours(db)).toBe(3);
  await db.close();
  expect(Object.keys(filesOnDisk()).sort()).toEqual(['', '.plaintext.backup']);
});

test('an empty file left by a process that died while creating it does not lock the database for good', async () => {
  // No bytes and no stored key: holdsDatabase answers no, and the opening goes on as for a new
  // database. Judged by its header alone, the file would count as encrypted and be refused for
  // want of a key.
  writeFileSync(pathOf(), '');
  const { db } = await opener.open();
  await db.exec('CREATE TABLE hours (id INTEGER)');
  await db.close();
});

test('a failed last move of the migration puts the source back', async () => {
  await write('', null);
  const full = {
    ...files,
    // Fails only the move of the pending copy. The source's move to the backup name and its way
    // back go through the real store.
    move: (from: string, to: string) =>
      from.endsWith('.pending') ? Promise.reject(new Error('disk full')) : files.move(from, to),
  };
  const hampered = new MobileAgentV1EncryptedDatabaseOpener(
    () => ({ sqlite, fileSystem: full, secureStore, crypto }),
    profile,
  );
  await expect(hampered.open()).rejects.toMatchObject({ code: 'migration_swap_failed' });
  // The source is back under the primary name, so this opening migrates it from the start.
  const { db } = await opener.open();
  expect(await countHours(db)).toBe(3);
  await db.close();
});

/**
 * Moving still works, so confirming can rename the backup even though it cannot delete it.
 */
function openerThatDeletesNothing() {
  const fileSystem = { ...files, remove: () => Promise.reject(new Error('EIO: i/o error')) };
  return new MobileAgentV1EncryptedDatabaseOpener(() => ({ sqlite, fileSystem, secureStore, crypto }), profile);
}

test('a leftover that cannot be deleted keeps nobody from the database, and goes with the next opening', async () => {
  await write('', null);
  await (await opener.open()).db.close();
  const hampered = openerThatDeletesNothing();
  // The first round renames the backup to the superseded name and fails to delete it; the second,
  // with a working store, clears it away.
  for (const one of [hampered, opener]) {
    const { db, confirmSuccessfulInitialization } = await one.open();
    await confirmSuccessfulInitialization();
    expect(await countHours(db)).toBe(3);
    await db.close();
    expect(Object.keys(filesOnDisk())).toEqual(one === opener ? [''] : ['', '.plaintext.superseded']);
  }
});

test('a source that could not be deleted never takes the place of the database that came after it', async () => {
  await write('', null);
  await (await opener.open()).db.close();
  const hampered = openerThatDeletesNothing();
  const { db, confirmSuccessfulInitialization } = await hampered.open();
  await confirmSuccessfulInitialization();
  await db.close();

  // Stands for a caller that moves the database aside. Under the backup name the old source would
  // now be moved in by recoverInterruptedSwap; under the superseded name it is not looked at.
  renameSync(pathOf(), pathOf('.corrupt.1'));
  const replacing = await opener.open();
  // An empty schema: the three old hours have not come back.
  expect(await replacing.db.all('SELECT name FROM sqlite_master')).toEqual([]);
  await replacing.confirmSuccessfulInitialization();
  await replacing.db.close();
  expect(Object.keys(filesOnDisk()).sort()).toEqual(['', '.corrupt.1']);
});

test('a further connection is given only to an encrypted file that no migration is at work on', async () => {
  // Each step removes the obstacle just met, so the refusals appear in the order of the checks:
  // the key, then the file, then its header.
  await expect(opener.openExistingConnection()).rejects.toMatchObject({ code: 'key_unavailable' });
  await storeKey();
  await expect(opener.openExistingConnection()).rejects.toMatchObject({ code: 'database_missing_with_key' });
  await write('', null);
  await expect(opener.openExistingConnection()).rejects.toMatchObject({ code: 'existing_connection_not_encrypted' });
  renameSync(pathOf(), pathOf('.elsewhere'));
  await write('', KEY);
  const db = await opener.openExistingConnection();
  expect(await countHours(db)).toBe(3);
  await db.close();
  // An empty log without its database is enough, since refusePartialState asks whether a file
  // exists and not what it holds.
  writeFileSync(pathOf('.encrypted.pending-wal'), '');
  await expect(opener.openExistingConnection()).rejects.toMatchObject({ code: 'existing_connection_partial_state' });
});
