import { createHash, randomBytes, randomUUID } from 'node:crypto';
import type { CryptoPort } from './crypto.types';

export type * from './crypto.types';

export const crypto: CryptoPort = {
  randomBytes: (length) => new Uint8Array(randomBytes(length)),
  randomUuid: () => randomUUID(),
  random: () => Math.random(),
  async sha256(value) {
    return createHash('sha256').update(value).digest('hex');
  },
};
