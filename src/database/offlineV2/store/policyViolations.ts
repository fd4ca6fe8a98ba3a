/*
 * Stores the alerts that attendance rules raised about an operation and lists them per worker.
 * Incoming alerts are untyped, so each is first reduced to trimmed texts and a strict boolean, and
 * unusable ones are dropped. What remains is inserted in one atomic transaction together with a
 * single journal entry for the batch. The table's conflict rule, not a prior lookup, makes a
 * repeated batch harmless.
 */
import { isRecord } from '@/utils/plainData';
import { runAtomicTransaction } from '../../atomicTransaction';
import { OperationJournalRepository } from '../journal';
import type { PolicyViolationRow } from '../types';
import type { StoreContext } from './context';
import { type StoredRow, toPolicyViolationRow } from './rows';
import { trimmedText } from './values';

/** What the company's attendance rules had to say about an operation, in words for the worker. */
export interface ComplianceAlert {
  type: string;
  severity: string;
  title: string;
  message: string;
  blockCheckIn: boolean;
}

export interface PolicyViolationBatch {
  companyId: string;
  operationId: string;
  workerId: string;
  projectId?: string | null;
  entryId?: string | null;
  sessionId?: string | null;
  /** Where the alerts came from. */
  source: string;
  /**
   * Untyped on purpose of the checks below: anything but an array counts as no alerts.
   */
  alerts: unknown;
  complianceMode?: string | null;
  metadata?: Record<string, unknown> | null;
}

/** Null for an alert without any of its four texts. */
export function sanitizePolicyAlert(value: unknown): ComplianceAlert | null {
  if (!isRecord(value)) return null;
  const type = trimmedText(value.type);
  const severity = trimmedText(value.severity);
  const title = trimmedText(value.title);
  const message = trimmedText(value.message);
  // One blank text is enough to drop the alert.
  if (!type || !severity || !title || !message) return null;
  // Only the boolean true blocks; 'true' or 1 becomes false.
  return { type, severity, title, message, blockCheckIn: value.blockCheckIn === true };
}

/** Keeps each alert of an operation once, whole batch or nothing. */
export async function persistPolicyViolations(
  context: StoreContext,
  batch: PolicyViolationBatch,
): Promise<{ inserted: number }> {
  const companyId = context.requireCompanyId(batch.companyId, 'offline_v2_policy');
  const { operationId, workerId, source } = batch;
  const given = Array.isArray(batch.alerts) ? batch.alerts : [];
  const alerts = given.map(sanitizePolicyAlert).filter((alert) => alert !== null);
  // Returns before the transaction, so a batch with nothing usable leaves no journal entry either.
  if (!operationId || !workerId || alerts.length === 0) return { inserted: 0 };

  const now = context.now();
  const projectId = batch.projectId || null;
  // An empty id becomes null here, which the ?? in the journal entry relies on to fall back to the
  // operation id.
  const entryId = batch.entryId || null;
  const metadataJson = batch.metadata ? JSON.stringify(batch.metadata) : null;
  const database = await context.getDb();
  const inserted = await runAtomicTransaction(database, 'offline_v2_persist_policy_violations', async () => {
    let stored = 0;
    for (const alert of alerts) {
      // An alert is the same if operation, source, type and message agree; title and severity do
      // not count. A repeat with a new title therefore changes 0 rows and the stored title stays.
      const { changes } = await database.run(
        `INSERT INTO policy_violations_v2 (violation_id, company_id, operation_id, worker_id, project_id, entry_id,
            session_id, source, alert_type, severity, title, message, is_blocking, compliance_mode, metadata_json,
            created_at, updated_at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
          ON CONFLICT (operation_id, source, alert_type, message) DO NOTHING`,
        [
          context.createId('policy'),
          companyId,
          operationId,
          workerId,
          projectId,
          entryId,
          batch.sessionId || null,
          source ?? null,
          alert.type,
          alert.severity,
          alert.title,
          alert.message,
          alert.blockCheckIn ? 1 : 0,
          batch.complianceMode || null,
          metadataJson,
          now,
          now,
        ],
      );
      stored += changes;
    }
    // Written even when every alert was a repeat. An alertCount of 2 with an insertedCount of 0
    // then tells a repeat from a first delivery. Sharing the connection puts the entry in the same
    // transaction as the rows.
    await new OperationJournalRepository(database).append({
      operationId,
      aggregateType: 'time_entry',
      aggregateId: entryId ?? operationId,
      stage: 'policy_violation_persisted',
      outcome: 'success',
      metadata: { source, alertCount: alerts.length, insertedCount: stored, projectId, workerId },
    });
    return stored;
  });
  // Comes after the transaction has ended, and its outcome does not affect the answer.
  context.maybeRunRetention(database);
  return { inserted };
}

export async function listPolicyViolationsForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
  limit = 50,
): Promise<PolicyViolationRow[]> {
  const company = context.requireCompanyId(companyId, 'offline_v2_policy_list');
  const database = await context.getDb();
  // Newest first, so the limit cuts off the oldest.
  const rows = await database.all<StoredRow>(
    'SELECT * FROM policy_violations_v2 WHERE company_id = ? AND worker_id = ? ORDER BY created_at DESC LIMIT ?',
    [company, workerId, limit],
  );
  return rows.map(toPolicyViolationRow);
}
