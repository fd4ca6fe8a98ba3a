/*
 * Stores safety reports in SQLite and moves them through their states until a matching receipt
 * ends them. `enqueueReport` writes a pending row, `claimNextDue` leases one row to a runtime, and
 * that runtime reports the outcome with one of the `mark…` methods, which act on a row just while
 * the claim is still its own. `getNextWakeAt` tells when the next claim is worth trying. Steps
 * that read before they write run in one transaction; single statements go through the queued
 * helpers.
 */
import { crypto } from '#platform/crypto';
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import { runAtomicTransaction, runQueuedRead, runQueuedWrite } from '../../atomicTransaction';
import { sqlList, WRITTEN_AHEAD } from '../../sql';
import { canonicalPayloadJson } from '../canonicalJson';
import { offlineV2SqliteClient } from '../client';
import { REPORT_STATES } from '../schema/states';
import { checkedInput, deliveryId, isReceiptFor, reportOf, type SafetyReportInput } from './report';
import { type SafetyIncidentOutboxRow as Row, selectRows, TABLE, updateRows } from './rows';

/**
 * The parameters must begin with the company and then the worker wherever this condition opens the
 * statement.
 */
const OWN = 'company_id = ? AND worker_id = ?';
/**
 * Takes the outbox id and then the claim owner. A runtime whose claim was taken over matches no
 * row, so a late answer cannot overwrite the work of the new holder.
 */
const HELD = `outbox_id = ? AND state = 'processing' AND claim_owner = ?`;
const UNCLAIMED = { processing_started_at: null, claim_owner: null, lease_expires_at: null };
const NO_ERROR = { last_error_code: null, last_error_message: null };

const bounded = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));
/**
 * With `next_retry_at` set to now the row can be claimed at once. `retry_count` is not touched, so
 * being released or recovered costs no retry.
 */
const dueAgain = (now: number) => ({ ...UNCLAIMED, state: 'retrying', next_retry_at: now, updated_at: now });
const leaseEnded = (now: number) => ({ ...dueAgain(now), last_error_code: 'processing_lease_expired' });

/** Keeps a fall or a call for help until the backend's receipt for exactly this report is stored. */
export class SafetyIncidentOutboxRepository {
  constructor(
    private readonly db: SqliteConnection,
    private readonly hashPayload = async (text: string) => `sha256:${await crypto.sha256(text)}`,
  ) {}

  static async fromDefaultDatabase(): Promise<SafetyIncidentOutboxRepository> {
    return new SafetyIncidentOutboxRepository(await offlineV2SqliteClient.getDb());
  }

  /**
   * Storing the same report again returns the row that is already there, so a caller may repeat
   * the call after a failure. An identity that comes back with other content throws.
   */
  async enqueueReport(given: SafetyReportInput): Promise<{ inserted: boolean; row: Row }> {
    const input = checkedInput(given);
    const {
      outboxId,
      companyId,
      workerId,
      operationId,
      idempotencyKey,
      localAlertId,
      createdAt = phoneTime.now(),
    } = input;
    const payloadJson = canonicalPayloadJson(reportOf(input));
    const payloadHash = await this.hashPayload(payloadJson);
    const report = { outboxId, operationId, idempotencyKey, localAlertId, payloadJson, payloadHash };

    return runAtomicTransaction(this.db, 'safety_incident_enqueue', async () => {
      // The three identities may lead to different rows, so more than one match has to be visible;
      // a limit of 1 would hide the conflict.
      const [known, another] = await selectRows(
        this.db,
        `${OWN} AND (operation_id = ? OR idempotency_key = ? OR local_alert_id = ?) ORDER BY created_at LIMIT 4`,
        [companyId, workerId, operationId, idempotencyKey, localAlertId],
      );
      if (another) throw new Error('safety_incident_identity_integrity_conflict');
      if (known) {
        // The keys of `report` are also field names of a row, which is what makes this comparison
        // work. The outbox id is compared too, but `createdAt` is not: repeating a report at a
        // later time is no collision.
        const isSame = Object.entries(report).every(([field, value]) => known[field as keyof Row] === value);
        if (!isSame) throw new Error('safety_incident_identity_collision');
        return { inserted: false, row: known };
      }
      // The first six columns are filled from `Object.values(report)`, so they must keep the order
      // in which `report` is written above. The seven values after them follow the column list in
      // the same way.
      await this.db.run(
        `INSERT INTO ${TABLE} (outbox_id, operation_id, idempotency_key, local_alert_id, payload_json, payload_hash,
            company_id, worker_id, project_id, occurred_at, created_at, updated_at, operation_kind, state, retry_count)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'report', 'pending', 0)`,
        [
          ...Object.values(report),
          companyId,
          workerId,
          input.projectId ?? null,
          input.occurredAt,
          createdAt,
          createdAt,
        ],
      );
      // Reading the row back gives a new report the same form as one that is found on a later
      // call.
      const [row] = await selectRows(this.db, `${OWN} AND operation_id = ?`, [companyId, workerId, operationId]);
      if (!row) throw new Error('safety_incident_persistence_failed');
      return { inserted: true, row };
    });
  }

  async getByOperationId(companyId: string, workerId: string, operationId: string): Promise<Row | null> {
    return (await this.read(`${OWN} AND operation_id = ?`, [companyId, workerId, operationId]))[0] ?? null;
  }

  listAllForWorker(companyId: string, workerId: string, limit = 100): Promise<Row[]> {
    // Rounded down and kept within 1 to 500: 0 becomes 1, 2.7 becomes 2 and 1000 becomes 500.
    return this.read(`${OWN} ORDER BY created_at LIMIT ?`, [companyId, workerId, bounded(Math.floor(limit), 1, 500)]);
  }

  async getNextWakeAt(companyId: string, workerId: string): Promise<number | null> {
    // Takes the earliest moment at which a row needs attention: a pending one created at 100 and a
    // claim whose lease ends at 80 give 80. The result may lie in the past, which means that work
    // is due now. Without a matching row `MIN` yields NULL and the answer is null.
    const next = await runQueuedRead(this.db, (db) =>
      db.first<{ at: number | null }>(
        `SELECT MIN(CASE state
            WHEN 'pending' THEN created_at
            WHEN 'retrying' THEN COALESCE(next_retry_at, updated_at)
            ELSE COALESCE(lease_expires_at, updated_at) END) AS at
          FROM ${TABLE} WHERE ${OWN} AND state IN (${sqlList(REPORT_STATES.timed)})`,
        [companyId, workerId],
      ),
    );
    return next?.at ?? null;
  }

  /**
   * Frees abandoned claims, picks one due row and leases it, all in one transaction, so that two
   * runtimes do not get the same row. Null means that nothing is due for this worker.
   */
  async claimNextDue(
    companyId: string,
    workerId: string,
    owner: string,
    now = phoneTime.now(),
    leaseMs = 60_000,
  ): Promise<Row | null> {
    const claimOwner = deliveryId(owner, 'claim_owner');
    // Between 5 seconds and 5 minutes, whatever the caller asks for.
    const leaseExpiresAt = now + bounded(leaseMs, 5_000, 300_000);
    // Serves both statements below: company, worker, the time for the lease or retry comparison,
    // and the time for `WRITTEN_AHEAD`. Both conditions must keep that order of placeholders.
    const asOfNow = [companyId, workerId, now, now];
    return runAtomicTransaction(this.db, 'safety_incident_claim_due', async () => {
      const isAbandoned = `${OWN} AND state = 'processing' AND (lease_expires_at <= ? OR ${WRITTEN_AHEAD})`;
      // This has to come before the selection: a freed row becomes a retry due now and can be
      // picked again in the same call.
      await updateRows(this.db, leaseEnded(now), isAbandoned, asOfNow);
      // In SQLite the comparison `state = 'retrying'` is 0 or 1, so first attempts come before
      // retries, and the oldest comes first within each group.
      const [row] = await selectRows(
        this.db,
        `${OWN} AND state IN (${sqlList(REPORT_STATES.ready)})
          AND (next_retry_at IS NULL OR next_retry_at <= ? OR ${WRITTEN_AHEAD})
          ORDER BY state = 'retrying', created_at LIMIT 1`,
        asOfNow,
      );
      if (!row) return null;
      const claim = { processing_started_at: now, claim_owner: claimOwner, lease_expires_at: leaseExpiresAt };
      await updateRows(this.db, { ...claim, state: 'processing', updated_at: now }, 'outbox_id = ?', [row.outboxId]);
      // The row was read before the update, so the written values are laid over it by hand. A
      // column added to the claim has to be added here too. The last error stays visible to the
      // new holder.
      return { ...row, state: 'processing', processingStartedAt: now, claimOwner, leaseExpiresAt, updatedAt: now };
    });
  }

  /** Of every owner. */
  recoverStuckProcessing(startedAtOrBefore: number, now = phoneTime.now()): Promise<void> {
    // Goes by the start of the claim and not by its lease, so it also takes back claims whose
    // lease is still running.
    return this.change(leaseEnded(now), `state = 'processing' AND processing_started_at <= ?`, [startedAtOrBefore]);
  }

  /** What failed under the session before, and what earlier versions gave up because its worker had been moved to another site. */
  releaseBlockedAuth(companyId: string, workerId: string, now = phoneTime.now()): Promise<void> {
    const isGivenUpForSite = `state = 'needs_review' AND last_error_code = 'project_unavailable' AND project_id IS NOT NULL`;
    // The inner brackets keep the alternatives within this owner's rows. Waiting retries are
    // included, so they lose their delay and become due now as well.
    const isHeldBack = `${OWN} AND (state IN (${sqlList(REPORT_STATES.ready)}) OR state = 'blocked_auth' OR ${isGivenUpForSite})`;
    return this.change({ ...dueAgain(now), ...NO_ERROR }, isHeldBack, [companyId, workerId]);
  }

  /** From now on the report goes without its site. Its payload stays as it was, and with it the alert's identity. */
  leaveOutProject(outboxId: string, claimOwner: string): Promise<void> {
    // A row without a project no longer meets the `project_id IS NOT NULL` condition of
    // `releaseBlockedAuth`, so it is not brought back a second time for its site.
    return this.change({ project_id: null }, HELD, [outboxId, claimOwner]);
  }

  async markRetrying(
    outboxId: string,
    claimOwner: string,
    errorCode: string,
    errorMessage: string,
    nextRetryAt: number,
    now = phoneTime.now(),
  ): Promise<void> {
    // Written out because `retry_count + 1` is computed from the stored value, while `updateRows`
    // can only bind finished values.
    await runQueuedWrite(this.db, (db) =>
      db.run(
        `UPDATE ${TABLE} SET state = 'retrying', retry_count = retry_count + 1, next_retry_at = ?,
            processing_started_at = NULL, claim_owner = NULL, lease_expires_at = NULL,
            last_error_code = ?, last_error_message = ?, updated_at = ?
          WHERE ${HELD}`,
        [nextRetryAt, errorCode, errorMessage, now, outboxId, claimOwner],
      ),
    );
  }

  /** Until `releaseBlockedAuth`. */
  markBlockedAuth(outboxId: string, claimOwner: string, errorMessage: string, now = phoneTime.now()): Promise<void> {
    return this.change(stopped('blocked_auth', 'blocked_auth', errorMessage, now), HELD, [outboxId, claimOwner]);
  }

  markNeedsReview(
    outboxId: string,
    claimOwner: string,
    errorCode: string,
    errorMessage: string,
    now = phoneTime.now(),
  ): Promise<void> {
    return this.change(stopped('needs_review', errorCode, errorMessage, now), HELD, [outboxId, claimOwner]);
  }

  markAccepted(outboxId: string, claimOwner: string, receipt: unknown, now = phoneTime.now()): Promise<void> {
    return runAtomicTransaction(this.db, 'safety_incident_accept_receipt', async () => {
      // Looked up without the claim, because an accepted row has none and a repeated receipt must
      // still find it.
      const [row] = await selectRows(this.db, 'outbox_id = ?', [outboxId]);
      if (!row) throw new Error('safety_incident_outbox_missing');
      if (!isReceiptFor(row, receipt)) throw new Error('safety_incident_receipt_mismatch');
      const { receiptId, canonicalIncidentId, acceptedAt } = receipt;
      const json = canonicalPayloadJson(receipt);
      if (row.state === 'accepted') {
        const hasSameIds = row.serverReceiptId === receiptId && row.canonicalIncidentId === canonicalIncidentId;
        // Both sides are canonical JSON, so a different order of members in the repeated receipt
        // makes no difference, but any changed value does.
        if (!hasSameIds || row.serverReceiptJson !== json) throw new Error('safety_incident_receipt_collision');
        return;
      }
      const accepted = {
        ...stopped('accepted', null, null, now),
        server_receipt_id: receiptId,
        canonical_incident_id: canonicalIncidentId,
        server_receipt_json: json,
        accepted_at: acceptedAt,
      };
      // The update repeats the claim check, since the row above was found by its id alone. No
      // change means that another runtime holds the row or that it has left processing; the error
      // tells the caller that the receipt was not stored.
      const changes = await updateRows(this.db, accepted, HELD, [outboxId, claimOwner]);
      if (changes === 0) throw new Error('safety_incident_receipt_claim_lost');
    });
  }

  private read(where: string, params: readonly SqlValue[]): Promise<Row[]> {
    return runQueuedRead(this.db, (db) => selectRows(db, where, params));
  }

  /**
   * Drops the number of changed rows: a caller whose claim is lost gets no error and no sign of
   * it.
   */
  private async change(columns: Record<string, SqlValue>, where: string, params: readonly SqlValue[]): Promise<void> {
    await runQueuedWrite(this.db, (db) => updateRows(db, columns, where, params));
  }
}

/** A row that no claim holds and no time brings back. */
function stopped(state: Row['state'], code: string | null, message: string | null, now: number) {
  // Clearing the claim and the retry time together leaves nothing for a lease or a due time to act
  // on. Null for code and message, as on acceptance, wipes the error of an earlier attempt.
  return {
    ...UNCLAIMED,
    state,
    next_retry_at: null,
    last_error_code: code,
    last_error_message: message,
    updated_at: now,
  };
}
