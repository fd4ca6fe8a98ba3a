/*
 * Finds the changes of a worker's tasks that the server has not confirmed yet, and refuses a new
 * change while one stands in its way. Two outbox tables go through one query shape, filled in from
 * CHANNELS, and their rows end in a single list beside the revision and state from the task
 * snapshots. The SQL fragments leave most columns unqualified, so each binds to the innermost
 * query that it is put into. Readers outside a transaction ask for a turn first, while the guard
 * runs on the connection of the transaction that it protects.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { finiteOrNull } from '@/utils/plainData';
import { allEqual, type Columns, placeholders } from '../../sql';
import { isRefusedReport, REPORT_EVENT, STEPS_EVENT } from '../states';
import type {
  MobileAgentScope,
  PendingTaskTransition,
  PendingTaskTransitionList,
  TaskSnapshotProgress,
} from '../types';
import { assertScope } from './checks';
import { type ConnectionSource, takeTurn, transactions } from './context';
import { IS_ACTIVE } from './leases';
import { ownerColumns, workerColumns } from './rows';
import { mapFieldSubjectSnapshot, SNAPSHOTS_TABLE } from './snapshots';

/**
 * Caps both the distinct task ids of one call and the rows taken from each channel.
 */
const LIMIT = 500;
/**
 * Matches anywhere in a transaction's label. A new kind of write to these tables needs a label
 * with one of these words in it, or subscribers are not told of it.
 */
const LABELS_OF_CHANGES = /task|field_action|field_subject|persist_pulled_page/;

/** The JSON functions fail the whole statement on one unreadable text. */
const PAYLOAD = "IIF(json_valid(payload_json), payload_json, '{}')";

export const IS_TASK_ACTION = "subject_type = 'task' AND action_type = 'task_event'";
/**
 * IS gives 0 where the event type is missing, while = would give NULL. That matters under the NOT
 * in CHANNELS: NOT NULL is NULL again, and a refused action without an event type would drop out
 * of the list.
 */
export const isEvent = (type: string) => `json_extract(${PAYLOAD}, '$.eventType') IS '${type}'`;
export const IS_STEP_SUBMISSION = isEvent(STEPS_EVENT);

/** A change that was made behind ticks counts on the revision that they were to make. */
const hasLostItsSteps = (taskColumn: string) => `EXISTS (
  SELECT 1 FROM field_action_outbox_v1 steps INDEXED BY idx_field_action_subject
  WHERE steps.company_id = change.company_id AND steps.worker_id = change.worker_id
    AND ${IS_TASK_ACTION} AND steps.subject_id = change.${taskColumn} AND steps.state <> 'done' AND ${IS_STEP_SUBMISSION}
    AND steps.created_at <= change.created_at AND steps.updated_at >= change.created_at)`;

/**
 * A delivered change counts until a snapshot shows a revision above the one that it was made against, a refused one
 * until its task has gone and come back.
 */
const isUnconfirmed = (taskColumn: string) => `(
  ${IS_ACTIVE}
  OR (state = 'dead_letter' AND synced_at IS NULL)
  OR (state = 'done' AND json_type(${PAYLOAD}, '$.taskBaseRevision') = 'integer'
    AND json_extract(${PAYLOAD}, '$.taskBaseRevision') - ${hasLostItsSteps(taskColumn)} >= COALESCE((
      SELECT snapshot.server_revision FROM ${SNAPSHOTS_TABLE} snapshot
      WHERE snapshot.company_id = change.company_id AND snapshot.worker_id = change.worker_id
        AND snapshot.subject_type = 'task' AND snapshot.subject_id = change.${taskColumn}), 0)))`;

/**
 * SQLite refuses a statement whose INDEXED BY names an index that is gone or cannot be used, so a
 * migration that touches either index has to be matched here. The alias `change` is what the
 * shared conditions refer to.
 */
const CHANNELS = [
  {
    channel: 'field_action',
    from: 'field_action_outbox_v1 change INDEXED BY idx_field_action_subject',
    taskColumn: 'subject_id',
    columns: `operation_id AS operationId, json_extract(${PAYLOAD}, '$.eventType') AS eventType, NULL AS source`,
    // Refused steps can be handed in anew, so they must not lock the task.
    condition: `${IS_TASK_ACTION}
      AND NOT (state = 'dead_letter' AND server_receipt_status IS 'rejected' AND ${IS_STEP_SUBMISSION})`,
  },
  {
    channel: 'task_event',
    from: 'task_worker_events_v1 change INDEXED BY idx_task_worker_events_task_occurred',
    taskColumn: 'task_id',
    columns: `event_id AS operationId, event_type AS eventType, json_extract(${PAYLOAD}, '$.source') AS source`,
    condition: "event_type <> 'seen'",
  },
] as const;

/**
 * The event type may come out of JSON, so it can be null or no string at all until the reader
 * converts it.
 */
type ChangeRow = Omit<PendingTaskTransition, 'channel' | 'eventType'> & { eventType: unknown; source: unknown };

export async function readPendingTaskTransitions(
  db: SqliteConnection,
  scope: MobileAgentScope,
  askedIds: readonly string[],
): Promise<PendingTaskTransitionList> {
  // Repeated ids count once against the limit and bind one placeholder each.
  const taskIds = [...new Set(askedIds)];
  demand(taskIds.length <= LIMIT, 'task_pending_scope_limit');
  const list: PendingTaskTransitionList = { complete: true, rows: [] };
  if (taskIds.length === 0) return list;

  const owner = ownerColumns(scope);
  for (const { channel, from, taskColumn, columns, condition } of CHANNELS) {
    // A delivered change made on revision 4 is listed while the snapshot stands at 4 and drops out
    // at 5. If its steps got stuck, EXISTS yields 1, and 4 - 1 = 3 lets it drop out at 4 already.
    // Without a snapshot the revision counts as 0. The values are bound as the placeholders stand:
    // owner first, then ids.
    const changes = await db.all<ChangeRow>(
      `SELECT ${taskColumn} AS taskId, ${columns}, state, occurred_at AS occurredAt FROM ${from}
        WHERE ${allEqual(owner)} AND ${taskColumn} IN (${placeholders(taskIds)})
          AND ${condition} AND ${isUnconfirmed(taskColumn)}
        LIMIT ${LIMIT + 1}`,
      [...Object.values(owner), ...taskIds],
    );
    // The query asks for 501 rows, so a 501st proves that something was cut off. One full channel
    // marks the whole list incomplete.
    if (changes.length > LIMIT) list.complete = false;
    for (const { source, eventType, ...change } of changes.slice(0, LIMIT)) {
      // These rows are dropped after the limit was applied, so they still use up places in it.
      if (source === 'canonical_confirmed' || eventType === 'seen') continue;
      list.rows.push({ ...change, eventType: String(eventType ?? ''), channel });
    }
  }
  const progress = await readProgress(db, scope, taskIds);
  // `progress` is left out, not empty, when none of the tasks has a live snapshot.
  return progress.length > 0 ? { ...list, progress } : list;
}

async function readProgress(
  db: SqliteConnection,
  scope: MobileAgentScope,
  taskIds: readonly string[],
): Promise<TaskSnapshotProgress[]> {
  // Snapshots are looked up by worker, the outboxes by owner. Deleted snapshots are skipped here,
  // yet their revision still counts when a delivered change is judged.
  const worker = workerColumns(scope);
  const rows = await db.all<Columns>(
    `SELECT * FROM ${SNAPSHOTS_TABLE} WHERE ${allEqual(worker)}
      AND subject_type = 'task' AND subject_id IN (${placeholders(taskIds)}) AND deleted_at IS NULL`,
    [...Object.values(worker), ...taskIds],
  );
  return rows.map(mapFieldSubjectSnapshot).map(({ subject, serverRevision, payload }) => ({
    taskId: subject.subjectId,
    serverRevision,
    workerState: typeof payload.workerState === 'string' ? payload.workerState : null,
    workerStateUpdatedAt: finiteOrNull(payload.workerStateUpdatedAt),
  }));
}

/** A field action, or a worker's event of a task: it lies in one of the two tables. */
export async function deleteRefused(db: SqliteConnection, scope: MobileAgentScope, id: string): Promise<void> {
  const owner = ownerColumns(scope);
  // Each entry ends in the id column, to which the statement adds `= ?`, so the id is bound before
  // the owner. The state condition spares a change that is still on its way.
  for (const table of ['field_action_outbox_v1 WHERE operation_id', 'task_worker_events_v1 WHERE event_id']) {
    const values = [id, ...Object.values(owner)];
    await db.run(`DELETE FROM ${table} = ? AND ${allEqual(owner)} AND state = 'dead_letter'`, values);
  }
}

/**
 * For the inside of a transaction: no other write can come between this and the insert that it guards. A new report
 * takes the place of a refused one.
 */
export async function assertNoPendingTaskTransition(
  db: SqliteConnection,
  scope: MobileAgentScope,
  taskId: string,
  eventType: unknown,
  mayFollow: (earlier: PendingTaskTransition) => boolean = isRefusedReport,
) {
  // A list that was cut short fails as well, since a row that was not read might be the one that
  // forbids the change.
  const { complete, rows } = await readPendingTaskTransitions(db, scope, [taskId]);
  demand(complete && rows.every(mayFollow), 'task_transition_pending');
  // Only a new report clears the refused ones. Any other event that passes leaves them where they
  // are.
  const replaced = eventType === REPORT_EVENT ? rows.filter(isRefusedReport) : [];
  for (const { operationId } of replaced) await deleteRefused(db, scope, operationId);
}

export async function listPendingTaskTransitions(
  source: ConnectionSource,
  scope: MobileAgentScope,
  taskIds: readonly string[],
): Promise<PendingTaskTransitionList> {
  assertScope(scope);
  return takeTurn(source, (db) => readPendingTaskTransitions(db, scope, taskIds));
}

/** Tells when the pending transitions are worth reading again. */
export function subscribeTaskTransitions(listener: () => void): () => void {
  return transactions.subscribe((label) => {
    if (LABELS_OF_CHANGES.test(label)) listener();
  });
}
