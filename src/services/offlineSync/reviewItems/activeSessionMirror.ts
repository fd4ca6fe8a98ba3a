/*
 * Checks whether the stored pointer to a worker's open visit still has an open entry in the
 * ledger, and makes a review item of one that has not. The pointer is read first, then its owner
 * and kind are compared, and only then is the ledger asked. Of all outcomes "orphaned" alone is
 * critical and leads to an item. Whatever cannot be read ends as "unreadable", so a failed read
 * never raises an alarm.
 */
import type { OfflineV2Store, OpenCanonicalSession } from '@/database/offlineV2';
import { type ActiveSession, activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import type { OfflineSyncService } from '../offlineSyncService';
import { normalizeWorkerScopeId } from '../session';
import type { AttendanceReviewItem } from './index';

/**
 * Used for both the consistency answer and the review item, so that the two give the same reason.
 */
const ORPHANED = {
  reasonCode: 'active_session_mirror_orphaned_missing_offline_v2',
  reasonMessage:
    'Active-session mirror exists in the key-value store, but its durable local attendance entry is missing or closed.',
};

type LedgerEntry = Pick<OpenCanonicalSession, 'entryId' | 'projectId' | 'checkOutTs'>;

/** Nobody has recorded its end. An interrupted one counts, too: the worker is told of that already. */
export function isOfflineV2EntryOpen({ checkOutTs }: Pick<LedgerEntry, 'checkOutTs'>): boolean {
  // A time of 0 counts as no end, like null.
  return !checkOutTs;
}

/**
 * The pointer's entry id, where it has one, must fit exactly. Without it any open entry of the
 * project will do, and an entry without a project fits every pointer.
 */
export function rowMatchesActiveSessionMirror(entry: LedgerEntry, session: ActiveSession): boolean {
  const { offlineV2EntryId, projectId } = session;
  return (
    isOfflineV2EntryOpen(entry) &&
    (!offlineV2EntryId || entry.entryId === offlineV2EntryId) &&
    (!entry.projectId || entry.projectId === projectId)
  );
}

/** Whether the pointer to the worker's open visit still points at one. */
export type ActiveSessionMirrorConsistency = ReturnType<typeof describe>;

/**
 * The exported consistency type is derived from what this returns, so a field added or renamed
 * here changes that type for its users.
 */
function describe(
  status: 'linked' | 'legacy' | 'foreign_worker' | 'absent' | 'unreadable' | 'orphaned',
  session: ActiveSession | null = null,
) {
  const isOrphaned = status === 'orphaned';
  return {
    status,
    critical: isOrphaned,
    reasonCode: isOrphaned ? ORPHANED.reasonCode : null,
    reasonMessage: isOrphaned ? ORPHANED.reasonMessage : null,
    recordId: session?.offlineV2EntryId ?? session?.localEntryId ?? null,
    workerId: session?.workerId ?? null,
    projectId: session?.projectId ?? null,
    projectName: session?.projectName || null,
    checkInTime: session?.checkInTime ?? null,
  };
}

/** The ledger's entries that the pointer can mean. Rejects when one of them cannot be read. */
export async function findMirroredEntries(
  store: Pick<OfflineV2Store, 'getOpenEntryForWorker' | 'getEntryForCheckout'>,
  companyId: string,
  { workerId, offlineV2EntryId }: Pick<ActiveSession, 'workerId' | 'offlineV2EntryId'>,
): Promise<{ open: OpenCanonicalSession | null; named: OpenCanonicalSession | null }> {
  // Both are needed: the worker's open entry can be another than the one named, and the named one
  // can be closed already.
  const open = await store.getOpenEntryForWorker(companyId, workerId);
  const named = offlineV2EntryId ? await store.getEntryForCheckout(companyId, offlineV2EntryId) : null;
  return { open, named };
}

export async function getActiveSessionMirrorConsistency(
  engine: OfflineSyncService,
  workerId?: string | null,
): Promise<ActiveSessionMirrorConsistency> {
  const pointer = await activeSessionPointer.read().catch(() => null);
  if (!pointer) return describe('unreadable');
  const { session, pointerKind } = pointer;
  if (!session) return describe('absent');

  // The worker asked for goes before the signed-in one. When neither is known, the pointer's owner
  // is not compared at all.
  const worker = normalizeWorkerScopeId(workerId) ?? engine.getAuthenticatedWorkerId();
  if (worker && worker !== session.workerId) return describe('foreign_worker', session);
  // Only a pointer that mirrors the ledger can be orphaned; others are answered before the ledger
  // is read.
  if (pointerKind !== 'offline_v2_mirror') return describe('legacy', session);
  const store = engine.offlineV2Store;
  const companyId = engine.getAuthenticatedCompanyId();
  if (!store || !companyId) return describe('unreadable', session);
  try {
    const { open, named } = await findMirroredEntries(store, companyId, session);
    // One fitting entry is enough. If the pointer names "gone" while the worker's open entry has
    // another id, the open one fails on the id and the named one is not found, so the pointer is
    // orphaned.
    const isLinked = [open, named].some((entry) => entry && rowMatchesActiveSessionMirror(entry, session));
    return describe(isLinked ? 'linked' : 'orphaned', session);
  } catch {
    // A ledger that cannot be read proves nothing about the visit, so this must not become
    // "orphaned".
    return describe('unreadable', session);
  }
}

export async function getActiveSessionMirrorReviewItem(
  engine: OfflineSyncService,
  workerId?: string | null,
): Promise<AttendanceReviewItem | null> {
  const mirror = await engine.getActiveSessionMirrorConsistency(workerId).catch(() => null);
  if (!mirror?.critical) return null;
  const { projectId, projectName, checkInTime } = mirror;
  // Without an entry id the record is named by worker, project and check-in time, as far as they
  // are known, so the same pointer gets the same item id each time.
  const recordId =
    mirror.recordId ?? ([mirror.workerId, projectId, checkInTime].filter(Boolean).join(':') || 'unknown');
  return {
    id: `offlinev2-active-session-mirror:${recordId}`,
    source: 'offline_v2',
    movedAt: checkInTime,
    operation: 'active_session_mirror_needs_review',
    recordId,
    projectId,
    projectName,
    eventAt: null,
    ...ORPHANED,
    retryCount: 0,
    requeueSafe: false,
  };
}
