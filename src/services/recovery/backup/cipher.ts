/*
 * Encrypts a captured payload under a key derived from a passphrase, and turns an envelope back
 * into a checked payload. Encryption returns the envelope apart from the sealed bytes, so that the
 * file writer can append their hex in pieces. Decryption first matches algorithm and version, then
 * picks the current or the legacy routine, and hands the resulting text to parsePayload.
 */
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { crypto } from '#platform/crypto';
import { attempt } from '@/utils/attempt';
import { demand } from '../formats';
import type { CapturedPayload } from './capture';
import { type LocalBackupPayload, parsePayload } from './payload';

const ALGORITHM = 'aes-256-gcm-v1';
/**
 * Written into each new envelope and read back from there; it is also the fallback for an envelope
 * without a usable count, so changing it would make such files unreadable.
 */
const ITERATIONS = 210_000;
/**
 * Checked on decryption too: raising it would shut out files made with a shorter passphrase.
 */
const SHORTEST_PASSPHRASE = 8;
const UNREADABLE = 'Parola este gresita sau fisierul de backup este corupt.';

/**
 * The legacy values feed the key derivation of existing files, which could not be opened if one of
 * them changed.
 */
const LEGACY_ALGORITHM = 'sha256-xor-v1';
const LEGACY_ROUNDS = 2048;
const LEGACY_LABEL = 'orvanta-local-recovery-backup';
const DIGEST_BYTES = 32;

export interface LocalBackupEnvelope {
  version: number;
  createdAt: number;
  algorithm: string;
  kdf?: string;
  iterations?: number;
  saltHex: string;
  nonceHex: string;
  cipherHex: string;
  /** Of the older format only. */
  rounds?: number;
  checksumHex?: string;
}

/**
 * Gives two characters a byte, so 4 bytes make 8; a failing random source throws rather than
 * yielding a weaker value.
 */
export function randomHex(byteCount: number): string {
  const bytes = attempt(() => crypto.randomBytes(byteCount));
  demand(bytes, 'Nu am putut genera random bytes criptografic sigure.');
  return bytesToHex(bytes);
}

/**
 * A missing field becomes the text "undefined", whose 9 characters fail the length check; text of
 * even length that is not hex fails with the general message.
 */
function readHex(hex: string): Uint8Array {
  demand(String(hex).length % 2 === 0, 'Invalid hex length');
  const bytes = attempt(() => hexToBytes(hex));
  demand(bytes, UNREADABLE);
  return bytes;
}

/**
 * Zero, negatives, NaN and numeric strings all give the fallback.
 */
const positiveOr = (fallback: number, value: unknown) => (typeof value === 'number' && value > 0 ? value : fallback);

const deriveKey = (password: string, salt: Uint8Array, iterations: number) =>
  crypto.pbkdf2Sha256({ password, salt, iterations, length: 32 });

/** A file's envelope but for its long last member, and that member's bytes. */
export interface SealedPayload {
  envelope: Omit<LocalBackupEnvelope, 'cipherHex'>;
  sealed: Uint8Array;
}

export async function encryptPayload(
  { createdAt, plain }: Pick<CapturedPayload, 'createdAt' | 'plain'>,
  passphrase: string,
): Promise<SealedPayload> {
  demand(passphrase.length >= SHORTEST_PASSPHRASE, 'Parola backup trebuie sa aiba minim 8 caractere.');
  // Both are drawn anew for each call, since GCM must not use one nonce twice under the same key.
  const [saltHex, nonceHex] = [randomHex(16), randomHex(12)];
  const key = await deriveKey(passphrase, readHex(saltHex), ITERATIONS);
  return {
    envelope: {
      version: 2,
      createdAt,
      algorithm: ALGORITHM,
      kdf: 'pbkdf2-sha256',
      iterations: ITERATIONS,
      saltHex,
      nonceHex,
    },
    sealed: await crypto.encryptAesGcm(plain, { key, nonce: readHex(nonceHex) }),
  };
}

export async function decryptEnvelope(envelope: LocalBackupEnvelope, passphrase: string): Promise<LocalBackupPayload> {
  demand(passphrase.length >= SHORTEST_PASSPHRASE, 'Parola backup invalida.');
  const { algorithm, version } = envelope;
  const isLegacy = algorithm === LEGACY_ALGORITHM;
  demand(isLegacy || algorithm === ALGORITHM, `Algoritm backup necunoscut: ${algorithm}`);
  demand(version === (isLegacy ? 1 : 2), `Versiune backup incompatibila: ${version}`);
  return parsePayload(await (isLegacy ? decryptLegacyEnvelope : decryptCurrentEnvelope)(envelope, passphrase));
}

async function decryptCurrentEnvelope(envelope: LocalBackupEnvelope, passphrase: string): Promise<string> {
  // Decoded outside the try, so that a wrong hex length keeps its own message.
  const [salt, nonce, sealed] = [readHex(envelope.saltHex), readHex(envelope.nonceHex), readHex(envelope.cipherHex)];
  try {
    const key = await deriveKey(passphrase, salt, positiveOr(ITERATIONS, envelope.iterations));
    return new TextDecoder().decode(await crypto.decryptAesGcm(sealed, { key, nonce }));
  } catch {
    throw new Error(UNREADABLE);
  }
}

/** Read, and never written: its keystream has no tag of its own, so a checksum tells a wrong passphrase. */
async function decryptLegacyEnvelope(envelope: LocalBackupEnvelope, passphrase: string): Promise<string> {
  const { saltHex, nonceHex, checksumHex } = envelope;
  demand(checksumHex, 'Backup legacy invalid: checksum lipsă.');
  let seed = `${passphrase}|${saltHex}|${LEGACY_LABEL}`;
  // The first round hashes the joined text, and each later one the hex digest of the round before.
  for (let round = 0; round < positiveOr(LEGACY_ROUNDS, envelope.rounds); round += 1) seed = await crypto.sha256(seed);

  const bytes = readHex(envelope.cipherHex);
  for (let start = 0; start < bytes.length; start += DIGEST_BYTES) {
    // The block number is part of the hashed text: 70 bytes use blocks 0, 1 and 2, the last for
    // only 6 bytes.
    const keystream = readHex(await crypto.sha256(`${seed}:${nonceHex}:${start / DIGEST_BYTES}`));
    const block = bytes.subarray(start, start + DIGEST_BYTES);
    // The block is a view into bytes, so this decrypts in place.
    block.set(block.map((byte, index) => byte ^ keystream[index]!));
  }
  const text = new TextDecoder().decode(bytes);
  // Decoding replaces malformed bytes instead of throwing, so a wrong passphrase gets as far as
  // this comparison and fails here.
  demand((await crypto.sha256(text)) === checksumHex, UNREADABLE);
  return text;
}
