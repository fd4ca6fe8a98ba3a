import { dropUndefined, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

/** A text that is too long is left out: cut short it would prove nothing. */
const textUpTo = (maxLength: number) => (value: unknown) => {
  const text = trimmedOrNull(value);
  return text !== null && text.length <= maxLength ? text : undefined;
};

const PROOF_FIELDS = {
  integrityChainVersion: textUpTo(64),
  integritySequence: (value: unknown) =>
    Number.isSafeInteger(value) && (value as number) >= 1 ? (value as number) : undefined,
  previousChainHash: textUpTo(96),
  integrityChainHash: textUpTo(96),
  integrityStateStatus: textUpTo(64),
  integritySignatureStatus: textUpTo(32),
  integrityKeySecurityLevel: textUpTo(32),
  integritySigningKeyId: textUpTo(128),
  integrityPublicKey: textUpTo(1024),
  integritySignature: textUpTo(256),
  integritySignatureEncoding: textUpTo(32),
  integritySignatureAlgorithm: textUpTo(64),
  integritySignatureErrorCode: textUpTo(64),
};

type ProofFields = typeof PROOF_FIELDS;

/** The native core's tamper evidence for one transition. The phone only carries it: the backend judges it. */
export type NativeIntegrityProof = {
  [Field in keyof ProofFields]?: NonNullable<ReturnType<ProofFields[Field]>>;
};

export function readIntegrityProof(payload: PlainRecord): NativeIntegrityProof | null {
  const proof: NativeIntegrityProof = dropUndefined(
    Object.fromEntries(Object.entries(PROOF_FIELDS).map(([field, read]) => [field, read(payload[field])])),
  );
  return Object.keys(proof).length > 0 ? proof : null;
}
