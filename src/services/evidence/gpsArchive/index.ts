/*
 * Runs the GPS archive drain as one step of a sync pass and turns its outcome into a pass result.
 * The session is captured first; a call that finds a drain of the same sign-in under way shares
 * its promise, any other starts a drain and registers it on the engine. After the drain, the
 * samples it verified are marked as synced in the local database and the pending count is
 * refreshed. The running drain and the scan position live on the engine, each tied to the sign-in
 * it began under.
 */
import type { OfflineV2Store } from '@/database/offlineV2';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { offlineSyncPartner } from '@/services/offlineSync/partners';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { type CompleteSession, captureCompleteSession, isSameSignIn } from '@/store/signedIn';
import { passResult } from '../failures';
import { assertEvidenceOwner, NO_OWNER } from '../lanes';
import type { GpsArchiveTools } from './drain';
import { gpsArchiveRemoteAs } from './remote';
import { GpsArchiveUploadService } from './uploadService';

export type GpsArchiveCandidateScan = GpsArchiveTools['candidateScan'] & { auth: CompleteSession };

export interface RunningGpsArchiveDrain {
  auth: CompleteSession;
  result: Promise<SidecarResult>;
}

/** A drain may outlive its pass; the next pass then joins it. A check-out that it misses is noted in the ledger. */
export async function syncLocationSamplesToDirectArchive(
  engine: OfflineSyncService,
  store: OfflineV2Store,
  force?: 'checkout',
): Promise<SidecarResult> {
  const auth = captureCompleteSession();
  if (!auth) return passResult(0, NO_OWNER);
  const running = engine.runningGpsArchiveDrain;
  if (running && isSameSignIn(running.auth, auth)) return running.result;

  // Nothing is awaited between the check above and the registration below, so two passes cannot
  // both start a drain for one sign-in.
  const started = { auth, result: drainFor(engine, store, auth, force) };
  engine.runningGpsArchiveDrain = started;
  try {
    return await started.result;
  } finally {
    // Another sign-in may have registered its own drain meanwhile, and that entry has to stay.
    if (engine.runningGpsArchiveDrain === started) engine.runningGpsArchiveDrain = null;
  }
}

async function drainFor(engine: OfflineSyncService, store: OfflineV2Store, auth: CompleteSession, force?: 'checkout') {
  const { companyId, workerId } = auth;
  const held = engine.gpsArchiveCandidateScan;
  // A scan position of another sign-in is dropped, and the walk begins again from the start.
  const candidateScan = held && isSameSignIn(held.auth, auth) ? held : { auth, after: null };
  engine.gpsArchiveCandidateScan = candidateScan;
  const assertOwner = () => assertEvidenceOwner(engine, auth);

  const service = new GpsArchiveUploadService({ store, remote: gpsArchiveRemoteAs(auth), candidateScan, assertOwner });
  const { verifiedPoints, verifiedSampleIds, error } = await service.drain({
    companyId,
    workerId,
    localSessionId: `mobile:${workerId}:${engine.getAuthenticatedSessionGeneration() ?? 0}`,
    force,
  });
  // The drain waited many times; the owner is asked for again before local rows are marked.
  assertOwner();
  if (verifiedSampleIds.length > 0) {
    await offlineSyncPartner('offlineDb').markLocationSamplesSynced([...new Set(verifiedSampleIds)], companyId);
    await engine.refreshActivitySamplesPendingCount();
  }
  return passResult(verifiedPoints, error);
}
