/*
 * Brings an open visit from three sources, the ledger's row, the native core's projection and the
 * server's time entry, into the one ActiveSession shape, and judges whether two such records speak
 * of one visit. The native and server mappers answer null when the visit is over or lacks a
 * worker, a project or a finite time, so a caller must be ready for no session. The ledger mapper
 * takes its row as it stands and adds the runtime context to it.
 */
import type { AttendanceCoreUiProjection, NativeActiveSession } from '#platform/attendanceCore';
import type { AttendanceRuntimeContext, OpenCanonicalSession } from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS, isSameArrival } from '@/database/offlineV2/sameVisit';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { type ActiveSession, RUNTIME_CONTEXT_FIELDS, visitOf } from '@/services/attendanceCore/activeSessionPointer';
import { dropUndefined, finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';

/** The server's open time entry of a worker. */
export interface ServerOpenEntry {
  _id?: string | null;
  workerId?: string | null;
  projectId?: string | null;
  projectName?: string | null;
  checkIn?: number | null;
  checkOut?: number | null;
  operationalState?: string | null;
}

type Visit = Pick<ActiveSession, 'workerId' | 'projectId' | 'checkInTime'>;

/** Whether two records speak of one visit. Their ids and names play no part: each source has its own. */
export function sessionsMatch(
  one: Visit | null | undefined,
  other: Visit | null | undefined,
  toleranceMs = CHECKIN_TOLERANCE_MS,
): boolean {
  // A missing record matches nothing, so two nulls are not one visit.
  return !!one && !!other && isSameArrival(visitOf(one), visitOf(other), toleranceMs);
}

/**
 * Typed as unknown so that includes accepts the null that a missing state gives; null is not in
 * the list.
 */
const ENDED_NATIVE_STATES: unknown[] = ['session_interrupted', 'interrupted', 'closed', 'checkout_committed'];

/** The core goes on showing a visit for a while after its end. Any of these signs says so. */
export function isOverInCore({
  checkOutTs,
  operationalState,
  state,
  transitionSemantics,
}: NativeActiveSession): boolean {
  // One sign is enough: a session without a check-out time but with the state 'closed' is over.
  return (
    !isAttendanceOperationallyActive(checkOutTs, trimmedOrNull(operationalState)) ||
    ENDED_NATIVE_STATES.includes(trimmedOrNull(state)) ||
    trimmedOrNull(transitionSemantics) === 'session_interrupted'
  );
}

export function mapOfflineV2EntryToActiveSession(entry: OpenCanonicalSession): ActiveSession {
  const { workerId, projectId, projectName, checkInTs, clockOffsetMs, entryId, sessionId } = entry;
  // The ledger's entry id goes in twice, so code that reads localEntryId and code that reads
  // offlineV2EntryId find the same row.
  return dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName,
    ...contextOf(entry),
    checkInTime: checkInTs,
    clockOffsetMs,
    date: toRomaniaDateKey(checkInTs),
    localEntryId: entryId,
    offlineV2SessionId: sessionId,
    offlineV2EntryId: entryId,
  });
}

/** The context that the ledger knows; a field that it lacks is absent. */
export function contextOf(entry: Partial<AttendanceRuntimeContext>): Partial<ActiveSession> {
  // Null becomes undefined here so that dropUndefined removes the key; spreading the result then
  // overwrites nothing with null.
  const known = RUNTIME_CONTEXT_FIELDS.map((field) => [field, trimmedOrNull(entry[field]) ?? undefined]);
  return dropUndefined(Object.fromEntries(known));
}

export function mapNativeProjectionToActiveSession(
  projection: AttendanceCoreUiProjection | null,
): ActiveSession | null {
  const session = projection?.activeSession;
  if (!isRecord(session) || isOverInCore(session)) return null;

  const workerId = trimmedOrNull(session.workerId);
  const projectId = textOf(session.projectId) ?? textOf(session.siteId);
  const projectName = textOf(session.projectName) ?? textOf(session.siteName);
  // The first number wins: with startedAt missing and checkInTs 1000.7, the visit starts at 1000
  // after truncation. The core's last decision counts only when the session has no numeric time of
  // its own.
  const times = [session.startedAt, session.checkInTs, session.checkInTime, projection?.lastDecisionAt];
  const startedAt = finiteOrNull(times.find((time) => typeof time === 'number'));
  // An empty project name is refused here, while the server mapper lets it through as ''.
  if (!workerId || !projectId || !projectName || startedAt === null) return null;

  const checkInTime = Math.trunc(startedAt);
  const operationId = textOf(session.operationId);
  // Without a localEntryId the id is built from stable parts, so reading the same projection again
  // gives the same id: operation 'op7' gives 'native-op7', and project 'p1' at 1000 without an
  // operation gives 'native-p1-1000'.
  return dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName,
    runtimeCandidateKey: textOf(session.runtimeCandidateKey) ?? textOf(session.siteId),
    runtimeSiteName: textOf(session.siteName) ?? projectName,
    candidateId: textOf(session.candidateId),
    candidateRole: textOf(session.candidateRole),
    automationLifecycleKind: textOf(session.automationLifecycleKind),
    boundaryPhase: textOf(session.boundaryPhase),
    checkInTime,
    date: trimmedOrNull(session.dateKey) ?? toRomaniaDateKey(checkInTime),
    localEntryId: textOf(session.localEntryId) ?? `native-${operationId ?? `${projectId}-${checkInTime}`}`,
    offlineV2SessionId: textOf(session.offlineV2SessionId),
    offlineV2EntryId: textOf(session.offlineV2EntryId),
  });
}

export function mapServerEntryToActiveSession(entry: ServerOpenEntry | null | undefined): ActiveSession | null {
  if (!entry || !isAttendanceOperationallyActive(entry.checkOut, entry.operationalState)) return null;
  const workerId = trimmedOrNull(entry.workerId);
  const projectId = trimmedOrNull(entry.projectId);
  const checkInTime = finiteOrNull(entry.checkIn);
  if (!workerId || !projectId || checkInTime === null) return null;
  // Only the fallback id truncates the time: a check-in at 1000.5 without an _id becomes
  // 'server-1000' but keeps 1000.5 as checkInTime.
  return {
    workerId,
    projectId,
    projectName: textOf(entry.projectName) ?? '',
    checkInTime,
    date: toRomaniaDateKey(checkInTime),
    localEntryId: trimmedOrNull(entry._id) ?? `server-${Math.trunc(checkInTime)}`,
  };
}

/**
 * Does not trim, and an empty string counts as text, so a ?? after it moves on only when the value
 * is no string.
 */
function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
