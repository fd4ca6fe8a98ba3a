/*
 * Builds the table that says, for each record of a downloaded copy, in which pack and at which
 * offset its newest version lies. Each call does one bounded step in one transaction: it reads the
 * cursor, verifies the pack it points to, walks up to 50 records backwards, inserts the missing
 * references and moves the cursor on. Within a project the native chain comes first, then the
 * offline one, each from its head to its oldest pack, while a running hash is carried through both
 * and compared with the manifest at the end. Calls are repeated until the phase is indexed; later
 * calls only recount the references.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { findRow, insertRow, updateRow } from '@/database/sql';
import {
  BARRIER_TABLE,
  demand,
  importHash,
  importInteger,
  MAX_PACK_RECORDS,
  type RecoveryPackRecord,
  type RestoreManifestItem,
  type RestorePackMetadata,
  type RestoreScope,
} from '@/services/recovery/formats';
import { checkedBaseline, dependencyHashAfter, PACK_SOURCES, projectPointHash } from '../staging/chains';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type { RecordIndexProgress, RestoreRecordRef, RestoreStageContext } from '../types';
import { countHalfStep } from './halfStep';
import { findRecordRef } from './recordReader';
import { findStoredPack, requireProject, verifyStoredPack } from './storedPacks';

const RECORDS_PER_STEP = 50;
const ROW_CHARGE = 4096;
const INVALID = 'recovery_restore_index_invalid';

interface RecordIndexContext extends Pick<RestoreStageContext, 'digest' | 'current' | 'charge'> {
  /** Answers the number of packs. */
  requireDownloaded(): Promise<number>;
}

type Cursor = {
  phase: RecordIndexProgress['phase'];
  ordinal: number;
  /**
   * The chain being walked: 0 is the native one, 1 the offline one.
   */
  source_index: number;
  pack_id: string;
  /** The next record, on the way to the pack's first; before the pack is opened -1. */
  record_offset: number;
  /**
   * The toSequence that the pack at hand must have, so that chains have no gaps. It is 0 at a
   * chain's head, where any end is accepted but the pack must be the one the manifest names.
   */
  next_to: number;
  /**
   * Empty in the head pack; from the second pack on it holds the epoch that the rest of the chain
   * must share.
   */
  epoch: string;
  baseline_sequence: number;
  /**
   * Hash over the packs finished so far, seeded from the project's point and carried from the
   * native chain into the offline one.
   */
  dependency_hash: string;
  processed_packs: number;
  processed_records: number;
  record_count: number;
  index_version: number;
};

/**
 * The state before a chain's newest pack is opened. The dependency hash is not part of it, as it
 * must outlast the change from one chain to the other.
 */
const AT_CHAIN_HEAD = { record_offset: -1, next_to: 0, epoch: '', baseline_sequence: 0 };

/**
 * Notes where the newest version of each record lies. Packs and records are walked newest first, so the first version
 * met is the one to keep.
 */
export function indexRestoreRecords(
  db: SqliteConnection,
  scope: RestoreScope,
  context: RecordIndexContext,
): Promise<RecordIndexProgress> {
  const { projectCount } = scope;
  const { digest, current, charge } = context;
  const key = { restore_id: scope.restoreId };
  // References deleted in this step because the row moved to another project. They are taken off
  // record_count, which would otherwise exceed the rows in the table.
  let replaced = 0;

  /** The cursor at a project's newest pack, or at the end of the copy. */
  async function startOf(ordinal: number) {
    const start = { ...AT_CHAIN_HEAD, ordinal, source_index: 0 };
    // With no projects the first cursor is indexed at once, at ordinal 1, with the empty texts
    // that isSound asks of a finished one.
    if (ordinal > projectCount) return { ...start, phase: 'indexed' as const, pack_id: '', dependency_hash: '' };
    const item = await requireProject(db, scope, ordinal, INVALID);
    const dependency_hash = await projectPointHash(digest, item);
    return { ...start, phase: 'indexing' as const, pack_id: item.nativeHead, dependency_hash };
  }

  async function readCursor(): Promise<Cursor> {
    // A stored cursor is returned unchecked; the transaction below passes it to isSound before
    // anything relies on it.
    const stored = await findRow<Cursor>(db, 'restore_index_jobs_v1', key);
    if (stored) return stored;
    const counts = { processed_packs: 0, processed_records: 0, record_count: 0 };
    const cursor: Cursor = { ...(await startOf(1)), ...counts, index_version: 1 };
    await charge(ROW_CHARGE);
    await insertRow(db, 'restore_index_jobs_v1', { ...key, ...cursor });
    return cursor;
  }

  async function requireAllReferences({ record_count }: Cursor): Promise<void> {
    const row = await db.first<{ found: number }>(
      `SELECT count(*) AS found FROM
        (SELECT 1 FROM restore_record_refs_v1 WHERE restore_id = ? LIMIT ${MOST_COUNTED_ROWS})`,
      [key.restore_id],
    );
    demand(row?.found === record_count, 'recovery_restore_index_incomplete');
  }

  /** Whether a newer version of the record has its reference already. */
  async function isKnown(entry: RecoveryPackRecord, ordinal: number): Promise<boolean> {
    // Three answers are possible: no reference yet, one from another project, or one from this
    // project. The last must have a strictly higher sequence, as the walk goes backwards; an equal
    // or lower one means that the order is broken.
    const { sourceTable, recordId, sequence } = entry;
    const known = await findRecordRef(db, scope, sourceTable, recordId);
    if (!known) return false;
    if (known.ordinal !== ordinal) return isElsewhere(entry, ordinal, known);
    const isNewer = importInteger(known.sequence) && known.sequence > sequence;
    demand(isNewer, 'recovery_restore_record_order_conflict');
    return true;
  }

  /**
   * The ledger corrects the project of a row. It is then deleted in the one and lives on in the other; living in both it
   * would count twice.
   */
  async function isElsewhere(entry: RecoveryPackRecord, ordinal: number, known: RestoreRecordRef): Promise<boolean> {
    // The deletion in the other project gives way to the version found here, so its reference is
    // removed and the caller inserts a new one. The total stays as it was: one inserted, one
    // replaced.
    if (known.change_kind === 'tombstone') {
      await db.run('DELETE FROM restore_record_refs_v1 WHERE restore_id = ? AND source_table = ? AND record_id = ?', [
        key.restore_id,
        entry.sourceTable,
        entry.recordId,
      ]);
      replaced += 1;
      return false;
    }
    // The row lives on in the other project, so here it must have ended. Either this entry is the
    // deletion, or a later one exists in this project; without either the row would live in both.
    const isGone = entry.changeKind === 'tombstone' || (await isDeletedLater(entry, ordinal));
    demand(isGone, 'recovery_restore_record_scope_conflict');
    return true;
  }

  /** Reads all packs of the project, which only a corrected row is worth. */
  async function isDeletedLater({ sourceTable, recordId, sequence }: RecoveryPackRecord, ordinal: number) {
    const deletion = await db.first(
      `SELECT 1 FROM restore_packs_v1 AS pack, json_each(pack.plaintext, '$.records') AS entry
        WHERE pack.restore_id = ? AND pack.ordinal = ? AND entry.value ->> 'sourceTable' = ?
          AND entry.value ->> 'recordId' = ? AND entry.value ->> 'changeKind' = 'tombstone'
          AND entry.value ->> 'sequence' > ? LIMIT 1`,
      [key.restore_id, ordinal, sourceTable, recordId, sequence],
    );
    return deletion !== null;
  }

  async function cursorAfterPack(
    cursor: Cursor,
    item: RestoreManifestItem,
    metadata: RestorePackMetadata,
    baseline_sequence: number,
  ): Promise<Partial<Cursor>> {
    // The hash takes in the pack just finished, before it is decided where the walk goes on. Packs
    // must therefore be finished in exactly this order, or the comparison at the project's end
    // fails.
    const dependency_hash = await dependencyHashAfter(digest, cursor.dependency_hash, metadata, scope);
    const processed_packs = cursor.processed_packs + 1;
    // The chain has an older pack. If this one began at sequence 41, next_to becomes 40 and the
    // next pack must end there.
    if (metadata.previousPackId !== null) {
      const { previousPackId: pack_id, fromSequence, epoch } = metadata;
      return { processed_packs, dependency_hash, pack_id, next_to: fromSequence - 1, epoch, baseline_sequence };
    }
    // The native chain is through. The offline chain begins at its own head with epoch and
    // baseline cleared, but the hash runs on.
    if (cursor.source_index === 0) {
      return { ...AT_CHAIN_HEAD, processed_packs, dependency_hash, source_index: 1, pack_id: item.offlineHead };
    }
    // Both chains are through, so the hash must be the manifest's. Only then does the cursor go to
    // the next project, whose hash starts afresh.
    demand(dependency_hash === item.dependencyHash, 'recovery_restore_dependency_hash');
    return { ...(await startOf(cursor.ordinal + 1)), processed_packs };
  }

  return runAtomicTransaction(db, 'restore_record_index', async () => {
    const packCount = await context.requireDownloaded();
    const cursor = await readCursor();
    demand(isSound(cursor, scope, packCount), INVALID);
    if (cursor.phase === 'indexed') {
      await requireAllReferences(cursor);
      current();
      return toProgress(cursor);
    }

    const { ordinal, pack_id } = cursor;
    const source = PACK_SOURCES[cursor.source_index]!;
    const item = await requireProject(db, scope, ordinal, INVALID);
    const head = source === 'native' ? item.nativeHead : item.offlineHead;
    // A cursor at a chain's head must name the head of the manifest; an older pack there would
    // silently skip newer records.
    demand(cursor.next_to !== 0 || pack_id === head, INVALID);
    const stored = await findStoredPack(db, scope, { pack_id });
    demand(stored?.ordinal === ordinal && stored.source === source, 'recovery_restore_index_pack_missing');
    const { metadata, body } = await verifyStoredPack(stored, scope, item, digest, INVALID);
    demand(cursor.next_to === 0 || cursor.next_to === metadata.toSequence, INVALID);
    demand(cursor.epoch === '' || cursor.epoch === metadata.epoch, INVALID);
    const baseline = checkedBaseline(cursor.baseline_sequence, metadata, INVALID);

    // While the head pack is walked next_to stays 0, so the offset must be -1 too. Otherwise a
    // later step would ask again for a half step that the first has already left out.
    const isEndOfLedger = source === 'offline_v2' && cursor.next_to === 0 && cursor.record_offset === -1;
    const leftOut = isEndOfLedger ? await countHalfStep(db, scope, ordinal, body.records) : 0;
    // A fresh pack of 120 records with 2 left out starts at 117. An empty one starts at -1, passes
    // the loop untouched and is finished at once.
    const start = cursor.record_offset === -1 ? body.records.length - 1 - leftOut : cursor.record_offset;
    demand(start < body.records.length, INVALID);
    // The offset where the next step begins; it is not walked now. From 119 the steps cover 119 to
    // 70, 69 to 20 and 19 to 0, with stops at 69, 19 and -1.
    const stop = Math.max(-1, start - RECORDS_PER_STEP);
    // References are inserted after the loop, so isKnown cannot see those of this step. The map
    // catches repeats within it, and the first one met, the newest, stays.
    const newest = new Map<string, { entry: RecoveryPackRecord; record_offset: number }>();
    for (let record_offset = start; record_offset > stop; record_offset -= 1) {
      const entry = body.records[record_offset]!;
      if (entry.sourceTable === BARRIER_TABLE || (await isKnown(entry, ordinal))) continue;
      const name = `${entry.sourceTable}/${entry.recordId}`;
      if (!newest.has(name)) newest.set(name, { entry, record_offset });
    }

    await charge(ROW_CHARGE * newest.size);
    current();
    for (const { entry, record_offset } of newest.values()) {
      await insertRow(db, 'restore_record_refs_v1', {
        ...key,
        source_table: entry.sourceTable,
        record_id: entry.recordId,
        ordinal,
        sequence: entry.sequence,
        pack_id,
        record_offset,
        change_kind: entry.changeKind,
      });
    }
    // At -1 the pack is finished and cursorAfterPack overrides the place; the offset of -1 then
    // already means that the next pack is unopened. In the middle of a pack only offset and
    // counters change.
    const next: Cursor = {
      ...cursor,
      record_offset: stop,
      processed_records: cursor.processed_records + start - stop,
      record_count: cursor.record_count + newest.size - replaced,
      ...(stop === -1 && (await cursorAfterPack(cursor, item, metadata, baseline))),
    };
    const isDone = next.phase === 'indexed';
    // The end is reached only when every downloaded pack was walked; a pack that hangs on no chain
    // would leave the count short.
    demand(isDone ? next.processed_packs === packCount : next.processed_packs <= packCount, INVALID);
    if (isDone) await requireAllReferences(next);
    await updateRow(db, 'restore_index_jobs_v1', key, next);
    current();
    return toProgress(next);
  });
}

function toProgress({ phase, processed_packs, processed_records, record_count }: Cursor): RecordIndexProgress {
  return {
    phase,
    processedPacks: processed_packs,
    processedRecords: processed_records,
    recordCount: record_count,
  };
}

function isSound(cursor: Cursor, { projectCount }: RestoreScope, packCount: number): boolean {
  const { phase, ordinal, source_index, record_offset, next_to, baseline_sequence } = cursor;
  const { processed_packs, processed_records, record_count, pack_id, dependency_hash, epoch } = cursor;
  const counts = [ordinal, next_to, baseline_sequence, processed_packs, processed_records, record_count];
  const isCounted =
    counts.every(importInteger) &&
    record_count <= MOST_RESTORE_RECORDS &&
    record_count <= processed_records &&
    processed_packs <= packCount &&
    processed_records <= MAX_PACK_RECORDS * packCount;
  const isPlaced =
    (source_index === 0 || source_index === 1) &&
    Number.isSafeInteger(record_offset) &&
    record_offset >= -1 &&
    record_offset < MAX_PACK_RECORDS &&
    typeof epoch === 'string';
  // A running cursor needs a project and two well-formed hashes. A finished one must stand one
  // past the last project, with all packs counted and its other places cleared.
  if (cursor.index_version !== 1 || !isCounted || !isPlaced || ordinal < 1) return false;
  if (phase === 'indexing') return ordinal <= projectCount && importHash(pack_id) && importHash(dependency_hash);
  const isAtRest = record_offset === -1 && source_index === 0 && next_to === 0 && baseline_sequence === 0;
  const isEmptied = pack_id === '' && epoch === '' && dependency_hash === '';
  return phase === 'indexed' && ordinal === projectCount + 1 && processed_packs === packCount && isAtRest && isEmptied;
}
