import { xchacha20poly1305 } from '@noble/ciphers/chacha.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/ciphers/utils.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import type { AesGcmParameters } from '#platform/crypto';
import {
  EARLIER_MEDIA_ENCRYPTION_ALGORITHM,
  MOBILE_AGENT_MEDIA_ENCRYPTION_ALGORITHM,
  type SealedMediaFields,
} from '@/database/mobileAgentV1';
import { attempt } from '@/utils/attempt';
import { type MediaVaultDependencies, vaultOfThisPhone } from './vaultStorage';

/** A sealed file opens only for the identity that it was sealed with. */
export interface MediaIdentity {
  mediaId: string;
  companyId: string;
  workerId: string;
  mimeType: string;
}

/** The vault keeps no index: whoever seals stores this, and hands it back to open the file. */
export interface SealedMedia {
  encryptedFileUri: string;
  algorithm: SealedMediaFields['encryptionAlgorithm'];
  nonceHex: string;
  plaintextSha256: string;
  plaintextByteLength: number;
  ciphertextSha256: string;
  ciphertextByteLength: number;
}

/** What opening says of a file that is damaged, or somebody else's. */
export const INTEGRITY_FAILURES = {
  ciphertext: 'media ciphertext integrity failed',
  authentication: 'media ciphertext authentication integrity failed',
  plaintext: 'media plaintext integrity failed',
};

export const EMPTY_SOURCE = 'media source is empty';

export const SHA256_HEX = /^[0-9a-f]{64}$/;

const KEY_NAME = 'kestrane.mobile_agent_media_key.v1';
const KEY_BYTES = 32;
const KEY_HEX = /^[0-9a-f]{64}$/;
const NONCE_BYTES = 24;
const NONCE_HEX = /^[0-9a-f]{48}$/;
const SALT_BYTES = 12;
const MAX_IDENTITY_LENGTH = 220;

/** Two first seals must not make a key each: the files of one of them could never be opened. */
const creatingKey = new WeakMap<MediaVaultDependencies, Promise<Uint8Array>>();

function checkIdentity(identity: MediaIdentity): void {
  for (const name of ['mediaId', 'companyId', 'workerId', 'mimeType'] as const) {
    const value: unknown = identity[name];
    if (typeof value !== 'string' || !value.trim() || value.length > MAX_IDENTITY_LENGTH) {
      throw new Error(`media ${name} is invalid`);
    }
  }
}

function associatedData({ mediaId, companyId, workerId, mimeType }: MediaIdentity, plaintextSha256: string) {
  const bound = { version: 1, mediaId, companyId, workerId, mimeType: mimeType.toLowerCase(), plaintextSha256 };
  return utf8ToBytes(JSON.stringify(bound));
}

/** Each file has a key of its own, so that no two share a nonce, however many there are. */
function aesParameters(key: Uint8Array, nonce: Uint8Array, additionalData: Uint8Array): AesGcmParameters {
  const purpose = utf8ToBytes(MOBILE_AGENT_MEDIA_ENCRYPTION_ALGORITHM);
  const fileKey = hkdf(sha256, key, nonce.subarray(0, SALT_BYTES), purpose, KEY_BYTES);
  return { key: fileKey, nonce: nonce.slice(SALT_BYTES), additionalData };
}

/**
 * Keeps recordings, photos and documents encrypted on the phone, with the phone's own cipher: in JavaScript a large photo
 * holds up the screen for seconds. Callers tell its failures apart by their words.
 */
export class MobileAgentMediaVault {
  constructor(private readonly port: MediaVaultDependencies = vaultOfThisPhone) {}

  async hashBytes(bytes: Uint8Array): Promise<string> {
    if (bytes.length === 0) throw new Error(EMPTY_SOURCE);
    return this.digest(bytes, 'media plaintext hash is invalid');
  }

  /** Leaves the source in place. */
  async seal({ sourceUri, ...identity }: MediaIdentity & { sourceUri: string }): Promise<SealedMedia> {
    checkIdentity(identity);
    return this.sealBytes({ ...identity, bytes: await this.port.readBytes(sourceUri) });
  }

  async sealBytes({ bytes, ...identity }: MediaIdentity & { bytes: Uint8Array }): Promise<SealedMedia> {
    checkIdentity(identity);
    const plaintextSha256 = await this.hashBytes(bytes);
    const key = await this.key({ mayCreate: true });
    const nonce = this.port.randomBytes(NONCE_BYTES);
    if (nonce.length !== NONCE_BYTES) throw new Error('media encryption nonce generation failed');
    const parameters = aesParameters(key, nonce, associatedData(identity, plaintextSha256));
    const ciphertext = await this.port.encryptAesGcm(bytes, parameters);
    const ciphertextSha256 = await this.digest(ciphertext, 'media ciphertext hash is invalid');
    return {
      encryptedFileUri: await this.port.writeEncryptedAtomically(ciphertextSha256, ciphertext),
      algorithm: MOBILE_AGENT_MEDIA_ENCRYPTION_ALGORITHM,
      nonceHex: bytesToHex(nonce),
      plaintextSha256,
      plaintextByteLength: bytes.length,
      ciphertextSha256,
      ciphertextByteLength: ciphertext.length,
    };
  }

  async open(sealed: MediaIdentity & SealedMedia): Promise<Uint8Array> {
    checkIdentity(sealed);
    const { algorithm, nonceHex, plaintextSha256 } = sealed;
    if (algorithm !== MOBILE_AGENT_MEDIA_ENCRYPTION_ALGORITHM && algorithm !== EARLIER_MEDIA_ENCRYPTION_ALGORITHM) {
      throw new Error('media encryption algorithm is unsupported');
    }
    if (!NONCE_HEX.test(nonceHex) || !SHA256_HEX.test(plaintextSha256)) {
      throw new Error('media encrypted metadata is invalid');
    }
    const ciphertext = await this.port.readBytes(sealed.encryptedFileUri);
    if (!(await this.matches(ciphertext, sealed.ciphertextByteLength, sealed.ciphertextSha256))) {
      throw new Error(INTEGRITY_FAILURES.ciphertext);
    }
    const key = await this.key({ mayCreate: false });
    const [nonce, data] = [hexToBytes(nonceHex), associatedData(sealed, plaintextSha256)];
    const plaintext =
      algorithm === EARLIER_MEDIA_ENCRYPTION_ALGORITHM
        ? attempt(() => xchacha20poly1305(key, nonce, data).decrypt(ciphertext))
        : await this.port.openAesGcm(ciphertext, aesParameters(key, nonce, data));
    if (!plaintext) throw new Error(INTEGRITY_FAILURES.authentication);
    if (!(await this.matches(plaintext, sealed.plaintextByteLength, plaintextSha256))) {
      throw new Error(INTEGRITY_FAILURES.plaintext);
    }
    return plaintext;
  }

  /** Any file, sealed or not. A missing one is no error. */
  remove(uri: string): Promise<void> {
    return this.port.deleteFile(uri);
  }

  private async digest(bytes: Uint8Array, complaint: string): Promise<string> {
    const hash = (await this.port.sha256(bytes)).toLowerCase();
    if (!SHA256_HEX.test(hash)) throw new Error(complaint);
    return hash;
  }

  private async matches(bytes: Uint8Array, length: number, hash: string): Promise<boolean> {
    return bytes.length === length && (await this.port.sha256(bytes)).toLowerCase() === hash.toLowerCase();
  }

  private key({ mayCreate }: { mayCreate: boolean }): Promise<Uint8Array> {
    const underWay = creatingKey.get(this.port);
    if (underWay) return underWay;
    if (!mayCreate) return this.readOrCreateKey(false);
    const creating = this.readOrCreateKey(true).finally(() => creatingKey.delete(this.port));
    creatingKey.set(this.port, creating);
    return creating;
  }

  /** A key that cannot be read, or is damaged, is never replaced: every sealed file would be lost with it. */
  private async readOrCreateKey(mayCreate: boolean): Promise<Uint8Array> {
    const stored = (await this.port.getSecret(KEY_NAME))?.trim().toLowerCase();
    if (stored) {
      if (!KEY_HEX.test(stored)) throw new Error('media encryption key is invalid');
      return hexToBytes(stored);
    }
    if (!mayCreate) throw new Error('media encryption key is unavailable');
    const key = this.port.randomBytes(KEY_BYTES);
    if (key.length !== KEY_BYTES) throw new Error('media encryption key generation failed');
    await this.port.setSecret(KEY_NAME, bytesToHex(key));
    return key;
  }
}
