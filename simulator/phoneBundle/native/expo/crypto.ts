/*
 * Does the phone's cryptography with Node's own: random bytes, digests, AES-GCM and key
 * derivation. Encrypting puts text and tag into one run of bytes beside the nonce, and decrypting
 * takes them apart again by the tag's fixed length. Results of Node's that are buffers are copied
 * into plain arrays before the application gets them.
 */
import { createCipheriv, createDecipheriv, createHash, pbkdf2, randomFillSync, randomUUID } from 'node:crypto';
import { promisify } from 'node:util';
import { empty, type Modules } from '../parts';
import { codedError } from './objects';

/** Text is base64. */
type Binary = Uint8Array | string;
interface Options {
  nonce: Binary;
  additionalData?: Binary;
}

const TAG_BYTES = 16;
/**
 * This always copies, so bytes that the caller changes later do not reach a key operation or
 * sealed data already made.
 */
const bytesOf = (given: Binary) => new Uint8Array(typeof given === 'string' ? Buffer.from(given, 'base64') : given);

class EncryptionKey {
  private constructor(readonly bytes: Uint8Array) {}

  static async import(bytes: Uint8Array) {
    return new EncryptionKey(bytes);
  }

  get algorithm() {
    // The key's length chooses the cipher: 32 bytes give `aes-256-gcm`, 16 give `aes-128-gcm`. The
    // cast is for the type checker alone and changes nothing at run time.
    return `aes-${this.bytes.length * 8}-gcm` as 'aes-256-gcm';
  }
}

/** The tag follows the text. */
class SealedData {
  private constructor(
    readonly nonce: Uint8Array,
    readonly sealed: Uint8Array,
  ) {}

  static fromParts(nonce: Binary, sealed: Binary) {
    return new SealedData(bytesOf(nonce), bytesOf(sealed));
  }

  get tagSize() {
    return TAG_BYTES;
  }

  async ciphertext() {
    return this.sealed;
  }
}

async function encryptAsync(plain: Binary, key: EncryptionKey, { nonce, additionalData }: Options) {
  const cipher = createCipheriv(key.algorithm, key.bytes, bytesOf(nonce));
  if (additionalData) cipher.setAAD(bytesOf(additionalData));
  // The order counts: the tag can be asked for only after `final`, and `decryptAsync` looks for it
  // in the last 16 bytes.
  const parts = Buffer.concat([cipher.update(bytesOf(plain)), cipher.final(), cipher.getAuthTag()]);
  return SealedData.fromParts(nonce, new Uint8Array(parts));
}

async function decryptAsync(
  { nonce, sealed }: SealedData,
  key: EncryptionKey,
  { additionalData }: Partial<Options> = {},
) {
  try {
    const cipher = createDecipheriv(key.algorithm, key.bytes, nonce);
    if (additionalData) cipher.setAAD(bytesOf(additionalData));
    // The tag must be set before `final`, which compares it and throws if key, nonce, additional
    // data or text differ.
    cipher.setAuthTag(sealed.subarray(-TAG_BYTES));
    const plain = Buffer.concat([cipher.update(sealed.subarray(0, -TAG_BYTES)), cipher.final()]);
    // The library answers the whole of the room that Android's cipher has asked for, which is the sealed text's.
    const room = new Uint8Array(sealed.length);
    // Five bytes of text are sealed as 21, so 21 come back: the text and then sixteen zeros.
    room.set(plain);
    return room;
  } catch (error) {
    throw codedError('ERR_DECRYPTION_FAILED', (error as Error).message);
  }
}

export const cryptoModules = (): Modules => ({
  ExpoCrypto: {
    ...empty('digestAsync'),
    getRandomValues: (bytes: Uint8Array) => void randomFillSync(bytes),
    randomUUID: () => randomUUID(),
    // Node gets the name without its first hyphen, `SHA-256` as `SHA256`. `into` must have room
    // for the whole digest, or `set` throws.
    digest: (algorithm: string, into: Uint8Array, data: Uint8Array) =>
      into.set(createHash(algorithm.replace('-', '')).update(data).digest()),
  },
  ExpoCryptoAES: { EncryptionKey, SealedData, encryptAsync, decryptAsync },
  KeyDerivation: {
    async pbkdf2Sha256(password: string, salt: Uint8Array, iterations: number, length: number) {
      // Node would derive a key from an empty password without complaint, so the refusal has to be
      // made here.
      if (!password) throw codedError('ERR_UNEXPECTED', 'password empty');
      return new Uint8Array(await promisify(pbkdf2)(password, salt, iterations, length, 'sha256'));
    },
  },
});
