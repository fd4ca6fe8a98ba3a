import type { SqliteConnection } from '#platform/sqlite';
import { officeTime } from '@/utils/time';
import { byClock, MAX_TRUSTED_SKEW_MS } from '@/utils/time/captureSkew';
import { runAtomicTransaction, runQueuedRead, runQueuedWrite } from '../../atomicTransaction';
import { isWaitingForCopy } from '../controlRecords/restoreCaptureHold';
import { OperationJournalRepository } from '../journal';
import { endToldAt, isTakenBack, prepareOfficialAttendanceTables } from '../officialAttendanceMirrorRepository/schema';
import { CHECKIN_TOLERANCE_MS, hasEndedSince } from '../sameVisit';
import { cameByOffice, latestByOffice } from '../visitClock';
import { interruptOpenEntry } from './commits';
import type { StoreContext } from './context';
import { isAttendanceOperationallyActive, OPEN_ENTRY } from './isAttendanceOperationallyActive';
import { insertOpenVisit, queueOperation } from './ledgerWrites';
import {
  CLOCK_OFFSET,
  CLOCK_OFFSET_OR_COPIED,
  findEntryForAttendanceCommit,
  IS_OF_SERVER,
  MIRRORED_STAGE,
} from './openSessions';
import { backfillSessionRuntimeContext, normalizeAttendanceRuntimeContext } from './runtimeContext';
import { toNumberOrNull, toSessionGeneration, trimmedText } from './values';

export interface AdoptLocalSessionCommand {
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  checkInTs: number;
  /** Romania day of the check-in. */
  dateKey: string;
  sessionId?: string | null;
  entryId?: string | null;
  outboxId?: string | null;
  operationId?: string | null;
  idempotencyKey?: string | null;
  sessionGeneration?: number | null;
  payload?: Record<string, unknown>;
}

export interface AdoptedSession {
  sessionId: string;
  entryId: string;
  outboxId: string | null;
  created: boolean;
}

export interface ServerCheckInMirrorCommand {
  companyId: string;
  serverEntryId: string;
  checkInTs: number;
  /** The same moment by the phone's clock, where that differs: a new visit is kept in the phone's time, as all others. */
  phoneCheckInTs?: number;
  /** Romania day of the check-in. */
  dateKey: string;
  workerId?: string | null;
  projectId?: string | null;
  projectName?: string | null;
  operationId?: string | null;
  idempotencyKey?: string | null;
}

export interface MirroredCheckIn {
  sessionId: string;
  entryId: string;
  created: boolean;
}

/** Records a running visit that the phone remembers but the ledger lacks, so that the backend still learns of it. */
export async function adoptAuthoritativeLocalSession(
  context: StoreContext,
  command: AdoptLocalSessionCommand,
): Promise<AdoptedSession> {
  const workerId = trimmedText(command.workerId);
  const projectId = trimmedText(command.projectId);
  const projectName = trimmedText(command.projectName);
  const dateKey = trimmedText(command.dateKey);
  const checkInTs = toNumberOrNull(command.checkInTs);
  if (!workerId || !projectId || !projectName || !dateKey || checkInTs === null) {
    throw new Error('OfflineV2Store.adoptAuthoritativeLocalSession invalid input');
  }
  const companyId = context.requireCompanyId(command.companyId, 'offline_v2_adopt_session');
  const runtimeContext = normalizeAttendanceRuntimeContext(command.payload);
  const database = await context.getDb();

  const known = await findEntryForAttendanceCommit(context, companyId, workerId, projectId, checkInTs);
  if (known) {
    const { sessionId, entryId } = known;
    if (!isAttendanceOperationallyActive(known.checkOutTs, known.operationalState)) {
      throw new Error('offline_v2_adopt_visit_not_active');
    }
    await runQueuedWrite(database, () =>
      backfillSessionRuntimeContext(database, sessionId, runtimeContext, context.now()),
    );
    return { sessionId, entryId, outboxId: null, created: false };
  }

  const ids = {
    sessionId: trimmedText(command.sessionId) || context.createId('session'),
    entryId: trimmedText(command.entryId) || context.createId('entry'),
    outboxId: trimmedText(command.outboxId) || context.createId('outbox'),
  };
  const now = context.now();
  const given = command.payload ?? {};
  const sessionGeneration =
    toSessionGeneration(command.sessionGeneration) ??
    toSessionGeneration(given.session_generation ?? given.sessionGeneration);
  const operationId =
    trimmedText(command.operationId) ||
    `adopt_local_session_${safeIdText(workerId, 40)}_${safeIdText(projectId, 40)}_${Math.trunc(checkInTs)}`;
  const idempotencyKey = trimmedText(command.idempotencyKey) || operationId;
  const operation = { operationId, idempotencyKey, companyId, workerId, projectId, sessionGeneration };
  const payload = {
    worker_id: workerId,
    project_id: projectId,
    project_name: projectName,
    check_in: checkInTs,
    source: 'mobile',
    ...given,
    companyId,
    company_id: companyId,
    sessionGeneration,
    session_generation: sessionGeneration,
  };

  await runAtomicTransaction(database, 'offline_v2_adopt_local_session', async () => {
    await insertOpenVisit(database, { ...ids, ...operation, projectName, checkInTs, dateKey, runtimeContext }, now);
    const content = { eventType: 'checkin_create', payloadJson: JSON.stringify(payload) } as const;
    await queueOperation(database, operation, ids, content, { createdAt: now, updatedAt: now });
    await new OperationJournalRepository(database).append({
      operationId,
      aggregateType: 'session',
      aggregateId: ids.sessionId,
      stage: 'authoritative_local_session_adopted',
      outcome: 'success',
      metadata: { entryId: ids.entryId, outboxId: ids.outboxId, workerId, projectId },
    });
  });
  context.maybeRunRetention(database);
  return { ...ids, created: true };
}

/** Records a visit that the backend reported: it is known there, so nothing is queued for it. */
export async function mirrorServerCheckIn(
  context: StoreContext,
  command: ServerCheckInMirrorCommand,
): Promise<MirroredCheckIn> {
  const workerId = trimmedText(command.workerId);
  const projectId = trimmedText(command.projectId);
  const projectName = trimmedText(command.projectName);
  const serverEntryId = trimmedText(command.serverEntryId);
  const dateKey = trimmedText(command.dateKey);
  const checkInTs = toNumberOrNull(command.checkInTs);
  const companyId = context.requireCompanyId(command.companyId, 'offline_v2_mirror_server_checkin');
  if (!serverEntryId || !dateKey || checkInTs === null) {
    throw new Error('OfflineV2Store.mirrorServerCheckIn invalid input');
  }
  const database = await context.getDb();

  const mirrored = await findByServerId(database, companyId, serverEntryId);
  if (mirrored) return mirrored;
  const arrivedAt = command.phoneCheckInTs ?? checkInTs;
  if (workerId && projectId) {
    const linked = await linkByTime(context, database, [companyId, workerId, projectId, checkInTs], {
      serverEntryId,
      projectName,
    });
    if (linked) return linked;
  }
  if (!workerId || !projectId || !projectName) {
    throw new Error('OfflineV2Store.mirrorServerCheckIn invalid input');
  }

  const now = context.now();
  if (await hasLeftSince(database, [companyId, workerId, now], { projectId, checkInTs }))
    throw new Error(VISIT_NOT_ACTIVE);
  // The answer that told of it is older than what the phone has copied since.
  if (await isWithdrawn(database, serverEntryId)) throw new Error(VISIT_NOT_ACTIVE);
  // It comes with the copy, which no phone takes that has a visit already.
  if (await isWaitingForCopy(database, { companyId, workerId })) throw new Error(VISIT_NOT_ACTIVE);

  const sessionId = context.createId('session');
  const entryId = context.createId('entry');
  const derivedId = `mirror_server_checkin_${safeIdText(serverEntryId, 80)}`;
  const operationId = trimmedText(command.operationId) || derivedId;
  const visit = {
    sessionId,
    entryId,
    companyId,
    workerId,
    projectId,
    projectName,
    checkInTs: arrivedAt,
    dateKey,
    operationId,
    idempotencyKey: trimmedText(command.idempotencyKey) || derivedId,
    runtimeContext: normalizeAttendanceRuntimeContext(null),
    serverEntryId,
  };
  try {
    await runAtomicTransaction(database, 'offline_v2_mirror_server_checkin', async () => {
      await insertOpenVisit(database, visit, now);
      await new OperationJournalRepository(database).append({
        operationId,
        aggregateType: 'session',
        aggregateId: sessionId,
        stage: MIRRORED_STAGE,
        outcome: 'info',
        metadata: { entryId, serverEntryId, workerId, projectId, checkInTs },
      });
    });
  } catch (error) {
    // Another mirror of the same entry may have come first.
    const winner = await findByServerId(database, companyId, serverEntryId);
    if (winner) return winner;
    throw error;
  }
  context.maybeRunRetention(database);
  return { sessionId, entryId, created: true };
}

interface Worker {
  companyId: string;
  workerId: string;
}

/**
 * The core itself ends what it has begun for a worker whom it watches: with `until` only a visit that others had begun ends
 * here, if it had ended by that time of the office's. Without it he must not be watched just then.
 */
type Watch = { until: number; recordsByHand?: never } | { until?: never; recordsByHand: boolean };

/** By whose word a visit is over: of the others who had begun it, of its worker, who has left elsewhere, or of the office. */
export type EndedBy = 'others' | 'worker' | 'office';

/** Ends the worker's open visit as the copy of the official entries has it. Answers null where it goes on. */
export async function endVisitAsOfficial(
  context: StoreContext,
  { companyId, workerId, ...watch }: Worker & Watch,
): Promise<EndedBy | null> {
  const database = await context.getDb();
  await prepareOfficialAttendanceTables(database);
  const findEnded = async () => {
    const visit = await readOfficialState(database, { companyId, workerId });
    const endedBy = visit && whoEnded(visit, watch, officeTime.at(context.now()));
    return endedBy && { ...visit, endedBy };
  };
  if (!(await runQueuedRead(database, findEnded))) return null;
  return runAtomicTransaction(database, 'offline_v2_end_visit_as_official', async () => {
    // The worker may have ended it meanwhile.
    const visit = await findEnded();
    if (!visit) return null;
    const { endedBy, hours, entryId, sessionId } = visit;
    const now = context.now();
    const endTs = Math.max(visit.checkInTs, byClock(visit.endedAt ?? 0, visit.clockOffsetMs));
    if (visit.isTakenBack) {
      await removeVisit(database, visit);
      await journalOfficial(database, visit, 'server_withdrawal_mirrored_local');
    } else if (visit.isLeftToOffice) {
      // Somebody else has left it to the office. It hears so again: a copy of the ledger is refused in which an
      // interruption has no operation.
      await interruptOpenEntry(database, { companyId, workerId, checkInTs: endTs }, now, null, 'left_to_office');
    } else {
      await database.run(
        `UPDATE time_entries_v2 SET check_out_ts = ?, hours_worked = ?, operational_state = 'closed', status = 'synced',
            local_revision = local_revision + 1, updated_at = ? WHERE entry_id = ?`,
        [endTs, hours, now, entryId],
      );
      await database.run(
        `UPDATE sessions SET check_out_ts = ?, status = 'closed_local', updated_at = ? WHERE session_id = ?`,
        [endTs, now, sessionId],
      );
      await journalOfficial(database, visit, 'server_checkout_mirrored_local');
    }
    return endedBy;
  });
}

/** The office tells afterwards when somebody left. What it ends at the moment may still go on, and end here. */
const AFTERWARDS_MS = 3_600_000;

function whoEnded(visit: OfficialState, { until, recordsByHand }: Watch, officeNow: number): EndedBy | null {
  const { isOfOthers, isLeftToOffice, endedAt, hours, toldAt } = visit;
  if (visit.isTakenBack) return isOfOthers ? 'others' : null;
  if (!visit.isSynced || endedAt === null || !(isLeftToOffice || (hours ?? -1) >= 0)) return null;
  // Nothing that this phone records would end it.
  if (isOfOthers) return endedAt <= (until ?? endedAt) ? 'others' : null;
  if (until !== undefined || visit.isEndedHere) return null;
  // He has said so at a kiosk or on another phone, and need not say it again. What the office ends names no operation.
  if (visit.checkOutOperationId !== null) return 'worker';
  // He has come elsewhere, and so has left, though nobody knows when: of anybody else the core knows better.
  if (isLeftToOffice) return recordsByHand ? 'worker' : null;
  // He forgot to end it.
  return endedAt <= officeNow && (toldAt ?? 0) - endedAt >= AFTERWARDS_MS ? 'office' : null;
}

interface OfficialState extends JournalledVisit {
  checkInTs: number;
  clockOffsetMs: number | null;
  isSynced: number;
  isOfOthers: number;
  /** This phone has told more of it than the arrival. */
  isEndedHere: number;
  isTakenBack: number;
  endedAt: number | null;
  /** Nobody knows when he left: only since when he had. */
  isLeftToOffice: number;
  hours: number | null;
  checkOutOperationId: string | null;
  toldAt: number | null;
}

/** What the office has of the worker's open visit. */
function readOfficialState(database: SqliteConnection, { companyId, workerId }: Worker): Promise<OfficialState | null> {
  return database.first(
    // The open visit first: each copied entry would have to be taken apart otherwise.
    `SELECT ${JOURNALLED_VISIT}, e.check_in_ts AS checkInTs, ${CLOCK_OFFSET_OR_COPIED} AS clockOffsetMs,
        e.sync_state = 'synced' AS isSynced, ${IS_OF_SERVER} AS isOfOthers, EXISTS (
          SELECT 1 FROM outbox_v2 own WHERE own.entry_id = e.entry_id AND own.event_type <> 'checkin_create'
        ) AS isEndedHere,
        ${isTakenBack('o')} AS isTakenBack, o.body_json ->> 'checkOut' IS NULL AS isLeftToOffice,
        ifnull(o.body_json ->> 'checkOut',
          iif(o.body_json ->> 'operationalState' = 'interrupted', o.body_json ->> 'interruptedAt', NULL)) AS endedAt,
        o.body_json ->> 'hoursWorked' AS hours, o.body_json ->> 'checkOutOperationId' AS checkOutOperationId,
        ${endToldAt('o')} AS toldAt
      FROM time_entries_v2 e CROSS JOIN official_attendance_mirror o ON o.entry_id = e.server_entry_id
      WHERE e.company_id = ? AND e.worker_id = ? AND ${OPEN_ENTRY}`,
    [companyId, workerId],
  );
}

async function isWithdrawn(database: SqliteConnection, serverEntryId: string): Promise<boolean> {
  await prepareOfficialAttendanceTables(database);
  const found = await runQueuedRead(database, () =>
    database.first(`SELECT 1 FROM official_attendance_mirror o WHERE o.entry_id = ? AND ${isTakenBack('o')}`, [
      serverEntryId,
    ]),
  );
  return found !== null;
}

/**
 * Takes back a visit whose server entry never was. Nothing is sent for it, and what waited to be sent is dropped. A visit
 * that the phone itself recorded only forgets the entry. Answers whether the visit is gone.
 */
export async function removeMirroredVisit(
  context: StoreContext,
  command: { companyId: string; serverEntryId: string },
): Promise<boolean> {
  const companyId = context.requireCompanyId(command.companyId, 'offline_v2_remove_mirrored_visit');
  const serverEntryId = trimmedText(command.serverEntryId);
  if (!serverEntryId) throw new Error('OfflineV2Store.removeMirroredVisit invalid input');
  const database = await context.getDb();
  return runAtomicTransaction(database, 'offline_v2_remove_mirrored_visit', async () => {
    const entry = await database.first<VisitIds & { isOwn: number }>(
      `SELECT entry_id AS entryId, session_id AS sessionId, EXISTS (
          SELECT 1 FROM outbox_v2 sent WHERE sent.entry_id = entry.entry_id AND sent.event_type = 'checkin_create'
        ) AS isOwn
        FROM time_entries_v2 entry WHERE +company_id = ? AND server_entry_id = ?`,
      [companyId, serverEntryId],
    );
    if (!entry) return false;
    const { entryId, sessionId, isOwn } = entry;
    if (isOwn) {
      await database.run('UPDATE time_entries_v2 SET server_entry_id = NULL, updated_at = ? WHERE entry_id = ?', [
        context.now(),
        entryId,
      ]);
      return false;
    }
    await removeVisit(database, { entryId, sessionId });
    return true;
  });
}

interface VisitIds {
  entryId: string;
  sessionId: string;
}

type JournalledVisit = VisitIds & { operationId: string };

const JOURNALLED_VISIT = 'e.entry_id AS entryId, e.session_id AS sessionId, e.operation_id AS operationId';

const journalOfficial = (
  database: SqliteConnection,
  { operationId, entryId, sessionId }: JournalledVisit,
  stage: string,
) =>
  new OperationJournalRepository(database).append({
    operationId,
    aggregateType: 'time_entry',
    aggregateId: entryId,
    stage,
    outcome: 'info',
    metadata: { sessionId },
  });

async function removeVisit(database: SqliteConnection, { entryId, sessionId }: VisitIds): Promise<void> {
  await database.run(
    'DELETE FROM dead_letter_v2 WHERE outbox_id IN (SELECT outbox_id FROM outbox_v2 WHERE entry_id = ?)',
    [entryId],
  );
  for (const table of ['policy_violations_v2', 'native_checkout_claims_v2', 'outbox_v2', 'time_entries_v2']) {
    await database.run(`DELETE FROM ${table} WHERE entry_id = ?`, [entryId]);
  }
  await database.run('DELETE FROM sessions WHERE session_id = ?', [sessionId]);
}

/** The phone knows the end of a visit that it is to take over as running, or must not take it over yet. */
export const VISIT_NOT_ACTIVE = 'offline_v2_mirror_visit_not_active';

interface KnownEntry {
  entryId: string;
  sessionId: string;
  projectName: string | null;
  checkOutTs: number | null;
  operationalState: string | null;
}

const KNOWN_ENTRY = `SELECT entry_id AS entryId, session_id AS sessionId, project_name AS projectName,
    check_out_ts AS checkOutTs, operational_state AS operationalState, check_in_ts AS checkInTs,
    ${CLOCK_OFFSET} AS clockOffsetMs FROM time_entries_v2 e`;

function requireActive(entry: KnownEntry): void {
  if (!isAttendanceOperationallyActive(entry.checkOutTs, entry.operationalState)) {
    throw new Error(VISIT_NOT_ACTIVE);
  }
}

/** The office may have booked the arrival, or moved the visit, without knowing that the phone has seen its end. */
async function hasLeftSince(
  database: SqliteConnection,
  worker: [companyId: string, workerId: string, now: number],
  arrival: { projectId: string; checkInTs: number },
): Promise<boolean> {
  const [companyId, workerId, now] = worker;
  const visits = await runQueuedRead(database, () =>
    database.all<{ projectId: string; checkInTs: number; checkOutTs: number | null; clockOffsetMs: number | null }>(
      `SELECT project_id AS projectId, check_in_ts AS checkInTs, ifnull(check_out_ts, interrupted_at) AS checkOutTs,
          ${CLOCK_OFFSET} AS clockOffsetMs
        FROM time_entries_v2 e
        WHERE company_id = ? AND worker_id = ? AND check_in_ts <= ? ORDER BY check_in_ts DESC LIMIT 10`,
      [companyId, workerId, now + MAX_TRUSTED_SKEW_MS],
    ),
  );
  const latest = latestByOffice(visits, officeTime.at(now));
  return latest !== undefined && hasEndedSince(latest, arrival, officeTime.at(now));
}

async function findByServerId(
  database: SqliteConnection,
  companyId: string,
  serverEntryId: string,
): Promise<MirroredCheckIn | null> {
  const entry = await runQueuedRead(database, () =>
    database.first<KnownEntry>(
      `${KNOWN_ENTRY} WHERE +company_id = ? AND server_entry_id = ? ORDER BY created_at DESC LIMIT 1`,
      [companyId, serverEntryId],
    ),
  );
  if (!entry) return null;
  requireActive(entry);
  return { sessionId: entry.sessionId, entryId: entry.entryId, created: false };
}

async function linkByTime(
  { now }: StoreContext,
  database: SqliteConnection,
  [companyId, workerId, projectId, arrivedAt]: [string, string, string, number],
  server: { serverEntryId: string; projectName: string },
): Promise<MirroredCheckIn | null> {
  const near = await runQueuedRead(database, () =>
    database.all<KnownEntry & { checkInTs: number; clockOffsetMs: number | null }>(
      `${KNOWN_ENTRY} WHERE company_id = ?1 AND worker_id = ?2 AND project_id = ?3
        AND check_in_ts BETWEEN ?4 - ${MAX_TRUSTED_SKEW_MS} AND ?4 + ${MAX_TRUSTED_SKEW_MS} ORDER BY updated_at DESC`,
      [companyId, workerId, projectId, arrivedAt],
    ),
  );
  const entry = near.find((visit) => Math.abs(cameByOffice(visit) - arrivedAt) <= CHECKIN_TOLERANCE_MS);
  if (!entry) return null;
  requireActive(entry);
  const { entryId, sessionId } = entry;
  const at = now();
  const projectName = server.projectName || entry.projectName;
  await runQueuedWrite(database, async () => {
    await database.run(
      `UPDATE time_entries_v2 SET server_entry_id = COALESCE(NULLIF(server_entry_id, ''), ?),
          sync_state = CASE sync_state WHEN 'pending' THEN 'synced' ELSE sync_state END, updated_at = ?
        WHERE entry_id = ?`,
      [server.serverEntryId, at, entryId],
    );
    if (!projectName) return;
    await database.run(
      `UPDATE sessions SET project_name = COALESCE(NULLIF(project_name, ''), ?), updated_at = ? WHERE session_id = ?`,
      [projectName, at, sessionId],
    );
  });
  return { sessionId, entryId, created: false };
}

/** Ids of other makers may hold anything; an operation id holds only what every part of the road accepts. */
function safeIdText(id: string, longest: number): string {
  return id.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, longest);
}
