/*
 * Opens a separate store for each test and checks how sealed media are recorded, both in the
 * upload outbox and in the local cache. The manifest tests enqueue, claim and settle one photo,
 * and show which differences a repeat may have and which make it a collision. The cache tests do
 * the same for entries bound to a sign-in. In both, the first encrypted file stays on record when
 * the same photo arrives in another one.
 */
import { COLLEAGUE, ME, ME_AGAIN, NOW, openTestStore, photo, SEALED_PHOTO } from '../testing';
import type { NewMediaManifest } from '../types';

/**
 * The same photo encrypted once more: location, nonce and ciphertext hash change, the plaintext
 * hash does not.
 */
const SEALED_AGAIN = {
  encryptedFileUri: 'file:///vault/second.encrypted',
  encryptionNonceHex: 'E'.repeat(48),
  ciphertextSha256: 'f'.repeat(64),
};

describe('a manifest', () => {
  test('keeps its first file when the medium is sealed again', async () => {
    const { store } = await openTestStore();
    // The MIME type is stored in lower case; otherwise the repeat below would differ in content
    // and collide.
    await store.enqueueMediaManifest(photo('a', { mimeType: 'IMAGE/JPEG', encryptionNonceHex: 'B'.repeat(48) }));
    expect(await store.enqueueMediaManifest(photo('a', SEALED_AGAIN))).toMatchObject({
      deduplicated: true,
      manifest: SEALED_PHOTO,
    });
    await store.enqueueMediaManifest(photo('b'));
    expect(await store.listMediaManifests(ME, 1, true)).toMatchObject([{ mediaId: 'b' }]);
    expect(await store.listMediaManifests(COLLEAGUE)).toEqual([]);
  });

  // Each case changes one field of the stored photo. The last two reach the collision check: one
  // finds its row by mediaId but with another plaintext hash, the other finds no row "b" and meets
  // the old one through its clientMessageId.
  test.each<[string, Partial<NewMediaManifest>]>([
    ['threadId exceeds the safety limit', { threadId: 'x'.repeat(1025) }],
    ['media kind is invalid', { mediaKind: 'video' as never }],
    ['media encryption nonce is invalid', { encryptionNonceHex: 'b'.repeat(46) }],
    ['media hash is invalid', { ciphertextSha256: 'g'.repeat(64) }],
    ['media byte length is invalid', { ciphertextByteLength: 100 }],
    ['identity collision: a', { plaintextSha256: '0'.repeat(64) }],
    ['identity collision: b', { mediaId: 'b' }],
  ])('is refused with "%s"', async (message, changes) => {
    const { store } = await openTestStore();
    await store.enqueueMediaManifest(photo('a'));
    await expect(store.enqueueMediaManifest(photo('a', changes))).rejects.toThrow(message);
  });

  test("is done by its owner's receipt for these very bytes", async () => {
    const { store } = await openTestStore();
    await store.enqueueMediaManifest(photo('a'));
    expect(await store.hasReadyMediaManifests(ME)).toBe(true);
    await store.claimMediaManifests({ scope: ME, owner: 'uploader', now: NOW });
    // The claim holds the row until NOW + 300,000, so at NOW nothing is ready.
    expect(await store.hasReadyMediaManifests(ME, NOW)).toBe(false);
    const apply = (sha256: string, scope = ME) => {
      const receipt = { receiptId: 'r', mediaId: 'a', messageId: 'm', status: 'duplicate', acceptedAt: NOW } as const;
      return store.applyMediaReceipt({ scope, mediaId: 'a', owner: 'uploader', receipt: { ...receipt, sha256 } });
    };

    // A receipt must name the plaintext hash. A refused one leaves the lease in place, so the same
    // owner can still succeed below.
    await expect(apply(SEALED_PHOTO.ciphertextSha256)).rejects.toThrow('media receipt hash mismatch');
    await expect(apply(SEALED_PHOTO.plaintextSha256, COLLEAGUE)).rejects.toThrow('media manifest not found: a');
    await apply(SEALED_PHOTO.plaintextSha256.toUpperCase());
    expect(await store.listMediaManifests(ME)).toMatchObject([
      { state: 'done', serverMessageId: 'm', serverReceiptStatus: 'duplicate' },
    ]);
  });
});

describe('a cache entry', () => {
  const entry = { ...ME, ...SEALED_PHOTO, messageId: 'm', cachedAt: NOW, lastAccessedAt: NOW };

  test('is kept once, for the sign-in that downloaded it', async () => {
    const { store } = await openTestStore();
    await store.putConversationMediaCache(entry);
    expect(await store.putConversationMediaCache({ ...entry, ...SEALED_AGAIN })).toEqual(entry);
    expect(await store.getHealth()).toMatchObject({ cachedConversationMedia: 1, cachedConversationMediaBytes: 116 });
    // Reading and deleting look for the message under its sign-in and find nothing; storing looks
    // for the message alone, so it meets the foreign entry and collides.
    for (const other of [ME_AGAIN, COLLEAGUE].map((scope) => ({ ...entry, ...scope }))) {
      expect(await store.getConversationMediaCache(other)).toBeNull();
      expect(await store.deleteConversationMediaCache(other)).toBe(false);
      await expect(store.putConversationMediaCache(other)).rejects.toThrow('cache identity collision');
    }
  });

  test('is not touched into the past, nor deleted for the sake of another file', async () => {
    const { store } = await openTestStore();
    await store.putConversationMediaCache(entry);
    expect(await store.touchConversationMediaCache(entry, NOW + 1)).toBe(true);
    // NOW - 1 lies before cachedAt, so the access time written above stays.
    expect(await store.touchConversationMediaCache(entry, NOW - 1)).toBe(false);
    expect(await store.deleteConversationMediaCache(entry, SEALED_AGAIN.encryptedFileUri)).toBe(false);
    expect(await store.getConversationMediaCache(entry)).toMatchObject({ lastAccessedAt: NOW + 1 });
    expect(await store.deleteConversationMediaCache(entry, entry.encryptedFileUri)).toBe(true);
    expect(await store.getConversationMediaCache(entry)).toBeNull();
  });
});
