export interface CryptoPort {
  randomBytes(length: number): Uint8Array;
  randomUuid(): string;
  /** Between 0 (included) and 1 (excluded). */
  random(): number;
  /** 64 lower-case hex digits; text counts as UTF-8. */
  sha256(value: string | Uint8Array): Promise<string>;
}
