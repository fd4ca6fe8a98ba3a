/*
 * Checks that queued work runs one at a time, that a failed transaction takes only its own writes
 * with it, and that listeners hear only of what was committed. Both tests use a real database,
 * since rollback is the point.
 */
import { readMeta, writeMeta } from './meta';
import { transact } from './store/context';
import { openTestStore } from './testing';
import { MobileAgentV1TransactionQueue } from './transactionQueue';

test('work takes turns, a failure is undone alone, and listeners hear of commits only', async () => {
  const { db } = await openTestStore();
  const queue = new MobileAgentV1TransactionQueue();
  const heard: string[] = [];
  // Registered before the recording listener, so the test also shows that one throwing listener
  // neither fails the transaction nor silences the next.
  queue.subscribe(() => {
    throw new Error('screen gone');
  });
  const unsubscribe = queue.subscribe((label) => heard.push(label));
  // Reads and then writes, so overlapping runs would lose a letter.
  const append = async (letter: string) => writeMeta(db, 'word', ((await readMeta(db, 'word')) ?? '') + letter, 1);

  const outcomes = await Promise.all([
    queue.run(db, 'first', () => append('a')),
    queue.run(db, 'second', () => append('b').then(() => Promise.reject('no'))).catch((error: Error) => error.message),
    queue.run(db, 'third', () => append('c')),
    queue.read(() => readMeta(db, 'word')),
  ]);
  // The read comes last in the queue and finds "ac": the b was rolled back before c was appended.
  expect(outcomes).toEqual([undefined, 'MobileAgentV1 transaction failed [second]: no', undefined, 'ac']);
  unsubscribe();
  await queue.run(db, 'fourth', () => append('d'));
  expect(heard).toEqual(['first', 'third']);
});

test('a plain write never becomes part of a failing transaction, even when its rollback fails', async () => {
  const { db, store } = await openTestStore();
  const exec = db.exec.bind(db);
  let refusals = 3;
  // Only ROLLBACK uses up a refusal: the first three fail, and a fourth would reach the database.
  db.exec = (sql) => (sql === 'ROLLBACK' && refusals-- > 0 ? Promise.reject(new Error('disk I/O error')) : exec(sql));

  let kept: Promise<void> | undefined;
  const failing = transact({ getDb: async () => db }, 'failing', async () => {
    // Started inside the work but awaited after it, because work that waits for its own queue
    // never ends.
    kept = store.setMeta('kept', 'yes');
    await writeMeta(db, 'undone', 'yes', 1);
    throw new Error('no');
  });
  await expect(failing).rejects.toThrow('[failing]: no');
  await kept;
  expect([await store.getMeta('kept'), await store.getMeta('undone')]).toEqual(['yes', null]);
});
