/*
 * Settles which session a start has to deal with, and how certain that answer is. With the ledger
 * on, an open canonical session wins and overwrites the snapshot; without one, the saved snapshot
 * survives unless the ledger shows its visit as ended. With it off, the older records are searched
 * instead.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { either } from '@/utils/either';
import { sessionAuthorityResolver } from '../sessionAuthorityResolver';
import type { StartupDisposition } from './index';
import { isOverInLedger } from './knownVisits';
import { type ActiveWorkSession, fromActiveSession } from './snapshot';
import { removeSnapshotAndAttempts, saveSnapshot } from './snapshotStorage';
import { findInOlderRecords } from './withoutLedger/olderRecords';

export interface LeftSession {
  session: ActiveWorkSession | null;
  disposition: StartupDisposition;
}

/** The visit that an earlier process left open. `saved` is what its snapshot says. */
export const findLeftSession = either(isOfflineV2Enabled, findInLedger, findInOlderRecords);

async function findInLedger(workerId: string | null, saved: ActiveWorkSession | null): Promise<LeftSession> {
  const canonical = await findCanonicalSession(workerId);
  if (canonical) {
    await saveSnapshot(canonical);
    return { session: canonical, disposition: 'resolved_active' };
  }
  if (!saved) return { session: null, disposition: 'resolved_none' };
  // A failed lookup counts as not over, and so does a visit that the ledger does not have: the
  // snapshot is kept rather than lost.
  if (!(await isOverInLedger(saved).catch(() => false))) return { session: saved, disposition: 'unresolved_preserve' };
  // A failed removal does not change the answer, since the visit is over either way.
  await removeSnapshotAndAttempts().catch(() => undefined);
  return { session: null, disposition: 'resolved_none' };
}

/** A failure reaches the caller: it does not mean that there is none. */
async function findCanonicalSession(workerId: string | null): Promise<ActiveWorkSession | null> {
  const { canonicalSession } = await sessionAuthorityResolver.resolve({
    workerId,
    materializeNativeOutbox: false,
    bootstrapFromServer: false,
    includeNativeProjection: false,
    allowDirectNativeCheckoutRecovery: false,
  });
  return canonicalSession && fromActiveSession(canonicalSession);
}
