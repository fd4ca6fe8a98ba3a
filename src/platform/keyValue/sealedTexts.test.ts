import { cpSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { phone } from '@simulator/testing/phone';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { newTemporaryPhoneFolder, phonePath } from '../node/phoneFolder';

const scenario = phoneProcesses<typeof import('./sealedTexts.scenario')>(require.resolve('./sealedTexts.scenario'));

const lying = (folder: string) => readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));

test('a keystore that does not answer costs no text: it lies open until the next sealing', async () => {
  phone.storage.setFaults([
    { store: 'secureStore', operation: 'read', effect: 'fail' },
    { store: 'secureStore', operation: 'write', effect: 'fail' },
  ]);
  await keyValue.setItem('before', 'came at seven');
  await expect(keyValue.sealWhere(() => true)).rejects.toThrow('keystore');
  await keyValue.setItem('hours', 'left at four');
  expect(await keyValue.update('hours', (text) => `${text}, on foot`)).toBe('left at four, on foot');
  expect([await keyValue.getItem('before'), await keyValue.getItem('hours')]).toEqual([
    'came at seven',
    'left at four, on foot',
  ]);

  phone.storage.setFaults([]);
  await keyValue.sealWhere(() => true);
  expect(lying(phonePath('keyValue')).join()).not.toMatch(/came|left/);
  expect(await keyValue.getItem('hours')).toBe('left at four, on foot');
});

test('a text that cannot be read leaves none of the others open', async () => {
  await keyValue.sealWhere(() => false);
  const keys = Array.from({ length: 9 }, (_, index) => `text-${index}`);
  for (const key of keys) await keyValue.setItem(key, `came at ${key}`);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail', matching: 'text-4' }]);
  await expect(keyValue.sealWhere((key) => keys.includes(key))).rejects.toThrow();
  phone.storage.setFaults([]);
  expect(lying(phonePath('keyValue')).filter((text) => text.includes('came at text'))).toHaveLength(1);
});

test('what a person wrote is read as it is, also when it looks sealed', async () => {
  await keyValue.setItem('note', 'sealed: by the foreman');
  expect(await keyValue.getItem('note')).toBe('sealed: by the foreman');
});

test('a process killed at any write of the sealing leaves every text whole, and in the end none in the clear', async () => {
  const prepared = newTemporaryPhoneFolder();
  const texts = await scenario.run(prepared, 'write');
  for (let writes = 0, isKilled = true; isKilled; writes += 1) {
    const folder = newTemporaryPhoneFolder();
    cpSync(prepared, folder, { recursive: true });
    isKilled = await scenario.run(folder, 'seal', writes).then(
      () => false,
      () => true,
    );
    expect(await scenario.run(folder, 'read')).toEqual(texts);
    const next = await scenario.start(folder, 'sealTheRest', []);
    const isOpen = (text: string) => /lei|țț/.test(text);
    await until(() => expect(lying(join(folder, 'keyValue')).filter(isOpen)).toHaveLength(0));
    await next.kill();
  }
});
