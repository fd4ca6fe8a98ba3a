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
  jest.spyOn(keyValue, 'getItem').mockRejectedValueOnce(new Error('database is locked'));
  expect(await readAnew()).toEqual(['numărat']);
});
