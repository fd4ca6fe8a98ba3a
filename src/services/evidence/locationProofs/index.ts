/*
 * Stores the GPS proofs of the native core as location samples, by one of two ways of keeping
 * them. Both hand a keeper to materializeProofs, which pages through the core, checks the rows and
 * acknowledges them, while the keeper stores a single proof and rejects when that failed. On iOS
 * the keeper writes to the ledger and compares the receipt with what it meant to store. On other
 * platforms the proof is first mapped to the row form of the older store.
 */
import { isSampleSqliteRootEnabled } from '@/config/featureFlags';
import type { NewLocationSample } from '@/database/asyncStorageDb';
import type { LocationActivitySampleInput } from '@/database/offlineV2';
import {
  buildNativeLocationProofRecord,
  type NativeLocationProofRow,
  nativeLocationProofCaptureFingerprint,
} from '@/database/offlineV2/nativeLocationProof';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { findOfflineSyncPartner, offlineSyncPartner } from '@/services/offlineSync/partners';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { createChain } from '@/utils/async';
import { errorText } from '@/utils/errorText';
import { isRecord } from '@/utils/plainData';
import { copyRawRetention } from '@/utils/rawRetention';
import { phoneTime } from '@/utils/time';
import { passResult } from '../failures';
import { atLeastZero, cleanText, finite } from '../values';
import { materializeProofs } from './materialize';

export type { NativeLocationProofScan } from './queue';

export function materializeNativeLocationProofSamples(engine: OfflineSyncService): Promise<SidecarResult> {
  return getAppBuildInfo().platform === 'ios'
    ? materializeIosNativeLocationProofSamples(engine)
    : materializeLegacyNativeLocationProofSamples(engine);
}

/** Through the door of the older store, which decides where samples live. */
export function materializeLegacyNativeLocationProofSamples(engine: OfflineSyncService): Promise<SidecarResult> {
  // Without an owner of its own, a core in cursor form 0 can be read with no complete session. The
  // company then comes from the proof, or else from the engine's signed-in company.
  return materializeProofs(engine, {
    needsOwner: false,
    async keep(proof, companyId) {
      await offlineSyncPartner('offlineDb').insertLocationSampleDurably(toLegacySample(proof, companyId));
    },
  });
}

function toLegacySample(proof: NativeLocationProofRow, companyId: string): NewLocationSample {
  // The key comes from the sample id alone, so a proof that is read twice gets the same key both
  // times: "good" gives "attendance_core_proof:good". The row starts with its location unsent and
  // its activity marked as done.
  return {
    ...copyRawRetention(proof),
    sample_key: `attendance_core_proof:${cleanText(proof.sampleId)}`,
    company_id: companyId,
    worker_id: cleanText(proof.workerId)!,
    project_id: cleanText(proof.projectId),
    time_entry_id: cleanText(proof.serverEntryId) ?? cleanText(proof.localEntryId) ?? null,
    session_id: cleanText(proof.sessionId) ?? null,
    timestamp: Math.trunc(Number(proof.recordedAt)),
    latitude: Number(proof.latitude),
    longitude: Number(proof.longitude),
    accuracy: atLeastZero(proof.accuracy) ?? null,
    altitude: finite(proof.altitude) ?? null,
    speed: atLeastZero(proof.speed) ?? null,
    heading: finite(proof.heading) ?? null,
    activity_type: cleanText(proof.motionState) ?? null,
    provider: cleanText(proof.provider) ?? 'native_core',
    classification_source: 'native_location_proof',
    is_mocked: proof.isMocked === true ? 1 : 0,
    origin: 'attendance_core_proof',
    synced: 0,
    synced_location: 0,
    synced_activity: 1,
    pending_sqlite_backfill: 0,
    created_at: Math.trunc(finite(proof.createdAt) ?? phoneTime.now()),
  };
}

/** Into the ledger alone, and only against its receipt for exactly this capture. */
export async function materializeIosNativeLocationProofSamples(engine: OfflineSyncService): Promise<SidecarResult> {
  const store = engine.offlineV2Store;
  // The store is captured once and compared with the engine's present one, so a store that is
  // swapped during the pass stops it instead of receiving half of a page.
  const assertUsable = () => {
    const offlineDb = findOfflineSyncPartner('offlineDb');
    if (!store || !offlineDb || !isSampleSqliteRootEnabled() || engine.offlineV2Store !== store) {
      throw new Error('native_location_proof_canonical_store_unavailable');
    }
    if (offlineDb.getReadOnlyMode()) throw new Error('native_location_proof_canonical_store_read_only');
  };
  // A store that is unusable from the start gives a result with an error, before the core is asked
  // for anything. The same check failing later, inside materializeProofs, rejects the whole pass.
  try {
    assertUsable();
  } catch (error) {
    return passResult(0, errorText(error));
  }
  // The keeper is called for all sound rows of a page at once; the chain lines their writes up.
  const oneAfterTheOther = createChain();
  return materializeProofs(engine, {
    needsOwner: true,
    assertUsable,
    keep: (proof, _companyId, assertCurrent) =>
      oneAfterTheOther(async () => {
        const record = buildNativeLocationProofRecord(proof);
        const fingerprint = await nativeLocationProofCaptureFingerprint(record);
        // The owner or the store may have changed while the fingerprint was computed, so this must
        // stand before the write.
        assertCurrent();
        const receipt = await store!.persistNativeLocationProofSample(proof, { assertCurrent });
        // A rejection here keeps the sample out of the acknowledged ids, even if the write itself
        // went through.
        assertCurrent();
        // Without a matching receipt the proof counts as not stored: it stays in the core and the
        // scan does not move past its page.
        if (!isNativeLocationProofPersistenceReceipt(receipt, record, fingerprint)) {
          throw new Error('native_location_proof_persistence_receipt_mismatch');
        }
      }),
  });
}

export function isNativeLocationProofPersistenceReceipt(
  receipt: unknown,
  record: LocationActivitySampleInput,
  fingerprint: string,
): boolean {
  // Anything but a record gives false instead of throwing. The receipt's own sample id only has to
  // be present; key, company, worker and fingerprint must equal what was computed before the
  // write.
  return (
    isRecord(receipt) &&
    receipt.version === 1 &&
    cleanText(receipt.sampleId) !== undefined &&
    receipt.sampleKey === record.sampleKey &&
    receipt.companyId === record.companyId &&
    receipt.workerId === record.workerId &&
    receipt.captureFingerprint === fingerprint
  );
}
