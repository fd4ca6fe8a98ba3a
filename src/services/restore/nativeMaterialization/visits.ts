import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { CHECKIN_TOLERANCE_MS, isSameArrival, NOTICED_WITHIN_MS } from '@/database/offlineV2/sameVisit';
import { OPEN_ENTRY } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { findEndedEntryId, RECORDED_CLOCK_OFFSET } from '@/database/offlineV2/store/openSessions';
import type { NativeAttendancePayload } from '@/services/attendanceCore/payloads';
import {
  type DatedArrival,
  findVisitByKiosk as findVisitByKioskAmong,
  isArrivalDuring,
} from '@/services/attendanceCore/visitGeneration';
import { byOffice, CAPTURE_OFFSET_PAYLOAD_KEY, MIN_CORRECTION_MS } from '@/utils/time/captureSkew';
import type { NativeReceiptIdentity } from '../types';
import { demandOrDefer, demandOrIssue } from './issue';

/**
 * How wrong a clock is to which the old phone's had been set since the core's moment. This phone's own says nothing of the
 * old one's visits.
 */
const RIGHT_CLOCK_MS = 0;

type Owner = Pick<NativeReceiptIdentity, 'companyId' | 'workerId'>;

export interface VisitIds {
  entryId: string | null;
  sessionId: string | null;
}

export interface StoredOperation {
  eventType: string;
  idempotencyKey: string;
  projectId: string;
  entryId: string;
  sessionId: string;
  sessionGeneration: number | null;
}

/** A visit that its worker has not left yet, as far as the candidate ledger knows. */
export interface UnfinishedVisit {
  entryId: string;
  sessionId: string;
  isInterrupted: boolean;
  /** Begun by the kiosk: the core noticed the worker later. */
  isBegunAtKiosk: boolean;
  interruptionOperationId: string | null;
  localRevision: number;
  serverEntryId: string | null;
  checkInTs: number;
  /** How wrong the clock was by which it is. */
  clockOffsetMs: number | null;
}

/** How wrong the old phone's clock was by what it recorded of a visit, and by what it had recorded last before that. */
interface Clocks {
  toldOffsetMs: number | null;
  offsetBeforeMs: number | null;
}

const CLOCKS = `${RECORDED_CLOCK_OFFSET} AS toldOffsetMs,
  (SELECT payload_json ->> '${CAPTURE_OFFSET_PAYLOAD_KEY}' FROM outbox_v2 earlier
    WHERE earlier.company_id = e.company_id AND earlier.worker_id = e.worker_id AND earlier.created_at < e.created_at
    ORDER BY earlier.created_at DESC LIMIT 1) AS offsetBeforeMs`;

interface StoredVisit extends Clocks, Omit<UnfinishedVisit, 'isInterrupted' | 'isBegunAtKiosk' | 'clockOffsetMs'> {
  checkOutTs: number | null;
  operationalState: string | null;
  sessionStatus: string;
}

/** An operation of the candidate ledger by either of its names. */
export function findOperation(
  db: SqliteConnection,
  { companyId, workerId }: Owner,
  operationId: string,
  idempotencyKey: string | null = null,
): Promise<StoredOperation | null> {
  return db.first<StoredOperation>(
    `SELECT event_type AS eventType, idempotency_key AS idempotencyKey, project_id AS projectId, entry_id AS entryId,
        session_id AS sessionId, session_generation AS sessionGeneration
      FROM outbox_v2 WHERE company_id = ? AND worker_id = ? AND (operation_id = ? OR idempotency_key = ?) LIMIT 1`,
    [companyId, workerId, operationId, idempotencyKey],
  );
}

type BegunVisit = Owner & Clocks & Pick<StoredVisit, 'entryId' | 'sessionId' | 'checkInTs'> & { projectId: string };

const BEGUN_VISIT = `SELECT company_id AS companyId, worker_id AS workerId, entry_id AS entryId, session_id AS sessionId,
    project_id AS projectId, check_in_ts AS checkInTs, ${CLOCKS}
  FROM time_entries_v2 e`;

export function findActiveVisit(db: SqliteConnection, { companyId, workerId }: Owner): Promise<BegunVisit | null> {
  return db.first<BegunVisit>(`${BEGUN_VISIT} WHERE company_id = ? AND worker_id = ? AND ${OPEN_ENTRY} LIMIT 1`, [
    companyId,
    workerId,
  ]);
}

/** The visit by the kiosk of which the core's arrival was a part. Something else may have ended that before. */
export function findVisitByKiosk(
  db: SqliteConnection,
  owner: Owner,
  noticed: DatedArrival,
): Promise<BegunVisit | null> {
  const byItsClock = (visit: BegunVisit | null) => visit && withClock(visit, noticed);
  return findVisitByKioskAmong(
    {
      getCheckInOutboxForEntry: checkInsOf(db),
      getOpenEntryForWorker: async () => byItsClock(await findActiveVisit(db, owner)),
      async getEndedEntryAt(companyId, workerId, at) {
        const entryId = await findEndedEntryId(db, companyId, workerId, at);
        return byItsClock(await db.first<BegunVisit>(`${BEGUN_VISIT} WHERE entry_id = ?`, [entryId]));
      },
    },
    owner,
    { ...noticed, deviceClockOffsetMs: noticed.deviceClockOffsetMs ?? RIGHT_CLOCK_MS },
  );
}

const checkInsOf =
  (db: SqliteConnection) => (companyId: string, workerId: string, entryId: string, sessionId: string) =>
    findCheckIn(db, { companyId, workerId }, { entryId, sessionId });

/**
 * Of a visit that had begun at the kiosk, and that the old phone has not ended, nothing says by which clock it is. It is
 * the core's where that was as wrong before. Otherwise the core's arrival tells, which came about then, or soon after.
 */
function withClock<Begun extends Clocks & { checkInTs: number }>(
  visit: Begun,
  { checkInTs: noticedAt, deviceClockOffsetMs = null }: DatedArrival,
): Begun & { clockOffsetMs: number | null } {
  const { toldOffsetMs, offsetBeforeMs } = visit;
  const wasAsWrong =
    offsetBeforeMs !== null && Math.abs(offsetBeforeMs - (deviceClockOffsetMs ?? Number.NaN)) < MIN_CORRECTION_MS;
  const corrected = byOffice(noticedAt, deviceClockOffsetMs);
  const from = visit.checkInTs - NOTICED_WITHIN_MS;
  const isRight = !wasAsWrong && corrected >= from && (noticedAt < from || corrected < noticedAt);
  return { ...visit, clockOffsetMs: toldOffsetMs ?? (isRight ? RIGHT_CLOCK_MS : deviceClockOffsetMs) };
}

/**
 * The visit that an interruption or a check-out of the native core belongs to. Null when that had begun at the kiosk, and
 * has ended there as well.
 */
export async function findVisit(
  db: SqliteConnection,
  record: {
    identity: NativeReceiptIdentity;
    capture: Pick<NativeAttendancePayload, 'originCheckInOperationId' | 'deviceClockOffsetMs'>;
    checkInTs: number;
    sent: object | null;
    ids: VisitIds;
  },
): Promise<UnfinishedVisit | null> {
  const { identity, capture, checkInTs, sent, ids } = record;
  const { originCheckInOperationId: originId, deviceClockOffsetMs } = capture;
  const noticed = { projectId: identity.projectId, checkInTs, deviceClockOffsetMs };
  const listNamed = ({ entryId, sessionId }: VisitIds) =>
    listVisits(db, identity, {
      ...(entryId && { 'entry_id =': entryId }),
      ...(sessionId && { 'session_id =': sessionId }),
    });
  let found = await listNamed(ids);

  const origin = originId ? await findOperation(db, identity, originId) : null;
  if (origin) {
    const isCheckIn = origin.eventType === 'checkin_create' && origin.projectId === identity.projectId;
    const isOfOrigin = (visit: VisitIds) => visit.entryId === origin.entryId && visit.sessionId === origin.sessionId;
    // Ids that the server was never told may come from a ledger that was copied before it had the visit.
    const isSame = sent ? isOfOrigin(ids) : found.every(isOfOrigin);
    demandOrIssue(isCheckIn && isSame, 'native_linkage_conflict');
    found = await listNamed(origin);
  }
  // The core learns the ledger's ids only from the application. Without it, the visit is known by its beginning.
  if (found.length === 0 && !sent) {
    found = await listVisits(db, identity, {
      'check_in_ts >=': checkInTs - CHECKIN_TOLERANCE_MS,
      'check_in_ts <=': checkInTs + CHECKIN_TOLERANCE_MS,
    });
  }
  if (found.length === 0 && !sent) {
    const atKiosk = await findVisitByKiosk(db, identity, noticed);
    if (atKiosk) found = await listNamed(atKiosk);
  }
  demandOrDefer(found.length > 0, originId && !origin ? 'native_origin_operation_missing' : 'native_linkage_missing');
  demandOrIssue(found.length === 1, 'native_linkage_ambiguous');

  const { checkOutTs, operationalState, sessionStatus, ...visit } = withClock(found[0]!, noticed);
  const begun = { ...identity, ...visit };
  const isBegunByCore = isSameArrival(begun, noticed);
  const checkIns = { getCheckInOutboxForEntry: checkInsOf(db) };
  const isBegunAtKiosk = !isBegunByCore && (await isArrivalDuring(checkIns, begun, noticed));
  demandOrIssue(isBegunByCore || isBegunAtKiosk, 'native_linkage_conflict');
  const isOpen = checkOutTs === null && (sessionStatus === 'active_local' || sessionStatus === 'interrupted_local');
  if (isBegunAtKiosk && !isOpen && !sent) return null;
  demandOrIssue(isOpen, 'native_visit_already_closed');
  return { ...visit, isBegunAtKiosk, isInterrupted: operationalState === 'interrupted' };
}

/** Two are enough to tell that it is not one. */
async function listVisits(
  db: SqliteConnection,
  { companyId, workerId, projectId }: NativeReceiptIdentity,
  known: Record<string, SqlValue>,
): Promise<StoredVisit[]> {
  const conditions = Object.keys(known);
  if (conditions.length === 0) return [];
  return db.all<StoredVisit>(
    `SELECT e.entry_id AS entryId, e.session_id AS sessionId, e.check_in_ts AS checkInTs,
        e.check_out_ts AS checkOutTs, e.operational_state AS operationalState, e.local_revision AS localRevision,
        e.interruption_operation_id AS interruptionOperationId, e.server_entry_id AS serverEntryId,
        s.status AS sessionStatus, ${CLOCKS}
      FROM time_entries_v2 e JOIN sessions s ON s.session_id = e.session_id
        AND s.company_id = e.company_id AND s.worker_id = e.worker_id AND s.project_id = e.project_id
      WHERE e.company_id = ? AND e.worker_id = ? AND e.project_id = ?
        AND ${conditions.map((condition) => `e.${condition} ?`).join(' AND ')} LIMIT 2`,
    [companyId, workerId, projectId, ...Object.values(known)],
  );
}

/**
 * The sign-in under which a visit goes on is that of its check-in. A visit that the server reported has no check-in
 * here, and no generation.
 */
export async function requireVisitGeneration(
  db: SqliteConnection,
  identity: NativeReceiptIdentity,
  visit: UnfinishedVisit,
): Promise<number | null> {
  const { sessionGeneration } = identity;
  const checkIn = await findCheckIn(db, identity, visit);
  const isKnown = checkIn ? checkIn.generation === sessionGeneration : visit.serverEntryId;
  demandOrIssue(isKnown, 'native_original_generation_mismatch');
  return checkIn && sessionGeneration;
}

function findCheckIn(db: SqliteConnection, { companyId, workerId }: Owner, { entryId, sessionId }: VisitIds) {
  return db.first<{ generation: number | null }>(
    `SELECT session_generation AS generation FROM outbox_v2
      WHERE company_id = ? AND worker_id = ? AND entry_id = ? AND session_id = ? AND event_type = 'checkin_create'`,
    [companyId, workerId, entryId, sessionId],
  );
}
