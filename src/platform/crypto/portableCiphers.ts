/*
 * Derives keys and encrypts or decrypts bytes without native code, keeping no state between calls.
 */
import { gcm } from '@noble/ciphers/aes.js';
import { pbkdf2Async } from '@noble/hashes/pbkdf2.js';
import { sha256 } from '@noble/hashes/sha2.js';
import type { CryptoPort } from './crypto.types';

/** In plain JavaScript, for engines that bring none of their own. */
export const portableCiphers: Pick<CryptoPort, 'pbkdf2Sha256' | 'encryptAesGcm' | 'decryptAesGcm'> = {
  pbkdf2Sha256: ({ password, salt, iterations, length }) =>
    pbkdf2Async(sha256, password, salt, { c: iterations, dkLen: length }),
  // The 16-byte tag ends the answer: 20 plain bytes give 36.
  encryptAesGcm: async (plain, { key, nonce, additionalData }) => gcm(key, nonce, additionalData).encrypt(plain),
  // A tag that does not match throws; `async` turns that into the rejection `openAesGcm` catches.
  decryptAesGcm: async (sealed, { key, nonce, additionalData }) => gcm(key, nonce, additionalData).decrypt(sealed),
};
