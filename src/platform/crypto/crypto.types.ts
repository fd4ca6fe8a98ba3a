export interface AesGcmParameters {
  /** 32 bytes. */
  key: Uint8Array;
  /** 12 bytes, never used twice with one key. */
  nonce: Uint8Array;
  additionalData?: Uint8Array;
}

export interface KeyDerivation {
  password: string;
  salt: string | Uint8Array;
  iterations: number;
  length: number;
}

export interface CryptoPort {
  randomBytes(length: number): Uint8Array;
  randomUuid(): string;
  /** Between 0 (included) and 1 (excluded). */
  random(): number;
  /** 64 lower-case hex digits; text counts as UTF-8. */
  sha256(value: string | Uint8Array): Promise<string>;
  /** PBKDF2-HMAC-SHA-256; text counts as UTF-8. */
  pbkdf2Sha256(input: KeyDerivation): Promise<Uint8Array>;
  /** AES-256-GCM: the ciphertext, and behind it the tag of 16 bytes. */
  encryptAesGcm(plain: Uint8Array, parameters: AesGcmParameters): Promise<Uint8Array>;
  /** Rejects when anything is not as it was at the encryption. */
  decryptAesGcm(sealed: Uint8Array, parameters: AesGcmParameters): Promise<Uint8Array>;
}
