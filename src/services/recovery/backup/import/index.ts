/*
 * Brings an encrypted backup file back into the ledger and the key-value store. The payload is
 * decrypted, then its manifest, its pointers and their owner are checked, and only then is the
 * snapshot merged and are the stored keys written. The merge has to come before the keys, because
 * whether a pointer may return is read from the merged ledger. The native core is called last, and
 * only when a pointer was restored.
 */
import { files } from '#platform/files';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { demand } from '../../formats';
import { decryptEnvelope } from '../cipher';
import { type LocalBackupPayload, POINTER_KEYS } from '../payload';
import { importOfflineV2Snapshot } from './merge';
import { assertRestoreMatchesCurrentAuth, findPointedVisits, keysOfOpenVisits } from './pointers';
import { assertRecoveryManifest } from './snapshotChecks';
import { restoreKeys } from './storedKeys';

export interface LocalBackupImportResult {
  restoredAsyncKeys: number;
  /** Those that the ledger already had are counted too. */
  restoredOfflineV2Rows: number;
  createdAt: number;
  containsOfflineV2: boolean;
}

/** Everything is checked before anything is changed. Rows that were merged stay, even when a later step fails. */
export async function importEncryptedBackup(filePath: string, passphrase: string): Promise<LocalBackupImportResult> {
  const payload = await decryptEnvelope(JSON.parse(await files.readText(filePath)), passphrase);
  const { offlineV2, asyncStorage, createdAt } = payload;
  await assertRecoveryManifest(payload);
  const visits = findPointedVisits(payload);
  await assertRestoreMatchesCurrentAuth(visits);
  demand(
    !offlineV2 || isOfflineV2Enabled(),
    'OfflineV2 snapshot cannot be restored while OfflineV2 import is disabled.',
  );

  const restoredOfflineV2Rows = offlineV2 ? await importOfflineV2Snapshot(offlineV2) : 0;
  const openPointers = await keysOfOpenVisits(visits);
  // A pointer whose visit is not open is left out rather than written as null, so whatever the
  // phone holds under that key stays untouched.
  const entries = Object.entries(asyncStorage).filter(
    ([key]) => !POINTER_KEYS.includes(key) || openPointers.includes(key),
  );
  await restoreKeys(entries);
  if (openPointers.length > 0) await runNativeRecoveryAfterRestore(payload);
  return { restoredAsyncKeys: entries.length, restoredOfflineV2Rows, createdAt, containsOfflineV2: Boolean(offlineV2) };
}

async function runNativeRecoveryAfterRestore({ nativeAttendance }: LocalBackupPayload): Promise<void> {
  // Ledger and keys are already written at this point, so a failure of the core does not fail the
  // import, and the scan below still runs.
  if (nativeAttendance)
    await attendanceCoreModule.restoreNativeAttendanceSnapshot(nativeAttendance).catch(() => undefined);
  await attendanceCoreModule.forceRecoveryScan().catch(() => undefined);
}
