import type { OfflineDatabase } from '@/database/asyncStorageDb';
import type { CalibrationSampleSource, NativeActivityQueues } from '@/services/evidence/activity/types';
import type { DiagnosticsSource } from '@/services/evidence/telemetry/types';
import type { OfficialAttendanceMirror } from './pull/officialAttendance';
import type { AttendanceReviewRecovery } from './pull/reviewResolutions';

/** The services that the engine leans on, handed over at the start of the application. */
export interface OfflineSyncPartners {
  /** The key-value tables of earlier versions, with their own queue of changes. */
  offlineDb: OfflineDatabase;
  startupIntegrityScannerService: { runStartupScan(): Promise<unknown> };
  /** Visits that a test invented, and that a killed process left behind. */
  removeInventedVisits(): Promise<void>;
  sessionAuthorityResolver: { clearStaleNativeProjection(reason: string): Promise<unknown> };
  mobileConfigService: { getConfigValue(name: 'syncIntervalMs'): unknown };
  pontajModeService: {
    applyServerPayload(answer: unknown): Promise<boolean>;
    refreshConfig(): Promise<void>;
    retryIosTimeCalibrationAfterSync(): Promise<void>;
  };
  activityCollectionService: { setTimeEntryId(serverEntryId: string, localEntryId: string): void };
  attendanceRecoveryService: { start(): unknown; stop(): unknown; kick(): unknown };
  localRecoveryBackupService: { createAutomaticBackupIfDue(): Promise<unknown> };
  officialAttendanceMirror: OfficialAttendanceMirror;
  attendanceReviewRecovery: AttendanceReviewRecovery;
  /** Recordings and photos wait until the attendance has gone. */
  drainMobileAgentRelease1Media(): Promise<void>;
  /** Sources of evidence. Without one, its passes have nothing to send. */
  activityRecognitionCoreModule: NativeActivityQueues;
  calibrationDataService: CalibrationSampleSource;
  diagnosticsUploadService: DiagnosticsSource;
}

const partners: Partial<OfflineSyncPartners> = {};

export function registerOfflineSyncPartners(services: OfflineSyncPartners): void {
  Object.assign(partners, services);
}

/** Some of them alone, as tests need them. */
export function replaceOfflineSyncPartners(services: Partial<OfflineSyncPartners>): void {
  Object.assign(partners, services);
}

export function findOfflineSyncPartner<Name extends keyof OfflineSyncPartners>(
  name: Name,
): OfflineSyncPartners[Name] | undefined {
  return partners[name];
}

/** Throws while the service is not there, which fails the operation that cannot do without it. */
export function offlineSyncPartner<Name extends keyof OfflineSyncPartners>(name: Name): OfflineSyncPartners[Name] {
  const partner = partners[name];
  if (!partner) throw new Error(`offline_sync_partner_missing_${name}`);
  return partner;
}
