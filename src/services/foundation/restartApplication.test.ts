/*
 * Checks that a restart which the phone never carries out gives its turn among the database
 * transactions back.
 */
import { updates } from '#platform/updates';
import { createTransactionTurns } from '@/database/transactionTurns';
import { restartApplication } from './restartApplication';

test('a phone that puts its restart off does not hold up who writes meanwhile', async () => {
  jest.useFakeTimers();
  jest.spyOn(updates, 'reload').mockReturnValue(new Promise(() => undefined));
  const inTurn = createTransactionTurns();
  void restartApplication();
  const write = jest.fn(async () => undefined);
  void inTurn(write);
  await jest.advanceTimersByTimeAsync(1_000);
  expect(write).not.toHaveBeenCalled();
  // The restart keeps its turn for five seconds: after one the write still waits, after eleven it
  // has run.
  await jest.advanceTimersByTimeAsync(10_000);
  expect(write).toHaveBeenCalled();
});
