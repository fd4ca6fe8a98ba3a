/*
 * Opens a recording or photo from a sealed copy on the phone or, if there is none, downloads it
 * under a grant. A damaged copy is dropped and downloaded anew. A download is checked against its
 * grant, then sealed and entered as a row if there is room, and shown either way. The row decides
 * which sealed file counts: a seal that ends up in no row is discarded.
 */
import { files } from '#platform/files';
import {
  type ConversationMediaCacheEntry,
  type ConversationMediaCacheIdentity,
  type MediaKind,
  type MobileAgentScope,
  type MobileAgentV1Store,
  mobileAgentV1Store,
} from '@/database/mobileAgentV1';
import { errorText } from '@/utils/errorText';
import { officeTime } from '@/utils/time';
import { type FreeSpace, hasRoomFor, MAX_MEDIA_BYTES } from './limits';
import { discard, openRow, sealedFields } from './sealedRows';
import { INTEGRITY_FAILURES, MobileAgentMediaVault, SHA256_HEX } from './vault';

export interface ConversationMediaPlaybackGrant {
  url: string;
  mediaKind: MediaKind;
  mimeType: string;
  expiresAt: number;
  sha256: string;
  byteLength: number;
}

export interface ConversationMediaContent {
  source: 'cache' | 'download';
  bytes: Uint8Array;
  mimeType: string;
}

interface MediaCacheOptions {
  store?: MobileAgentV1Store;
  vault?: MobileAgentMediaVault;
  /** Without it, only what the phone holds can be opened. */
  remote?: {
    getGrant(wanted: { messageId: string; mediaKind: MediaKind }): Promise<ConversationMediaPlaybackGrant>;
    download(grant: ConversationMediaPlaybackGrant): Promise<Uint8Array>;
  };
  availableDiskSpace?: FreeSpace;
}

const IDENTITY_COLLISION = 'conversation media cache identity collision';
const WRONG_HASH = 'conversation media download hash integrity failed';

/**
 * Sealing and opening must build the same id, so it rests on the identity alone. Message `m` in
 * session generation 3 gives `download:m:session:3`.
 */
const mediaIdOf = ({ messageId, sessionGeneration }: ConversationMediaCacheIdentity) =>
  `download:${messageId}:session:${sessionGeneration}`;

/**
 * Checked before the download, so a file above the limit of its kind is never fetched. The hash
 * may come in either case, and a grant that expires exactly now is refused.
 */
function isSound(grant: ConversationMediaPlaybackGrant, mediaKind: MediaKind, now: number): boolean {
  const { url, mimeType, sha256, byteLength, expiresAt } = grant;
  return (
    grant.mediaKind === mediaKind &&
    url.startsWith('https://') &&
    mimeType.trim() !== '' &&
    SHA256_HEX.test(sha256.toLowerCase()) &&
    Number.isSafeInteger(byteLength) &&
    byteLength >= 1 &&
    byteLength <= MAX_MEDIA_BYTES[mediaKind] &&
    Number.isFinite(expiresAt) &&
    expiresAt > now
  );
}

/** The recordings and photos of conversations: downloaded once, checked, and kept sealed for days without a network. */
export class MobileAgentConversationMediaCache {
  private readonly store: MobileAgentV1Store;
  private readonly vault: MobileAgentMediaVault;

  constructor(private readonly options: MediaCacheOptions = {}) {
    this.store = options.store ?? mobileAgentV1Store;
    this.vault = options.vault ?? new MobileAgentMediaVault();
  }

  async open(request: {
    scope: MobileAgentScope;
    messageId: string;
    mediaKind: MediaKind;
  }): Promise<ConversationMediaContent> {
    const { companyId, workerId, deviceId, sessionGeneration } = request.scope;
    const identity = { companyId, workerId, deviceId, sessionGeneration, messageId: request.messageId };
    const entry = await this.store.getConversationMediaCache(identity);
    if (!entry) return this.download(identity, request.mediaKind);
    // The identity does not hold the kind, so a row for the same message may be of another kind.
    // It is refused, not shown as the wrong thing.
    if (entry.mediaKind !== request.mediaKind) throw new Error(IDENTITY_COLLISION);
    return this.openCached(identity, entry);
  }

  private async openCached(
    identity: ConversationMediaCacheIdentity,
    entry: ConversationMediaCacheEntry,
  ): Promise<ConversationMediaContent> {
    const { store, vault } = this;
    try {
      const bytes = await openRow(vault, mediaIdOf(identity), entry);
      // The bytes are already open, so a failed touch must not keep them from the caller.
      await store.touchConversationMediaCache(identity).catch(() => undefined);
      return { source: 'cache', bytes, mimeType: entry.mimeType };
    } catch (error) {
      const isDamaged = Object.values(INTEGRITY_FAILURES).includes(errorText(error));
      // Only the vault's integrity messages count as damage; after any other error the row and its
      // file stay. The delete names the file that was read, and if it removes nothing the error
      // goes up and the file is left alone.
      if (!isDamaged || !(await store.deleteConversationMediaCache(identity, entry.encryptedFileUri))) throw error;
      // The row goes first, so no row is left pointing to a discarded file. Without a remote the
      // damage is still cleared, and the error then reaches the caller.
      await discard(vault, entry.encryptedFileUri);
      if (!this.options.remote) throw error;
      return this.download(identity, entry.mediaKind);
    }
  }

  private async download(
    identity: ConversationMediaCacheIdentity,
    mediaKind: MediaKind,
  ): Promise<ConversationMediaContent> {
    const { remote, availableDiskSpace = () => files.availableBytes() } = this.options;
    if (!remote) throw new Error('conversation media is unavailable offline');
    // Taken before the grant is requested, so a slow download does not make the copy look younger.
    const cachedAt = officeTime.now();
    const grant = await remote.getGrant({ messageId: identity.messageId, mediaKind });
    // The clock is read again, because the grant may have run out while it was on its way.
    if (!isSound(grant, mediaKind, officeTime.now()))
      throw new Error('conversation media playback grant integrity failed');
    const bytes = await remote.download(grant);
    if (bytes.length !== grant.byteLength) throw new Error('conversation media download size integrity failed');

    // With room, `keep` compares the hash as it seals; without room, the bytes are hashed here.
    // Either way wrong bytes throw before the return.
    if (await hasRoomFor(bytes.length, availableDiskSpace)) await this.keep(identity, grant, bytes, cachedAt);
    else if ((await this.vault.hashBytes(bytes)) !== grant.sha256.toLowerCase()) throw new Error(WRONG_HASH);
    return { source: 'download', bytes, mimeType: grant.mimeType };
  }

  /** The seal's hash is the one that is held against the grant: the bytes are hashed once. */
  private async keep(
    identity: ConversationMediaCacheIdentity,
    { mediaKind, mimeType, sha256 }: ConversationMediaPlaybackGrant,
    bytes: Uint8Array,
    cachedAt: number,
  ): Promise<void> {
    const { store, vault } = this;
    const sealed = await vault.sealBytes({ ...identity, mediaId: mediaIdOf(identity), mimeType, bytes });
    // Stays false until the stored row is known to name this seal. A wrong hash, a failed write or
    // a row that names another file all leave it false, and the seal is then discarded.
    let isInRow = false;
    try {
      if (sealed.plaintextSha256 !== sha256.toLowerCase()) throw new Error(WRONG_HASH);
      const entry = { ...identity, ...sealedFields(sealed), mediaKind, mimeType, cachedAt, lastAccessedAt: cachedAt };
      isInRow = (await store.putConversationMediaCache(entry)).encryptedFileUri === sealed.encryptedFileUri;
    } catch (error) {
      // The message's row is that of an earlier sign-in. The bytes are good; they only cannot be kept.
      if (!errorText(error).includes(IDENTITY_COLLISION)) throw error;
    } finally {
      if (!isInRow) await discard(vault, sealed.encryptedFileUri);
    }
  }
}
