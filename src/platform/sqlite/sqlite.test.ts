/*
 * Runs one keyed database through writing, a wrong key, the right key and a missing file.
 */
import { sqlite } from '#platform/sqlite';

/**
 * Repeating two digits 32 times gives the 64 that a key must have.
 */
const KEY = 'ab'.repeat(32);

test('an encrypted file opens only with its key, and failures never tell the key', async () => {
  const written = await sqlite.open('keyed.db');
  await written.applyKey(KEY);
  await written.exec('CREATE TABLE t (a INTEGER UNIQUE, b BLOB)');
  await written.run('INSERT INTO t VALUES (?, ?)', [1_718_000_000_000, new Uint8Array([1, 2])]);
  await expect(written.run('INSERT INTO t VALUES (?, ?)', [1_718_000_000_000, null])).rejects.toThrow(
    'UNIQUE constraint failed: t.a',
  );
  await written.close();

  const wrong = await sqlite.open('keyed.db', { existingOnly: true });
  // Applying a wrong key still succeeds; only the first read fails.
  await wrong.applyKey('cd'.repeat(32));
  await expect(wrong.all('SELECT * FROM t')).rejects.toThrow();
  await wrong.close();

  const right = await sqlite.open('keyed.db', { existingOnly: true });
  await right.applyKey(KEY);
  expect(await right.first('SELECT * FROM t')).toEqual({ a: 1_718_000_000_000, b: new Uint8Array([1, 2]) });
  // This needs a rejection, and one whose message lacks the key.
  await expect(right.attach('/no/such/folder/x.db', 'other', KEY)).rejects.not.toThrow(KEY);
  await right.close();
  await expect(sqlite.open('absent.db', { existingOnly: true })).rejects.toThrow();
});
