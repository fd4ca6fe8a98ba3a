import type { OfflineTimeEntry } from '@/database/asyncStorageDb';
import { isProvenOther, isSameArrival, mayBeSameVisit, type VisitRecord } from '@/database/offlineV2/sameVisit';
import { type ActiveSession, visitOf } from '@/services/attendanceCore/activeSessionPointer';
import type { CanonicalLinkageHint } from '@/services/attendanceCore/checkoutCompletion';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import type { SessionAuthorityResolution } from '../sessionAuthorityResolver';
import type { IntegrityOpenEntryRow } from './localRecords';

/** A pointer may be some minutes off the row that it names; two records of one check-in are not. */
const POINTER_TOLERANCE_MS = 300_000;

/** The server's copy of an entry goes by the server's id, here too. */
export const visitOfLegacy = ({ id, convex_id, worker_id, project_id, check_in }: OfflineTimeEntry): VisitRecord => ({
  workerId: worker_id,
  projectId: project_id,
  checkInTs: finiteOrNull(check_in),
  entryId: id,
  serverEntryId: trimmedOrNull(convex_id) ?? id,
});

export const visitOfPointer = (pointer: ActiveSession): VisitRecord => ({
  ...visitOf(pointer),
  entryId: pointer.localEntryId,
});

export function isPointerOfLegacyEntry(pointer: ActiveSession, entry: OfflineTimeEntry): boolean {
  return mayBeSameVisit(visitOfLegacy(entry), visitOfPointer(pointer), POINTER_TOLERANCE_MS);
}

export function isPointerOfEntry(pointer: ActiveSession, entry: IntegrityOpenEntryRow): boolean {
  return mayBeSameVisit(entry, visitOf(pointer), POINTER_TOLERANCE_MS);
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
      (pointer !== null && mayBeSameVisit(visitOfLegacy(entry), visitOfPointer(pointer))) ||
      known.some((row) => mayBeSameVisit(visitOfLegacy(entry), row)),
  );
}

function isServerSynced({ synced, convex_id }: OfflineTimeEntry): boolean {
  return Boolean(synced) || trimmedOrNull(convex_id) !== null;
}

/** Tells a native check-out which visit to close, when there is only one that it can mean. */
export function linkageHintFor(session: ActiveSession, open: IntegrityOpenEntryRow[]): CanonicalLinkageHint | null {
  const [entry] = open;
  if (!entry || open.length > 1) return null;
  const { entryId, sessionId, workerId, projectId, checkInTs } = entry;
  return mayBeSameVisit(entry, visitOf(session)) ? { entryId, sessionId, workerId, projectId, checkInTs } : null;
}

/** Whether the native core shows the session that it was asked to adopt, and the ledger still has it. */
export function isProjectionRestored(
  expected: ActiveSession,
  { canonicalSession, nativeProjectionSession }: SessionAuthorityResolution,
): boolean {
  const visit = visitOf(expected);
  return [canonicalSession, nativeProjectionSession].every(
    (session) =>
      session !== null && isSameArrival(visitOf(session), visit, 0) && !isProvenOther(visitOf(session), visit),
  );
}
