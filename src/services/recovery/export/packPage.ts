/*
 * Builds one pack page from a project's feed. The sizes are measured in SQL first, so that only
 * about a pack's worth of text is loaded; the loaded rows are then put into their travelling form,
 * measured again and cut if needed. Sequence numbers must follow the cursor without a hole, and
 * the caller passes toSequence back as the next cursor.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import {
  demand,
  importInteger,
  isFilledText,
  type RecoveryExportPage,
  type RecoveryPackRecord,
  utf8Bytes,
} from '../formats';
import { assertRecoveryOwner, OF_PROJECT, projectKey, type WorkerScope } from '../scope';
import { byteBoundedPrefix, bytesOf, pageLimit, type Sized } from './budget';
import { toPackRow } from './packRow';
import { readStream } from './streams';

type Heading = Omit<RecoveryPackRecord, 'record'>;

export interface PackPage extends RecoveryExportPage {
  /** More waits that found no room. */
  isCut: boolean;
}

/**
 * The extra byte is for the comma between entries.
 */
const bytesInPack = (entry: object) => utf8Bytes(JSON.stringify(entry)) + 1;

/** The records after the cursor, as many as one pack holds; null when there are none. */
export async function readRecoveryExportPackPage(
  db: SqliteConnection,
  scope: WorkerScope & { projectId: string },
  cursor: number,
  limit?: number,
): Promise<PackPage | null> {
  assertRecoveryOwner(scope);
  demand(isFilledText(scope.projectId) && importInteger(cursor), 'recovery_cursor_invalid');
  const read = <Row>(column: string, count: number) =>
    db.all<Heading & Row>(
      `SELECT sequence, source_table AS sourceTable, record_id AS recordId, change_kind AS changeKind, ${column}
       FROM recovery_export_changes_v1 WHERE ${OF_PROJECT} AND sequence > ? ORDER BY sequence LIMIT ?`,
      [...projectKey(scope), cursor, count],
    );

  // One transaction keeps the stream's counters and the rows in step while both are read.
  return runAtomicTransaction(db, 'read_recovery_pack_page', async () => {
    const stream = await readStream(db, scope);
    // A project without a stream fails here as well, even at cursor 0.
    demand(stream && cursor <= stream.next_sequence, 'recovery_cursor_ahead');
    if (cursor === stream.next_sequence) return null;

    const sizes = await read<Sized>(bytesOf('record_json'), pageLimit(limit));
    const estimate = byteBoundedPrefix(sizes, ({ record_bytes: _, ...head }) => bytesInPack({ ...head, record: null }));
    const rows = await read<{ record_json: string }>('record_json', estimate);
    // After cursor 5 the rows must be 6, 7, 8 and so on. Pruned records would otherwise be skipped
    // silently.
    demand(rows.length > 0 && rows.every((row, index) => row.sequence === cursor + index + 1), 'recovery_sequence_gap');
    const loaded = rows.map(({ record_json: text, ...heading }) => ({ ...heading, record: toPackRow(text) }));
    // toPackRow() may change a record's length, for instance by adding a payload hash, so the
    // first count was only an estimate.
    const exact = loaded.map((entry) => ({ record_bytes: bytesInPack(entry) }));
    const records = loaded.slice(
      0,
      byteBoundedPrefix(exact, () => 0),
    );

    const toSequence = cursor + records.length;
    const barrier = stream.baseline_complete_sequence;
    // A barrier beyond this page is held back, so that no reader takes the baseline for complete
    // too early.
    const baselineCompleteSequence = barrier !== null && barrier <= toSequence ? barrier : null;
    const isCut = toSequence < stream.next_sequence;
    return { fromSequence: cursor + 1, toSequence, records, baselineCompleteSequence, isCut };
  });
}
