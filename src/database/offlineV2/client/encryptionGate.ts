import { readBuildExtra } from '@/config/buildSettings';
import { resolveAttendanceCore } from '@/services/attendanceCore/nativeModule';
import { attempt } from '@/utils/attempt';

/** The ledger is encrypted once the native core of this build can live with it and the build asks for it. */
export function isOfflineV2EncryptionMigrationEnabledForThisBinary(): boolean {
  const epoch = attempt(() => resolveAttendanceCore()?.offlineV2EncryptionMigrationEpoch);
  const isRequested = attempt(() => readBuildExtra('OFFLINE_V2_ENCRYPTION_MIGRATION_REQUESTED'));
  return typeof epoch === 'number' && Number.isInteger(epoch) && epoch > 0 && isRequested === true;
}
