/*
 * Holds a table of named scenarios that state what the platform ports must do, whichever
 * implementation is handed in. A scenario receives the ports and the control of a simulated phone,
 * changes the phone or calls a port, and checks with Jest's global `expect` what comes back
 * through the ports or the phone's own records. The scenarios for HTTP, sockets and skipped time
 * also start a small server on the loopback address. Stores, permissions and the phone's state
 * outlast a single scenario, so many of them end by undoing what they set. Nothing runs on import:
 * the caller walks through the table and supplies both arguments.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Phone } from '@simulator/phone';
import { WebSocketServer } from 'ws';
import type { NotificationRequest } from './notifications/notifications.types';

/**
 * The types come from the `.node` modules through `typeof import`, which is erased when compiled,
 * so importing this interface loads none of them. Whatever is passed as a port must be assignable
 * to its `.node` counterpart: a member added there becomes a demand on other implementations too.
 */
export interface Ports {
  attendanceCore: typeof import('./attendanceCore/attendanceCore.node').attendanceCore;
  activityRecognitionCore: typeof import('./activityRecognitionCore/activityRecognitionCore.node').activityRecognitionCore;
  appState: typeof import('./appState/appState.node').appState;
  audio: typeof import('./audio/audio.node').audio;
  backgroundTasks: typeof import('./backgroundTasks/backgroundTasks.node').backgroundTasks;
  backKey: typeof import('./backKey/backKey.node').backKey;
  battery: typeof import('./battery/battery.node').battery;
  camera: typeof import('./camera/camera.node').camera;
  clock: typeof import('./clock/clock.node').clock;
  crashReporting: typeof import('./crashReporting/crashReporting.node').crashReporting;
  crypto: typeof import('./crypto/crypto.node').crypto;
  device: typeof import('./device/device.node').device;
  files: typeof import('./files/files.node').files;
  haptics: typeof import('./haptics/haptics.node').haptics;
  http: typeof import('./http/http.node').http;
  keyValue: typeof import('./keyValue/keyValue.node').keyValue;
  links: typeof import('./links/links.node').links;
  location: typeof import('./location/location.node').location;
  mapPacks: typeof import('./mapPacks/mapPacks.node').mapPacks;
  motion: typeof import('./motion/motion.node').motion;
  network: typeof import('./network/network.node').network;
  nfc: typeof import('./nfc/nfc.node').nfc;
  notifications: typeof import('./notifications/notifications.node').notifications;
  permissions: typeof import('./permissions/permissions.node').permissions;
  phoneSettings: typeof import('./phoneSettings/phoneSettings.node').phoneSettings;
  savedFiles: typeof import('./savedFiles/savedFiles.node').savedFiles;
  screenReader: typeof import('./screenReader/screenReader.node').screenReader;
  share: typeof import('./share/share.node').share;
  secureStore: typeof import('./secureStore/secureStore.node').secureStore;
  sqlite: typeof import('./sqlite/sqlite.node').sqlite;
  startupTrail: typeof import('./startupTrail/startupTrail.node').startupTrail;
  updates: typeof import('./updates/updates.node').updates;
  webSocket: typeof import('./webSocket/webSocket.node').webSocket;
}
type Control = Phone['control'];

/** Long enough for a message between browser and phone. */
const settle = () => new Promise((done) => setTimeout(done, 30));

/**
 * Looks first and sleeps afterwards, so a condition that already holds costs no wait. It polls in
 * real time, not the phone's time, and has no limit of its own: a condition that never comes true
 * ends only with the test runner's timeout.
 */
async function until(isThere: () => boolean): Promise<void> {
  while (!isThere()) await settle();
}

/**
 * `Buffer.from` stops silently at the first pair that is not hexadecimal, so a typing error yields
 * a shorter array instead of an exception. '00ff' becomes the two bytes 0 and 255.
 */
const fromHex = (hex: string) => new Uint8Array(Buffer.from(hex, 'hex'));

/**
 * 64 hexadecimal digits, which stand for 32 bytes. Two connections to one database file must be
 * given the same key, which is why it is shared here.
 */
const KEY = 'ab'.repeat(32);
const BUCHAREST = { latitude: 44.43, longitude: 26.1 };
/**
 * Body and data are the same for all notices built here, so the cases tell them apart by title.
 * Without an identifier the field is undefined; giving the same identifier twice is how a case
 * replaces a scheduled notice.
 */
const notice = (title: string, trigger: NotificationRequest['trigger'], identifier?: string): NotificationRequest => ({
  identifier,
  content: { title, body: 'text', data: { type: 'shift' } },
  trigger,
});

/** What every implementation of the ports must do, on a phone that this process controls. */
export const portCases: Record<string, (ports: Ports, phone: Control) => Promise<void>> = {
  async 'the key-value store reads what it has sealed as it was, and seals what is written there later'({ keyValue }) {
    // 'ș' is one UTF-16 unit but two bytes in UTF-8, so this text has 400,001 characters and
    // 800,001 bytes. A store that measures in one unit and cuts in the other would fail here.
    const long = `${'ș'.repeat(400_000)}.`;
    // A key of 231 characters that begins with a percent sign, which must survive whatever the
    // store does to turn keys into names.
    const keyOfConversation = `%${'k'.repeat(230)}`;
    await keyValue.setItem(keyOfConversation, long);
    await keyValue.removeItem(keyOfConversation);
    await keyValue.setItem('sealed before', long);
    // The predicate is set when one matching text is already stored, so it has to cover existing
    // entries as well as later writes. Callers must see no difference: the text reads back
    // unchanged.
    await keyValue.sealWhere((key) => key.startsWith('sealed'));
    expect(await keyValue.getItem('sealed before')).toBe(long);
    // Both writes start without waiting for each other. The one that was called last must win, so
    // writes to a key have to be carried out in the order of the calls.
    await Promise.all([keyValue.setItem('sealed after', 'first'), keyValue.setItem('sealed after', 'Ștefan 👷')]);
    // `update` resolves to the text that it stored, not to the one it was given.
    expect(await keyValue.update('sealed after', (text) => `${text}!`)).toBe('Ștefan 👷!');
    // Whoever does not wait for a write reads it all the same.
    const writing = keyValue.setItem('sealed after', 'later');
    expect([await keyValue.getItem('sealed after'), await keyValue.getAllKeys()]).toEqual([
      'later',
      expect.arrayContaining(['sealed after']),
    ]);
    await writing;
    // A predicate that matches no key takes the place of the earlier one. What was written under
    // the earlier predicate must stay readable.
    await keyValue.sealWhere(() => false);
    expect(await keyValue.getItem('sealed after')).toBe('later');
    // Returning null from the callback removes the entry. The empty key list at the end depends on
    // it, because 'sealed after' is not among the keys removed by name.
    expect(await keyValue.update('sealed after', () => null)).toBeNull();
    await keyValue.multiRemove(['sealed before', '@sealed_texts_v1']);
    expect(await keyValue.getAllKeys()).toEqual([]);
  },

  async 'the key-value store reads back what is longer than an entry that Android reads, and forgets it whole'(
    { keyValue },
    phone,
  ) {
    // With '👷', which takes two UTF-16 units, the text has 2 × 1,500,001 + 1 = 3,000,003 units;
    // with 'x' it has 1,500,002.
    const long = (sign: string) => `${sign.repeat(1_500_001)}.`;
    // Pairs of characters, at places where a part could tear them.
    for (const text of ['ș', '👷', 'x'].map(long)) {
      // The read begins while the write is still under way. It may find an earlier state, null
      // included, but never an empty text, which would mean that the parts were visible before
      // they belonged together.
      await Promise.all([keyValue.setItem('long', text), expect(keyValue.getItem('long')).resolves.not.toBe('')]);
      expect(await keyValue.getItem('long')).toBe(text);
    }
    expect(await keyValue.update('long', (text) => `a${text}`)).toBe(`a${long('x')}`);
    // `after: 1` lets one matching write through and makes the following one fail, so the store
    // runs out of room in the middle of a text that needs several writes.
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'long', after: 1, effect: 'full' }]);
    await expect(keyValue.setItem('long', long('y'))).rejects.toThrow('full');
    phone.storage.setFaults([]);
    // The failed write must leave the former text whole. New parts therefore cannot be written
    // over the old ones before the last step has succeeded.
    expect(await keyValue.getItem('long')).toBe(`a${long('x')}`);
    // Neither the parts in use nor those of the failed attempt may show up as keys; callers see
    // the one name that they wrote.
    expect((await keyValue.getAllKeys()).filter((key) => key.startsWith('long'))).toEqual(['long']);

    // An ordinary text that happens to speak of parts must come back literally, and not be taken
    // for a note of the store about a divided text.
    await keyValue.setItem('long', 'in parts: a 3');
    expect(await keyValue.getItem('long')).toBe('in parts: a 3');
    await keyValue.removeItem('long');
    expect(await keyValue.getItem('long')).toBeNull();
    // A short text follows under the key that held a long one, to show that nothing of the former
    // parts is mixed into it after the removal.
    await keyValue.setItem('long', 'short');
    expect(await keyValue.getItem('long')).toBe('short');
    await keyValue.removeItem('long');
  },

  async 'the key-value store reads a list as one text, however much of it was written anew'({ keyValue }) {
    // A member is a JSON text of a little over 2,000 characters, with a line break, a letter
    // outside ASCII and a surrogate pair. Joined with commas between brackets, such members form
    // exactly the JSON array that the store must return.
    const member = (id: number) => JSON.stringify({ id, note: `Ștefan\n👷 ${'x'.repeat(2000)}` });
    const list = Array.from({ length: 100 }, (_, id) => member(id));
    // Changes the one shared array in place, hands it over whole and compares the stored text with
    // it. Since the same array object comes back changed each time, a store that compares with the
    // previous members must keep its own copy; by reference it would see no change.
    const write = async (change: () => unknown) => {
      change();
      await keyValue.setList('list', list);
      expect(await keyValue.getItem('list')).toBe(`[${list.join()}]`);
    };
    // As earlier versions left it.
    await keyValue.setItem('list', JSON.stringify(['x'.repeat(700_000)]));
    // Nothing is changed in the array here, but the entry was last written with `setItem`. The
    // list must replace that text completely, although it was not stored as a list.
    await write(() => undefined);
    await write(() => list.push(member(100)));
    // Some more members than one part has, at its end and at its beginning.
    for (const count of [1, 40, 1])
      await write(() => list.push(...list.splice(0, count).map((_, id) => member(200 + id))));
    // The rounds above number their members from 200 each time, so the list now holds member 200
    // three times and a place cannot be found by text alone. What follows moves every member by
    // one, replaces one of the same length, takes three out of the middle and turns the order
    // round.
    await write(() => list.unshift(member(300)));
    await write(() => list.splice(50, 1, member(301)));
    await write(() => list.splice(30, 3));
    await write(() => list.reverse());

    // The callback gets the list as a single JSON text, whatever form it is stored in. Parsing and
    // writing it again changes no character, because the members came from `JSON.stringify`
    // themselves.
    expect(await keyValue.update('list', (text) => JSON.stringify(JSON.parse(text!).slice(-60)))).toBe(
      `[${list.slice(-60).join()}]`,
    );
    // Brings the array level with what `update` has just stored. It holds 99 members at this
    // point, so 39 are cut from the front and the last 60 remain. The next `setList` thus meets an
    // entry that was written as a text.
    await write(() => list.splice(0, list.length - 60));
    // Sealing and unsealing happen between two appends, so the list must be extended correctly
    // from either form.
    await keyValue.sealWhere((key) => key === 'list');
    expect(await keyValue.getItem('list')).toBe(`[${list.join()}]`);
    await write(() => list.push(member(302)));
    await keyValue.sealWhere(() => false);
    await write(() => list.push(member(303)));
    await write(() => list.splice(1));
    // An empty array is stored as '[]' and not as an absence: `join` gives an empty text between
    // the brackets, and the key must still be listed afterwards.
    await write(() => list.splice(0));
    expect((await keyValue.getAllKeys()).filter((key) => key.startsWith('list'))).toEqual(['list']);
    await keyValue.multiRemove(['list', '@sealed_texts_v1']);
  },

  async 'the key-value store keeps texts, tells absence from failure and updates a key in turn'({ keyValue }, phone) {
    expect(await keyValue.getItem('@absent/key')).toBeNull();
    await Promise.all([keyValue.setItem('@a/b', 'first'), keyValue.setItem('@a/b', 'ș "second"')]);
    expect(await keyValue.getItem('@a/b')).toBe('ș "second"');
    await Promise.all(Array.from({ length: 5 }, () => keyValue.update('n', (n) => String(Number(n ?? 0) + 1))));
    // Holds the key for about 30 ms before it returns. The `setItem` called after it has to wait
    // its turn; otherwise 'older' would land last and overwrite '5'.
    const slowUpdate = keyValue.update('n', async () => {
      await settle();
      return 'older';
    });
    await Promise.all([slowUpdate, keyValue.setItem('n', '5')]);
    expect(await keyValue.getItem('n')).toBe('5');
    // The same order holds for removal: the update was called first, so what it writes must be
    // gone once the removal is done. An absent key among those to be removed is no error.
    await Promise.all([keyValue.update('m', async () => 'of the last worker'), keyValue.multiRemove(['m', 'absent'])]);
    expect(await keyValue.getItem('m')).toBeNull();
    await keyValue.multiRemove(['@a/b', '@absent/key']);
    expect(await keyValue.getAllKeys()).toEqual(['n']);

    // For 'n' one write passes and exactly one fails: '6' is kept, '7' is refused, '8' is kept
    // again. Reads of 'held' never answer.
    phone.storage.setFaults([
      { store: 'keyValue', operation: 'write', matching: 'n', after: 1, times: 1, effect: 'full' },
      { store: 'keyValue', operation: 'read', matching: 'held', effect: 'hang' },
    ]);
    // The faults are set on the phone's side, so they need a moment to arrive before the writes
    // that are counted against them.
    await settle();
    await keyValue.setItem('n', '6');
    await expect(keyValue.setItem('n', '7')).rejects.toThrow('database or disk is full');
    await keyValue.setItem('n', '8');
    // The key was never written, so null would be the answer for absence. A read that hangs must
    // not be reported as that, and it is raced against a pause because it never ends by itself.
    expect(await Promise.race([keyValue.getItem('held'), settle().then(() => 'still reading')])).toBe('still reading');
    phone.storage.setFaults([]);
    await settle();
    // The refused '7' must neither block the turn of the key nor remain in some memory of the
    // store.
    expect(await keyValue.getItem('n')).toBe('8');
  },

  async 'the secure store keeps the keys of each service apart'({ secureStore }) {
    await secureStore.setItem('db_key', 'one', { service: 'attendance' });
    // The same key without a service is a place of its own, so the entry made for 'attendance' is
    // not found there.
    expect(await secureStore.getItem('db_key')).toBeNull();
    expect(await secureStore.getItem('db_key', { service: 'attendance' })).toBe('one');
    await secureStore.deleteItem('db_key', { service: 'attendance' });
    expect(await secureStore.getItem('db_key', { service: 'attendance' })).toBeNull();
    // This store refuses a key with '@' and '/', which the key-value store accepts. A key cannot
    // be carried over from one to the other unchanged.
    await expect(secureStore.setItem('@db/key', 'one')).rejects.toThrow();
  },

  async 'files are written whole, read in parts, moved and removed'({ files }) {
    const folder = `${files.documentsDirectory()}proofs/2026/`;
    expect(folder).toMatch(/^file:\/\/\//);
    await files.makeDirectory(folder);
    // Repeated on purpose: an existing folder is no error, so callers need not check first. The
    // first call also had to create the folder above it, 'proofs'.
    await files.makeDirectory(folder);
    await files.writeText(`${folder}note.txt`, 'încă');
    expect(await files.readText(`${folder}note.txt`)).toBe('încă');
    await files.writeBytes(`${folder}photo`, new Uint8Array([0, 1, 254, 255]));
    // The numbers are an offset and a length. From offset 1 two bytes are read, 1 and 254; a
    // length that reaches past the end, as on the next line, gives what is there instead of
    // failing.
    expect(await files.readBytes(`${folder}photo`, 1, 2)).toEqual(new Uint8Array([1, 254]));
    expect(await files.readBytes(`${folder}photo`, 3, 9)).toEqual(new Uint8Array([255]));
    // The first append finds no file and has to create it.
    for (const byte of [7, 8]) await files.appendBytes(`${folder}grown`, new Uint8Array([byte]));
    await files.move(`${folder}grown`, `${folder}copy`);
    expect(await files.readBytes(`${folder}copy`)).toEqual(new Uint8Array([7, 8]));
    await files.move(`${folder}photo`, `${folder}kept`);
    // 'copy' already exists with two bytes. Copying replaces it, which is why its size is 4
    // further down and not 2 or 6.
    await files.copy(`${folder}kept`, `${folder}copy`);
    expect((await files.list(folder)).sort()).toEqual(['copy', 'kept', 'note.txt']);
    expect(await files.size(`${folder}copy`)).toBe(4);
    await files.remove(`${folder}kept`);
    // Removing a file that is gone succeeds, whereas reading it rejects. Cleaning up can therefore
    // be repeated freely.
    await files.remove(`${folder}kept`);
    expect(await files.exists(`${folder}kept`)).toBe(false);
    await expect(files.readText(`${folder}kept`)).rejects.toThrow();
  },

  async 'the cache can be emptied, the free room is told, and a file has an address to be shown under'(
    { files },
    phone,
  ) {
    const photo = `${files.cacheDirectory()}photo`;
    await files.writeBytes(photo, new Uint8Array([0, 255]));
    const { address, release } = await files.addressOf(photo);
    // An implementation may return the file's own uri as the address, and then there is nothing to
    // fetch. Any other address must deliver the exact bytes, and must do so before `release` is
    // called.
    if (address !== photo) expect(new Uint8Array(await (await fetch(address)).arrayBuffer())).toEqual(fromHex('00ff'));
    release();
    phone.storage.clearCache();
    expect(await files.list(files.cacheDirectory()!)).toEqual([]);

    expect(await files.availableBytes()).toBeGreaterThan(0);
    // Zero room has to be told as 0, not as unknown. Null then ends the setting, so that the cases
    // that follow do not run on a full phone.
    phone.storage.setFreeBytes(0);
    expect(await files.availableBytes()).toBe(0);
    phone.storage.setFreeBytes(null);
  },

  async 'encrypted databases keep numbers, bytes and the words of their engine'({ sqlite }) {
    const database = await sqlite.open('wages.db');
    await database.applyKey(KEY);
    await database.exec('CREATE TABLE hours (day TEXT UNIQUE, at INTEGER, proof BLOB)');
    // 2 ** 53 - 1 is the largest integer up to which a JavaScript number is exact. A binding that
    // narrowed integers to 32 bits would return something else.
    const change = await database.run('INSERT INTO hours VALUES (?, ?, ?)', ['mon', 2 ** 53 - 1, new Uint8Array([7])]);
    expect(change.changes).toBe(1);
    // The engine's own wording must come through unchanged, with table and column, so that callers
    // can recognise the violated constraint by its text.
    await expect(database.run('INSERT INTO hours VALUES (?, ?, ?)', ['mon', null, null])).rejects.toThrow(
      'UNIQUE constraint failed: hours.day',
    );
    // An optional member: implementations without it are skipped by the `?.`, those that have it
    // must not reject for a file that is still the one they opened.
    await database.assertFileIdentity?.();
    expect(await database.all('SELECT * FROM hours')).toEqual([
      { day: 'mon', at: 2 ** 53 - 1, proof: new Uint8Array([7]) },
    ]);
    expect(await database.first('SELECT * FROM hours WHERE day = ?', ['tue'])).toBeNull();

    const second = await sqlite.open('wages.db', { existingOnly: true });
    // Without a busy timeout the second connection would wait for the lock; with 0 it fails at
    // once. `BEGIN IMMEDIATE` takes the write lock straight away, where a plain `BEGIN` would put
    // it off until the first write.
    await second.exec('PRAGMA busy_timeout = 0');
    await second.applyKey(KEY);
    await database.exec('BEGIN IMMEDIATE');
    await expect(second.exec('BEGIN IMMEDIATE')).rejects.toThrow('database is locked');
    await database.exec('ROLLBACK');
    await second.close();
    await database.close();
    await expect(database.exec('SELECT 1')).rejects.toThrow();
    // Refusing to create a missing file is required only of implementations that announce version
    // 1 of this option.
    if (sqlite.existingOnlyVersion === 1) {
      await expect(sqlite.open('absent.db', { existingOnly: true })).rejects.toThrow();
    }
  },

  async 'ids, digests and random bytes have their form'({ crypto }) {
    expect(crypto.randomUuid()).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
    expect(crypto.randomUuid()).not.toBe(crypto.randomUuid());
    expect(crypto.randomBytes(32)).toHaveLength(32);
    // 0xc8 0x99 is 'ș' in UTF-8. Text and bytes must give the same digest, so texts are encoded as
    // UTF-8 before hashing.
    expect(await crypto.sha256('ș')).toBe(await crypto.sha256(new Uint8Array([0xc8, 0x99])));
    expect(await crypto.sha256('')).toBe('e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855');
  },

  async 'keys are derived and bytes are sealed as the standards’ own examples say'({ crypto }) {
    // The salt is given as text here and as bytes below, and both forms are accepted. `length`
    // counts bytes: 32 of them are the 64 digits of the expected value.
    expect(await crypto.pbkdf2Sha256({ password: 'password', salt: 'salt', iterations: 4096, length: 32 })).toEqual(
      fromHex('c5e478d59288c841aa530db6845c4c8d962893a001ce4e11a4963873aa98134a'),
    );
    // Android's own derivation refuses this one.
    expect(await crypto.pbkdf2Sha256({ password: '', salt: fromHex('00'), iterations: 1, length: 32 })).toEqual(
      fromHex('5b85c829ba96b569522c97070171ad6717d1b8ad414007c75e1e764e5365d2f0'),
    );
    const zeros = { key: new Uint8Array(32), nonce: new Uint8Array(12) };
    const plain = new Uint8Array(16);
    // 16 bytes go in and 32 come out: the ciphertext followed by the 16-byte tag of GCM. Whoever
    // splits or stores the result has to count on that order.
    expect(await crypto.encryptAesGcm(plain, zeros)).toEqual(
      fromHex('cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919'),
    );
    const labelled = { ...zeros, additionalData: fromHex('01') };
    const sealed = await crypto.encryptAesGcm(plain, labelled);
    expect(await crypto.decryptAesGcm(sealed, labelled)).toEqual(plain);
    // The additional data is not part of the output but goes into the tag, so opening without it
    // must fail even though key and nonce are right.
    await expect(crypto.decryptAesGcm(sealed, zeros)).rejects.toThrow();
    // Four bytes are fewer than a tag alone. Such input must reject, and not pass for an empty
    // plaintext.
    await expect(crypto.decryptAesGcm(sealed.slice(0, 4), labelled)).rejects.toThrow();
  },

  async 'an answer comes whole or not at all, and can be refused by the length that it announces'({ http }) {
    // Announces four bytes on every path. '/cut' sends two and breaks the connection, '/held'
    // sends one and then stays silent, and the others send the full four.
    const web = createServer(({ url }, response) => {
      response.writeHead(url === '/absent' ? 404 : 200, { 'Content-Length': 4 });
      if (url === '/cut') response.write('{}', () => response.destroy());
      else if (url === '/held') response.write('{');
      else response.end(fromHex('00ff80fe'));
    });
    // Port 0 lets the system choose a free port. It is known only once the server listens, so `at`
    // may be called only after this.
    await new Promise<void>((listening) => web.listen(0, '127.0.0.1', listening));
    const at = (path: string) =>
      ({ method: 'GET', url: `http://127.0.0.1:${(web.address() as AddressInfo).port}${path}` }) as const;

    // These four bytes are not valid UTF-8. Taking them through a text on the way would damage
    // them.
    expect((await http.requestBytes({ ...at('/'), expectedLength: 4 })).bytes).toEqual(fromHex('00ff80fe'));
    // The server announces 4 where 5 are expected. '/held' never finishes its body, so the refusal
    // has to come from the header alone; waiting for the end would hang.
    for (const path of ['/', '/held']) {
      await expect(http.requestBytes({ ...at(path), expectedLength: 5 })).rejects.toThrow('Unexpected content length');
    }
    // For an answer that is not a success the expected length does not count: the caller gets the
    // status 404 rather than an error about the length.
    expect((await http.requestBytes({ ...at('/absent'), expectedLength: 5 })).status).toBe(404);
    await expect(http.request(at('/cut'))).rejects.toThrow('Network request failed');
    await expect(http.requestBytes(at('/cut'))).rejects.toThrow('Network request failed');
    // Comes before `close`, which would otherwise wait for connections still open, such as the one
    // left by '/held'.
    web.closeAllConnections();
    web.close();
  },

  async 'mobile data is expensive unless its plan says otherwise'({ network }, phone) {
    const isExpensive = async () => (await network.fetch()).isExpensive;
    phone.network.set({ type: 'cellular' });
    expect(await isExpensive()).toBe(true);
    phone.network.set({ isExpensive: false });
    expect(await isExpensive()).toBe(false);
    phone.network.set({ isExpensive: true });
    // `connect` also drops the explicit mark that was set just before, as the check after it
    // shows.
    phone.network.connect();
    expect(await isExpensive()).toBe(false);
  },

  async 'the battery and the screen reader tell their state and its changes'({ battery, screenReader }, phone) {
    const heard: unknown[] = [];
    const hear = (value: unknown) => heard.push(value);
    const stops = [battery.onLevel(hear), battery.onLowPowerMode(hear), screenReader.subscribe(hear)];
    expect([await battery.state(), await screenReader.isOn()]).toEqual(['unplugged', false]);
    phone.battery.set({ level: 0.1, isPluggedIn: true });
    expect([await battery.level(), await battery.state()]).toEqual([0.1, 'charging']);
    phone.battery.set({ isLowPowerMode: true });
    // The phone is still plugged in from the earlier change, so a level of 1 turns the state from
    // 'charging' into 'full'.
    phone.battery.set({ level: 1 });
    phone.screenReader.set(true);
    expect([await battery.state(), await battery.isLowPowerMode(), await screenReader.isOn()]).toEqual([
      'full',
      true,
      true,
    ]);
    // Three listeners write into one array, which fixes the order across them. Subscribing reports
    // no initial value, and a changed field reaches only its own listener: plugging in adds
    // nothing of its own.
    expect(heard).toEqual([0.1, true, 1, true]);
    for (const stop of stops) stop();
  },

  async 'camera and gallery give sealed pictures, or none when the worker closes them'({ camera, files }, phone) {
    // A missing permission rejects, while a camera that the worker closes gives null further down.
    // Callers have to tell the two apart.
    await expect(camera.takePhoto({ quality: 0.6 })).rejects.toThrow('permission');
    phone.permissions.set('camera', 'granted');
    const photo = (await camera.takePhoto({ quality: 0.6 }))!;
    expect(photo).toMatchObject({ mimeType: 'image/jpeg', exif: null });
    expect((await camera.takePhoto({ quality: 0.6, exif: true }))!.exif).not.toBeNull();
    phone.camera.setPicked(3);
    // Three pictures are chosen on the phone but the limit is 2, so two are returned. With one
    // taken and one left behind that makes the four distinct uris counted below.
    const picked = await camera.pickPhotos({ quality: 0.6, limit: 2 });
    await phone.camera.leavePicture();
    const left = await camera.takeLeftPhotos();
    // Left pictures are handed out once: the second call finds none. Whoever takes them must keep
    // them.
    expect([left.length, await camera.takeLeftPhotos()]).toEqual([1, []]);
    const uris = [photo.uri, ...picked, ...left];
    expect(new Set(uris).size).toBe(4);
    for (const uri of uris) {
      expect(uri).toMatch(/\.jpeg$/);
      // In spite of the ending `.jpeg`, the file begins with the word 'sealed' and not with image
      // data, so it cannot be given to an image view as it is.
      expect(Buffer.from(await files.readBytes(uri, 0, 6)).toString()).toBe('sealed');
    }
    phone.camera.setUsed(false);
    phone.camera.setPicked(0);
    expect(await camera.takePhoto({ quality: 0.6 })).toBeNull();
    expect(await camera.pickPhotos({ quality: 0.6, limit: 2 })).toEqual([]);
    phone.permissions.set('camera', 'undetermined');
  },

  async 'speech is recorded for as long as it lasts, once the microphone is allowed'({ audio, files }, phone) {
    const recorder = audio.createRecorder();
    await audio.setMode('recording');
    await expect(recorder.prepare()).rejects.toThrow('permission');
    phone.permissions.set('microphone', 'granted');
    // The recorder whose first `prepare` was refused is used again; a refusal must not spoil it.
    await recorder.prepare();
    recorder.record();
    await phone.time.advance(3_000);
    await until(() => recorder.durationMs() >= 3_000);
    // The file is asked for before the recorder is released and must still exist afterwards.
    const uri = (await recorder.stop())!;
    recorder.release();
    expect(await files.size(uri)).toBeGreaterThan(0);
  },

  async 'a document is saved where the worker wants it, and shown to him'({ savedFiles }, phone) {
    const uri = (await savedFiles.create('contract.pdf', 'application/pdf'))!;
    expect(uri).toMatch(/^content:/);
    await savedFiles.write(uri, fromHex('25504446'));
    expect([await savedFiles.size(uri), await savedFiles.read(uri)]).toEqual([4, fromHex('25504446')]);
    await savedFiles.view(uri, 'application/pdf');
    expect(phone.savedFiles.list()).toEqual([{ name: 'contract.pdf', byteLength: 4, wasViewed: true }]);
    await savedFiles.remove(uri);
    await expect(savedFiles.read(uri)).rejects.toThrow();
    phone.savedFiles.set({ closesPicker: true });
    // Closing the picker is an ordinary outcome and gives null, not an error.
    expect(await savedFiles.create('contract.pdf', 'application/pdf')).toBeNull();
  },

  async 'a card is read when it is asked for'({ nfc }, phone) {
    const reader = await nfc.loadReader();
    expect([await reader.isSupported(), await reader.isEnabled()]).toEqual([true, true]);
    await reader.start();
    // A card held to the phone while nobody asks is not kept for the next request, which is why
    // the card is held again after `requestTag` waits.
    expect(phone.nfc.hold('04a1')).toBe(false);
    const tag = reader.requestTag();
    await until(() => phone.nfc.state().isWaiting);
    phone.nfc.hold('04a1');
    expect(await tag).toEqual({ id: '04A1', technologies: ['android.nfc.tech.NfcA'] });
    const cancelled = reader.cancelRequest();
    // The cancellation is started, the phone's time moved on, and only then is it awaited.
    // Awaiting it first would hang if it needs the phone's clock to advance.
    await phone.time.advance(1_000);
    await cancelled;
  },

  async 'parts of the map are kept under what the application says of them'({ mapPacks }) {
    const area = { bounds: [26, 44, 26.01, 44.01] as [number, number, number, number], minZoom: 10, maxZoom: 11 };
    await mapPacks.setTileCountLimit(100);
    await mapPacks.create({ styleUrl: 'http://127.0.0.1:9/style', ...area, metadata: { site: 'a' } });
    const [pack] = await mapPacks.list();
    expect(pack!.metadata).toEqual({ site: 'a' });
    expect(await mapPacks.status(pack!.id)).toMatchObject({ completedTileCount: 0 });
    await mapPacks.delete(pack!.id);
    expect(await mapPacks.list()).toEqual([]);
  },

  async 'the recognition core takes nothing without a consent'({ activityRecognitionCore }) {
    const core = activityRecognitionCore.module()!;
    // Without consent the core answers with `stopped: false`, `armed: false` or an empty list.
    // These are ordinary results, so callers must look at the fields instead of waiting for an
    // exception.
    expect(await core.stopRecognitionSession('s1')).toMatchObject({ stopped: false });
    expect(await core.setBackgroundClassifier!(true)).toMatchObject({ armed: false });
    expect(await core.listPendingActivitySegments(5)).toEqual([]);
  },

  async 'texts and files are shared, unless the sheet cannot open'({ share, files }, phone) {
    const uri = `${files.cacheDirectory()}report.json`;
    await files.writeText(uri, '{}');
    await share.shareText({ title: 'Notă', message: 'șantier' });
    await share.shareFile({ title: 'Raport', uri, mimeType: 'application/json' });
    // 600,000 characters take about 1.2 MB as UTF-16, more than Android passes between processes
    // in one transaction. The failure must reach the caller.
    await expect(share.shareText({ title: 'Lung', message: 'x'.repeat(600_000) })).rejects.toThrow();
    phone.share.setFailing(true);
    await expect(share.shareText({ title: 'Notă', message: '' })).rejects.toThrow();
    // The newest share comes first. The two refused ones are absent, and a shared text has null
    // for its file name.
    expect(
      phone.share.shared().map(({ title, fileName, number }) => [title, fileName, phone.share.textOf(number)]),
    ).toEqual([
      ['Raport', 'report.json', '{}'],
      ['Notă', null, 'șantier'],
    ]);
  },

  async 'the back key goes to the newest handler that takes it, and else leaves the application'(
    { backKey, appState },
    phone,
  ) {
    const asked: string[] = [];
    // `push` returns the new length, which is above zero, so the expression notes the name and
    // then yields `takes`. 'newest' declines, 'older' takes the key, and 'oldest' is not asked.
    const listen = (name: string, takes: boolean) => backKey.subscribe(() => asked.push(name) > 0 && takes);
    const stops = [listen('oldest', true), listen('older', true), listen('newest', false)];
    expect(await phone.application.pressBack()).toBe(true);
    expect(asked).toEqual(['newest', 'older']);
    for (const stop of stops) stop();
    expect(await phone.application.pressBack()).toBe(false);
    await until(() => appState.current() === 'background');
    phone.application.setState('active');
  },

  async 'the clock follows the simulated time and the phone’s wrong clock, and due timers fire'({ clock }, phone) {
    const [wall, monotonic] = [clock.now(), clock.monotonic()];
    const fired = jest.fn();
    const cleared = jest.fn();
    clock.setTimeout(fired, 3_600_000);
    // Set and cleared at once with the same delay as the timer above, so the hour that is skipped
    // would fire it if clearing had no effect.
    clock.clearTimeout(clock.setTimeout(cleared, 3_600_000));
    await phone.time.advance(3_600_000);
    phone.time.setWallError(-86_400_000);
    await settle();
    expect(fired).toHaveBeenCalledTimes(1);
    expect(Number.isInteger(clock.now())).toBe(true);
    expect(cleared).not.toHaveBeenCalled();
    // One hour forward and one day back make 3,600,000 − 86,400,000 = −82,800,000 ms. The five
    // seconds of tolerance below cover the real time that the case itself takes.
    expect(clock.now() - wall).toBeGreaterThanOrEqual(3_600_000 - 86_400_000);
    expect(clock.now() - wall).toBeLessThan(3_600_000 - 86_400_000 + 5_000);
    // The monotonic clock counts the skipped hour but not the wrong wall clock, so durations
    // belong to it.
    expect(clock.monotonic() - monotonic).toBeGreaterThanOrEqual(3_600_000);
    phone.time.setWallError(0);
    await settle();
  },

  async 'a phone without a network cuts requests and sockets'({ http, webSocket, network }, phone) {
    const web = createServer((request, response) => {
      if (request.url === '/held') return;
      response.setHeader('Date', 'Thu, 01 Jan 2026 00:00:00 GMT');
      response.end('salut');
    });
    new WebSocketServer({ server: web });
    await new Promise<void>((listening) => web.listen(0, '127.0.0.1', listening));
    const address = `127.0.0.1:${(web.address() as AddressInfo).port}`;
    const get = (path: string, timeoutMs?: number) =>
      http.request({ method: 'GET', url: `http://${address}${path}`, timeoutMs });
    const reports: unknown[] = [];
    const stop = network.subscribe(({ isConnected, type }) => reports.push([isConnected, type]));

    expect(await get('/')).toMatchObject({ ok: true, status: 200, text: 'salut', headers: { date: /2026/ } });
    await expect(get('/held', 20)).rejects.toThrow('Request timeout');
    const socket = new webSocket(`ws://${address}`);
    // The listener is attached before the network goes, so the event cannot be missed.
    const closed = new Promise((done) => socket.addEventListener('close', done));
    await new Promise((open) => socket.addEventListener('open', open));
    const held = get('/held');
    phone.network.disconnect();
    // A request under way is cut with the same message as one started without a network; running
    // out of time has its own message, 'Request timeout'.
    await expect(held).rejects.toThrow('Network request failed');
    await closed;
    await expect(get('/')).rejects.toThrow('Network request failed');
    expect(await network.fetch()).toMatchObject({ isConnected: false, isInternetReachable: false, type: 'none' });
    phone.network.connect();
    await settle();
    expect((await get('/')).text).toBe('salut');
    // The first entry is the state at the time of subscribing, although nothing had changed.
    // Subscribers must be ready for that call.
    expect(reports).toEqual([
      [true, 'wifi'],
      [false, 'none'],
      [true, 'wifi'],
    ]);
    stop();
    web.closeAllConnections();
    web.close();
  },

  async 'time that is skipped uses up the time limit of no request that is answered'({ clock, http }, phone) {
    const web = createServer(({ url }, response) => url === '/lost' || setTimeout(() => response.end('salut'), 50));
    await new Promise<void>((listening) => web.listen(0, '127.0.0.1', listening));
    const url = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
    // This request is never answered. Its rejection is swallowed because it may come when the
    // server closes, where nobody awaits it.
    http.request({ method: 'GET', url: `${url}/lost` }).catch(() => undefined);
    await phone.time.advance(1);
    const answer = http.request({ method: 'GET', url }).then(({ text }) => text);
    const limit = new Promise((end) => clock.setTimeout(() => end('too late'), 10_000));
    // The answer takes 50 ms of real time while a minute is skipped. The 10-second limit on the
    // phone's clock may not fire before that answer, yet the skip must still finish although
    // '/lost' stays open.
    await phone.time.advance(60_000);
    expect(await Promise.race([answer, limit])).toBe('salut');
    web.closeAllConnections();
    web.close();
  },

  async 'permissions are asked for twice at the most, and background location only after the foreground one'(
    { permissions },
    phone,
  ) {
    expect(await permissions.get('locationForeground')).toMatchObject({ status: 'undetermined', canAskAgain: true });
    // Asking for the background first changes nothing: the state stays 'undetermined', and the
    // same request succeeds once the foreground has been granted.
    expect((await permissions.request('locationBackground')).status).toBe('undetermined');
    expect(await permissions.request('locationForeground')).toMatchObject({ status: 'granted', accuracy: 'fine' });
    expect((await permissions.request('locationBackground')).status).toBe('granted');
    phone.permissions.answerRequestsWith('denied');
    expect(await permissions.request('camera')).toMatchObject({ status: 'denied', canAskAgain: true });
    // The second refusal is final. The phone would grant the third request, but it must still come
    // back as denied.
    expect(await permissions.request('camera')).toMatchObject({ status: 'denied', canAskAgain: false });
    phone.permissions.answerRequestsWith('granted');
    expect((await permissions.request('camera')).status).toBe('denied');
    phone.permissions.setLocationServices(false);
    expect(await permissions.locationServicesEnabled()).toBe(false);
    phone.permissions.setLocationServices(true);
  },

  async 'what the phone tells of a permission before it asks'({ permissions }, phone) {
    const names = ['locationForeground', 'notifications', 'camera'] as const;
    const told = async () => {
      const answers = names.map(async (name) => {
        const { status, canAskAgain } = await permissions.get(name);
        return canAskAgain ? status : `${status} for good`;
      });
      return Promise.all(answers);
    };
    const answer = async (decision: 'granted' | 'denied') => {
      phone.permissions.answerRequestsWith(decision);
      for (const name of names) await permissions.request(name);
    };
    for (const name of names) phone.permissions.set(name, 'undetermined');
    const neverAsked = await told();
    await answer('denied');
    const refusedOnce = await told();
    await answer('denied');
    const refusedForGood = await told();
    for (const name of names) phone.permissions.set(name, 'granted');
    phone.permissions.answerRequestsWith('granted');
    // After two refusals `get` tells 'undetermined' for the camera, while the other two are denied
    // for good. From `get` alone a camera refused for good looks like one never asked for; only
    // the answer to `request` shows it.
    expect({ neverAsked, refusedOnce, refusedForGood, allowedSince: await told() }).toEqual({
      neverAsked: ['undetermined', 'undetermined', 'undetermined'],
      refusedOnce: ['denied', 'denied', 'denied'],
      refusedForGood: ['denied for good', 'denied for good', 'undetermined'],
      allowedSince: ['granted', 'granted', 'granted'],
    });
  },

  async 'positions follow the worker as exactly as he allowed'({ location }, phone) {
    phone.permissions.set('locationForeground', 'denied');
    await expect(location.current()).rejects.toThrow('Not authorized');
    phone.permissions.set('locationForeground', 'granted');
    phone.position.place(null);
    await expect(location.current({ limitMs: 20 })).rejects.toThrow('GPS timeout');
    // Asked while the phone has no position, and answered by the one placed afterwards. The
    // request has to wait for it instead of failing at once.
    const found = location.current();
    phone.position.place(BUCHAREST);
    expect(await found).toMatchObject(BUCHAREST);

    const seen: number[] = [];
    const watch = await location.watch({ distanceMeters: 50 }, ({ latitude }) => seen.push(latitude));
    // 0.0001 degrees of latitude are about 11 m, under the 50 m asked for, so this step is not
    // reported. The next one, about 1.1 km away, is.
    phone.position.place({ ...BUCHAREST, latitude: 44.4301 });
    phone.position.place({ ...BUCHAREST, latitude: 44.44 });
    await settle();
    watch.remove();
    await settle();
    phone.position.place({ ...BUCHAREST, latitude: 44.5 });
    await settle();
    // The first value is the position at the start of the watch. 44.5 is missing because it was
    // placed after the removal.
    expect(seen).toEqual([44.43, 44.44]);

    phone.permissions.setExactLocation(false);
    expect((await location.current()).accuracy).toBeGreaterThanOrEqual(1_000);
    phone.permissions.setExactLocation(true);
  },

  async 'the sensors feel how the worker moves, and steps, pressure and speed agree with it'(
    { motion, location },
    phone,
  ) {
    const magnitudes: number[] = [];
    let [pressure, steps] = [0, 0];
    const subscriptions = [
      motion.subscribe('accelerometer', 5, ({ x, y, z }) => magnitudes.push(Math.hypot(x, y, z))),
      motion.subscribe('barometer', 5, (reading) => {
        pressure = reading.pressure;
      }),
    ];
    await until(() => magnitudes.length >= 5 && pressure > 0);
    // The length of the vector does not depend on how the phone is held. At rest it is 1, so the
    // readings are in units of gravity, here within 0.05.
    for (const magnitude of magnitudes) expect(magnitude).toBeCloseTo(1, 1);
    const onTheGround = pressure;

    phone.permissions.set('activityRecognition', 'granted');
    const stopSteps = motion.watchSteps((count) => {
      steps = count;
    });
    phone.motion.set('stairsUp');
    expect((await location.current()).speed).toBeGreaterThan(0);
    await phone.time.advance(60_000);
    // One movement must show in several sensors: a minute on the stairs gives at least 90 steps,
    // lower pressure than on the ground, and peaks above 1.4.
    await until(() => steps >= 90 && pressure < onTheGround - 1.5 && magnitudes.some((one) => one > 1.4));

    phone.motion.fall();
    // Leaving out the last five readings makes sure that five more have arrived since the impact.
    // Only then can the checks below find a single peak of 5 and a phone at rest again.
    await until(() => magnitudes.slice(0, -5).some((one) => one > 3));
    expect(magnitudes.filter((one) => one > 3)).toEqual([5]);
    expect(magnitudes.at(-1)).toBeCloseTo(1, 1);
    expect((await location.current()).speed).toBe(0);
    stopSteps();
    for (const { remove } of subscriptions) remove();

    await expect(motion.stepsBetween(0, 1)).rejects.toThrow();
    phone.motion.setSensor('barometer', false);
    expect(await location.providers()).toEqual({ gpsAvailable: true, networkAvailable: true });
    expect([await motion.isAvailable('barometer'), await motion.isAvailable('gyroscope')]).toEqual([false, true]);
  },

  async 'notices arrive when they are due, once, and can be tapped'({ notifications, clock }, phone) {
    const service = notifications.service()!;
    const titles = async () => (await service.shown()).map((shown) => shown.content.title);
    phone.permissions.set('notifications', 'denied');
    // Posting without permission does not reject; the notice simply does not appear.
    await service.post(notice('unseen', { type: 'now' }));
    expect(await titles()).toEqual([]);
    phone.permissions.set('notifications', 'granted');

    phone.application.setState('background');
    await settle();
    await service.post(notice('break', { type: 'date', at: clock.now() + 600_000 }, 'break'));
    // The same identifier replaces the notice scheduled for 600 s. After 900 s only this one is
    // shown, and the hourly one is not yet due.
    await service.post(notice('longer break', { type: 'date', at: clock.now() + 900_000 }, 'break'));
    await service.post(notice('hourly', { type: 'interval', seconds: 3_600, repeats: true }, 'hourly'));
    await phone.time.advance(900_000);
    await settle();
    expect(await titles()).toEqual(['longer break']);
    // 900 s + 7,200 s = 8,100 s, so the hourly notice has come due at 3,600 s and at 7,200 s. It
    // is shown once, since the later one takes the place of the earlier under the same identifier.
    await phone.time.advance(7_200_000);
    await settle();
    expect(await titles()).toEqual(['longer break', 'hourly']);
    expect((await service.scheduled()).map(({ identifier }) => identifier)).toEqual(['hourly']);
    // Ends the repetition only. The notice already on display stays until it is dismissed below,
    // whereas the tapped one leaves by itself.
    await service.cancel('hourly');

    const taps: unknown[] = [];
    service.onTapped((tap) => taps.push([tap.notification.content.data, tap.actionIdentifier]));
    phone.notifications.tap('break', 'confirm');
    await settle();
    expect(taps).toEqual([[{ type: 'shift' }, 'confirm']]);
    await service.dismiss('hourly');
    expect(await titles()).toEqual([]);
  },

  async 'no message reaches a phone that has given up its address'({ notifications }, phone) {
    const service = notifications.service()!;
    const titles = async () => (await service.shown()).map((shown) => shown.content.title);
    phone.permissions.set('notifications', 'granted');
    phone.application.setState('background');
    await settle();
    phone.network.disconnect();
    // Giving up the address needs the network. After the failure the phone must still be
    // reachable, which the message pushed next proves.
    await expect(service.giveUpPushToken()).rejects.toThrow();
    phone.network.connect();
    await phone.notifications.push({ title: 'for this phone' });
    await service.giveUpPushToken();
    await phone.notifications.push({ title: 'given up' });
    expect(await titles()).toEqual(['for this phone']);
    for (const { identifier } of await service.shown()) await service.dismiss(identifier);
  },

  async 'in front, the application decides whether a notice is shown'({ notifications }, phone) {
    const service = notifications.service()!;
    phone.application.setState('active');
    await settle();
    // The rule is asked for notices that arrive while the application is in front, and its answer
    // decides about the display only: `onReceived` hears of the unwanted one too.
    service.setForegroundRule(async ({ content }) => {
      const isWanted = content.title === 'wanted';
      return { banner: isWanted, list: isWanted, sound: false, badge: false };
    });
    const received: string[] = [];
    const stop = service.onReceived(({ content }) => received.push(content.title));
    await service.post(notice('unwanted', { type: 'now' }));
    await service.post(notice('wanted', { type: 'now' }));
    await settle();
    stop();
    expect((await service.shown()).map(({ content }) => content.title)).toEqual(['wanted']);
    expect(received).toEqual(['unwanted', 'wanted']);
  },

  async 'a settings page takes the application’s place until the worker leaves it'({ phoneSettings, appState }, phone) {
    const states: string[] = [];
    const stop = appState.subscribe((state) => states.push(state));
    // With 'ask' the phone does not answer for the worker, so the page stays open until `leave`
    // and the state in between can be checked.
    phone.permissions.answerRequestsWith('ask');
    const visit = phoneSettings.openActivity('android.settings.LOCATION_SOURCE_SETTINGS');
    await until(() => appState.current() === 'background');
    expect(phone.settings.page()).toEqual({ action: 'android.settings.LOCATION_SOURCE_SETTINGS' });
    phone.settings.leave();
    await visit;
    await settle();
    expect(states).toEqual(['background', 'active']);
    stop();
    await expect(phoneSettings.openActivity('no.such.PAGE')).rejects.toThrow();
    for (const answer of ['opened', 'refused', 'none'] as const) {
      phone.settings.setLock(answer);
      expect(await phoneSettings.askForLock()).toBe(answer);
    }

    phone.permissions.answerRequestsWith('granted');
    phone.permissions.setLocationServices(false);
    const granting = phoneSettings.openActivity('android.settings.LOCATION_SOURCE_SETTINGS');
    await until(() => phone.settings.page() !== null);
    // With 'granted' the phone acts for the worker: as its time moves on, the location services
    // are switched on and the page closes, which lets `openActivity` resolve.
    await phone.time.advance(1_000);
    await granting;
    expect(phone.permissions.state().locationServices).toBe(true);
    expect(phone.settings.page()).toBeNull();
  },

  async 'whatever Android opens over the application puts it into the background until it is closed'(
    { appState, camera, permissions, phoneSettings, savedFiles },
    phone,
  ) {
    phone.permissions.set('camera', 'granted');
    // An undecided permission is needed here, because a request that is already answered need not
    // open a question over the application.
    phone.permissions.set('microphone', 'undetermined');
    const opened: Record<string, () => Promise<unknown>> = {
      camera: () => camera.takePhoto({ quality: 0.6 }),
      gallery: () => camera.pickPhotos({ quality: 0.6, limit: 1 }),
      folders: () => savedFiles.create('contract.pdf', 'application/pdf'),
      question: () => permissions.request('microphone'),
      lock: () => phoneSettings.askForLock(),
    };
    const states: string[] = [];
    const stop = appState.subscribe((state) => states.push(state));
    for (const [name, open] of Object.entries(opened)) {
      await open();
      await until(() => appState.current() === 'active');
      // `splice(0)` empties the shared array for the next round. The name stands in the comparison
      // only so that a failure tells which of the five it was.
      expect([name, ...states.splice(0)]).toEqual([name, 'background', 'active']);
    }
    stop();
  },

  async 'the native core answers for its clocks at once, and for the rest later'({ attendanceCore }, phone) {
    const core = attendanceCore.module()!;
    // Without an anchor the clock answers 0, which callers must not take for a time.
    expect(core.getPrivacyClockNow!()).toBe(0);
    const serverTime = Date.UTC(2026, 5, 15);
    // Ties the server's time to the phone's elapsed time at the same instant. From then on the
    // clock adds elapsed time, so an hour's error of the wall clock leaves it between 60 and 65
    // seconds further.
    core.setServerTimeAnchor!(serverTime, core.getElapsedRealtimeMs!());
    await phone.time.advance(60_000);
    await settle();
    phone.time.setWallError(3_600_000);
    expect(core.getPrivacyClockNow!() - serverTime).toBeGreaterThanOrEqual(60_000);
    expect(core.getPrivacyClockNow!() - serverTime).toBeLessThan(65_000);
    expect(core.getRawRetentionClock!()).toMatchObject({ timeTrust: 'trusted_server_anchor', bootCount: 1 });
    phone.time.setWallError(0);

    expect(await core.getSystemPermissionStatus!()).toMatchObject({ canScheduleExactAlarms: false });
    // The permission changes only after the phone's time has moved on, so the status has to be
    // read again.
    await core.requestExactAlarmAccess!();
    await phone.time.advance(1_000);
    expect(await core.getSystemPermissionStatus!()).toMatchObject({ canScheduleExactAlarms: true });
    phone.attendanceCore.misbehave('getUiProjection', { fails: 'no answer' });
    await expect(core.getUiProjection()).rejects.toThrow('no answer');
    // Null takes the misbehaviour back, and the method answers as before.
    phone.attendanceCore.misbehave('getUiProjection', null);
    expect(await core.getUiProjection()).toEqual(expect.any(Object));
  },

  async 'links reach the application, and other applications'({ links }, phone) {
    const opened: string[] = [];
    const stop = links.subscribe((url) => opened.push(url));
    phone.application.openLink('kestrane://login?token=x');
    await settle();
    // Android gives the application its own links back.
    await links.open('kestrane://ore');
    await settle();
    stop();
    expect(opened).toEqual(['kestrane://login?token=x', 'kestrane://ore']);
    expect(await links.canOpen('tel:112')).toBe(true);
    await links.open('tel:112');
    await expect(links.open('unknown:x')).rejects.toThrow();
    // Only what went to another application is recorded: neither the application's own link nor
    // the one that could not be opened.
    expect(phone.records.openedLinks()).toEqual(['tel:112']);
  },

  async 'background work runs by its name'({ backgroundTasks }, phone) {
    const done: unknown[] = [];
    backgroundTasks.register('Sync', async ({ workId }) => done.push(workId));
    backgroundTasks.register('Failing', async () => {
      throw new Error('no session');
    });
    // Silences the expected complaint and records it. A failing task gives null to whoever woke
    // it, so the console is where its error and name are found.
    const complaint = jest.spyOn(console, 'error').mockImplementation();
    await phone.application.wake('Sync', { workId: 'w1' });
    expect(done).toEqual(['w1']);
    expect(await phone.application.wake('Failing')).toBeNull();
    expect(complaint).toHaveBeenCalledWith(expect.stringContaining('Failing'), new Error('no session'));
    complaint.mockRestore();
    await expect(phone.application.wake('Unknown')).rejects.toThrow('No task registered');
  },

  async 'crash reports leave cleaned, and only with an address'({ crashReporting }, phone) {
    // Sent before `init`, so it must be dropped and not held back: exactly one report is expected
    // at the end.
    crashReporting.captureMessage('too early');
    crashReporting.init({
      dsn: 'https://key@crash.example/1',
      // What this returns is what leaves the phone. It overwrites `extra`, so the details given
      // with the exception are not in the report; breadcrumbs go through their own function below.
      beforeSend: (event) => ({ ...event, extra: 'cleaned' }),
      beforeBreadcrumb: (breadcrumb) => ({ ...breadcrumb, message: 'cleaned' }),
    });
    crashReporting.setUser({ id: 'w1' });
    crashReporting.setTag('area', 'sync');
    crashReporting.addBreadcrumb({ message: 'token=secret' });
    crashReporting.captureException(new TypeError('lost'), { extra: { token: 'secret' } });
    await settle();
    expect(phone.records.crashReports()).toMatchObject([
      {
        exception: { values: [{ type: 'TypeError', value: 'lost' }] },
        user: { id: 'w1' },
        tags: { area: 'sync' },
        extra: 'cleaned',
        breadcrumbs: [{ message: 'cleaned' }],
      },
    ]);
  },

  async 'the phone tells what it is'({ device, updates, haptics }, phone) {
    expect(device.os()).toEqual({ name: 'android', version: '14', apiLevel: 34 });
    expect(device.build().applicationId).toBe('ro.orvanta.worker');
    expect([device.isPhysical(), device.environmentName()]).toEqual([false, 'production']);
    expect(updates.isEnabled()).toBe(false);
    haptics.notification('success');
    haptics.vibrate([0, 200]);
    await settle();
    expect(phone.records.haptics()).toEqual([
      { kind: 'notification', notice: 'success' },
      { kind: 'vibrate', pattern: [0, 200] },
    ]);
  },
};
