/*
 * Makes, stores and reads back the key of one profile's database. Reading and creating go through
 * the same secret, built from the profile's alias and service, so a key that one writes is the key
 * that the other looks for.
 */
import type { CryptoPort } from '#platform/crypto';
import type { SecureStore } from '#platform/secureStore';
import { lastingSecret } from '@/utils/lastingSecret';
import { MobileAgentV1EncryptionError } from './errors';
import type { EncryptedDatabaseProfile } from './profile';

const KEY_BYTES = 32;

/**
 * Exactly 64 lowercase hex digits, two for each of the 32 bytes; upper case is refused, not
 * converted.
 */
export function isValidKey(key: string): boolean {
  return /^[0-9a-f]{64}$/.test(key);
}

const secretOf = (secureStore: SecureStore, { keyAlias, keychainService }: EncryptedDatabaseProfile) =>
  lastingSecret(secureStore, keyAlias, keychainService);

export function readStoredKey(
  secureStore: SecureStore,
  profile: EncryptedDatabaseProfile,
  isNeeded: () => Promise<boolean>,
): Promise<string | null> {
  return secretOf(secureStore, profile).read(isNeeded);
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
  // Two digits per byte, so 5 becomes 05. Without the padding such a key would come out shorter
  // than 64 digits and fail isValidKey at the next opening.
  const key = Array.from(bytes as Uint8Array, (byte) => byte.toString(16).padStart(2, '0')).join('');
  await secretOf(secureStore, profile).write(key);
  return key;
}
