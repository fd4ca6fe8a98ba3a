/*
 * Checks the description of an encrypted media file and splits it into database columns.
 * assertSealedMedia throws at the first field that does not hold, with the noun in most messages.
 * The two column functions check nothing themselves, so a caller runs the assertion first; they
 * share no column, which lets a newly sealed file replace fileColumns while mediumColumns stays.
 */
import { demand } from '@/utils/importValues';
import { EARLIER_MEDIA_ENCRYPTION_ALGORITHM, MOBILE_AGENT_MEDIA_ENCRYPTION_ALGORITHM } from '../constants';
import type { SealedMediaFields } from '../types';
import { assertNonEmpty, isCount, isHex } from './checks';

const MAX_TEXT_CHARS = 1024;
const ALGORITHMS = [MOBILE_AGENT_MEDIA_ENCRYPTION_ALGORITHM, EARLIER_MEDIA_ENCRYPTION_ALGORITHM];

/**
 * The keys serve only as names in the messages, so pass each text under the name a reader should
 * see. A text of exactly 1024 characters passes.
 */
export function assertMediaTexts(texts: Record<string, string>): void {
  for (const [name, text] of Object.entries(texts)) {
    assertNonEmpty(text, name);
    demand(text.length <= MAX_TEXT_CHARS, `${name} exceeds the safety limit`);
  }
}

export function assertSealedMedia(media: SealedMediaFields, noun: 'media' | 'media cache'): void {
  const { plaintextByteLength: plain, ciphertextByteLength: sealed } = media;
  assertMediaTexts({ mimeType: media.mimeType, encryptedFileUri: media.encryptedFileUri });
  demand(media.mediaKind === 'voice' || media.mediaKind === 'photo', `${noun} kind is invalid`);
  demand(ALGORITHMS.includes(media.encryptionAlgorithm), `${noun} encryption algorithm is invalid`);
  // Two hex digits make a byte: 48 digits are a nonce of 24 bytes, and the 64 below are the 32
  // bytes of a SHA-256 hash.
  demand(isHex(media.encryptionNonceHex, 48), `${noun} encryption nonce is invalid`);
  demand(isHex(media.plaintextSha256, 64) && isHex(media.ciphertextSha256, 64), `${noun} hash is invalid`);
  // The sealed file must be strictly longer than its content: 100 bytes sealed as 100 are refused,
  // as 101 accepted. An empty medium is refused too.
  demand(isCount(plain) && isCount(sealed) && plain >= 1 && sealed > plain, `${noun} byte length is invalid`);
}

/** What makes it the same medium, however often it is sealed. */
export function mediumColumns(media: SealedMediaFields) {
  // The hash is put in lower case because the database compares text exactly; "AB" and "ab" would
  // otherwise be two media.
  return {
    media_kind: media.mediaKind,
    mime_type: media.mimeType,
    plaintext_sha256: media.plaintextSha256.toLowerCase(),
    plaintext_byte_length: media.plaintextByteLength,
  };
}

/** What differs with every sealing. */
export function fileColumns(media: SealedMediaFields) {
  return {
    encrypted_file_uri: media.encryptedFileUri,
    encryption_algorithm: media.encryptionAlgorithm,
    encryption_nonce_hex: media.encryptionNonceHex.toLowerCase(),
    ciphertext_sha256: media.ciphertextSha256.toLowerCase(),
    ciphertext_byte_length: media.ciphertextByteLength,
  };
}
