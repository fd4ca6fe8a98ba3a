/*
 * Checks how the card service behaves against a simulated phone, from waiting for a card to
 * storing whose it is. Each test sets the reader's state, starts a service and holds cards to the
 * phone while a read is pending. Services share nothing but the key-value storage, so what a
 * second one knows must have been saved by the first.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { nfc } from '#platform/nfc';
import { NFCService } from './nfcService';

/**
 * Calling this again within a test stands for a restart: the new service begins with an empty
 * table and loads what was stored.
 */
async function start() {
  const service = new NFCService();
  await service.initialize();
  return service;
}

beforeEach(async () => {
  phone.nfc.set('on');
  await keyValue.removeItem('@nfc_card_mappings');
});
afterEach(() => jest.restoreAllMocks());

test.each([
  ['absent', 'NFC nu este disponibil pe acest dispozitiv'],
  ['off', 'NFC este dezactivat. Activează-l din setări.'],
] as const)('with the reader %s no card is waited for', async (hardware, error) => {
  phone.nfc.set(hardware);
  const service = await start();
  expect([service.isAvailable(), await service.startReading()]).toEqual([false, { success: false, error }]);
});

test('a reader that is switched on later reads cards', async () => {
  phone.nfc.set('off');
  const service = await start();
  phone.nfc.set('on');
  // The reader was off at the start, so this call has to ask it again before it waits.
  const read = service.startReading();
  await until(() => expect(phone.nfc.hold('04ab')).toBe(true));
  expect([await read, service.isAvailable()]).toMatchObject([{ success: true }, true]);
});

test('a second read is refused and leaves the first waiting', async () => {
  const service = await start();
  const first = service.startReading();
  // The first call marks itself as reading before it awaits anything, so this one is refused even
  // without a pause between them.
  expect(await service.startReading()).toMatchObject({ error: 'Citirea NFC este deja în curs' });
  await until(() => expect(phone.nfc.hold('04ab')).toBe(true));
  expect(await first).toEqual({ success: true, uid: '04ab', techType: 'android.nfc.tech.NfcA' });
});

test('a card is answered at once, though the reader takes its time to let go of it, and then the next one', async () => {
  const service = await start();
  const read = async (uid: string) => {
    const answer = service.startReading();
    await until(() => expect(phone.nfc.hold(uid)).toBe(true));
    return answer;
  };
  expect(await read('04ab')).toMatchObject({ uid: '04ab' });
  // The answer doesn't wait for the cancelled request to finish; the next read does, before it
  // asks for a tag.
  expect(phone.nfc.state().isReaderOn).toBe(true);
  expect(await read('04cd')).toMatchObject({ uid: '04cd' });
});

test('the roster replaces the server’s cards and keeps those registered here', async () => {
  const service = await start();
  await service.syncFromServer([{ uid: 'AA', workerId: 'ana', workerName: 'Ana' }]);
  // Both spellings become 'aa', which is Ana's, so Dan is refused.
  expect(await service.registerCard('aa', 'dan', 'Dan')).toBe(false);
  await service.registerCard('BB', 'dan', 'Dan');
  await service.registerCard('CC', 'eva', 'Eva');
  // 'aa' came from the server and is no longer listed, so it goes; 'cc' was local and now becomes
  // the server's.
  await service.syncFromServer([{ uid: 'cc', workerId: 'eva', workerName: 'Eva' }]);
  expect((await start()).getAllCards()).toMatchObject([
    { uid: 'bb', source: 'local' },
    { uid: 'cc', source: 'server' },
  ]);
});

test('a use is stored later, or when it is asked for', async () => {
  const service = await start();
  await service.registerCard('AA', 'ana', 'Ana');
  expect(await service.identifyWorker('aA')).toMatchObject({ worker: { id: 'ana', cardUid: 'aa' } });
  // Registering has just saved, so the use waits for the 30-second timer and a new service can't
  // see it yet.
  expect((await start()).getCardByWorkerId('ana')?.lastUsedAt).toBeUndefined();
  await service.flushPendingSave();
  expect((await start()).getCardByWorkerId('ana')?.lastUsedAt).toEqual(expect.any(Number));
});

test('a build without the reader neither shows nor overwrites the stored cards', async () => {
  await (await start()).registerCard('aa', 'ana', 'Ana');
  jest.spyOn(nfc, 'loadReader').mockRejectedValueOnce(new Error('no module'));
  const service = await start();
  expect([service.isAvailable(), service.getAllCards()]).toEqual([false, []]);
  // The table was never loaded here, so saving this empty roster must not replace Ana's stored
  // card.
  await service.syncFromServer([]);
  expect((await start()).getAllCards()).toHaveLength(1);
});
