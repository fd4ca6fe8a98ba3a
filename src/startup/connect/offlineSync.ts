/*
 * Gathers the services that offline sync works with and registers them as one set of partners. The
 * attendance records are connected first, because their result is part of that set. The services
 * come from several domains, such as diagnostics, recovery and session authority.
 */
import { offlineDb } from '@/database/asyncStorageDb';
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { calibrationDataService } from '@/services/activity/calibrationDataService';
import { activityRecognitionCoreModule } from '@/services/activityRecognitionCore/module';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { diagnosticsIncidentEngine } from '@/services/diagnostics/incidents/engine';
import { diagnosticsUploadService } from '@/services/diagnostics/upload/diagnosticsUploadService';
import { drainMobileAgentRelease1Media } from '@/services/mobileAgent/bridge';
import { registerOfflineSyncPartners } from '@/services/offlineSync/partners';
import { undoLeftovers } from '@/services/qa/scenarios';
import { attendanceRecoveryService, localRecoveryBackupService } from '@/services/recovery';
import { askForRefusedCopy } from '@/services/restore/client/refusal';
import { sessionAuthorityResolver } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { connectAttendanceRecords } from '../attendanceRecords';

export function connectOfflineSync(): void {
  // Called once, outside the function below, so each call of that function hands out the same
  // records instead of connecting them again.
  const records = connectAttendanceRecords();
  // The records are spread first: were one of them to share a name with a service listed after it,
  // the listed service would win.
  registerOfflineSyncPartners(() => ({
    ...records,
    activityCollectionService,
    activityRecognitionCoreModule,
    askForRefusedCopy,
    attendanceRecoveryService,
    calibrationDataService,
    diagnosticsIncidentEngine,
    diagnosticsUploadService,
    drainMobileAgentRelease1Media,
    localRecoveryBackupService,
    mobileConfigService,
    offlineDb,
    pontajModeService,
    sessionAuthorityResolver,
    startupIntegrityScannerService,
    timeTrackingService,
    undoLeftovers,
  }));
}
