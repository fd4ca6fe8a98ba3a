/*
 * Mends outbox rows that lack an owner or carry a work-site key as their project, along with the
 * rows tied to them in other tables. Each repair reads a limited batch of the oldest rows, works
 * out in memory what they need and writes it in one atomic transaction. That read comes before the
 * transaction, so the writes check again: the owner repair fills only blank values, and the
 * project repair changes an outbox row only while it is still in the state that was read.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isFilled } from '@/utils/plainData';
import { runAtomicTransaction } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { OperationJournalRepository } from '../journal';
import { HAS_WORKSITE_SUFFIX, WORKSITE_SUFFIX } from '../schema/largeLedger';
import { OUTBOX_STATES } from '../schema/states';
import type { OutboxState } from '../types';
import type { StoreContext } from './context';
import {
  extractOutboxScopeFromPayload,
  isWorksiteIdentityDeadLetterRetryCandidate,
  normalizeWorksiteRuntimeProjectId,
  patchWorksiteRuntimeProjectPayload,
} from './payloads';
import { wholeWithin } from './values';

export interface OutboxScopeBackfillResult {
  /**
   * Counts the rows read, even those whose payload had nothing to offer. A value equal to the
   * limit can mean that more rows are waiting.
   */
  scanned: number;
  /**
   * A row that lacks both values counts once here and once in each of the two counts below, so
   * those can add up to more than this one.
   */
  updatedRows: number;
  companyRowsUpdated: number;
  sessionGenerationRowsUpdated: number;
}

export interface WorksiteProjectIdentityRepairResult {
  scannedOutboxRows: number;
  outboxRowsUpdated: number;
  outboxRowsRequeued: number;
  /**
   * Counts rows of dead_letter_v2 that got the new payload, whether or not their operation was
   * requeued.
   */
  deadLetterRowsUpdated: number;
  sessionRowsUpdated: number;
  timeEntryRowsUpdated: number;
  sampleRowsUpdated: number;
  nativeClaimRowsUpdated: number;
}

/** Fills the owner of rows that were stored without one, from what their payloads say. */
export async function backfillOutboxScopeFromPayload(
  context: StoreContext,
  limit = 500,
): Promise<OutboxScopeBackfillResult> {
  const database = await context.getDb();
  const rows = await database.all<{
    outboxId: string;
    entryId: string;
    sessionId: string;
    companyId: string | null;
    sessionGeneration: number | null;
    payloadJson: string;
  }>(
    `SELECT outbox_id AS outboxId, entry_id AS entryId, session_id AS sessionId, company_id AS companyId,
        session_generation AS sessionGeneration, payload_json AS payloadJson
      FROM outbox_v2
      WHERE state IN (${sqlList(OUTBOX_STATES.active)})
        AND (TRIM(COALESCE(company_id, '')) = '' OR COALESCE(session_generation, 0) <= 0)
      ORDER BY created_at LIMIT ?`,
    [limit],
  );
  // Keeps only rows whose payload supplies something they lack. A row with company 'c1' and
  // generation 0 whose payload says 'c2' and 4 gets newCompanyId null and newGeneration 4: the
  // stored company wins.
  const planned = rows
    .map((row) => {
      const scope = extractOutboxScopeFromPayload(row.payloadJson);
      return {
        ...row,
        newCompanyId: isFilled(row.companyId) ? null : scope.companyId,
        newGeneration: (row.sessionGeneration ?? 0) > 0 ? null : scope.sessionGeneration,
      };
    })
    .filter((row) => row.newCompanyId !== null || row.newGeneration !== null);

  if (planned.length > 0) {
    const now = context.now();
    await runAtomicTransaction(database, 'offline_v2_backfill_outbox_scope_from_payload', async () => {
      for (const { outboxId, entryId, sessionId, newCompanyId, newGeneration } of planned) {
        // The operation's entry and session get the same company. Rows run from oldest to newest,
        // so if two operations of one session name different companies, the older fills the
        // session and the later finds it filled.
        if (newCompanyId !== null) {
          await fillCompany(database, 'outbox_v2', 'outbox_id', outboxId, newCompanyId, now);
          await fillCompany(database, 'time_entries_v2', 'entry_id', entryId, newCompanyId, now);
          await fillCompany(database, 'sessions', 'session_id', sessionId, newCompanyId, now);
        }
        if (newGeneration !== null) {
          // The CASE spares a generation that became positive after the read; updated_at moves
          // either way.
          await database.run(
            `UPDATE outbox_v2 SET updated_at = ?,
                session_generation = CASE WHEN COALESCE(session_generation, 0) <= 0 THEN ? ELSE session_generation END
              WHERE outbox_id = ?`,
            [now, newGeneration, outboxId],
          );
        }
      }
    });
  }
  // These counts come from the plan, not from the database's change counts, and leave out the
  // entries and sessions filled along the way.
  return {
    scanned: rows.length,
    updatedRows: planned.length,
    companyRowsUpdated: planned.filter((row) => row.newCompanyId !== null).length,
    sessionGenerationRowsUpdated: planned.filter((row) => row.newGeneration !== null).length,
  };
}

/**
 * Table and key go into the SQL text as they are, because SQLite cannot bind names, so callers
 * must pass constants. A company already present stays, though the row's updated_at still moves to
 * now.
 */
async function fillCompany(
  database: SqliteConnection,
  table: string,
  key: string,
  id: string,
  companyId: string,
  now: number,
): Promise<void> {
  await database.run(
    `UPDATE ${table} SET updated_at = ?,
        company_id = CASE WHEN TRIM(COALESCE(company_id, '')) = '' THEN ? ELSE company_id END
      WHERE ${key} = ?`,
    [now, companyId, id],
  );
}

interface PlannedRepair {
  outboxId: string;
  operationId: string;
  entryId: string;
  sessionId: string;
  previousProjectId: string;
  projectId: string;
  payloadJson: string;
  previousState: OutboxState;
  requeued: boolean;
}

/**
 * Puts the project where the ledger holds the key of a native work site, and gives the operations that the backend
 * refused for it another try.
 */
export async function repairWorksiteRuntimeProjectIdentity(
  context: StoreContext,
  limit = 500,
): Promise<WorksiteProjectIdentityRepairResult> {
  const database = await context.getDb();
  // The limit bounds the outbox rows alone. The updates of the other tables below cover every
  // matching row, whatever the limit.
  const rows = await database.all<RepairCandidate>(
    `SELECT outbox_id AS outboxId, operation_id AS operationId, entry_id AS entryId, session_id AS sessionId,
        project_id AS projectId, payload_json AS payloadJson, state, last_error_code AS lastErrorCode,
        last_error_message AS lastErrorMessage
      FROM outbox_v2
      WHERE state IN (${sqlList(OUTBOX_STATES.unsettled)}) AND ${HAS_WORKSITE_SUFFIX}
      ORDER BY created_at LIMIT ?`,
    [wholeWithin(limit, 1, 500, 0)],
  );
  const planned = rows.map(planRepair).filter((repair) => repair !== null);
  const now = context.now();
  // An empty plan does not end the work, since other tables may still hold such keys. The second
  // query runs only when the plan is empty.
  if (planned.length === 0 && !(await database.first(ANY_WITH_SUFFIX))) {
    return { ...NOTHING_REPAIRED, scannedOutboxRows: rows.length };
  }

  return runAtomicTransaction(database, 'offline_v2_repair_worksite_runtime_project_identity', async () => {
    // SQLite evaluates the right-hand sides of SET against the old row, so runtime_candidate_key
    // receives the full key although project_id is shortened in the same statement.
    const sessions = await database.run(
      `UPDATE sessions SET ${WITHOUT_SUFFIX}, updated_at = ?, runtime_candidate_key =
          CASE WHEN TRIM(COALESCE(runtime_candidate_key, '')) = '' THEN project_id ELSE runtime_candidate_key END
        WHERE ${HAS_WORKSITE_SUFFIX}`,
      [now],
    );
    const cutSuffix = async (table: string) =>
      (await database.run(`UPDATE ${table} SET ${WITHOUT_SUFFIX}, updated_at = ? WHERE ${HAS_WORKSITE_SUFFIX}`, [now]))
        .changes;
    // The awaits in this literal run in the order written, one update after the other.
    const result: WorksiteProjectIdentityRepairResult = {
      ...NOTHING_REPAIRED,
      scannedOutboxRows: rows.length,
      sessionRowsUpdated: sessions.changes,
      timeEntryRowsUpdated: await cutSuffix('time_entries_v2'),
      sampleRowsUpdated: await cutSuffix('location_activity_samples_v2'),
      nativeClaimRowsUpdated: await cutSuffix('native_checkout_claims_v2'),
    };
    for (const repair of planned) await repairOutboxRow(database, repair, now, result);
    return result;
  });
}

/**
 * One hit in one table is enough, hence the LIMIT on the whole union. The outbox is not asked, as
 * the repair has just read it.
 */
const ANY_WITH_SUFFIX = ['sessions', 'time_entries_v2', 'location_activity_samples_v2', 'native_checkout_claims_v2']
  .map((table) => `SELECT 1 FROM ${table} WHERE ${HAS_WORKSITE_SUFFIX}`)
  .join(' UNION ALL ')
  .concat(' LIMIT 1');

/**
 * Spread into a new object at each use, so that adding to a result never changes this constant.
 */
const NOTHING_REPAIRED: WorksiteProjectIdentityRepairResult = {
  scannedOutboxRows: 0,
  outboxRowsUpdated: 0,
  outboxRowsRequeued: 0,
  deadLetterRowsUpdated: 0,
  sessionRowsUpdated: 0,
  timeEntryRowsUpdated: 0,
  sampleRowsUpdated: 0,
  nativeClaimRowsUpdated: 0,
};

/**
 * Cuts by length without looking at what it removes: were the suffix 10 characters long, a key of
 * 30 would keep its first 20. It must therefore go with HAS_WORKSITE_SUFFIX in the WHERE clause,
 * or ordinary project ids would be shortened.
 */
const WITHOUT_SUFFIX = `project_id = substr(project_id, 1, length(project_id) - ${WORKSITE_SUFFIX.length})`;

interface RepairCandidate {
  outboxId: string;
  operationId: string;
  entryId: string;
  sessionId: string;
  projectId: string;
  payloadJson: string;
  state: OutboxState;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
}

/**
 * The project in the row's own column comes first, and the one found in the payload serves only
 * when the column yields none. Without either there is no plan and the outbox row stays as it is.
 */
function planRepair(row: RepairCandidate): PlannedRepair | null {
  const identity = normalizeWorksiteRuntimeProjectId(row.projectId);
  const patch = patchWorksiteRuntimeProjectPayload(row.payloadJson, identity?.raw);
  const projectId = identity?.projectId ?? patch.projectId;
  if (!projectId) return null;
  return {
    outboxId: row.outboxId,
    operationId: row.operationId,
    entryId: row.entryId,
    sessionId: row.sessionId,
    previousProjectId: row.projectId,
    projectId,
    payloadJson: patch.payloadJson,
    previousState: row.state,
    requeued:
      row.state === 'dead_letter' &&
      isWorksiteIdentityDeadLetterRetryCandidate(row.lastErrorCode, row.lastErrorMessage),
  };
}

async function repairOutboxRow(
  database: SqliteConnection,
  repair: PlannedRepair,
  now: number,
  result: WorksiteProjectIdentityRepairResult,
): Promise<void> {
  const { outboxId, entryId, sessionId, previousProjectId, projectId, previousState, requeued } = repair;
  // Begins with a comma because it continues the SET list. Rows that are not requeued keep their
  // state, retry count and last error.
  const freshStart = `, state = 'pending', retry_count = 0, next_retry_at = NULL, last_error_code = NULL,
      last_error_message = NULL`;
  const row = await database.run(
    `UPDATE outbox_v2 SET project_id = ?, payload_json = ?, updated_at = ? ${requeued ? freshStart : ''}
      WHERE outbox_id = ? AND state = ?`,
    [projectId, repair.payloadJson, now, outboxId, previousState],
  );
  // The row has left the state it was read in, so its entry, dead letter and journal must stay
  // untouched too.
  if (row.changes === 0) return;
  result.outboxRowsUpdated += row.changes;

  if (requeued) {
    result.outboxRowsRequeued += 1;
    // Takes the entry out of review along with its operation. An entry already synced keeps that
    // sync_state; any other value becomes 'pending'.
    await database.run(
      `UPDATE time_entries_v2 SET needs_review = 0,
          status = CASE status WHEN 'pending_review' THEN 'pending' ELSE status END,
          sync_state = CASE sync_state WHEN 'synced' THEN 'synced' ELSE 'pending' END, updated_at = ?
        WHERE entry_id = ?`,
      [now, entryId],
    );
  }
  // The copy in dead_letter_v2 gets the same payload even without a requeue. In that case the
  // replay count grows by 0, and COALESCE keeps the earlier replay time because the bound value is
  // null.
  if (previousState === 'dead_letter') {
    const deadLetters = await database.run(
      `UPDATE dead_letter_v2 SET payload_json = ?, replay_count = replay_count + ?,
          last_replay_at = COALESCE(?, last_replay_at)
        WHERE outbox_id = ?`,
      [repair.payloadJson, requeued ? 1 : 0, requeued ? now : null, outboxId],
    );
    result.deadLetterRowsUpdated += deadLetters.changes;
  }
  await new OperationJournalRepository(database).append({
    operationId: repair.operationId,
    aggregateType: 'outbox',
    aggregateId: outboxId,
    stage: 'runtime_project_identity_repaired',
    outcome: 'info',
    metadata: { entryId, sessionId, previousProjectId, projectId, previousState, requeued },
  });
}
