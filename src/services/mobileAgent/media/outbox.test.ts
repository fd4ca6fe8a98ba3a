/*
 * Drives the media outbox from capture to delivery, over a test store, the simulated phone's files
 * and a remote made of plain functions. `setUp` returns the outbox with a `capture` helper that
 * writes a recording and hands it over; a test then drains and compares the rows, the sealed files
 * and the source. Across the cases, a recording must survive as its source or as a sealed copy
 * until it is delivered, unless it can never be stored.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import type { MediaManifest, MediaReceipt } from '@/database/mobileAgentV1';
import { COLLEAGUE, NOW, openTestStore } from '@/database/mobileAgentV1/testing';
import { damage, emptyVault, SESSION, sealedFiles, sessionOf, withStoppedClock } from '../testing';
import { listBegunCaptures, noteCaptureBegun, noteCaptureEnded } from './begunCaptures';
import { type MediaRemote, MobileAgentMediaOutbox } from './outbox';

const MIB = 1024 * 1024;
const time = withStoppedClock();
const sourceUri = `${files.documentsDirectory()}recording.m4a`;

beforeEach(async () => {
  jest.spyOn(console, 'warn').mockImplementation();
  // Faults belong to the shared phone, so those of one test would otherwise reach the next.
  phone.storage.setFaults([]);
  await emptyVault();
});

/**
 * Fits the row by default, with its media id and its hash; `changes` makes it a duplicate or a
 * false receipt.
 */
function receiptFor(
  { mediaId, plaintextSha256: sha256 }: MediaManifest,
  changes: Partial<MediaReceipt> = {},
): MediaReceipt {
  return { receiptId: 'r', mediaId, messageId: 'm', sha256, status: 'delivered', acceptedAt: 1, ...changes };
}

/**
 * `changes` replaces single calls of the remote. `options` is spread last, so it can add a gate or
 * a free-space reading.
 */
async function setUp(
  changes: Partial<MediaRemote> = {},
  options: ConstructorParameters<typeof MobileAgentMediaOutbox>[0] = {},
) {
  const { store } = await openTestStore();
  const upload = jest.fn<ReturnType<MediaRemote['upload']>, Parameters<MediaRemote['upload']>>();
  const remote: MediaRemote = {
    begin: async () => ({ status: 'upload_granted', messageId: 'm', uploadUrl: 'https://put', requiredHeaders: {} }),
    upload,
    finalize: async ({ manifest }) => ({ receipt: receiptFor(manifest) }),
    ...changes,
  };
  const outbox = new MobileAgentMediaOutbox({ store, remote, ...options });
  const item = {
    scope: SESSION,
    threadId: 't',
    mediaKind: 'voice',
    mimeType: 'audio/mp4',
    metadata: {},
    occurredAt: NOW,
  } as const;
  return {
    outbox,
    store,
    item,
    upload,
    rows: () => store.listMediaManifests(SESSION),
    async capture(mediaId = 'voice', length = 3) {
      // The source is written anew for each call, because a capture that succeeds removes it.
      await files.writeBytes(sourceUri, new Uint8Array(length).fill(7));
      return outbox.capture({ ...item, mediaId, sourceUri });
    },
  };
}

test('a recording is kept once, goes out whole, and leaves no file behind', async () => {
  const { outbox, capture, upload, rows } = await setUp();
  // The second capture has the same id, so no row is created, yet its source is removed as well.
  expect([(await capture()).created, (await capture()).created]).toEqual([true, false]);
  expect([await files.exists(sourceUri), (await sealedFiles()).length]).toEqual([false, 1]);

  // Two drains at once must not send the recording twice: the second claims nothing.
  const summaries = await Promise.all([outbox.drain(SESSION), outbox.drain(SESSION)]);
  expect(summaries).toMatchObject([{ claimed: 1, delivered: 1 }, { claimed: 0 }]);
  expect(upload.mock.calls.map(([{ bytes }]) => [...bytes])).toEqual([[7, 7, 7]]);
  // Delivery removes the sealed file but keeps the row, with the server's message id.
  expect([await rows(), await sealedFiles()]).toMatchObject([[{ state: 'done', serverMessageId: 'm' }], []]);
});

test('a second capture keeps its source when the first copy is damaged', async () => {
  const { capture, rows } = await setUp();
  await capture();
  await damage((await rows())[0]!.encryptedFileUri);
  // The sealed copy can no longer be opened, so the source may be the last good one and must stay.
  await expect(capture()).rejects.toThrow('integrity');
  expect([await files.exists(sourceUri), (await sealedFiles()).length]).toEqual([true, 1]);
});

// 261 MiB + 32 is the 256 MiB reserve, the 5 MiB voice limit and 32 bytes for the seal. One byte
// less refuses even a 3-byte recording, so room is asked for the largest one allowed. NaN counts
// as room, which lets the empty source reach its own check.
test.each([
  ['media_storage_reserve_protected', 261 * MIB + 31, 3],
  ['media size exceeds the safety limit', 261 * MIB + 32, 5 * MIB + 1],
  ['media source is empty', Number.NaN, 0],
])('"%s" leaves the source and nothing else', async (message, free, length) => {
  const { outbox, capture, rows } = await setUp({}, { availableDiskSpace: () => free });
  await expect(capture('voice', length)).rejects.toThrow(message);
  // Had the failed capture left its note behind, this call could take it up again and remove the
  // source.
  await outbox.finishBegunCaptures();
  expect([await files.exists(sourceUri), await rows(), await sealedFiles()]).toEqual([true, [], []]);
});

test('a capture that was begun is finished for its own worker, whoever is signed in, once it can be', async () => {
  const { outbox, store, item, upload, rows } = await setUp();
  await files.writeBytes(sourceUri, new Uint8Array([1]));
  // Only the note and the plain file exist, as after a process that ended before sealing.
  await noteCaptureBegun(store, { ...item, mediaId: 'of a killed process', sourceUri });
  expect(JSON.stringify(await listBegunCaptures(store))).not.toContain('sessionToken');

  // A full disk may pass, so the source stays for a later try.
  phone.storage.setFaults([{ store: 'files', operation: 'write', matching: '.encrypted', effect: 'full' }]);
  await outbox.finishBegunCaptures();
  expect([await rows(), await files.exists(sourceUri)]).toEqual([[], true]);
  phone.storage.setFaults([]);
  // The drain of a colleague finishes the capture too, but the row lands under the worker who made
  // it, and nothing of it is uploaded.
  await outbox.drain(sessionOf(COLLEAGUE));
  expect([await rows(), await files.exists(sourceUri)]).toMatchObject([[{ state: 'pending' }], false]);
  expect([await listBegunCaptures(store), upload.mock.calls]).toEqual([[], []]);
});

test('a capture that ended is not begun again, whatever name an iPhone gives to its folder', async () => {
  const { store, item } = await setUp();
  // The 36 letters stand where iOS puts the id of the app's container, which can change. Notes are
  // read back under the current container, so the path must be converted before it is compared.
  const container = `file:///private/var/mobile/Containers/Data/Application/${'A'.repeat(36)}`;
  const request = { ...item, mediaId: 'voice', sourceUri: `${container}/Library/Caches/voice.m4a` };
  await noteCaptureBegun(store, request);
  await noteCaptureEnded(store, request);
  expect(await listBegunCaptures(store)).toEqual([]);
});

test('a begun capture that can never be stored leaves no plain file', async () => {
  const { outbox, store, item, rows } = await setUp();
  // One byte above the voice limit. No later try can help, so the note and the source both go,
  // unlike after a full disk.
  await files.writeBytes(sourceUri, new Uint8Array(5 * MIB + 1));
  await noteCaptureBegun(store, { ...item, mediaId: 'of a killed process', sourceUri });
  await outbox.finishBegunCaptures();
  expect([await rows(), await files.exists(sourceUri), await listBegunCaptures(store)]).toEqual([[], false, []]);
});

test('a drain takes four turns, and none that the gate refuses', async () => {
  // The gate throws at first, then refuses, and from then on allows.
  const beforeUpload = jest
    .fn()
    .mockRejectedValueOnce(new Error('no'))
    .mockResolvedValueOnce(false)
    .mockResolvedValue(true);
  const begin: MediaRemote['begin'] = async (row) => ({
    status: 'duplicate',
    receipt: receiptFor(row, { status: 'duplicate' }),
  });
  const { outbox, capture, upload } = await setUp({ begin }, { beforeUpload });
  for (const id of 'abcde') await capture(id);
  const claims = [];
  for (let drain = 0; drain < 5; drain += 1) claims.push((await outbox.drain(SESSION)).delivered);
  // A refusal ends the whole drain, or the first would have gone on to the allowed turns. Five
  // recordings then leave as four and one.
  expect(claims).toEqual([0, 0, 4, 1, 0]);
  // `begin` already answers with a receipt for a duplicate, so no bytes need to be sent.
  expect(upload).not.toHaveBeenCalled();
});

const failing = (message: string) => () => Promise.reject(new Error(message));

// The wording and the stage decide between a retry and a dead letter. "Authentication" counts as
// damage only while opening, so the proxy's message is retried. The old backend's message also
// contains "receipt", but the capability is matched first.
test.each<[string, Partial<MediaRemote>, string, string]>([
  ['a proxy', { upload: failing('Proxy Authentication Required') }, 'retry_waiting', 'media_delivery_failed'],
  [
    'an old backend',
    { finalize: failing('media_backend_receipt_capability_unavailable') },
    'retry_waiting',
    'media_backend_capability_unavailable',
  ],
  [
    'a conversation that the office has closed',
    { begin: failing('Uncaught ConvexError: {"code":"thread_not_active"}') },
    'dead_letter',
    'thread_not_active',
  ],
  ['a refused size', { begin: failing('media_size_invalid') }, 'dead_letter', 'media_size_invalid'],
  [
    'a receipt for other bytes',
    { finalize: async ({ manifest }) => ({ receipt: receiptFor(manifest, { sha256: 'f'.repeat(64) }) }) },
    'dead_letter',
    'media_receipt_invalid',
  ],
  [
    'a database that cannot store the receipt',
    {
      async finalize({ manifest }) {
        // The `UPDATE` fails once, after the remote has accepted the recording. The fault lies
        // with the phone's database and not with the receipt, so it must end in a retry.
        phone.storage.setFaults([
          { store: 'databases', operation: 'write', matching: 'UPDATE', effect: 'full', times: 1 },
        ]);
        return { receipt: receiptFor(manifest) };
      },
    },
    'retry_waiting',
    'media_delivery_failed',
  ],
])('after %s the recording is still there', async (_, remote, state, lastErrorCode) => {
  const { outbox, capture, rows } = await setUp(remote);
  await capture();
  await outbox.drain(SESSION);
  expect(await rows()).toMatchObject([{ state, lastErrorCode }]);
  expect(await sealedFiles()).toHaveLength(1);
});

test('a recording is never given up for want of a connection', async () => {
  const { outbox, capture, rows } = await setUp({ begin: failing('Network request failed') });
  await capture();
  const minutes = [];
  for (let attempt = 0; attempt < 12; attempt += 1) {
    await outbox.drain(SESSION);
    const due = (await rows())[0]!.nextAttemptAt!;
    minutes.push((due - time.now) / 60_000);
    // Moves the stopped clock to the due time, so the next drain finds the row ready.
    time.now = due;
  }
  // Half a minute, doubled after each failure and capped at six hours: the tenth wait is 0.5 × 2^9
  // = 256 minutes, and the eleventh would be 512 but becomes 360.
  expect(minutes).toEqual([0.5, 1, 2, 4, 8, 16, 32, 64, 128, 256, 360, 360]);
});
