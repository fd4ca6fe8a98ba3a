import type { OfflineV2Store } from '@/database/offlineV2';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { offlineSyncPartner } from '@/services/offlineSync/partners';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { passResult } from '../failures';
import { assertEvidenceOwner, NO_OWNER } from '../lanes';
import { captureDiagnosticsAuth, type OwnerScope, sameDiagnosticsAuth } from '../ownerScope';
import type { GpsArchiveTools } from './drain';
import { gpsArchiveRemote } from './remote';
import { GpsArchiveUploadService } from './uploadService';

export type GpsArchiveCandidateScan = GpsArchiveTools['candidateScan'] & { auth: OwnerScope };

export interface RunningGpsArchiveDrain {
  auth: OwnerScope;
  result: Promise<SidecarResult>;
}

/** A drain may outlive its pass; the next pass then joins it. A check-out that it misses is noted in the ledger. */
export async function syncLocationSamplesToDirectArchive(
  engine: OfflineSyncService,
  store: OfflineV2Store,
  force?: 'checkout',
): Promise<SidecarResult> {
  const auth = captureDiagnosticsAuth();
  if (!auth) return passResult(0, NO_OWNER);
  const running = engine.runningGpsArchiveDrain;
  if (running && sameDiagnosticsAuth(running.auth, auth)) return running.result;

  const started = { auth, result: drainFor(engine, store, auth, force) };
  engine.runningGpsArchiveDrain = started;
  try {
    return await started.result;
  } finally {
    if (engine.runningGpsArchiveDrain === started) engine.runningGpsArchiveDrain = null;
  }
}

async function drainFor(engine: OfflineSyncService, store: OfflineV2Store, auth: OwnerScope, force?: 'checkout') {
  const { companyId, workerId } = auth;
  const held = engine.gpsArchiveCandidateScan;
  const candidateScan = held && sameDiagnosticsAuth(held.auth, auth) ? held : { auth, after: null };
  engine.gpsArchiveCandidateScan = candidateScan;
  const assertOwner = () => assertEvidenceOwner(engine, auth);

  const service = new GpsArchiveUploadService({ store, remote: gpsArchiveRemote, candidateScan, assertOwner });
  const { verifiedPoints, verifiedSampleIds, error } = await service.drain({
    sessionToken: auth.token() ?? '',
    companyId,
    workerId,
    localSessionId: `mobile:${workerId}:${engine.getAuthenticatedSessionGeneration() ?? 0}`,
    force,
  });
  assertOwner();
  if (verifiedSampleIds.length > 0) {
    await offlineSyncPartner('offlineDb').markLocationSamplesSynced([...new Set(verifiedSampleIds)], companyId);
    await engine.refreshActivitySamplesPendingCount();
  }
  return passResult(verifiedPoints, error);
}
