import type { CryptoPort } from '#platform/crypto';
import type { SecureStore } from '#platform/secureStore';
import { MobileAgentV1EncryptionError } from './errors';
import type { EncryptedDatabaseProfile } from './profile';

const KEY_BYTES = 32;

export function isValidKey(key: string): boolean {
  return /^[0-9a-f]{64}$/.test(key);
}

export function readStoredKey(secureStore: SecureStore, profile: EncryptedDatabaseProfile): Promise<string | null> {
  return secureStore.getItem(profile.keyAlias, { service: profile.keychainService });
}

/** The key is stored before any file is written with it, so no file can outlive its key. */
export async function createStoredKey(
  secureStore: SecureStore,
  crypto: CryptoPort,
  profile: EncryptedDatabaseProfile,
): Promise<string> {
  const bytes: unknown = crypto.randomBytes(KEY_BYTES);
  if (!ArrayBuffer.isView(bytes) || bytes.byteLength !== KEY_BYTES) {
    throw new MobileAgentV1EncryptionError(
      'key_invalid',
      'Secure random key generation returned an invalid Mobile Agent key',
    );
  }
  const key = Array.from(bytes as Uint8Array, (byte) => byte.toString(16).padStart(2, '0')).join('');
  await secureStore.setItem(profile.keyAlias, key, { service: profile.keychainService });
  return key;
}
