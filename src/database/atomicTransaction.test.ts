/*
 * Runs the transaction queue against a SQLite database and checks turns, rollbacks, error texts
 * and rehearsals. All tests share the connection ledger and its one table, which is emptied before
 * each of them. The UNIQUE column gives an easy way to fail: inserting the same number twice.
 */
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { rehearseWrites, runAtomicTransaction, runQueuedWrite } from './atomicTransaction';

let ledger: SqliteConnection;
/**
 * The spy below replaces exec on the ledger object itself, so the method on its prototype is still
 * the real one.
 */
const realExec = (sql: string) => Object.getPrototypeOf(ledger).exec.call(ledger, sql);
const insert = (value: number) => ledger.run('INSERT INTO t VALUES (?)', [value]);
const values = async () => (await ledger.all<{ a: number }>('SELECT a FROM t ORDER BY rowid')).map((row) => row.a);

beforeAll(async () => {
  ledger = await sqlite.open('transactions.db');
  // With no busy timeout a locked database answers SQLITE_BUSY at once, which the test with two
  // connections relies on.
  await ledger.exec('PRAGMA busy_timeout = 0; CREATE TABLE t (a INTEGER UNIQUE)');
});
beforeEach(() => ledger.exec('DELETE FROM t'));
afterAll(() => ledger.close());

test('transactions and single writes take turns, so a rollback takes only its own statements', async () => {
  // None of the three is awaited before the next is queued. The second insert of 1 fails and takes
  // the first with it, 2 goes in alone, and the last body therefore sees [2] before it adds 3.
  const failing = runAtomicTransaction(ledger, 'first', async () => {
    await insert(1);
    await insert(1);
  });
  const single = runQueuedWrite(ledger, () => insert(2));
  const last = runAtomicTransaction(ledger, 'last', async () => {
    const seen = await values();
    await insert(3);
    return seen;
  });
  await expect(failing).rejects.toThrow('Atomic transaction failed [first]: SQLITE_CONSTRAINT: UNIQUE constraint');
  await expect(single).resolves.toMatchObject({ changes: 1 });
  await expect(last).resolves.toEqual([2]);
  expect(await values()).toEqual([2, 3]);
});

test('failures keep their words: a thrown text in a body, the engine error of a queued write and of a failed begin', async () => {
  // Rejects with a bare string in place of an Error; the anchored pattern shows that nothing else
  // is added to it.
  await expect(runAtomicTransaction(ledger, 'words', () => Promise.reject('plain_text'))).rejects.toThrow(
    /^Atomic transaction failed \[words\]: plain_text$/,
  );
  await insert(1);
  await expect(runQueuedWrite(ledger, () => insert(1))).rejects.toThrow(/^SQLITE_CONSTRAINT/);

  const other = await sqlite.open('transactions.db');
  // The second connection holds the write lock, so BEGIN IMMEDIATE fails on the ledger. That
  // happens before the body starts, hence the error without the "Atomic transaction failed"
  // prefix.
  await other.exec('BEGIN IMMEDIATE');
  await expect(runAtomicTransaction(ledger, 'locked', async () => undefined)).rejects.toThrow(/^SQLITE_BUSY/);
  await other.exec('ROLLBACK');
  await other.close();
});

test('a rollback that failed is made up for before anybody else writes', async () => {
  const exec = jest.spyOn(ledger, 'exec').mockImplementation(async (sql) => {
    if (sql === 'ROLLBACK') throw new Error('SQLITE_IOERR: disk I/O error');
    await realExec(sql);
  });
  const failing = runAtomicTransaction(ledger, 'failing', async () => {
    await insert(1);
    throw new Error('SQLITE_IOERR: disk I/O error');
  });
  await expect(failing).rejects.toThrow('[failing]');
  // The rollback still owed is tried first and fails again, so 2 is never inserted.
  await expect(runQueuedWrite(ledger, () => insert(2))).rejects.toThrow('SQLITE_IOERR');
  exec.mockRestore();
  // With exec restored, this write first rolls back the open transaction and the 1 in it; only
  // then is 3 stored outside of it.
  await runQueuedWrite(ledger, () => insert(3));
  await runAtomicTransaction(ledger, 'next', () => insert(4));
  expect(await values()).toEqual([3, 4]);
});

test.each(['an answer', 'a failure'])(
  'a rehearsal with %s leaves nothing behind and holds no other database up',
  async (end) => {
    const other = await sqlite.open('meanwhile.db');
    const rehearsal = rehearseWrites(ledger, async (step) => {
      await step(() => insert(1));
      // This would never get its turn if the rehearsal kept the queue between its steps.
      await runAtomicTransaction(other, 'meanwhile', () => other.exec('CREATE TABLE t (a)'));
      const seen = await step(values);
      if (end === 'a failure') throw new Error(String(seen));
      return String(seen);
    });
    // Both endings give "1": the text of [1] is either returned or thrown as the message.
    expect(await rehearsal.catch((error: Error) => error.message)).toBe('1');
    await runQueuedWrite(ledger, () => insert(2));
    expect(await values()).toEqual([2]);
    // Dropped because the second round creates the table again in the same database.
    await runQueuedWrite(other, () => other.exec('DROP TABLE t'));
    await other.close();
  },
);

test('a write queued from inside a body fails at once, in place of stopping every database for ever', async () => {
  const publicWrite = () => runQueuedWrite(ledger, () => insert(5));
  await expect(
    runAtomicTransaction(ledger, 'outer', async () => {
      await insert(4);
      // Called after an await, so the check has to recognize the outer body from the asynchronous
      // part of the trace. Its error ends the body, and the rollback removes 4.
      await publicWrite();
    }),
  ).rejects.toThrow('would wait for it');
  expect(await values()).toEqual([]);
});
