/*
 * Keeps the latest known state of each field subject, such as a task, for a worker. An upsert
 * reads the stored row and compares server revisions: an older one is ignored, an equal one must
 * carry the same content, and a newer one replaces the row. When a deleted task comes back, the
 * worker's refused changes to it are settled in the same transaction. Deleted subjects stay as
 * rows with a deletion time; the getter returns them, and the list does so on request.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { officeTime } from '@/utils/time';
import { allEqual, type Columns, findRow, hasValues, insertRow, updateRow } from '../../sql';
import type { FieldSubjectType } from '../typeLists';
import type { FieldSubjectSnapshot, MobileAgentScope, PulledFieldSubjectSnapshot } from '../types';
import { assertScope, boundedCount, isCount, isTimestamp, serializeBoundedObject } from './checks';
import { type ConnectionSource, transact } from './context';
import { assertFieldSubject, MAX_FIELD_PAYLOAD_CHARS, toRecordWithSubject } from './fieldSubject';
import { workerColumns } from './rows';

export const SNAPSHOTS_TABLE = 'field_subject_snapshots_v1';
const MOST_LISTED = 500;

export interface SnapshotUpsert extends PulledFieldSubjectSnapshot {
  scope: MobileAgentScope;
  receivedAt?: number;
}

export interface SnapshotUpsertResult {
  applied: boolean;
  reason: 'inserted' | 'newer_revision' | 'same_revision' | 'stale_revision';
}

export interface SnapshotListOptions {
  subjectType?: FieldSubjectType;
  includeDeleted?: boolean;
  limit?: number;
}

export const mapFieldSubjectSnapshot: (row: Columns) => FieldSubjectSnapshot = toRecordWithSubject;

/**
 * Neither the device nor the session generation is part of the key, so a snapshot outlives a
 * sign-in and there is one row per worker and subject.
 */
function keyOf(scope: MobileAgentScope, subjectType: FieldSubjectType, subjectId: string): Columns {
  return { ...workerColumns(scope), subject_type: subjectType, subject_id: subjectId };
}

/**
 * Reads first and writes after, and may touch three tables, so the caller must run it inside a
 * transaction. upsertFieldSubjectSnapshot does that for a single snapshot; this form suits a
 * caller that has a transaction of its own.
 */
export async function upsertFieldSubjectSnapshotTx(
  db: SqliteConnection,
  { scope, subject, serverRevision, payload, deletedAt = null, receivedAt = officeTime.now() }: SnapshotUpsert,
): Promise<SnapshotUpsertResult> {
  assertScope(scope);
  assertFieldSubject(subject);
  demand(isCount(serverRevision), 'field subject server revision is invalid');
  const payloadJson = serializeBoundedObject(payload, 'field subject payload', MAX_FIELD_PAYLOAD_CHARS);
  demand(isTimestamp(receivedAt), 'field subject received timestamp is invalid');
  demand(deletedAt === null || isTimestamp(deletedAt), 'field subject tombstone timestamp is invalid');

  const key = keyOf(scope, subject.subjectType, subject.subjectId);
  // What one server revision must always mean. The times of receipt are kept out of it, so that
  // the same snapshot arriving later is a repeat and not a collision.
  const content = { project_id: subject.projectId ?? null, payload_json: payloadJson, deleted_at: deletedAt };
  const row = { ...content, server_revision: serverRevision, received_at: receivedAt, updated_at: receivedAt };
  const stored = await findRow(db, SNAPSHOTS_TABLE, key);
  if (!stored) {
    await insertRow(db, SNAPSHOTS_TABLE, { ...key, ...row });
    return { applied: true, reason: 'inserted' };
  }
  // With revision 7 stored, an arriving 6 changes nothing, not even the time of receipt. Pages
  // that arrive out of order therefore cannot turn a subject back.
  if (Number(stored.server_revision) > serverRevision) return { applied: false, reason: 'stale_revision' };
  const isSameRevision = stored.server_revision === serverRevision;
  // A second revision 7 with another project, payload or deletion time throws, and the row keeps
  // its first content.
  demand(!isSameRevision || hasValues(stored, content), 'field subject revision collision');
  // A repeat is written as well. Its content is equal, but its times are renewed, which moves the
  // subject up in the list.
  await updateRow(db, SNAPSHOTS_TABLE, key, row);
  // Judged by the row as it was read before the update: it had a deletion time and the new
  // snapshot has none. A task that was never deleted keeps its refused changes as they are.
  const hasComeBack = stored.deleted_at !== null && deletedAt === null;
  if (hasComeBack && subject.subjectType === 'task')
    await settleRefusedChanges(db, scope, subject.subjectId, receivedAt);
  return { applied: true, reason: isSameRevision ? 'same_revision' : 'newer_revision' };
}

/** What was refused while the task was somebody else's must not lock it now that it is this worker's again. */
async function settleRefusedChanges(db: SqliteConnection, scope: MobileAgentScope, taskId: string, now: number) {
  // One array serves both statements, so each must have its placeholders in this order: the time,
  // the company, the worker, the task.
  const values = [now, ...Object.values(workerColumns(scope)), taskId];
  const isRefused = `${allEqual(workerColumns(scope))} AND state = 'dead_letter'`;
  // The rows remain dead letters; only synced_at is set. Field actions that died without a
  // rejection by the server are left alone, while for the events below the dead state is enough.
  await db.run(
    `UPDATE field_action_outbox_v1 SET synced_at = ?
      WHERE ${isRefused} AND subject_type = 'task' AND subject_id = ? AND server_receipt_status = 'rejected'`,
    values,
  );
  await db.run(`UPDATE task_worker_events_v1 SET synced_at = ? WHERE ${isRefused} AND task_id = ?`, values);
}

export function upsertFieldSubjectSnapshot(source: ConnectionSource, input: SnapshotUpsert) {
  return transact(source, 'upsert_field_subject_snapshot', (db) => upsertFieldSubjectSnapshotTx(db, input));
}

/** Also a deleted subject's. */
export async function getFieldSubjectSnapshot(
  source: ConnectionSource,
  scope: MobileAgentScope,
  subjectType: FieldSubjectType,
  subjectId: string,
): Promise<FieldSubjectSnapshot | null> {
  assertScope(scope);
  const row = await findRow(await source.getDb(), SNAPSHOTS_TABLE, keyOf(scope, subjectType, subjectId));
  return row && mapFieldSubjectSnapshot(row);
}

/**
 * Most recently updated first; type and id settle equal times, so that the order is stable.
 * Deleted subjects are left out unless asked for, and they do not use up the limit.
 */
export async function listFieldSubjectSnapshots(
  source: ConnectionSource,
  scope: MobileAgentScope,
  { subjectType, includeDeleted = false, limit = 200 }: SnapshotListOptions = {},
): Promise<FieldSubjectSnapshot[]> {
  assertScope(scope);
  const db = await source.getDb();
  const filter = { ...workerColumns(scope), ...(subjectType && { subject_type: subjectType }) };
  const rows = await db.all<Columns>(
    `SELECT * FROM ${SNAPSHOTS_TABLE} WHERE ${allEqual(filter)} ${includeDeleted ? '' : 'AND deleted_at IS NULL'}
      ORDER BY updated_at DESC, subject_type, subject_id LIMIT ?`,
    [...Object.values(filter), boundedCount(limit, MOST_LISTED)],
  );
  return rows.map(mapFieldSubjectSnapshot);
}
