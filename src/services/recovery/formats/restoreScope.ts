/*
 * Turns the identity of a restore into fixed JSON texts, so that equal identities give equal
 * strings to hash or compare. The scope is checked before its text is written, and the candidate
 * hash is taken over that text with a digest that the caller passes in. A transfer gets a text of
 * its own, tied to the revision it expected, so the scope's text stays the same when a transfer is
 * added.
 */
import { demand, importHash, importInteger, importObject, importText } from '@/utils/importValues';
import type { RecoveryScope } from './pack';
import { isRestoreTransfer } from './restoreShapes';
import { isAbsent, isPositive, pick } from './values';

/** SHA-256 of a text, in lower-case hex. */
export type Digest = (text: string) => Promise<string>;

/** The identity of one restore import; the same before and after its transfer. */
export interface RestoreScope extends RecoveryScope {
  installId: string;
  restoreId: string;
  requestId: string;
  revision: number;
  sourcePointId: string;
  sourceRevision: number;
  sourceHash: string;
  sourceInstallKeyId: string;
  sourceCut: number;
  projectCount: number;
  keys: { keyVersion: string; fingerprint: string }[];
}

/** In the order of the scope's text. */
const SCOPE_RULES = {
  companyId: importText,
  workerId: importText,
  installId: importText,
  installKeyId: importText,
  restoreId: importText,
  requestId: importText,
  revision: isPositive,
  sourcePointId: importHash,
  sourceRevision: importInteger,
  sourceHash: importHash,
  sourceInstallKeyId: importText,
  sourceCut: importInteger,
  projectCount: importInteger,
};
/**
 * Object.keys keeps the order in which the rules are written, so the table fixes the order of the
 * text too. Moving a rule changes the text and with it the hash.
 */
const SCOPE_MEMBERS = Object.keys(SCOPE_RULES) as (keyof typeof SCOPE_RULES)[];

/**
 * Takes up to three keys with distinct versions; an empty list passes only when projectCount is 0.
 */
function hasValidKeys({ keys, projectCount }: RestoreScope): boolean {
  const isKey = (key: unknown) =>
    importObject(key) &&
    importText(key.keyVersion) &&
    /^[\w-]{1,64}$/.test(key.keyVersion) &&
    importHash(key.fingerprint);
  return (
    Array.isArray(keys) &&
    keys.length <= 3 &&
    (keys.length > 0 || projectCount === 0) &&
    keys.every(isKey) &&
    new Set(keys.map((key) => key.keyVersion)).size === keys.length
  );
}

export function importScopeJson(scope: RestoreScope): string {
  demand(
    importObject(scope) && SCOPE_MEMBERS.every((member) => SCOPE_RULES[member](scope[member])) && hasValidKeys(scope),
    'recovery_restore_import_identity',
  );
  // The copy drops other members and spares the caller's array from the sort. Versions b, a are
  // written as a, b, so the order in which keys arrive does not matter. Versions are distinct by
  // now, so the comparison has no case for equal ones.
  const keys = scope.keys
    .map(({ keyVersion, fingerprint }) => ({ keyVersion, fingerprint }))
    .sort((a, b) => (a.keyVersion < b.keyVersion ? -1 : 1));
  return JSON.stringify({ ...pick(scope, SCOPE_MEMBERS), keys });
}

/** Empty while there is no transfer. */
export function restoreTransferBoundaryJson(revision: number, transfer?: unknown): string {
  if (isAbsent(transfer)) return '';
  demand(isRestoreTransfer(transfer) && transfer.expectedRevision === revision, 'recovery_restore_transfer_boundary');
  const { operationId, expectedRevision, expectedGeneration, generation, candidateHash, transferredAt } = transfer;
  // Values are told apart by position alone here, so their order is part of the format.
  return JSON.stringify([operationId, expectedRevision, expectedGeneration, generation, candidateHash, transferredAt]);
}

export async function restorePreparedCandidateHash(scope: RestoreScope, digest: Digest): Promise<string> {
  const hash = await digest(JSON.stringify(['attendance_restore_prepared_v1', importScopeJson(scope)]));
  demand(importHash(hash), 'recovery_restore_preparation_hash');
  return hash;
}
