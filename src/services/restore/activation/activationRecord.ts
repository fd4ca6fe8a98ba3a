/*
 * Reads back the record that an activation left in a ledger and proves that it belongs to the
 * restore in question. A caller who holds the binding has its two strings compared with the
 * record's. A caller who knows only the hold gets the scope and the transfer rebuilt out of the
 * record's own strings, and these are then measured against the hold. Both ways end in the same
 * check of the receipt. Null means that no record stands there; one that is malformed or foreign
 * throws instead.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { RestoreHoldScope } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { readSchemaMeta } from '@/database/offlineV2/schemaMeta';
import {
  agreeIn,
  type Digest,
  demand,
  importInteger,
  importObject,
  importScopeJson,
  isRestoreTransfer,
  isSameTransfer,
  parsedOrNothing,
  type RestoreScope,
  type RestoreTransfer,
  type RestoreTransferIntent,
  restorePreparedCandidateHash,
  restoreTransferBoundaryJson,
  utf8Bytes,
} from '@/services/recovery/formats';
import type { RestoreActivationReceipt } from '../types';

/**
 * Stands in the live ledger from the moment on at which it holds the restored visits. One for each restore: a phone that
 * was emptied since can take over another worker's hours.
 */
export const restoreActivationKey = ({ restoreId }: Pick<RestoreScope, 'restoreId'>) =>
  `attendance_restore_activation_v1:${restoreId}`;

/**
 * Measured before the text is parsed: 8192 bytes still pass, 8193 count as an invalid record.
 */
const MOST_RECORD_BYTES = 8192;
const INVALID = 'recovery_restore_activation_invalid';
/**
 * The record reads well but speaks of another restore or transfer, whereas INVALID stands for one
 * whose own content does not hold.
 */
const CONFLICT = 'recovery_restore_activation_conflict';

/** For which restore, under which transfer. */
export interface ActivationBinding {
  /**
   * JSON text of the restore's scope. It is compared as a string, so a different key order would
   * already be a conflict.
   */
  identity: string;
  /**
   * JSON text of an array with the six terms of the transfer, in the order in which readBinding
   * takes them apart.
   */
  boundary: string;
}

interface ActivationRecord extends ActivationBinding {
  version: 1;
  receipt: RestoreActivationReceipt;
}

/**
 * Checks only the version and that the receipt is an object. The cast at the end vouches for the
 * rest unproven, so each caller still has to pass the record through checkedReceipt.
 */
async function readRecord(
  ledger: SqliteConnection,
  restore: Pick<RestoreScope, 'restoreId'>,
): Promise<ActivationRecord | null> {
  const text = await readSchemaMeta(ledger, restoreActivationKey(restore));
  if (text === null) return null;
  const record = utf8Bytes(text) <= MOST_RECORD_BYTES ? parsedOrNothing(text) : undefined;
  demand(importObject(record) && record.version === 1 && importObject(record.receipt), INVALID);
  return record as unknown as ActivationRecord;
}

function checkedReceipt(
  { identity, boundary, receipt }: ActivationRecord,
  expected: ActivationBinding,
  { restoreId }: RestoreScope,
  { generation, transferredAt }: RestoreTransfer,
): RestoreActivationReceipt {
  // Comes before the look at the receipt, so that a record of another restore is reported as a
  // conflict and not as a broken one.
  demand(identity === expected.identity && boundary === expected.boundary, CONFLICT);
  const { activatedAt, entries, operations, historicalInterruptions } = receipt;
  // Activation may fall in the same millisecond as the transfer but not before it. Interrupted
  // visits are part of the entries: 3 of 3 pass, 4 of 3 do not.
  const isSound =
    receipt.status === 'activated' &&
    receipt.restoreId === restoreId &&
    receipt.authorityGeneration === generation &&
    [activatedAt, entries, operations, historicalInterruptions].every(importInteger) &&
    activatedAt >= transferredAt &&
    historicalInterruptions <= entries;
  demand(isSound, INVALID);
  return receipt;
}

/** What an activation of this very restore answered before, or null. */
export async function readActivationReceipt(
  ledger: SqliteConnection,
  binding: ActivationBinding,
  scope: RestoreScope,
  transfer: RestoreTransfer,
): Promise<RestoreActivationReceipt | null> {
  const record = await readRecord(ledger, scope);
  return record && checkedReceipt(record, binding, scope, transfer);
}

/** The activation of this phone, for a caller who knows the restore only by its hold and its transfer. */
export async function readActivatedRestore(
  ledger: SqliteConnection,
  hold: RestoreHoldScope,
  given: RestoreTransferIntent | RestoreTransfer | undefined,
  digest: Digest,
): Promise<{ receipt: RestoreActivationReceipt; transfer: RestoreTransfer } | null> {
  const record = await readRecord(ledger, hold);
  if (!record) return null;
  const { scope, transfer } = readBinding(record);
  // Nothing given means nothing to contradict. An intent and a finished transfer carry different
  // fields, so the restore and the generation are compared only where they are present; with a
  // generation, the whole boundary text must come out the same.
  const isGiven =
    !given ||
    (isSameTransfer(transfer, given) &&
      (!('restoreId' in given) || given.restoreId === hold.restoreId) &&
      (!('generation' in given) || restoreTransferBoundaryJson(scope.revision, given) === record.boundary));
  // The candidate hash is computed anew from the scope. The hold, the recorded transfer and the
  // recorded scope must therefore all lead to one hash.
  const isHeld =
    agreeIn(scope, hold, ['companyId', 'workerId', 'installKeyId', 'restoreId']) &&
    transfer.candidateHash === hold.candidateHash &&
    (await restorePreparedCandidateHash(scope, digest)) === hold.candidateHash;
  demand(isGiven && isHeld, CONFLICT);
  // The record serves as its own expectation, because isGiven and isHeld have already tied it to
  // the caller. What remains to check is the receipt.
  return { receipt: checkedReceipt(record, record, scope, transfer), transfer };
}

function readBinding({ identity, boundary }: ActivationBinding): { scope: RestoreScope; transfer: RestoreTransfer } {
  const scope = parsedOrNothing(identity) as RestoreScope;
  const terms = parsedOrNothing(boundary);
  demand(importObject(scope) && Array.isArray(terms) && terms.length === 6, INVALID);
  // The terms have no names in the text, only places. A change of their order would make records
  // already stored unreadable or, worse, misread.
  const [operationId, expectedRevision, expectedGeneration, generation, candidateHash, transferredAt] = terms;
  const transfer = { operationId, expectedRevision, expectedGeneration, generation, candidateHash, transferredAt };
  demand(isRestoreTransfer(transfer), INVALID);
  // Called only for its refusal; the result is dropped. Whatever it throws becomes INVALID, so
  // callers see one code for a broken record.
  try {
    importScopeJson(scope);
  } catch {
    throw new Error(INVALID);
  }
  return { scope, transfer };
}
