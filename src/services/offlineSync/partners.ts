import type { OfflineDatabase } from '@/database/asyncStorageDb';
import type { CalibrationSampleSource, NativeActivityQueues } from '@/services/evidence/activity/types';
import type { DiagnosticsSource } from '@/services/evidence/telemetry/types';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { PartnerRegistry } from '@/utils/partners';
import type { OfficialAttendanceMirror } from './pull/officialAttendance';

/** The services that the engine leans on, handed over at the start of the application. */
export interface OfflineSyncPartners {
  /** The key-value tables of earlier versions, with their own queue of changes. */
  offlineDb: OfflineDatabase;
  startupIntegrityScannerService: { runStartupScan(): Promise<unknown> };
  /** Of test scenarios, such as visits that one invented and a killed process left behind. */
  undoLeftovers(): Promise<void>;
  sessionAuthorityResolver: { clearStaleNativeProjection(reason: string): Promise<unknown> };
  timeTrackingService: {
    refreshActiveSessionFromStorage(): Promise<unknown>;
    reconcileWithServer(entry: ServerTimeEntry): Promise<unknown>;
  };
  mobileConfigService: { getConfigValue(name: 'syncIntervalMs'): unknown };
  pontajModeService: {
    initialize(workerId: string): Promise<void>;
    refreshConfig(): Promise<void>;
    retryIosTimeCalibrationAfterSync(): Promise<void>;
  };
  activityCollectionService: { setTimeEntryId(serverEntryId: string, localEntryId: string): void };
  attendanceRecoveryService: { start(): unknown; stop(): unknown; kick(): unknown };
  /** For a new phone that waits for the copy of the old one. */
  askForRefusedCopy(): Promise<void>;
  localRecoveryBackupService: { createAutomaticBackupIfDue(): Promise<unknown> };
  officialAttendanceMirror: OfficialAttendanceMirror;
  /** Recordings and photos wait until the attendance has gone. */
  drainMobileAgentRelease1Media(): Promise<void>;
  /** Sources of evidence. Without one, its passes have nothing to send. */
  activityRecognitionCoreModule: NativeActivityQueues;
  calibrationDataService: CalibrationSampleSource;
  diagnosticsUploadService: DiagnosticsSource;
  /** What keeps the signed-in worker's phone from doing its work; the office hears of it with the next evidence. */
  diagnosticsIncidentEngine: { evaluateFreshRuntime(sessionId: string): Promise<unknown> };
}

export const {
  register: registerOfflineSyncPartners,
  replace: replaceOfflineSyncPartners,
  find: findOfflineSyncPartner,
  get: offlineSyncPartner,
} = new PartnerRegistry<OfflineSyncPartners>();
