/*
 * Exercises the storage addresses end to end: a backend on a temporary folder signs them, and the
 * phone's `http` port and photo upload use them. The tests share the backend, its folder and the
 * clock `now`, which moves only when a test adds to it, so expiry needs no waiting. Addresses are
 * made relative to the current `now`, which lets a test follow one that moved the clock.
 */
import { http } from '#platform/http';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import { type Backend, createBackend } from '../index';
import { STORAGE_PATHS } from './index';

/**
 * The byte 255 never occurs in UTF-8, so a detour through text would change the content. The
 * length must stay 4, as `putUrl` grants exactly that.
 */
const BYTES = new Uint8Array([0, 255, 123, 10]);
const HEADERS = { 'Content-Type': 'audio/mp4', 'x-checksum': 'abc' };
const folder = newTemporaryPhoneFolder();
let now = Date.UTC(2026, 5, 15);
let backend: Backend;

async function start() {
  backend = await createBackend({ folder, clock: { now: () => now } });
  process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
}
beforeAll(start);
afterAll(() => backend.close());

const putUrl = (key: string) => backend.storage.putUrl({ key, byteLength: 4, headers: HEADERS, expiresAt: now + 1000 });
const put = (url: string, body = BYTES, headers = HEADERS) => http.request({ method: 'PUT', url, headers, body });
const get = (url: string) => http.requestBytes({ method: 'GET', url });
const uploadUrl = () => backend.storage.uploadUrl({ workerId: 'ion', purpose: 'task:1' });
const upload = (url: string) =>
  uploadPhoto({ uploadUrl: url, photo: BYTES, mimeType: 'image/png', errorPrefix: 'gate' });

test('what was put under an HTTPS address comes back whole, also after a restart, until the address expires', async () => {
  // The key is hashed before it names a file, so the dots in it cannot lead out of the folder.
  const url = backend.storage.getUrl({ key: '../voice', expiresAt: now + 1000 });
  expect(url).toMatch(/^https:/);
  expect((await get(url)).status).toBe(404);
  expect((await put(putUrl('../voice'))).status).toBe(200);
  // The new backend opens the same folder and reads the same secret there, which is why an address
  // signed before the restart still holds.
  await backend.close();
  await start();
  expect(await get(url)).toMatchObject({
    bytes: BYTES,
    headers: { 'content-type': 'audio/mp4', 'content-length': '4' },
  });
  // This lands exactly on `expiresAt`, the first moment at which the address is refused.
  now += 1000;
  expect((await get(url)).status).toBe(403);
});

test.each<[string, (url: string) => ReturnType<typeof put>]>([
  ['another length', (url) => put(url, BYTES.slice(1))],
  ['another header', (url) => put(url, BYTES, { ...HEADERS, 'x-checksum': 'abd' })],
  ['the signature of another key', (url) => put(url.replace(/signature=.*/, /signature=.*/.exec(putUrl('other'))![0]))],
  [
    'an address for reading',
    () => put(backend.storage.getUrl({ key: 'no', expiresAt: now + 1 }).replace('get', 'put')),
  ],
  [
    'an expired address',
    (url) => {
      now += 1000;
      return put(url);
    },
  ],
])('a PUT with %s is refused and stores nothing', async (_, send) => {
  // The signature covers the path together with the grant, so neither a signature borrowed from
  // another key nor a path switched from get to put fits.
  expect(await send(putUrl('no'))).toMatchObject({ status: 403, text: expect.stringContaining('<Code>') });
  expect(backend.storage.read('no')).toBeNull();
});

test('an upload address takes one photo, which is then known with its owner and can be shown', async () => {
  const url = uploadUrl();
  const storageId = await upload(url);
  await expect(upload(url)).rejects.toThrow('gate_upload_403');
  // `toMatchObject` also compares the length of an array, so this shows that the refused second
  // upload left no row. It counts on no earlier test having uploaded.
  expect(backend.change((db) => db.all('storedFiles'))).toMatchObject([
    { _id: storageId, workerId: 'ion', purpose: 'task:1', contentType: 'image/png', byteLength: 4 },
  ]);
  expect(new Uint8Array(await (await fetch(backend.storage.fileUrl(storageId))).arrayBuffer())).toEqual(BYTES);
});

test.each([
  [{ do: 'fail' }, 'gate_upload_500'],
  [{ do: 'answer', body: { storageId: '' } }, 'gate_upload_invalid'],
  [{ do: 'answer', body: '<html>' }, 'gate_upload_invalid'],
  [{ do: 'cut' }, 'Network request failed'],
] as const)('an upload that meets %j fails with "%s"', async (fault, error) => {
  // With `times: 1` the fault is spent on this row's upload and does not reach the next row.
  backend.controls.addFault({ target: STORAGE_PATHS.upload, fault, times: 1 });
  await expect(upload(uploadUrl())).rejects.toThrow(error);
});
