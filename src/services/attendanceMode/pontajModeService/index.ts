import type {
  AttendanceContinuationRule,
  AttendancePrivacyDutyStop,
  DutyContinuationConfirmation,
} from '#platform/attendanceCore';
import { replaceAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { tellAgain } from '@/services/workerSession/officeAnswer';
import type { SignIn } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import { mobileConfigService } from '../mobileConfigService';
import { WorkerAttendance } from './attendance';
import { CaptureHistory } from './captureHistory';
import { CheckInSuggestion } from './checkInSuggestion';
import { ClockDriftGuard } from './clockDriftGuard';
import { getModeDisplayName, WorkerConfiguration } from './configuration';
import { GeofenceAutomation } from './geofence';
import { sendNotice } from './notices';
import { NoticeTaps } from './noticeTaps';
import { ServerConfiguration } from './serverConfiguration';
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
  SeamlessTrackingRef,
} from './types';
import { WorkingHoursGate } from './workingHoursGate';

export { type PontajModePartners, registerPontajModePartners } from './partners';
export { getScopedPontajStorageKey } from './storedValue';
export type * from './types';

/** How the signed-in worker's attendance is recorded, and the attendance that follows from it. */
export class PontajModeService {
  private initialized = false;
  /** Grows with every tear-down, so that a start under way does not outlive it. */
  private lifetime = 0;
  private readonly oneAtATime = createChain();

  private readonly configuration = new WorkerConfiguration();
  private readonly clockDrift = new ClockDriftGuard();
  private readonly workingHours = new WorkingHoursGate();
  private readonly server = new ServerConfiguration(this.configuration, this.clockDrift);
  private readonly captureHistory = new CaptureHistory(this.configuration);
  private readonly attendance = new WorkerAttendance(this.configuration, this.clockDrift);
  private readonly suggestion = new CheckInSuggestion(this.configuration, this.attendance);
  private readonly taps = new NoticeTaps(this.configuration, this.attendance, this.suggestion);
  private readonly geofence = new GeofenceAutomation(
    this.configuration,
    this.attendance,
    this.suggestion,
    this.workingHours,
  );

  /** Serves a worker from now on. Never rejects; a start that failed is made again by the next call. */
  initialize(workerId: string): Promise<void> {
    const { lifetime } = this;
    return this.oneAtATime(async () => {
      if (this.lifetime !== lifetime || this.isReadyFor(workerId)) return;
      await this.start(workerId).catch(() => undefined);
    });
  }

  async destroy(): Promise<void> {
    this.initialized = false;
    this.lifetime += 1;
    this.configuration.release();
    // With the screens gone, the phone's background work still goes by the settings.
    tellAgain('configuration');
    this.server.release();
    this.workingHours.clear();
    this.geofence.release();
    this.taps.release();
    await Promise.all([this.attendance.release(), this.suggestion.release()]);
  }

  // Configuration

  getConfig(): PontajConfigView {
    return this.configuration.view();
  }

  /** The new values count at once; rejects when they could not be stored. */
  setConfig(partial: Partial<PontajConfig>): Promise<void> {
    return this.configuration.set(partial);
  }

  applyServerConfig(record: unknown): void {
    this.configuration.applyServer(record);
  }

  /** True when the answer held a configuration for the served worker. */
  applyServerPayload(body: unknown): Promise<boolean> {
    return this.server.applyServerPayload(body);
  }

  refreshConfig(): Promise<void> {
    return this.server.refreshConfig();
  }

  retryIosTimeCalibrationAfterSync(): Promise<void> {
    return this.server.retryIosTimeCalibrationAfterSync();
  }

  onConfigChange(listener: () => void): () => void {
    return this.configuration.onChange(listener);
  }

  /** True when neither the phone nor the server could say how this worker's attendance is recorded. */
  isRuntimeConfigUnavailableFor(owner: SignIn): boolean {
    return this.configuration.isUnavailableFor(owner);
  }

  /** For a worker who has signed out, or was, and then ended his duty. */
  leaveDutyStop(dutyStop: AttendancePrivacyDutyStop): Promise<void> {
    return this.configuration.leaveDutyStop(dutyStop);
  }

  dutyStopUnder(privacyPolicy: PontajConfig['privacyPolicy']): Promise<PontajConfig['privacyDutyStop']> {
    return this.configuration.dutyStopUnder(privacyPolicy);
  }

  setSeamlessTrackingRef(seamlessTracking: SeamlessTrackingRef | null): void {
    this.configuration.seamlessTrackingRef = seamlessTracking;
  }

  getModeDisplayName(mode: string): string {
    return getModeDisplayName(mode);
  }

  // What was allowed in the past

  /** True when the worker's confirmed extension of a duty was added. */
  retainNativeContinuationCapture(
    confirmation: DutyContinuationConfirmation | null | undefined,
    rule: AttendanceContinuationRule | null | undefined,
  ): Promise<boolean> {
    return this.captureHistory.retainContinuation(confirmation, rule);
  }

  /** True when the grant of that past Romania day was added. */
  ensureCapturePrivacyDay(dayKey: string): Promise<boolean> {
    return this.captureHistory.fetchDay(dayKey);
  }

  // Geofence automation

  setAutomationAuthority(authority: string): void {
    this.geofence.automationAuthority = authority === 'pontaj_mode' ? 'pontaj_mode' : 'seamless';
  }

  getAutomationAuthority(): AttendanceAutomationAuthority {
    return this.geofence.automationAuthority;
  }

  shouldUsePontajModeGeofenceAutomation(): boolean {
    return this.geofence.automationAuthority === 'pontaj_mode';
  }

  handleGeofenceEntry(event: PontajGeofenceEvent): Promise<void> {
    return this.geofence.handleEntry(event);
  }

  handleGeofenceExit(event: PontajGeofenceEvent): Promise<void> {
    return this.geofence.handleExit(event);
  }

  getPendingSuggestion(): PontajPendingSuggestion | null {
    return this.suggestion.pending;
  }

  confirmCheckInSuggestion(): Promise<void> {
    return this.suggestion.confirm();
  }

  dismissCheckInSuggestion(): Promise<void> {
    return this.suggestion.dismiss();
  }

  // Check-in and check-out

  /** Answers the entry id, or null when nothing was recorded. */
  performCheckIn(projectId: string, options: PontajCheckInOptions): Promise<string | null> {
    return this.attendance.performCheckIn(projectId, options);
  }

  performCheckOut(options: PontajCheckOutOptions): Promise<boolean> {
    return this.attendance.performCheckOut(options);
  }

  async manualCheckIn(projectId: string, location?: string | null, notes?: string | null): Promise<string | null> {
    if (this.configuration.config.mode === 'gps_required' && !location) return null;
    return this.attendance.performCheckIn(projectId, { auto: false, location, notes, source: 'manual' });
  }

  manualCheckOut(
    location?: string | null,
    notes?: string | null,
    locationCapturedAt?: number | null,
  ): Promise<boolean> {
    return this.attendance.performCheckOut({ auto: false, location, notes, locationCapturedAt });
  }

  getCurrentSession(): PontajCurrentSession | null {
    return this.attendance.session;
  }

  isCheckedIn(): boolean {
    return this.attendance.session !== null;
  }

  onSessionChange(listener: (session: PontajCurrentSession | null) => void): () => void {
    return this.attendance.onSessionChange(listener);
  }

  // Working hours and the phone's clock

  setWorkerSchedule(schedule: WorkerSchedule | null): void {
    this.workingHours.setWorkerSchedule(schedule);
  }

  isWithinWorkingHours(projectId?: string): boolean {
    return this.workingHours.isOpen(projectId);
  }

  shouldBlockOutsideSchedule(): boolean {
    return this.geofence.shouldBlockOutsideSchedule();
  }

  notifyWorkingHoursBlocked(projectName?: string): Promise<void> {
    return this.workingHours.notifyBlocked(projectName);
  }

  /** False when a check-in has to be refused because the phone's clock is wrong. */
  enforceClockDriftGuard(): Promise<boolean> {
    return this.clockDrift.allowsCheckIn();
  }

  sendNotification(title: string, body: string, data: PontajNoticeData, actions?: PontajNoticeAction[]): Promise<void> {
    return sendNotice({ title, body, data, actions });
  }

  private isReadyFor(workerId: string): boolean {
    const { workerId: served, runtimeConfigHydration } = this.configuration;
    return this.initialized && served === workerId && runtimeConfigHydration?.owner.isCurrent() === true;
  }

  private async start(workerId: string): Promise<void> {
    this.taps.release();
    this.initialized = false;
    const { lifetime, configuration } = this;
    const hydration = configuration.serve(workerId);
    const isCurrent = () => this.lifetime === lifetime && hydration.owner.isCurrent();

    await mobileConfigService.initialize();
    await configuration.load(hydration);
    // Until the server has answered, whoever asks goes by what the phone knows.
    if (isCurrent()) configuration.notify();
    const answer = await this.server.fetchServerConfig();
    if (!isCurrent()) return;
    if (answer) {
      hydration.status = 'resolved';
      await configuration.mergeServer(answer).catch(() => undefined);
      if (!isCurrent()) return;
    }
    if (hydration.status === 'unresolved') hydration.status = 'unavailable';

    await this.attendance.restore(workerId);
    await this.suggestion.restore(workerId);
    await this.geofence.outsideReadings.restore(workerId);
    if (!isCurrent()) return;
    this.taps.listen();
    this.initialized = true;
    configuration.notify();
  }
}

export const pontajModeService = new PontajModeService();

replaceAttendanceCorePartners({ pontajModeService });
