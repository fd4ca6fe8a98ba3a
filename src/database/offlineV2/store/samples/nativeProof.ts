/*
 * Stores a native location proof as a location sample and returns a receipt drawn from the stored
 * row. The proof is turned into a record and fingerprinted first; the lookup, insert and read-back
 * then run in one isolated transaction. The owner guard is asked between these steps, because
 * another user may sign in during any await. Delivering the same capture again finds its row and
 * gives the same receipt, while a different capture under the same key is an error.
 */
import type { SqliteConnection } from '#platform/sqlite';
import {
  buildNativeLocationProofRecord,
  type NativeLocationProofRow,
  nativeLocationProofCaptureFingerprint,
  sameNativeLocationProofCapture,
} from '../../nativeLocationProof';
import { canReadRawEvidence } from '../../rawEvidenceRetention';
import type { StoreContext } from '../context';
import {
  type LocationActivitySampleRow,
  SAMPLE_SELECT,
  SAMPLES_TABLE,
  type SelectedSample,
  toLocationActivitySampleRow,
} from './sampleRow';
import type { LocationActivitySampleInput } from './sanitizeSample';
import { insertOrMergeLocationActivitySampleTx } from './writes';

/** By which the evidence pass may tell the native core that it can forget the proof. */
export interface NativeLocationProofPersistenceReceipt {
  version: 1;
  sampleId: string;
  sampleKey: string;
  companyId: string;
  workerId: string;
  /** "sha256:" and 64 lower-case hex digits. */
  captureFingerprint: string;
}

/** Throws when somebody else has signed in. */
export interface EvidenceOwnerGuard {
  /**
   * The result is awaited, so a guard may check asynchronously; it signals a change only by
   * throwing or rejecting.
   */
  assertCurrent(): void | Promise<void>;
}

export async function persistNativeLocationProofSample(
  context: StoreContext,
  proof: NativeLocationProofRow,
  owner: EvidenceOwnerGuard,
): Promise<NativeLocationProofPersistenceReceipt> {
  const record = buildNativeLocationProofRecord(proof);
  await owner.assertCurrent();
  const captureFingerprint = await nativeLocationProofCaptureFingerprint(record);
  await owner.assertCurrent();
  const receipt = await context.withIsolatedExistingLedgerTransaction({
    assertCurrent: () => owner.assertCurrent(),
    work: async (connection): Promise<NativeLocationProofPersistenceReceipt> => {
      await owner.assertCurrent();
      // Tested before the lookup, so an unreadable delivery fails even when its capture is already
      // stored.
      requireReadable(record);
      // A repeated delivery skips the insert, which leaves the stored row and its sync flags as
      // they are.
      if (!(await readSameProof(connection, record))) {
        await insertOrMergeLocationActivitySampleTx(context, connection, record);
      }
      // Reading back confirms that the insert left a row with this very capture. The receipt then
      // takes its ids from that row and not from the input.
      const stored = await readSameProof(connection, record);
      if (!stored) throw new Error('native_location_proof_persistence_missing');
      // Throwing here, still inside the work, keeps the new row from being committed for an owner
      // who has gone.
      await owner.assertCurrent();
      const { sampleId, sampleKey, companyId, workerId } = stored;
      return { version: 1, sampleId, sampleKey, companyId, workerId, captureFingerprint };
    },
  });
  // By now the row is committed, so a failure only withholds the receipt. A later delivery finds
  // the row and can still obtain it.
  await owner.assertCurrent();
  return receipt;
}

function requireReadable(sample: LocationActivitySampleInput): void {
  if (!canReadRawEvidence(sample)) throw new Error('native_location_proof_raw_unreadable');
}

/** The stored row of the proof's key, or null; fails when the row holds another capture. */
async function readSameProof(
  connection: SqliteConnection,
  record: LocationActivitySampleInput,
): Promise<LocationActivitySampleRow | null> {
  // A record without a key is bound as NULL, which equals nothing in SQL, so the lookup then finds
  // no row.
  const row = await connection.first<SelectedSample>(
    `SELECT ${SAMPLE_SELECT} FROM ${SAMPLES_TABLE} WHERE sample_key = ?`,
    [record.sampleKey ?? null],
  );
  if (!row) return null;
  const stored = toLocationActivitySampleRow(row);
  // The stored row must be readable as well, before its capture can be compared with the delivered
  // one.
  requireReadable(stored);
  if (!sameNativeLocationProofCapture(stored, record)) throw new Error('native_location_proof_identity_conflict');
  return stored;
}
