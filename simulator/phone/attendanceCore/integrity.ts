/*
 * Links payloads into a chain by hashing each with its sequence number and the hash before it,
 * then signing that hash with the device key. The chain's end sits in one journal cell, which
 * `extend` reads and then moves on.
 */
import { createHash } from 'node:crypto';
import type { DeviceKey } from './deviceKey';
import type { Cell, Journal } from './journal';

interface ChainEnd {
  sequence: number;
  hash: string | null;
}

const endOf = (journal: Journal) => journal.cell<ChainEnd>('integrityChain', { sequence: 0, hash: null });

/**
 * The first link takes number 1, so 0 means that nothing has been chained yet.
 */
export const isChainStarted = (journal: Journal): boolean => endOf(journal).get().sequence > 0;

/** Ties every transition to the one before it, so that a changed or missing one shows. */
export class IntegrityChain {
  private readonly end: Cell<ChainEnd>;

  constructor(
    journal: Journal,
    private readonly key: DeviceKey,
  ) {
    this.end = endOf(journal);
  }

  /** The proof that travels with the payload. */
  extend(payload: Record<string, unknown>): Record<string, unknown> {
    const { sequence, hash: previous } = this.end.get();
    // The first link hashes `[1, null, payload]`, the second `[2, firstHash, payload]`. Key order
    // in the payload changes the hash.
    const hash = createHash('sha256')
      .update(JSON.stringify([sequence + 1, previous, payload]))
      .digest('hex');
    // Without this, the next call would reuse the same number and predecessor.
    this.end.set({ sequence: sequence + 1, hash });
    return {
      integrityChainVersion: 'attendance_chain_v1',
      integritySequence: sequence + 1,
      ...(previous ? { previousChainHash: previous } : {}),
      integrityChainHash: hash,
      integrityStateStatus: 'ready',
      integritySignatureStatus: 'signed',
      integrityKeySecurityLevel: 'software',
      integritySigningKeyId: this.key.keyId,
      integrityPublicKey: this.key.publicKey,
      integritySignature: this.key.sign(hash),
      integritySignatureEncoding: 'base64',
      integritySignatureAlgorithm: 'SHA256withECDSA',
    };
  }
}
