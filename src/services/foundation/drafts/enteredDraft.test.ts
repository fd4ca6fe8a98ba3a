/*
 * Checks that words in an `EnteredDraft` survive large sizes, failed reads, taps and refused
 * entries coming back. `readAnew` is the measure: no draft is left in use, so `of` gives a new one
 * that must read the storage. Edits are not awaited, since the read that follows waits its turn
 * behind them.
 */
import '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { EnteredDraft, type EnteredScope, enterUnlessBegun } from './enteredDraft';

const scope: EnteredScope = { companyId: 'firma', workerId: 'ion', form: 'delivery', subject: 'comanda' };

async function readAnew(): Promise<unknown> {
  const draft = EnteredDraft.of(scope);
  await draft.load();
  return draft.store.getState().value;
}

test('a delivery of three hundred lines is kept as it was counted, and nothing is written over it', async () => {
  // About 57,000 characters of names alone: more than the 32,768 a draft may have by default, less
  // than the 500,000 allowed here.
  const counted = Array.from({ length: 300 }, (_, line) => ({ id: `${line}`, name: 'Țeavă rectangulară '.repeat(10) }));
  const draft = EnteredDraft.of(scope);
  draft.set(counted);
  expect(await readAnew()).toEqual(counted);
  await enterUnlessBegun(scope, []);
  expect(await readAnew()).toEqual(counted);
  draft.set(undefined);
  await enterUnlessBegun(scope, ['refuzat']);
  expect(await readAnew()).toEqual(['refuzat']);
});

test('what the phone cannot read for a moment is in its form all the same', async () => {
  EnteredDraft.of(scope).set(['numărat']);
  await readAnew();
  // Only the first read fails; the second, after a pause, succeeds.
  jest.spyOn(keyValue, 'getItem').mockRejectedValueOnce(new Error('database is locked'));
  expect(await readAnew()).toEqual(['numărat']);
});

test('what is only tapped in a form that the phone has yet to read does not take the place of the words in it', async () => {
  EnteredDraft.of(scope).set({ note: 'Frâna' });
  const draft = EnteredDraft.of(scope);
  const read = draft.load();
  // The form still looks empty here, so the stored words are looked for before the tap is written.
  draft.enter({ tapped: { verdict: 'defective' } });
  await read;
  expect([draft.store.getState().value, await readAnew()]).toEqual([{ note: 'Frâna' }, { note: 'Frâna' }]);
  draft.clear();
  const empty = EnteredDraft.of(scope);
  empty.enter({ tapped: { verdict: 'defective' } });
  await empty.load();
  expect(empty.store.getState().tapped).toEqual({ verdict: 'defective' });
});

test.each([
  ['closing its form', {}],
  ['a tap in it', { tapped: { verdict: 'defective' } }],
])('what the phone could not read outlives %s', async (_, entered) => {
  EnteredDraft.of(scope).set({ note: 'Frâna' });
  await readAnew();
  const draft = EnteredDraft.of(scope);
  const locked = new Error('database is locked');
  const reading = jest.spyOn(keyValue, 'getItem').mockRejectedValue(locked);
  await draft.load();
  // Both attempts of the load have failed by now; the check before the next write needs a working
  // read.
  reading.mockRestore();
  draft.enter(entered);
  expect(await readAnew()).toEqual({ note: 'Frâna' });
});
