/*
 * Keeps the place of a worker's recovery export in SQLite: one stream row per project and a
 * baseline cursor for the worker. The key fragments and the parameter helpers come from the scope
 * module in pairs, so a changed fragment needs its parameters changed in the same order. Nothing
 * here advances a sequence or the cursor.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { OF_PROJECT, OF_WORKER, projectKey, type WorkerScope, workerKey } from '../scope';

type Project = WorkerScope & { projectId: string };

export interface ExportStream {
  /** The sequence of the last record that was written. */
  next_sequence: number;
  baseline_complete_sequence: number | null;
}

export interface BaselineCursor {
  source_index: number;
  after_project: string;
  after_key: string;
  finalized_project: string;
  complete: number;
}

export function readStream(db: SqliteConnection, project: Project): Promise<ExportStream | null> {
  return db.first(
    `SELECT next_sequence, baseline_complete_sequence FROM recovery_export_streams_v1 WHERE ${OF_PROJECT}`,
    projectKey(project),
  );
}

/**
 * Where the row's key is already taken, OR IGNORE leaves the old row and its numbering alone, so a
 * repeated call does no harm.
 */
export async function addStream(db: SqliteConnection, project: Project): Promise<void> {
  await db.run(
    'INSERT OR IGNORE INTO recovery_export_streams_v1 (company_id, worker_id, project_id) VALUES (?, ?, ?)',
    projectKey(project),
  );
}

/**
 * Pages by key: the last id of one page goes in as the next `after`, and the strict comparison
 * keeps it from coming back.
 */
export async function listStreamProjects(
  db: SqliteConnection,
  owner: WorkerScope,
  after: string,
  limit: number,
): Promise<string[]> {
  const rows = await db.all<{ project_id: string }>(
    `SELECT project_id FROM recovery_export_streams_v1 WHERE ${OF_WORKER} AND project_id > ? ORDER BY project_id LIMIT ?`,
    [...workerKey(owner), after, limit],
  );
  return rows.map((row) => row.project_id);
}

/** Grows with every change to any of the worker's attendance rows. */
export async function countChanges(db: SqliteConnection, owner: WorkerScope): Promise<number> {
  const row = await db.first<{ changes: number | null }>(
    `SELECT sum(next_sequence) AS changes FROM recovery_export_streams_v1 WHERE ${OF_WORKER}`,
    workerKey(owner),
  );
  // SQL's sum over no rows is null, which counts as no changes.
  return row?.changes ?? 0;
}

export function readBaselineCursor(db: SqliteConnection, owner: WorkerScope): Promise<BaselineCursor | null> {
  return db.first(`SELECT * FROM recovery_export_baselines_v1 WHERE ${OF_WORKER}`, workerKey(owner));
}
