/*
 * Turns a reference into the record it points to, and finds the reference by table and record id.
 * The reader's get looks the reference up and passes it to read, which checks its ranges, has
 * openPack fetch and verify the pack, and then compares the entry with the reference. Verified
 * packs are kept in the reader, so neighbouring records do not cost a new verification each.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { findRow } from '@/database/sql';
import {
  type Digest,
  demand,
  importInteger,
  MAX_PACK_RECORDS,
  type RecoveryPackV1,
  type RestoreScope,
} from '@/services/recovery/formats';
import type { RestoreRecord, RestoreRecordRef } from '../types';
import { findStoredPack, requireProject, verifyStoredPack } from './storedPacks';

const INVALID = 'recovery_restore_record_reference_invalid';
const MOST_PACKS = 3;

export type RestoreRecordReader = ReturnType<typeof createRestoreRecordReader>;

/** Finds records of the copy by their reference. A stage makes a new one for each of its steps. */
export function createRestoreRecordReader(db: SqliteConnection, scope: RestoreScope, digest: Digest) {
  // Holds bodies only after verifyStoredPack has accepted them, so a hit needs no further check.
  const verified = new Map<string, RecoveryPackV1>();

  async function openPack({ ordinal, pack_id }: RestoreRecordRef): Promise<RecoveryPackV1> {
    const key = `${ordinal}:${pack_id}`;
    const known = verified.get(key);
    if (known) return known;
    const item = await requireProject(db, scope, ordinal, INVALID);
    const stored = await findStoredPack(db, scope, { pack_id });
    demand(stored?.ordinal === ordinal, INVALID);
    const { body } = await verifyStoredPack(stored, scope, item, digest, INVALID);
    // A Map lists its keys in the order of insertion, so the pack opened first goes first, even if
    // it was just used again. With A, B and C held, opening D drops A.
    const [oldest] = verified.keys();
    if (verified.size === MOST_PACKS && oldest) verified.delete(oldest);
    verified.set(key, body);
    return body;
  }

  async function read(ref: RestoreRecordRef): Promise<RestoreRecord> {
    demand(isSound(ref, scope), INVALID);
    const { records } = await openPack(ref);
    const entry = records[ref.record_offset];
    // An offset alone would accept whatever lies there. Table, id, sequence and kind must all
    // agree; past the end of the pack the entry is undefined, which fails as well.
    const isNamed =
      entry?.sourceTable === ref.source_table &&
      entry.recordId === ref.record_id &&
      entry.sequence === ref.sequence &&
      entry.changeKind === ref.change_kind;
    demand(isNamed, INVALID);
    return { ref, row: entry.record as StoredRow, deleted: ref.change_kind === 'tombstone' };
  }

  return {
    read,
    /** Null for a record that the copy does not have. */
    async get(sourceTable: string, recordId: string): Promise<RestoreRecord | null> {
      const ref = await findRecordRef(db, scope, sourceTable, recordId);
      return ref && read(ref);
    },
  };
}

export function findRecordRef(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  sourceTable: string,
  recordId: string,
): Promise<RestoreRecordRef | null> {
  const key = { restore_id: restoreId, source_table: sourceTable, record_id: recordId };
  return findRow<RestoreRecordRef>(db, 'restore_record_refs_v1', key);
}

/**
 * The lower bound of 1 and the upper of projectCount keep the ordinal within the copy; the offset
 * must stay below the most records a pack may have.
 */
function isSound({ ordinal, record_offset, sequence, change_kind }: RestoreRecordRef, { projectCount }: RestoreScope) {
  return (
    importInteger(ordinal) &&
    ordinal >= 1 &&
    ordinal <= projectCount &&
    importInteger(record_offset) &&
    record_offset < MAX_PACK_RECORDS &&
    importInteger(sequence) &&
    (change_kind === 'upsert' || change_kind === 'tombstone')
  );
}
