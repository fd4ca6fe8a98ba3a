import { requireOptionalNativeModule } from 'expo';
import {
  AESEncryptionKey,
  AESSealedData,
  aesDecryptAsync,
  aesEncryptAsync,
  CryptoDigestAlgorithm,
  digest,
  getRandomValues,
  randomUUID,
} from 'expo-crypto';
import { answeringModule } from '@/utils/answeringModule';
import type { CryptoPort, KeyDerivation } from './crypto.types';
import { portableCiphers } from './portableCiphers';

export type * from './crypto.types';

/** In `modules/key-derivation`. */
interface KeyDerivationModule {
  pbkdf2Sha256(password: string, salt: Uint8Array, iterations: number, length: number): Promise<Uint8Array>;
}

const bytesOf = (value: string | Uint8Array) =>
  typeof value === 'string' ? new TextEncoder().encode(value) : (value as Uint8Array<ArrayBuffer>);

/** In JavaScript one PIN takes seconds on a cheap phone. Android before 8 has nothing better. */
async function pbkdf2Sha256(input: KeyDerivation): Promise<Uint8Array> {
  const native = requireOptionalNativeModule<KeyDerivationModule>('KeyDerivation');
  if (!native) return portableCiphers.pbkdf2Sha256(input);
  const { password, salt, iterations, length } = input;
  return answeringModule(native, ['pbkdf2Sha256'])
    .pbkdf2Sha256(password, bytesOf(salt), iterations, length)
    .catch(() => portableCiphers.pbkdf2Sha256(input));
}

export const crypto: CryptoPort = {
  // The library's `getRandomBytes` falls back on Math.random in a debug build.
  randomBytes: (length) => getRandomValues(new Uint8Array(length)),
  randomUuid: randomUUID,
  random: () => Math.random(),
  async sha256(value) {
    const hash = new Uint8Array(await digest(CryptoDigestAlgorithm.SHA256, bytesOf(value)));
    return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('');
  },
  pbkdf2Sha256,
  async encryptAesGcm(plain, { key, nonce, additionalData }) {
    const options = { nonce: { bytes: nonce }, additionalData };
    const sealed = await aesEncryptAsync(plain, await AESEncryptionKey.import(key), options);
    return sealed.ciphertext({ includeTag: true, encoding: 'bytes' });
  },
  async decryptAesGcm(sealed, { key, nonce, additionalData }) {
    const data = AESSealedData.fromParts(nonce, sealed);
    const answer = await aesDecryptAsync(data, await AESEncryptionKey.import(key), { additionalData });
    // Android's cipher may ask for more room than it fills, and the library answers all of it.
    return answer.slice(0, sealed.length - data.tagSize);
  },
};
