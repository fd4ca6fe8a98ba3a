/*
 * Records a worker's check-in or check-out in the local SQLite database, together with the
 * operation to be sent and a journal line, so that these are saved together or not at all. The two
 * entry points settle the company, the new ids and the time, then run the work in one atomic
 * transaction that can be retried when the disk is full, and start retention afterwards. A
 * check-in first ends a visit left open, and the interruption this yields is passed on into the
 * payload of the new operation. A check-out first verifies the stored visit, and whether that was
 * interrupted decides which session status it expects and what it sends. The functions ending in
 * Tx rely on the caller's transaction to undo their earlier writes when a later step throws.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { finiteOrNull, isFilled } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { byClock, byOffice, CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { runAtomicTransaction } from '../../atomicTransaction';
import { OperationJournalRepository } from '../journal';
import type { LocalCommitResult } from '../types';
import { requireCompanyId, type StoreContext } from './context';
import { commitSessionInterruptionTx } from './interruptions';
import { OPEN_ENTRY } from './isAttendanceOperationallyActive';
import { insertOpenVisit, queueOperation } from './ledgerWrites';
import { CLOCK_OFFSET } from './openSessions';
import { normalizeAttendanceRuntimeContext } from './runtimeContext';
import { runCommitWithDiskFullRetry } from './storageFull';

export interface CheckInCommand {
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  /**
   * Milliseconds by the clock of the device, which may differ from office time; the payload can
   * carry the offset between them.
   */
  checkInTs: number;
  /** Romania day of the check-in. */
  dateKey: string;
  operationId: string;
  idempotencyKey: string;
  sessionGeneration?: number | null;
  /** "A" for check-ins the application commits itself, "D" for those the native core recorded. */
  fallbackStep?: string | null;
  /** The hash the native core gave its transition. */
  payloadHash?: string | null;
  /**
   * Queued as JSON for sending. Two of its values also steer the commit: requiresReview marks the
   * entry for review only when it is exactly true, and the capture offset places the end of a
   * visit left open.
   */
  payload: Record<string, unknown>;
}

/**
 * Company, worker, project, session and entry must all match the stored visit; a mismatch in one
 * of them is refused as missing linkage.
 */
export interface CheckOutCommand {
  companyId: string;
  workerId: string;
  projectId: string;
  sessionId: string;
  entryId: string;
  checkOutTs: number;
  /**
   * Stored as given; it is not calculated from, or compared with, the two times.
   */
  hoursWorked: number;
  operationId: string;
  idempotencyKey: string;
  sessionGeneration?: number | null;
  payload: Record<string, unknown>;
  payloadHash?: string | null;
  /**
   * When empty or absent, the id already stored on the entry is kept.
   */
  serverEntryId?: string | null;
  /** Of an interrupted entry: the revision and the interruption this check-out answers. */
  expectedLocalRevision?: number | null;
  resolvesInterruptionOperationId?: string | null;
  fallbackStep?: string | null;
}

/** The interruption that the backend must know before a check-in; stored in that check-in's payload. */
export interface InterruptionDependency {
  operationId: string;
  idempotencyKey: string;
  mobileSessionId: string;
  /**
   * Holds the id of the interrupted entry, as the field before it holds that of its session.
   */
  mobileSegmentId: string;
}

export async function commitCheckIn(context: StoreContext, command: CheckInCommand): Promise<LocalCommitResult> {
  const companyId = context.requireCompanyId(command.companyId, 'offline_v2_checkin');
  const scoped = { ...command, companyId };
  const database = await context.getDb();
  // Ids and time are drawn outside the retried function, so a second attempt after a full disk
  // writes the same ids and times as the first.
  const ids = {
    sessionId: context.createId('session'),
    entryId: context.createId('entry'),
    outboxId: context.createId('outbox'),
  };
  const now = context.now();
  const result = await runCommitWithDiskFullRetry(context, database, () =>
    runAtomicTransaction(database, 'offline_v2_commit_checkin', async () => {
      const dependency = await repairStrandedOpenStateForWorker(database, scoped, now);
      return commitCheckInTx(database, scoped, ids, now, dependency);
    }),
  );
  // Reached only after the commit has succeeded, and not awaited, so the caller does not wait for
  // old rows to be removed.
  context.maybeRunRetention(database);
  return result;
}

/**
 * A visit that was never closed must not keep its worker from starting the next one: it ends as interrupted at the new
 * check-in, for people to settle its hours.
 */
async function repairStrandedOpenStateForWorker(
  database: SqliteConnection,
  command: CheckInCommand,
  now: number,
): Promise<InterruptionDependency | null> {
  // A blank worker is passed over here and refused by the identity check in commitCheckInTx,
  // before anything is written.
  if (!isFilled(command.workerId)) return null;
  const owner = [requireCompanyId(command.companyId, 'offline_v2_stranded_recovery'), command.workerId];
  // If no entry is open, the newest one may have been interrupted earlier, and the new check-in
  // must then name that interruption as well.
  const dependency =
    (await interruptOpenEntry(database, command, now, finiteOrNull(command.payload[CAPTURE_OFFSET_PAYLOAD_KEY]))) ??
    (await interruptionOfNewestEntry(database, owner));
  // Catches sessions still marked active after the step above, such as one whose entry is already
  // closed. A session that was just interrupted has a different status by now and is left alone.
  await database.run(
    `UPDATE sessions SET status = 'needs_review', updated_at = ?
      WHERE company_id = ? AND worker_id = ? AND status = 'active_local'`,
    [now, ...owner],
  );
  return dependency;
}

/** Runs inside a transaction that the caller opened. The time is by the visit's clock, unless it comes with another's. */
export async function interruptOpenEntry(
  database: SqliteConnection,
  { companyId, workerId, checkInTs }: Pick<CheckInCommand, 'companyId' | 'workerId' | 'checkInTs'>,
  now: number,
  offsetMs: number | null = null,
  interruptionReason = 'pre_checkin_stranded_recovery',
): Promise<InterruptionDependency | null> {
  // The outer join keeps an open entry in the result even when its check-in operation is not in
  // the outbox; its session generation is then null. The project is not part of the search, so a
  // visit to another project is found too.
  const open = await database.first<{
    entryId: string;
    sessionId: string;
    projectId: string;
    checkInTs: number;
    localRevision: number;
    sessionGeneration: number | null;
    clockOffsetMs: number | null;
  }>(
    `SELECT e.entry_id AS entryId, e.session_id AS sessionId, e.project_id AS projectId, e.check_in_ts AS checkInTs,
        e.local_revision AS localRevision, o.session_generation AS sessionGeneration,
        ${CLOCK_OFFSET} AS clockOffsetMs
      FROM time_entries_v2 e
      LEFT JOIN outbox_v2 o ON o.entry_id = e.entry_id AND o.company_id = e.company_id AND o.worker_id = e.worker_id
        AND o.event_type = 'checkin_create'
      WHERE e.company_id = ? AND e.worker_id = ? AND ${OPEN_ENTRY} LIMIT 1`,
    [companyId, workerId],
  );
  if (!open) return null;
  const { clockOffsetMs } = open;
  // Converts the new check-in to office time and from there to the clock of the open visit,
  // because the end must be comparable with that visit's own start. With a visit clock two hours
  // behind and a new check-in at 10:00 by a correct clock, the end is written as 08:00. If the
  // visit's offset is unknown, the new one serves in both directions.
  const endTs = offsetMs === null ? checkInTs : byClock(byOffice(checkInTs, offsetMs), clockOffsetMs ?? offsetMs);
  // A visit of the future began under a clock that was ahead: it must not forbid another until that time.
  const isLater = checkInTs >= open.checkInTs || open.checkInTs > now;
  // Built from the entry and its revision, so repeating the interruption of the same state gives
  // the same key, while a later revision gives a new one.
  const operationId = `interruption:${open.entryId}:${open.localRevision}`;
  // The end is raised to the visit's start only if the new check-in is later or the visit lies in
  // the future. Otherwise it passes unchanged: a start at 11:00 by a clock two hours ahead and a
  // check-in at 10:00 by a correct one give 12:00, which is valid, whereas an end before the start
  // is refused and undoes the whole check-in.
  await commitSessionInterruptionTx(
    database,
    {
      companyId,
      workerId,
      projectId: open.projectId,
      sessionId: open.sessionId,
      entryId: open.entryId,
      checkInTs: open.checkInTs,
      interruptedAt: isLater ? Math.max(open.checkInTs, endTs) : endTs,
      clockOffsetMs,
      interruptionReason,
      operationId,
      idempotencyKey: operationId,
      expectedLocalRevision: open.localRevision,
      sessionGeneration: open.sessionGeneration,
    },
    now,
  );
  return {
    operationId,
    idempotencyKey: operationId,
    mobileSessionId: open.sessionId,
    mobileSegmentId: open.entryId,
  };
}

/**
 * Looks at the newest entry alone, with the creation time deciding between equal check-in times.
 * Once a check-out has answered the interruption, the state is 'closed' and the result is null.
 */
async function interruptionOfNewestEntry(
  database: SqliteConnection,
  owner: string[],
): Promise<InterruptionDependency | null> {
  const newest = await database.first<InterruptionDependency & { operationalState: string | null }>(
    `SELECT operational_state AS operationalState, interruption_operation_id AS operationId,
        interruption_idempotency_key AS idempotencyKey, session_id AS mobileSessionId, entry_id AS mobileSegmentId
      FROM time_entries_v2 WHERE company_id = ? AND worker_id = ?
      ORDER BY check_in_ts DESC, created_at DESC LIMIT 1`,
    owner,
  );
  if (newest?.operationalState !== 'interrupted' || !newest.operationId || !newest.idempotencyKey) return null;
  // Picks the four fields one by one because the result goes into the payload as it is, and the
  // state read for the test above must not be sent along.
  const { operationId, idempotencyKey, mobileSessionId, mobileSegmentId } = newest;
  return { operationId, idempotencyKey, mobileSessionId, mobileSegmentId };
}

/** Runs inside a transaction that the caller opened. */
export async function commitCheckInTx(
  database: SqliteConnection,
  command: CheckInCommand,
  ids: LocalCommitResult,
  now: number,
  dependency: InterruptionDependency | null = null,
): Promise<LocalCommitResult> {
  const { sessionId, entryId, outboxId } = ids;
  requireCommitIdentity(command, ids, now);
  const { payload } = command;
  // The normalised context goes to the visit's own rows only; the queued operation below keeps the
  // payload's original values.
  await insertOpenVisit(
    database,
    {
      ...command,
      sessionId,
      entryId,
      runtimeContext: normalizeAttendanceRuntimeContext(payload),
      needsReview: payload.requiresReview === true,
    },
    now,
  );
  await queueOperation(
    database,
    command,
    ids,
    {
      eventType: 'checkin_create',
      payloadJson: JSON.stringify(dependency ? { ...payload, dependsOnInterruption: dependency } : payload),
      // The native core's hash covers the payload as it was given.
      payloadHash: dependency ? null : command.payloadHash,
    },
    // An interruption written by the same transaction must be sent first.
    { createdAt: now + 1, updatedAt: now },
  );
  // The journal line belongs to the same transaction, so a check-in that is rolled back leaves no
  // success behind.
  await new OperationJournalRepository(database).append({
    operationId: command.operationId,
    aggregateType: 'session',
    aggregateId: sessionId,
    stage: 'local_checkin_commit',
    outcome: 'success',
    metadata: { entryId, outboxId },
  });
  return { sessionId, entryId, outboxId };
}

export async function commitCheckOut(context: StoreContext, command: CheckOutCommand): Promise<LocalCommitResult> {
  const companyId = context.requireCompanyId(command.companyId, 'offline_v2_checkout');
  const database = await context.getDb();
  // Only the outbox id is new, as the session and entry already exist. It is drawn before the
  // retry, so both attempts use the same one.
  const outboxId = context.createId('outbox');
  const now = context.now();
  const result = await runCommitWithDiskFullRetry(context, database, () =>
    runAtomicTransaction(database, 'offline_v2_commit_checkout', () =>
      commitCheckOutTx(database, { ...command, companyId }, outboxId, now),
    ),
  );
  context.maybeRunRetention(database);
  return result;
}

/** Runs inside a transaction that the caller opened. */
export async function commitCheckOutTx(
  database: SqliteConnection,
  command: CheckOutCommand,
  outboxId: string,
  now: number,
): Promise<LocalCommitResult> {
  const { sessionId, entryId } = command;
  const ids = { sessionId, entryId, outboxId };
  requireCommitIdentity(command, ids, now);
  // Must run before the updates: it reads the state they overwrite, and its answer selects the
  // session status, the payload and the hash further down.
  const interrupted = await requireOpenVisit(database, command);
  // The order matches the four placeholders that open both WHERE clauses below.
  const visit = [sessionId, command.companyId, command.workerId, command.projectId];

  const session = await database.run(
    `UPDATE sessions SET check_out_ts = ?, status = 'closed_local', updated_at = ?
      WHERE session_id = ? AND company_id = ? AND worker_id = ? AND project_id = ?
        AND status = ? AND check_out_ts IS NULL`,
    [command.checkOutTs, now, ...visit, interrupted ? 'interrupted_local' : 'active_local'],
  );
  // No changed row means the session is not in the expected state; throwing rolls the transaction
  // back.
  if (session.changes === 0) throw new Error('offline_v2_checkout_session_not_active');

  // The nulls given to COALESCE leave a column as it was, so a check-out can raise the review mark
  // but cannot clear it. The revision goes up with each close, from 0 to 1 for a plain visit and
  // from 1 to 2 for one interrupted once.
  const entry = await database.run(
    `UPDATE time_entries_v2 SET check_out_ts = ?, hours_worked = ?, status = 'pending', sync_state = 'pending',
        server_entry_id = COALESCE(?, server_entry_id), needs_review = COALESCE(?, needs_review),
        operational_state = 'closed', local_revision = local_revision + 1, updated_at = ?
      WHERE session_id = ? AND company_id = ? AND worker_id = ? AND project_id = ?
        AND entry_id = ? AND check_out_ts IS NULL`,
    [
      command.checkOutTs,
      command.hoursWorked,
      command.serverEntryId || null,
      command.payload.requiresReview === true ? 1 : null,
      now,
      ...visit,
      entryId,
    ],
  );
  if (entry.changes === 0) throw new Error('offline_v2_checkout_entry_not_open');

  const { resolvesInterruptionOperationId } = command;
  // The closing operation names the interruption it answers. That changes the payload, so the
  // command's hash is not stored with it.
  const payload = interrupted ? { ...command.payload, resolvesInterruptionOperationId } : command.payload;
  await queueOperation(
    database,
    command,
    ids,
    {
      eventType: 'checkout_update',
      payloadJson: JSON.stringify(payload),
      payloadHash: interrupted ? null : command.payloadHash,
    },
    { createdAt: now, updatedAt: now },
  );
  // There is one request for a company, worker and day. A second check-out on that day updates it
  // and keeps the earlier request time.
  await database.run(
    `INSERT INTO gps_archive_close_requests_v1 (company_id, worker_id, day_key, reason, requested_at)
      VALUES (?, ?, ?, 'checkout', ?)
      ON CONFLICT (company_id, worker_id, day_key) DO UPDATE
        SET reason = excluded.reason, requested_at = MIN(requested_at, excluded.requested_at)`,
    [command.companyId, command.workerId, getRomaniaDayKey(command.checkOutTs), now],
  );
  await new OperationJournalRepository(database).append({
    operationId: command.operationId,
    aggregateType: 'time_entry',
    aggregateId: entryId,
    stage: 'local_checkout_commit',
    outcome: 'success',
    metadata: { sessionId, outboxId },
  });
  return ids;
}

/** Answers whether the visit was interrupted before; fails when the check-out does not fit it. */
async function requireOpenVisit(database: SqliteConnection, command: CheckOutCommand): Promise<boolean> {
  // The join finds a visit only if session and entry agree on company, worker and project. The
  // checks then run from linkage to interruption, open state and time, so a repeated check-out
  // with a bad time is reported as already closed.
  const visit = await database.first<{
    sessionStatus: string;
    checkInTs: unknown;
    checkOutTs: number | null;
    operationalState: string | null;
    localRevision: number;
    interruptionOperationId: string | null;
  }>(
    `SELECT s.status AS sessionStatus, e.check_in_ts AS checkInTs, e.check_out_ts AS checkOutTs,
        e.operational_state AS operationalState, e.local_revision AS localRevision,
        e.interruption_operation_id AS interruptionOperationId
      FROM sessions s JOIN time_entries_v2 e ON e.session_id = s.session_id
        AND e.company_id = s.company_id AND e.worker_id = s.worker_id AND e.project_id = s.project_id
      WHERE s.session_id = ? AND e.entry_id = ? AND s.company_id = ? AND s.worker_id = ? AND s.project_id = ?`,
    [command.sessionId, command.entryId, command.companyId, command.workerId, command.projectId],
  );
  if (!visit) throw new Error('offline_v2_checkout_missing_local_linkage');

  const interrupted = visit.operationalState === 'interrupted';
  // The comparison is strict: a command that leaves the revision out does not match an interrupted
  // entry, whatever its revision.
  const answersInterruption =
    command.expectedLocalRevision === visit.localRevision &&
    command.resolvesInterruptionOperationId === visit.interruptionOperationId;
  if (interrupted && !answersInterruption) throw new Error('offline_v2_checkout_interruption_revision_conflict');

  // An interrupted session counts as open only while its entry is interrupted too.
  const open = visit.sessionStatus === 'active_local' || (interrupted && visit.sessionStatus === 'interrupted_local');
  if (!open || visit.checkOutTs !== null) throw new Error('offline_v2_checkout_already_closed');

  // Equal times pass, which allows a visit of no length. A stored check-in that is not a number
  // skips this comparison.
  const beforeCheckIn = typeof visit.checkInTs === 'number' && command.checkOutTs < visit.checkInTs;
  if (!Number.isFinite(command.checkOutTs) || beforeCheckIn) throw new Error('offline_v2_checkout_invalid_timestamp');
  return interrupted;
}

/**
 * Shared by both commits and called before their own writes. One blank among the eight texts, or a
 * time that is not finite, stops the commit.
 */
function requireCommitIdentity(
  command: Pick<CheckInCommand, 'companyId' | 'workerId' | 'projectId' | 'operationId' | 'idempotencyKey'>,
  ids: LocalCommitResult,
  now: number,
): void {
  const { companyId, workerId, projectId, operationId, idempotencyKey } = command;
  const { sessionId, entryId, outboxId } = ids;
  const texts = [companyId, workerId, projectId, operationId, idempotencyKey, sessionId, entryId, outboxId];
  if (!texts.every(isFilled) || !Number.isFinite(now)) throw new Error('offline_v2_commit_identity_invalid');
}

/**
 * The day follows Romanian time, so in summer a check-out from 21:00 UTC on belongs to the next
 * day. A time without a day key throws, which undoes the check-out as well.
 */
function getRomaniaDayKey(instant: number): string {
  const dayKey = Number.isFinite(instant) ? toRomaniaDateKey(instant) : '';
  if (!dayKey) throw new Error('gps_archive_checkout_timestamp_invalid');
  return dayKey;
}
