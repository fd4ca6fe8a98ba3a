/*
 * Keeps one row per restore that tells how far the operations have been walked and how many ended
 * in which outcome. The cursor comes from open, which creates or restarts the row where needed;
 * the caller moves it on and hands it to save. What is read passes isSound first, so a row that
 * contradicts the number of projects stops the work instead of steering it. The four counters are
 * held against the stored rows by requireTotals, and toProgress gives the cursor its outward form.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow, insertRow, updateRow } from '@/database/sql';
import { demand, importInteger, MAX_PACK_RECORDS, type RestoreScope } from '@/services/recovery/formats';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from '../staging/limits';
import type { ReceiptOutcome, RestoreReceiptProgress, RestoreStageContext } from '../types';

export const ROW_CHARGE = 4096;
export const INVALID = 'recovery_restore_receipt_state_invalid';
const JOBS = 'restore_receipt_jobs_v1';
export const RECEIPTS = 'restore_receipts_v1';
const NO_OUTCOMES: Record<ReceiptOutcome, number> = { accepted: 0, pending: 0, review: 0, resolved_by_review: 0 };
/**
 * Ordinals and sequences count from 1, offsets from 0. A finished cursor rests at the same
 * sequence and offset, with the ordinal one past the last project.
 */
export const AT_START = { ordinal: 1, from_sequence: 1, record_offset: 0 };

export type ReceiptCursor = {
  phase: RestoreReceiptProgress['phase'];
  ordinal: number;
  from_sequence: number;
  record_offset: number;
  /** Tells a step that another one has overtaken it while the server was asked. */
  revision: number;
} & Record<ReceiptOutcome, number>;

/** How far the operations are checked, in the order in which they lie in the packs. */
export function createReceiptCursors(
  db: SqliteConnection,
  { restoreId, projectCount }: RestoreScope,
  { charge, requireReady }: Pick<RestoreStageContext<unknown>, 'charge' | 'requireReady'>,
) {
  const key = { restore_id: restoreId };
  // A copy without projects has nothing to walk. Its cursor is checked from birth at ordinal 1,
  // which is projectCount + 1 and so passes isSound.
  const startPhase = projectCount === 0 ? 'checked' : 'checking';

  async function readCursor(): Promise<ReceiptCursor | null> {
    await requireReady();
    const cursor = await findRow<ReceiptCursor>(db, JOBS, key);
    demand(!cursor || isSound(cursor, projectCount), INVALID);
    return cursor;
  }

  async function beginCursor(): Promise<ReceiptCursor> {
    await charge(ROW_CHARGE);
    const cursor: ReceiptCursor = { phase: startPhase, ...AT_START, revision: 0, ...NO_OUTCOMES };
    await insertRow(db, JOBS, { ...key, ...cursor });
    return cursor;
  }

  /** The office may have settled meanwhile what had to wait for it. */
  async function askAgain(cursor: ReceiptCursor): Promise<ReceiptCursor> {
    // The walk starts over, so the outcomes go back to zero; kept, they would count each operation
    // twice. Of the old cursor only the revision lives on, raised by one.
    const again: ReceiptCursor = { phase: startPhase, ...AT_START, revision: cursor.revision + 1, ...NO_OUTCOMES };
    await updateRow(db, JOBS, key, again);
    return again;
  }

  async function requireTotals(cursor: ReceiptCursor): Promise<void> {
    // Receipts and references to outbox_v2 records must each equal the sum of the outcomes: 3
    // accepted and 1 pending need 4 of both. The inner LIMIT bounds the work on an overfilled
    // table.
    const found = await db.first<{ receipts: number; refs: number }>(
      `SELECT
        (SELECT count(*) FROM (SELECT 1 FROM ${RECEIPTS} WHERE restore_id = ?1 LIMIT ${MOST_COUNTED_ROWS})) AS receipts,
        (SELECT count(*) FROM (SELECT 1 FROM restore_record_refs_v1
          WHERE restore_id = ?1 AND source_table = 'outbox_v2' LIMIT ${MOST_COUNTED_ROWS})) AS refs`,
      [restoreId],
    );
    const counted = countOf(cursor);
    demand(found?.receipts === counted && found.refs === counted, 'recovery_restore_receipt_incomplete');
  }

  return {
    read: readCursor,
    /** Where the next step begins. */
    async open(): Promise<ReceiptCursor> {
      const cursor = (await readCursor()) ?? (await beginCursor());
      // Operations that are merely pending do not reopen a finished check; one in review does.
      return cursor.phase === 'checked' && cursor.review > 0 ? askAgain(cursor) : cursor;
    },
    save: (cursor: ReceiptCursor) => updateRow(db, JOBS, key, cursor),
    requireTotals,
  };
}

const countOf = ({ accepted, pending, review, resolved_by_review }: ReceiptCursor) =>
  accepted + pending + review + resolved_by_review;

export function toProgress(cursor: ReceiptCursor): RestoreReceiptProgress {
  const { phase, accepted, pending, review, resolved_by_review } = cursor;
  const { ordinal: projectOrdinal, from_sequence: fromSequence, record_offset: recordOffset } = cursor;
  const position = { projectOrdinal, fromSequence, recordOffset };
  return { source: 'offline_v2', phase, accepted, pending, review, resolved_by_review, position };
}

function isSound(cursor: ReceiptCursor, projectCount: number): boolean {
  const { phase, ordinal, from_sequence, record_offset, revision } = cursor;
  const { accepted, pending, review, resolved_by_review } = cursor;
  const counts = [ordinal, from_sequence, record_offset, revision, accepted, pending, review, resolved_by_review];
  // With 3 projects a checking cursor stands at ordinal 1 to 3, and a checked one at exactly 4,
  // sequence 1, offset 0.
  const isPlaced =
    phase === 'checking'
      ? ordinal <= projectCount
      : phase === 'checked' && ordinal === projectCount + 1 && from_sequence === 1 && record_offset === 0;
  return (
    counts.every(importInteger) &&
    ordinal >= 1 &&
    from_sequence >= 1 &&
    record_offset < MAX_PACK_RECORDS &&
    countOf(cursor) <= MOST_RESTORE_RECORDS &&
    isPlaced
  );
}
