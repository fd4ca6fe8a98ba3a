import { createCipheriv, createDecipheriv, createHash, pbkdf2, randomBytes, randomUUID } from 'node:crypto';
import { promisify } from 'node:util';
import type { CryptoPort } from './crypto.types';

export type * from './crypto.types';

const TAG_BYTES = 16;

export const crypto: CryptoPort = {
  randomBytes: (length) => new Uint8Array(randomBytes(length)),
  randomUuid: () => randomUUID(),
  random: () => Math.random(),
  async sha256(value) {
    return createHash('sha256').update(value).digest('hex');
  },
  pbkdf2Sha256: async ({ password, salt, iterations, length }) =>
    new Uint8Array(await promisify(pbkdf2)(password, salt, iterations, length, 'sha256')),
  async encryptAesGcm(plain, { key, nonce, additionalData }) {
    const cipher = createCipheriv('aes-256-gcm', key, nonce);
    if (additionalData) cipher.setAAD(additionalData);
    const sealed = new Uint8Array(plain.length + TAG_BYTES);
    sealed.set(cipher.update(plain));
    // In this mode nothing is left for the end.
    cipher.final();
    sealed.set(cipher.getAuthTag(), plain.length);
    return sealed;
  },
  async decryptAesGcm(sealed, { key, nonce, additionalData }) {
    const cipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES });
    if (additionalData) cipher.setAAD(additionalData);
    cipher.setAuthTag(sealed.subarray(-TAG_BYTES));
    const { buffer, byteOffset, length } = cipher.update(sealed.subarray(0, -TAG_BYTES));
    cipher.final();
    return new Uint8Array(buffer, byteOffset, length);
  },
};
