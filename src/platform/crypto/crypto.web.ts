import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { CryptoPort } from './crypto.types';
import { portableCiphers } from './portableCiphers';

export type * from './crypto.types';

const randomBytes = (length: number) => globalThis.crypto.getRandomValues(new Uint8Array(length));

/** A browser offers its own digests, ciphers and ids only on trusted addresses. */
export const crypto: CryptoPort = {
  ...portableCiphers,
  randomBytes,
  randomUuid() {
    const bytes = randomBytes(16);
    bytes[6] = (bytes[6]! & 0x0f) | 0x40;
    bytes[8] = (bytes[8]! & 0x3f) | 0x80;
    return bytesToHex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
  },
  random: () => Math.random(),
  async sha256(value) {
    return bytesToHex(sha256(typeof value === 'string' ? utf8ToBytes(value) : value));
  },
};
