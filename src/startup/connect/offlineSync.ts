import { offlineDb } from '@/database/asyncStorageDb';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { registerOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { sessionAuthorityResolver } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { connectAttendanceRecords } from '../attendanceRecords';

export function connectOfflineSync(): void {
  registerOfflineSyncPartners({
    offlineDb,
    mobileConfigService,
    pontajModeService,
    sessionAuthorityResolver,
    startupIntegrityScannerService,
  });
  connectAttendanceRecords();
}
