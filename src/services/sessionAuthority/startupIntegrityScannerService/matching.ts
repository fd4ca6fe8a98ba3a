import type { OfflineTimeEntry } from '@/database/asyncStorageDb';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import type { CanonicalLinkageHint } from '@/services/attendanceCore/checkoutCompletion';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import type { SessionAuthorityResolution } from '../sessionAuthorityResolver';
import type { IntegrityOpenEntryRow } from './localRecords';

/** A pointer may be some minutes off the row that it names; two records of one check-in are not. */
const POINTER_TOLERANCE_MS = 300_000;
const SAME_CHECK_IN_MS = 1000;

interface Visit {
  workerId: string;
  projectId: string;
  checkInTime: number;
}

const visitOfEntry = ({ workerId, projectId, checkInTs }: IntegrityOpenEntryRow): Visit => ({
  workerId,
  projectId,
  checkInTime: checkInTs,
});

const visitOfLegacy = ({ worker_id, project_id, check_in }: OfflineTimeEntry, withoutTime: number): Visit => ({
  workerId: worker_id,
  projectId: project_id,
  checkInTime: finiteOrNull(check_in) ?? withoutTime,
});

function isSamePlace(one: Visit, other: Visit): boolean {
  return one.workerId === other.workerId && one.projectId === other.projectId;
}

function isSameVisit(one: Visit, other: Visit, toleranceMs: number): boolean {
  return isSamePlace(one, other) && Math.abs(one.checkInTime - other.checkInTime) <= toleranceMs;
}

export function isPointerOfLegacyEntry(pointer: ActiveSession, entry: OfflineTimeEntry): boolean {
  return entry.id === pointer.localEntryId || isSameVisit(visitOfLegacy(entry, 0), pointer, POINTER_TOLERANCE_MS);
}

export function isPointerOfEntry(pointer: ActiveSession, entry: IntegrityOpenEntryRow): boolean {
  return (
    entry.entryId === pointer.offlineV2EntryId ||
    entry.sessionId === pointer.offlineV2SessionId ||
    isSameVisit(visitOfEntry(entry), pointer, POINTER_TOLERANCE_MS)
  );
}

/**
 * The worker's open legacy rows without those that the server sent and nothing else on the phone knows: next to the
 * ledger's visits they are old copies. What the server does not have yet always stays.
 */
export function withoutSupersededEntries(
  legacy: OfflineTimeEntry[],
  pointer: ActiveSession | null,
  known: IntegrityOpenEntryRow[],
): OfflineTimeEntry[] {
  if (legacy.length < 2 || known.length === 0) return legacy;
  return legacy.filter(
    (entry) =>
      !isServerSynced(entry) ||
      (pointer !== null && repeatsPointer(entry, pointer)) ||
      known.some((row) => repeatsEntry(entry, row)),
  );
}

function isServerSynced({ synced, convex_id }: OfflineTimeEntry): boolean {
  return Boolean(synced) || trimmedOrNull(convex_id) !== null;
}

function repeatsPointer(entry: OfflineTimeEntry, pointer: ActiveSession): boolean {
  const visit = visitOfLegacy(entry, Number.NaN);
  return (
    isSamePlace(visit, pointer) && (entry.id === pointer.localEntryId || isSameVisit(visit, pointer, SAME_CHECK_IN_MS))
  );
}

function repeatsEntry(entry: OfflineTimeEntry, row: IntegrityOpenEntryRow): boolean {
  const visit = visitOfLegacy(entry, Number.NaN);
  const other = visitOfEntry(row);
  const serverId = trimmedOrNull(entry.convex_id);
  const isLinked =
    (serverId !== null && serverId === row.serverEntryId) || entry.id === row.entryId || entry.id === row.serverEntryId;
  return isSamePlace(visit, other) && (isLinked || isSameVisit(visit, other, SAME_CHECK_IN_MS));
}

/** Tells a native check-out which visit to close, when there is only one that it can mean. */
export function linkageHintFor(session: ActiveSession, open: IntegrityOpenEntryRow[]): CanonicalLinkageHint | null {
  const [entry] = open;
  if (!entry || open.length > 1) return null;
  const belongs =
    entry.entryId === session.offlineV2EntryId ||
    entry.sessionId === session.offlineV2SessionId ||
    isSameVisit(visitOfEntry(entry), session, SAME_CHECK_IN_MS);
  const { entryId, sessionId, workerId, projectId, checkInTs } = entry;
  return belongs ? { entryId, sessionId, workerId, projectId, checkInTs } : null;
}

/** Whether the native core shows the session that it was asked to adopt, and the ledger still has it. */
export function isProjectionRestored(
  expected: ActiveSession,
  { canonicalSession, nativeProjectionSession }: SessionAuthorityResolution,
): boolean {
  return [canonicalSession, nativeProjectionSession].every(
    (session) =>
      session !== null &&
      isSameVisit(session, expected, 0) &&
      agree(entryIdOf(session), entryIdOf(expected)) &&
      agree(session.offlineV2SessionId, expected.offlineV2SessionId),
  );
}

const entryIdOf = ({ offlineV2EntryId, localEntryId }: ActiveSession) => offlineV2EntryId ?? localEntryId;

function agree(one: string | undefined, other: string | undefined): boolean {
  return !one || !other || one === other;
}
