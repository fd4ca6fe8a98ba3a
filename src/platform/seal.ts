import { bytesToHex, bytesToUtf8, concatBytes, hexToBytes, utf8ToBytes } from '@noble/ciphers/utils.js';
import { crypto } from '#platform/crypto';
import { secureStore } from '#platform/secureStore';
import { lastingSecret } from '@/utils/lastingSecret';
import { openAesGcm } from './crypto/openAesGcm';

/** Says in the key-value store that something was sealed, should the phone's keystore not find the key at once. */
export const HAS_SEALED = '@sealed_texts_v1';

const SEALED = 'sealed: ';
const NONCE_LENGTH = 12;
const KEY_LENGTH = 32;

const secret = lastingSecret(secureStore, 'sealed_texts_key_v1');
let found: Uint8Array | null = null;
let making: Promise<Uint8Array> | null = null;

/** `isNeeded`: whether something is sealed, should the phone's keystore not find the key at once. */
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

/** Rejects while the keystore does not answer. */
export async function sealBytes(plain: Uint8Array, hasSealed: () => Promise<boolean>): Promise<Uint8Array> {
  making ??= findKey(hasSealed)
    .then((key) => key ?? makeKey())
    .finally(() => {
      making = null;
    });
  const nonce = crypto.randomBytes(NONCE_LENGTH);
  return concatBytes(nonce, await crypto.encryptAesGcm(plain, { key: await making, nonce }));
}

/** Undefined for what is damaged, or has lost its key for good. */
export async function openBytes(sealed: Uint8Array): Promise<Uint8Array | undefined> {
  const key = (await findKey(async () => true)) ?? new Uint8Array(KEY_LENGTH);
  return openAesGcm(sealed.slice(NONCE_LENGTH), { key, nonce: sealed.slice(0, NONCE_LENGTH) });
}

/** A look at its beginning is enough to tell it from what a person wrote. */
export const isSealed = (text: string | null): text is string => /^sealed: [0-9a-f]{56}/.test(text ?? '');

/** Rejects while the keystore does not answer. */
export const sealText = async (text: string, hasSealed: () => Promise<boolean>): Promise<string> =>
  SEALED + bytesToHex(await sealBytes(utf8ToBytes(text), hasSealed));

/** A text that was never sealed is answered as it is, and so is one that nobody can ever open: it is a damaged text. */
export async function openText(text: string): Promise<string> {
  if (!isSealed(text)) return text;
  const plain = await openBytes(hexToBytes(text.slice(SEALED.length)));
  return plain ? bytesToUtf8(plain) : text;
}
