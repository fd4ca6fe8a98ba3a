/*
 * Copies existing rows into the change feed, a page per call, going through the sources in order
 * and through each by project and key. The progress row remembers the source and the last row
 * copied, and it moves in the same transaction that appends the records, so a failed call leaves
 * neither half behind. Once the sources are used up, further calls append one barrier to each
 * stream that has none. Callers repeat the call until it reports complete.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction, runQueuedRead } from '@/database/atomicTransaction';
import {
  RECOVERY_EXPORT_SOURCES,
  type RecoveryExportSource,
  recoveryRecordJson,
} from '@/database/offlineV2/schema/recoveryExport';
import { BARRIER_ID, BARRIER_TABLE, barrierRecord, demand } from '../formats';
import { assertRecoveryOwner, OF_PROJECT, OF_WORKER, projectKey, type WorkerScope, workerKey } from '../scope';
import { byteBoundedPrefix, bytesOf, pageLimit, type Sized } from './budget';
import { addStream, type BaselineCursor, type ExportStream, readBaselineCursor } from './streams';

/**
 * Bytes counted on top of each row's text when a page is measured, because the text is not all
 * that a record takes up in a pack.
 */
const RECORD_ALLOWANCE = 512;
const STREAMS_PER_PAGE = 50;

type Project = WorkerScope & { projectId: string };

/** One step of copying the rows that are older than the change feed into it; afterwards, of closing new streams. */
export async function captureRecoveryBaselinePage(
  db: SqliteConnection,
  owner: WorkerScope,
  limit?: number,
): Promise<{ captured: number; complete: boolean }> {
  assertRecoveryOwner(owner);
  // Finished work is recognised by reading alone, so repeated calls after the end write nothing.
  if (await runQueuedRead(db, () => isComplete(db, owner))) return { captured: 0, complete: true };
  return runAtomicTransaction(db, 'recovery_baseline_page', async () => {
    // Creates the progress row on the first call and leaves an existing one as it is, so the
    // position survives later calls.
    await db.run(
      'INSERT OR IGNORE INTO recovery_export_baselines_v1 (company_id, worker_id) VALUES (?, ?)',
      workerKey(owner),
    );
    const cursor = await readBaselineCursor(db, owner);
    demand(cursor, 'recovery_baseline_progress_missing');
    const source = RECOVERY_EXPORT_SOURCES[cursor.source_index];
    if (!source) return { captured: 0, complete: await finalizePage(db, owner, cursor) };
    return { captured: await copyPage(db, owner, source, cursor, pageLimit(limit)), complete: false };
  });
}

async function isComplete(db: SqliteConnection, owner: WorkerScope): Promise<boolean> {
  const cursor = await readBaselineCursor(db, owner);
  // The stored flag is not enough: an index short of the source list also means work is left, for
  // instance after the list has grown.
  if (cursor?.complete !== 1 || cursor.source_index < RECOVERY_EXPORT_SOURCES.length) return false;
  // A stream made after the flag was set has no barrier yet, and this reopens the work for it.
  const open = await db.first(
    `SELECT 1 FROM recovery_export_streams_v1 WHERE ${OF_WORKER} AND baseline_complete_sequence IS NULL`,
    workerKey(owner),
  );
  return open === null;
}

async function copyPage(
  db: SqliteConnection,
  owner: WorkerScope,
  source: RecoveryExportSource,
  cursor: BaselineCursor,
  limit: number,
): Promise<number> {
  const { table, keyColumn } = source;
  const record = recoveryRecordJson(source, 'r');
  const read = <Row>(columns: string, count: number) =>
    db.all<Row>(
      `SELECT ${columns} FROM ${table} r INDEXED BY idx_recovery_scope_${table}
       WHERE ${OF_WORKER} AND (project_id, ${keyColumn}) > (?, ?) AND length(trim(project_id)) > 0
       ORDER BY project_id, ${keyColumn} LIMIT ?`,
      [...workerKey(owner), cursor.after_project, cursor.after_key, count],
    );
  // Only sizes are read at first, then just as many texts as fit. Both reads start from the same
  // cursor within one transaction, so the count applies to the same leading rows.
  const sizes = await read<Sized>(bytesOf(record), limit);
  const rows = await read<{ projectId: string; id: string; text: string }>(
    `project_id AS projectId, ${keyColumn} AS id, ${record} AS text`,
    byteBoundedPrefix(sizes, () => RECORD_ALLOWANCE),
  );
  for (const { projectId, id, text } of rows) await append(db, { ...owner, projectId }, table, id, text);

  // A source is used up only if fewer rows than the limit were found and all of them were copied.
  // With limit 3 and exactly 3 rows left, the cursor stays on this source, and the next call
  // copies 0 and moves on.
  const last = sizes.length < limit && rows.length === sizes.length ? undefined : rows.at(-1);
  await db.run(
    `UPDATE recovery_export_baselines_v1 SET source_index = ?, after_project = ?, after_key = ? WHERE ${OF_WORKER}`,
    [cursor.source_index + (last ? 0 : 1), last?.projectId ?? '', last?.id ?? '', ...workerKey(owner)],
  );
  return rows.length;
}

/** Walks the streams round and round, so that one that was made later gets its barrier too. */
async function finalizePage(db: SqliteConnection, owner: WorkerScope, cursor: BaselineCursor): Promise<boolean> {
  const streams = await db.all<ExportStream & { project_id: string }>(
    `SELECT project_id, next_sequence, baseline_complete_sequence FROM recovery_export_streams_v1
     WHERE ${OF_WORKER} AND project_id > ? ORDER BY project_id LIMIT ?`,
    [...workerKey(owner), cursor.finalized_project, STREAMS_PER_PAGE],
  );
  for (const stream of streams) {
    if (stream.baseline_complete_sequence !== null) continue;
    const project = { ...owner, projectId: stream.project_id };
    // append() will raise next_sequence by one, so the barrier is given the number it is about to
    // receive. At 12 it is built for 13.
    const { record } = barrierRecord(project, stream.next_sequence + 1);
    await append(db, project, BARRIER_TABLE, BARRIER_ID, JSON.stringify(record));
    // Must follow append(): by then next_sequence is the barrier's own number, 13 in that example.
    await db.run(
      `UPDATE recovery_export_streams_v1 SET baseline_source = ?, baseline_complete_sequence = next_sequence
       WHERE ${OF_PROJECT}`,
      [RECOVERY_EXPORT_SOURCES.length, ...projectKey(project)],
    );
  }
  // A short page means the end was reached, and the walk starts over from the first project. With
  // exactly 50 streams the first page is full, and the empty second one ends the round.
  const isShort = streams.length < STREAMS_PER_PAGE;
  const isComplete = cursor.complete === 1 || isShort;
  await db.run(`UPDATE recovery_export_baselines_v1 SET finalized_project = ?, complete = ? WHERE ${OF_WORKER}`, [
    isShort ? '' : streams.at(-1)!.project_id,
    Number(isComplete),
    ...workerKey(owner),
  ]);
  return isComplete;
}

async function append(db: SqliteConnection, project: Project, table: string, id: string, text: string): Promise<void> {
  const key = projectKey(project);
  // The stream row has to exist first: without it the update would change nothing and the insert
  // would select nothing, both without an error.
  await addStream(db, project);
  // Raised before the insert reads it, so next_sequence holds the last number given out, and the
  // numbers of a stream have no holes.
  await db.run(`UPDATE recovery_export_streams_v1 SET next_sequence = next_sequence + 1 WHERE ${OF_PROJECT}`, key);
  await db.run(
    `INSERT INTO recovery_export_changes_v1
       (company_id, worker_id, project_id, sequence, source_table, record_id, change_kind, origin, record_json)
     SELECT company_id, worker_id, project_id, next_sequence, ?, ?, 'upsert', 'baseline', ?
     FROM recovery_export_streams_v1 WHERE ${OF_PROJECT}`,
    [table, id, text, ...key],
  );
}
