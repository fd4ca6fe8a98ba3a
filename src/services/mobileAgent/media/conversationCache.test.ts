/*
 * Runs the media cache over a test store, with a remote that returns a fixed grant and fixed
 * bytes. `setUp` builds two caches on one store, one with the remote and one without, so a test
 * can download through the first and look for the copy through the second. The tests compare where
 * the content came from with the row and the sealed files that remain.
 */
import { createHash } from 'node:crypto';
import { COLLEAGUE, ME, ME_AGAIN, NOW, openTestStore } from '@/database/mobileAgentV1/testing';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { damage, emptyVault, sealedFiles, withStoppedClock } from '../testing';
import { type ConversationMediaPlaybackGrant, MobileAgentConversationMediaCache } from './conversationCache';

const BYTES = new Uint8Array([1, 2, 3]);
/**
 * The least free space at which a copy is kept: the 256 MiB reserve, the 3 bytes themselves and 32
 * bytes for the seal.
 */
const ENOUGH = 256 * 1024 * 1024 + 3 + 32;
/**
 * The hash is in upper case, so the tests also cover its lowering before the comparison.
 */
const GRANT: ConversationMediaPlaybackGrant = {
  url: 'https://get',
  mediaKind: 'voice',
  mimeType: 'audio/mp4',
  expiresAt: NOW + 1,
  sha256: createHash('sha256').update(BYTES).digest('hex').toUpperCase(),
  byteLength: 3,
};

withStoppedClock();
beforeEach(emptyVault);

async function setUp({ grant = {}, bytes = BYTES, free = ENOUGH } = {}) {
  const { store } = await openTestStore();
  const remote = { getGrant: async () => ({ ...GRANT, ...grant }), download: async () => bytes };
  const opener =
    (cache: MobileAgentConversationMediaCache) =>
    async (scope = ME) => {
      const content = await cache.open({ scope, messageId: 'm', mediaKind: 'voice' });
      expect([...content.bytes]).toEqual([...BYTES]);
      return content.source;
    };
  return {
    entry: () => store.getConversationMediaCache({ ...ME, messageId: 'm' }),
    open: opener(new MobileAgentConversationMediaCache({ store, remote, availableDiskSpace: () => free })),
    openOffline: opener(new MobileAgentConversationMediaCache({ store })),
  };
}

test('what was opened once opens offline, for its worker alone, and still opens after a new sign-in', async () => {
  const { open, openOffline } = await setUp();
  // Both start before there is a row, so both download.
  expect(await Promise.all([open(), open()])).toEqual(['download', 'download']);
  expect(await openOffline()).toBe('cache');
  await expect(openOffline(COLLEAGUE)).rejects.toThrow('conversation media is unavailable offline');
  // The new sign-in has no row of its own and downloads again. The earlier row stands and the new
  // seal is discarded, which leaves one file.
  expect(await open(ME_AGAIN)).toBe('download');
  expect(await sealedFiles()).toHaveLength(1);
});

test('a damaged copy is replaced', async () => {
  const { open, entry } = await setUp();
  await open();
  await damage((await entry())!.encryptedFileUri);
  // The entries are awaited in order: the first open drops the damaged copy and downloads, the
  // second finds the new one.
  expect([await open(), await open(), (await sealedFiles()).length]).toEqual(['download', 'cache', 1]);
});

test('with little room it is shown and not kept', async () => {
  const { open, entry } = await setUp({ free: ENOUGH - 1 });
  expect([await open(), await entry(), await sealedFiles()]).toEqual(['download', null, []]);
});

test('a phone whose clock is ahead opens what the server has just granted', async () => {
  const { open } = await setUp({ grant: { expiresAt: NOW - 1 } });
  // The server is ten minutes behind the phone, so a grant that ended 1 ms ago by the phone's
  // clock is still good.
  serverTimeOffsetService.setServerTime(NOW - 600_000);
  expect(await open().finally(() => serverTimeOffsetService.reset())).toBe('download');
});

// A grant that expires exactly now is already too late. The last row has no free space, so its
// hash is checked without sealing.
test.each([
  [{ grant: { url: 'http://get' } }, 'playback grant'],
  [{ grant: { expiresAt: NOW } }, 'playback grant'],
  [{ grant: { mediaKind: 'photo' } }, 'playback grant'],
  [{ grant: { byteLength: 5 * 1024 * 1024 + 1 } }, 'playback grant'],
  [{ bytes: new Uint8Array([1, 2]) }, 'download size'],
  [{ bytes: new Uint8Array([1, 2, 4]) }, 'download hash'],
  [{ bytes: new Uint8Array([1, 2, 4]), free: 0 }, 'download hash'],
])('%j is neither shown nor kept', async (lie, what) => {
  const { open, entry } = await setUp(lie);
  await expect(open()).rejects.toThrow(`conversation media ${what} integrity failed`);
  expect([await entry(), await sealedFiles()]).toEqual([null, []]);
});
