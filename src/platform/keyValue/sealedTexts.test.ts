/*
 * Checks sealing from two sides: through the store, where a text has to read as it was written,
 * and through the raw files, where it must not lie in the clear. The first tests share the one
 * `keyValue`, the later ones work in folders of their own. One worker follows another by
 * `sealWhere(() => true)`, which seals what lies there, and then `sealWhere(() => false)`, after
 * which new texts are written in the clear again. The last test seals in processes that die after
 * ever more writes.
 */
import { cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { phone } from '@simulator/testing/phone';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { recordsOf } from '@/utils/plainData';
import { newTemporaryPhoneFolder, phonePath } from '../node/phoneFolder';
import { createKeyValueStore } from './keyValue.node';
import type { KeyValueStore } from './keyValue.types';

const scenario = phoneProcesses<typeof import('./sealedTexts.scenario')>(require.resolve('./sealedTexts.scenario'));

/**
 * Goes past the store, which would open what is sealed.
 */
const lying = (folder: string) => readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));

test('a keystore that does not answer costs no text: it lies open until the next sealing', async () => {
  // With reads and writes both failing, a key can neither be found nor made.
  phone.storage.setFaults([
    { store: 'secureStore', operation: 'read', effect: 'fail' },
    { store: 'secureStore', operation: 'write', effect: 'fail' },
  ]);
  await keyValue.setItem('before', 'came at seven');
  // The call rejects only after it has made the keys private, so the writes below try to seal as
  // well, fail, and fall back to the clear text.
  await expect(keyValue.sealWhere(() => true)).rejects.toThrow('keystore');
  await keyValue.setItem('hours', 'left at four');
  expect(await keyValue.update('hours', (text) => `${text}, on foot`)).toBe('left at four, on foot');
  expect([await keyValue.getItem('before'), await keyValue.getItem('hours')]).toEqual([
    'came at seven',
    'left at four, on foot',
  ]);

  phone.storage.setFaults([]);
  // This finds both entries unsealed and seals them, although they were written while their keys
  // were already private.
  await keyValue.sealWhere(() => true);
  expect(lying(phonePath('keyValue')).join()).not.toMatch(/came|left/);
  expect(await keyValue.getItem('hours')).toBe('left at four, on foot');
});

test('a text that cannot be read leaves none of the others open', async () => {
  await keyValue.sealWhere(() => false);
  const keys = Array.from({ length: 9 }, (_, index) => `text-${index}`);
  for (const key of keys) await keyValue.setItem(key, `came at ${key}`);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail', matching: 'text-4' }]);
  // The failure is kept until the loop over the keys has ended, and thrown then. So `text-5` to
  // `text-8` are reached too, whatever the order of the keys.
  await expect(keyValue.sealWhere((key) => keys.includes(key))).rejects.toThrow();
  phone.storage.setFaults([]);
  expect(lying(phonePath('keyValue')).filter((text) => text.includes('came at text'))).toHaveLength(1);
});

test('what a person wrote is read as it is, also when it looks sealed', async () => {
  // `isSealed` wants 56 hex digits after `sealed: `, so these words are answered as they are.
  await keyValue.setItem('note', 'sealed: by the foreman');
  expect(await keyValue.getItem('note')).toBe('sealed: by the foreman');
});

test('what earlier workers have left in a list stays sealed when the next one writes to it, and is read as before', async () => {
  const folder = newTemporaryPhoneFolder();
  // A new store on the same folder stands for a new process: it has to find out from the files
  // what earlier workers have left.
  const startProcess = () => createKeyValueStore(() => folder);
  let store = startProcess();
  // A member has a little over 1,000 characters, so ana's 150 come to more than 150,000. That is
  // beyond the 64,000 from which a list is laid out in parts.
  const of = (worker: string, count: number) =>
    Array.from({ length: count }, (_, index) => JSON.stringify({ worker, index, notes: 'x'.repeat(1000) }));
  /** Answers whose work can be read in the files. */
  const write = async (members: string[]) => {
    await store.setList('journal', members);
    expect(await store.getItem('journal')).toBe(`[${members.join()}]`);
    expect(await startProcess().getItem('journal')).toBe(`[${members.join()}]`);
    const texts = lying(folder).join();
    return ['ana', 'bogdan', 'carmen'].filter((worker) => texts.includes(`"worker":"${worker}"`));
  };
  const handOver = async (members: string[]) => {
    // Something is still being written while he signs out.
    const lastWrite = store.setList('journal', members);
    // The last write is not awaited before this, and its text must be sealed all the same.
    await store.sealWhere(() => true);
    await lastWrite;
    await store.sealWhere(() => false);
  };
  const [ana, bogdan, carmen] = [of('ana', 150), of('bogdan', 3), of('carmen', 1)];
  expect(await write(ana)).toEqual(['ana']);
  await handOver(ana);
  // The caller hands over ana's members in the clear, as he read them; the store has to recognise
  // them and write only bogdan's new one readably.
  expect(await write([...ana, bogdan[0]!])).toEqual(['bogdan']);
  const before = lying(folder);
  await write([...ana, ...bogdan]);
  // The entry under `HAS_SEALED` stays the same anyway, so it takes more than one unchanged file
  // to show that a part of the list was kept.
  expect(lying(folder).filter((text) => before.includes(text)).length).toBeGreaterThan(1);

  // The list loses what is old, at either end, and the next process knows only what lies there.
  store = startProcess();
  expect(await write([...ana.slice(9), ...bogdan])).toEqual(['bogdan']);
  expect(await write([...bogdan, ...ana.slice(0, 20)])).toEqual(['bogdan']);
  // Here the list holds ana's sealed members beside bogdan's open ones, and both have to be sealed
  // for carmen.
  await handOver([...ana.slice(0, 20), ...bogdan]);
  expect(await write([...bogdan, ...ana.slice(0, 20), ...carmen])).toEqual(['carmen']);

  // One that can never be opened again takes nothing else along.
  store = startProcess();
  const [name] = readdirSync(folder).filter((file) => readFileSync(join(folder, file), 'utf8').includes('"left"'));
  const text = readFileSync(join(folder, name!), 'utf8');
  // There is only one group, so `$10000` means `$1` followed by four zeros. The nonce takes 24 of
  // the 60 digits that are kept; the zeros therefore fall into the encrypted bytes, and AES-GCM
  // refuses to open them.
  writeFileSync(join(folder, name!), text.replace(/(sealed: [0-9a-f]{60})..../, '$10000'));
  const read = recordsOf(JSON.parse((await store.getItem('journal'))!)).map(({ worker }) => worker);
  expect(read).toEqual(expect.arrayContaining(['carmen']));
  // The list had 3 + 20 + 1 = 24 members. Fewer now proves that the damage hit something, while
  // carmen's is still found.
  expect(read.length).toBeLessThan(24);
});

const record = (worker: string) => ({ worker, notes: 'came at seven' });
const [ANA, BOGDAN, CARMEN] = ['ana', 'bogdan', 'carmen'].map(record);

// In each case three workers write in turn, and each text brings one record of the worker whose
// turn it is. The older records stay in front, change places, drop out or lie under keys.
test.each<[string, (store: KeyValueStore, text: string) => Promise<unknown>, object[]]>([
  ['set whole', (store, text) => store.setItem('requests', text), [[ANA], [ANA, BOGDAN], [BOGDAN, ANA, CARMEN]]],
  ['updated', (store, text) => store.update('requests', () => text), [[ANA], [ANA, BOGDAN], [BOGDAN, CARMEN]]],
  [
    'kept by keys',
    (store, text) => store.update('requests', () => text),
    [{ byKey: { a: ANA } }, { byKey: { a: ANA, b: BOGDAN } }, { byKey: { c: CARMEN, a: ANA, b: BOGDAN }, unsent: [] }],
  ],
])('nor does it matter how the next worker writes it: %s', async (_, write, lists) => {
  const folder = newTemporaryPhoneFolder();
  const store = createKeyValueStore(() => folder);
  for (const [index, list] of lists.entries()) {
    const text = JSON.stringify(list);
    await write(store, text);
    expect(await store.getItem('requests')).toBe(text);
    const readable = lying(folder)
      .join()
      .match(/(?<="worker":")\w+/g);
    // One name in the whole folder, and once: after the second turn `[ANA, BOGDAN]` leaves just
    // `bogdan` readable.
    expect(readable).toEqual([[ANA, BOGDAN, CARMEN][index]!.worker]);
    await store.sealWhere(() => true);
    await store.sealWhere(() => false);
  }
});

test('a process killed at any write of the sealing leaves every text whole, and in the end none in the clear', async () => {
  const prepared = newTemporaryPhoneFolder();
  const texts = await scenario.run(prepared, 'write');
  // The number of writes a sealing takes is not fixed here. Each round lets one more succeed, on a
  // fresh copy of the folder, until a process gets to its end.
  for (let writes = 0, isKilled = true; isKilled; writes += 1) {
    const folder = newTemporaryPhoneFolder();
    cpSync(prepared, folder, { recursive: true });
    isKilled = await scenario.run(folder, 'seal', writes).then(
      () => false,
      () => true,
    );
    // Read before the sealing is taken up again, when some texts may be sealed and others still
    // open.
    expect(await scenario.run(folder, 'read')).toEqual(texts);
    // Started and not run to its end, since old parts are removed after the calls have answered,
    // and the process has to live until then.
    const next = await scenario.start(folder, 'sealTheRest', []);
    // `lei` gives away the payment and `țț` any piece of the archive, also in a part that no entry
    // names any more.
    const isOpen = (text: string) => /lei|țț/.test(text);
    await until(() => expect(lying(join(folder, 'keyValue')).filter(isOpen)).toHaveLength(0));
    await next.kill();
  }
});
