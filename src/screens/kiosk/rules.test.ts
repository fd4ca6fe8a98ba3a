/*
 * Pins down the pure rules of the kiosk: counting the backlog, wording errors, taking keys and
 * telling times. They need no screen, only values in and out.
 */
import { entryAfter, isSubmittable, kioskErrorText, syncBacklogOf, tellTime, timeInList } from './rules';

// In the second row the 3 critical ones are the same 3 that are pending, so the total stays 3. In
// the third no pending count is given: 1 critical and 1 dead letter make 2.
test.each([
  [{ pendingCount: 2, failedCount: 1 }, 3],
  [{ pendingCount: 3, criticalPendingCount: 3 }, 3],
  [{ criticalPendingCount: 1, offlineV2DeadLetterCount: 1 }, 2],
])('of %j, %d are not synchronised', (status, total) => expect(syncBacklogOf(status).total).toBe(total));

const GENERAL = 'Pontajul nu a putut fi confirmat. Încearcă din nou.';

// Raw technical text must not reach the worker; known errors and the lock-out keep their words.
test.each([
  [undefined, GENERAL],
  ['java.io.IOException 12', GENERAL],
  ['PIN invalid', 'PIN invalid'],
  ['Prea multe încercări. Reîncercați în 300 secunde.', 'Prea multe încercări. Reîncercați în 300 secunde.'],
])('the error %s is told as "%s"', (error, text) => expect(kioskErrorText(error)).toBe(text));

test('the keypad waits for as many digits as the PIN has, and for four to six of an unknown one', () => {
  expect([isSubmittable('1234', 6), isSubmittable('123456', 6)]).toEqual([false, true]);
  expect([isSubmittable('123'), isSubmittable('1234')]).toEqual([false, true]);
  // Without a length the entry grows up to the longest PIN, so a seventh digit is dropped.
  expect([entryAfter('1234', '5', 4), entryAfter('1234', '5'), entryAfter('123456', '7')]).toEqual([
    '1234',
    '12345',
    '123456',
  ]);
});

test('who forgot to leave yesterday is not taken for one who came this morning', () => {
  // 07:57 in Romania, three hours ahead of UTC in summer.
  const cameAt = Date.parse('2026-06-16T04:57Z');
  expect(timeInList(cameAt, '2026-06-16')).toBe('07:57');
  expect(timeInList(cameAt, '2026-06-17')).toBe('16 iun., 07:57');
  const came = ['Te-ai pontat la {{time}}.', 'Te-ai pontat pe {{day}}, la {{time}}.'] as const;
  expect(tellTime(cameAt, '2026-06-16', came)).toBe('Te-ai pontat la 07:57.');
  expect(tellTime(cameAt, '2026-06-17', came)).toBe('Te-ai pontat pe 16 iun., la 07:57.');
});
