import { bytesToHex, bytesToUtf8, hexToBytes, utf8ToBytes } from '@noble/ciphers/utils.js';
import { crypto } from '#platform/crypto';
import { secureStore } from '#platform/secureStore';
import { lastingSecret } from '@/utils/lastingSecret';

const SEALED = 'sealed: ';
const NONCE_LENGTH = 12;
const KEY_LENGTH = 32;

const secret = lastingSecret(secureStore, 'sealed_texts_key_v1');
let found: Uint8Array | null = null;
let making: Promise<Uint8Array> | null = null;

/** `isNeeded`: whether there are sealed texts, should the phone's keystore not find their key at once. */
async function findKey(isNeeded: () => Promise<boolean>): Promise<Uint8Array | null> {
  const text = found ? null : await secret.read(isNeeded);
  found ??= text === null ? null : hexToBytes(text);
  return found;
}

async function makeKey(): Promise<Uint8Array> {
  const key = crypto.randomBytes(KEY_LENGTH);
  await secret.write(bytesToHex(key));
  found = key;
  return key;
}

/** A look at its beginning is enough to tell it from what a person wrote. */
export const isSealed = (text: string | null): text is string => /^sealed: [0-9a-f]{56}/.test(text ?? '');

/** Rejects while the keystore does not answer. */
export async function sealText(text: string, hasSealedTexts: () => Promise<boolean>): Promise<string> {
  making ??= findKey(hasSealedTexts)
    .then((key) => key ?? makeKey())
    .finally(() => {
      making = null;
    });
  const nonce = crypto.randomBytes(NONCE_LENGTH);
  const sealed = await crypto.encryptAesGcm(utf8ToBytes(text), { key: await making, nonce });
  return SEALED + bytesToHex(nonce) + bytesToHex(sealed);
}

/** A text that was never sealed is answered as it is. */
export async function openText(text: string): Promise<string> {
  if (!isSealed(text)) return text;
  const key = await findKey(async () => true);
  const bytes = hexToBytes(text.slice(SEALED.length));
  const parameters = { key: key ?? new Uint8Array(KEY_LENGTH), nonce: bytes.slice(0, NONCE_LENGTH) };
  const plain = await crypto.decryptAesGcm(bytes.slice(NONCE_LENGTH), parameters).catch(() => null);
  // Its key is lost for good: whoever reads it finds a damaged text, and deals with it as with any other.
  return plain ? bytesToUtf8(plain) : text;
}
