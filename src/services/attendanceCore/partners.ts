import type {
  AttendanceContinuationRule,
  AttendancePrivacyDutyStop,
  AttendancePrivacyPolicy,
  DutyContinuationConfirmation,
} from '#platform/attendanceCore';

/** What of the worker's attendance configuration decides about sensing. */
export interface AttendancePrivacyConfig {
  privacyPolicy: AttendancePrivacyPolicy | null;
  privacyPolicyHistory: AttendancePrivacyPolicy[];
  privacyDutyStop: AttendancePrivacyDutyStop | { invalid: true } | null;
}

export interface AttendanceModePartner {
  getConfig(): AttendancePrivacyConfig;
  setConfig(change: { privacyDutyStop: AttendancePrivacyDutyStop | null }): Promise<unknown>;
  onConfigChange(listener: () => void): () => void;
  refreshConfig(): Promise<unknown>;
  /** Records what the worker confirmed on the phone, so that it is known before the server publishes it. */
  retainNativeContinuationCapture(
    confirmation: DutyContinuationConfirmation,
    rule: AttendanceContinuationRule,
  ): Promise<boolean>;
  /** Fetches what was allowed on a past day, "YYYY-MM-DD". */
  ensureCapturePrivacyDay(dayKey: string): Promise<boolean>;
}

export interface ServerTimePartner {
  hasAnchor(): boolean;
  correctedNow(): number;
}

/** The services that the attendance core's rules lean on. Each registers itself when it is created. */
export interface AttendanceCorePartners {
  pontajModeService: AttendanceModePartner;
  serverTimeOffsetService: ServerTimePartner;
}

const partners: Partial<AttendanceCorePartners> = {};

export function registerAttendanceCorePartners(services: Partial<AttendanceCorePartners>): void {
  Object.assign(partners, services);
}

export function attendanceCorePartner<Name extends keyof AttendanceCorePartners>(
  name: Name,
): AttendanceCorePartners[Name] | undefined {
  return partners[name];
}
