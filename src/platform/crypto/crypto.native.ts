import { CryptoDigestAlgorithm, digest, getRandomBytes, randomUUID } from 'expo-crypto';
import type { CryptoPort } from './crypto.types';

export type * from './crypto.types';

export const crypto: CryptoPort = {
  randomBytes: getRandomBytes,
  randomUuid: randomUUID,
  random: () => Math.random(),
  async sha256(value) {
    const bytes = typeof value === 'string' ? new TextEncoder().encode(value) : new Uint8Array(value);
    const hash = new Uint8Array(await digest(CryptoDigestAlgorithm.SHA256, bytes));
    return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('');
  },
};
