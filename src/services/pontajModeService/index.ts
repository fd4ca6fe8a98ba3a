import type { AttendanceContinuationRule, DutyContinuationConfirmation } from '#platform/attendanceCore';
import type { WorkerSchedule } from '../../utils/workerSchedule';
import type {
  AttendanceAutomationAuthority,
  PontajCheckInOptions,
  PontajCheckOutOptions,
  PontajConfig,
  PontajConfigView,
  PontajCurrentSession,
  PontajGeofenceEvent,
  PontajNoticeAction,
  PontajNoticeData,
  PontajPendingSuggestion,
  PontajRuntimeOwner,
  SeamlessTrackingRef,
} from './types';

export { getScopedPontajStorageKey, sameRuntimeOwner } from './owner';
export type * from './types';

/** The members that others build on. */
export interface PontajModeOperations {
  initialize(workerId: string): Promise<void>;
  destroy(): Promise<void>;
  getConfig(): PontajConfigView;
  setConfig(partial: Partial<PontajConfig>): Promise<void>;
  applyServerConfig(record: Partial<PontajConfig>): void;
  onConfigChange(listener: () => void): () => void;
  isRuntimeConfigUnavailableFor(owner: PontajRuntimeOwner): boolean;
  setAutomationAuthority(authority: string): void;
  getAutomationAuthority(): AttendanceAutomationAuthority;
  shouldUsePontajModeGeofenceAutomation(): boolean;
  setSeamlessTrackingRef(seamlessTracking: SeamlessTrackingRef | null): void;
  getModeDisplayName(mode: string): string;
  sendNotification(title: string, body: string, data: PontajNoticeData, actions?: PontajNoticeAction[]): Promise<void>;

  handleGeofenceEntry(event: PontajGeofenceEvent): Promise<void>;
  handleGeofenceExit(event: PontajGeofenceEvent): Promise<void>;
  performCheckIn(projectId: string, options: PontajCheckInOptions): Promise<string | null>;
  performCheckOut(options: PontajCheckOutOptions): Promise<boolean>;
  manualCheckIn(projectId: string, location?: string | null, notes?: string | null): Promise<string | null>;
  manualCheckOut(location?: string | null, notes?: string | null, locationCapturedAt?: number | null): Promise<boolean>;
  confirmCheckInSuggestion(): Promise<void>;
  dismissCheckInSuggestion(): Promise<void>;
  getCurrentSession(): PontajCurrentSession | null;
  getPendingSuggestion(): PontajPendingSuggestion | null;
  isCheckedIn(): boolean;
  onSessionChange(listener: (session: PontajCurrentSession | null) => void): () => void;

  /** True when a configuration was applied. */
  applyServerPayload(body: unknown): Promise<boolean>;
  refreshConfig(): Promise<void>;
  retryIosTimeCalibrationAfterSync(): Promise<void>;

  /** True when the worker's confirmed extension of a duty was added to the capture history. */
  retainNativeContinuationCapture(
    confirmation: DutyContinuationConfirmation | null | undefined,
    rule: AttendanceContinuationRule | null | undefined,
  ): Promise<boolean>;
  /** True when the grant of that past Romania day was added to the capture history. */
  ensureCapturePrivacyDay(dayKey: string): Promise<boolean>;

  setWorkerSchedule(schedule: WorkerSchedule | null): void;
  isWithinWorkingHours(projectId?: string): boolean;
  shouldBlockOutsideSchedule(): boolean;
  notifyWorkingHoursBlocked(projectName?: string): Promise<void>;
  enforceClockDriftGuard(): Promise<boolean>;
}

/** Under construction: its members arrive one after the other. */
export declare const pontajModeService: PontajModeOperations;
