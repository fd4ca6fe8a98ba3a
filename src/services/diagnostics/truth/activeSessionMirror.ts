/*
 * Compares the stored pointer to the open visit with the offline ledger and reports how the two
 * agree. The pointer is parsed, its worker is checked against the owner of the diagnostics, and
 * then its entries are looked up. A mismatch is reported only where a ledger pointer was really
 * looked up and no open entry was found; each failure on the way ends in the `unreadable` answer.
 */
import { keyValue } from '#platform/keyValue';
import { findOfflineV2Store } from '@/database/findLedger';
import { ACTIVE_SESSION_STORAGE_KEY, parseStoredActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { findMirroredEntries, isOfflineV2EntryOpen } from '@/services/offlineSync/reviewItems/activeSessionMirror';
import { errorText } from '@/utils/errorText';
import { readDiagnosticsOwner } from './owner';

/** Whether the key-value copy of the open visit still points at an open entry of the ledger. */
export type ActiveSessionMirrorConsistency = Awaited<ReturnType<typeof collectActiveSessionMirrorConsistency>>;

/**
 * `as const` keeps the status values literal, so the type derived from the collector stays a union
 * that can be narrowed.
 */
const withoutMirror = (status: 'absent' | 'unparseable') =>
  ({
    status,
    pointerKind: null,
    mirrorVsOfflineV2: 'no_active_session_mirror',
    activeSessionMismatch: false,
    activeSessionMirror: null,
  }) as const;

/** Never rejects: what cannot be looked up is unreadable, not orphaned. */
export async function collectActiveSessionMirrorConsistency() {
  try {
    const stored = await keyValue.getItem(ACTIVE_SESSION_STORAGE_KEY);
    const { session, pointerKind } = parseStoredActiveSession(stored);
    // Something stored that yields no session is unparseable; nothing stored is simply absent.
    if (!session) return withoutMirror(stored ? 'unparseable' : 'absent');
    const owner = readDiagnosticsOwner();
    // The visit of whoever used the phone before is not this worker's to see.
    if (!owner.ids.includes(session.workerId)) return withoutMirror('absent');

    const store = findOfflineV2Store();
    const isMirror = pointerKind === 'offline_v2_mirror';
    // Only a pointer into the ledger needs the company and the store. Without them the lookup
    // would find nothing and look like an orphan, so these two lines go to the catch instead.
    if (isMirror && !owner.companyId) throw new Error('company_unknown');
    if (isMirror && !store) throw new Error('offline_v2_unavailable');
    // An older kind of pointer gets this far without a store or a company; both entries are then
    // null.
    const { open, named } =
      store && owner.companyId
        ? await findMirroredEntries(store, owner.companyId, session)
        : { open: null, named: null };
    // One open entry of the two is enough: if the named one is closed but the other is open, the
    // pointer counts as linked.
    const isLinked = [open, named].some((entry) => entry && isOfflineV2EntryOpen(entry));
    const found = isLinked ? 'linked' : 'orphaned_missing_offline_v2';
    // An older pointer is `legacy_mirror` whatever the lookup found, so it never counts as a
    // mismatch.
    const status = isMirror ? found : 'legacy_mirror';
    return {
      status,
      pointerKind,
      mirrorVsOfflineV2: status,
      activeSessionMismatch: status === 'orphaned_missing_offline_v2',
      activeSessionMirror: {
        workerId: session.workerId,
        projectId: session.projectId,
        projectName: session.projectName,
        checkInTime: session.checkInTime,
        localEntryId: session.localEntryId ?? null,
        offlineV2EntryId: session.offlineV2EntryId ?? null,
        offlineV2SessionId: session.offlineV2SessionId ?? null,
      },
      activeSessionLinkage: { openEntryId: open?.entryId ?? null, exactEntryId: named?.entryId ?? null },
    };
  } catch (error) {
    // No mismatch is claimed here, since a failed lookup proves nothing about the entry.
    return {
      status: 'unreadable',
      mirrorVsOfflineV2: 'unreadable',
      activeSessionMismatch: false,
      error: errorText(error),
    };
  }
}
