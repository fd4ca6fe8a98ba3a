import type { PontajModeService } from '@/services/attendanceMode/pontajModeService';

/** What the bridge leans on, handed over at the start of the application. */
interface AttendanceCorePartners {
  pontajModeService: Pick<PontajModeService, 'getConfig' | 'onConfigChange' | 'ensureCapturePrivacyDay'>;
  /** Only an iPhone ever asks for it. */
  loadIOSLocalRecovery(): Promise<typeof import('./iosLocalRecovery')>;
  handleMobileAgentRelease1Wake(): Promise<unknown>;
  finishMobileAgentRelease1Media(): Promise<void>;
}

const partners: Partial<AttendanceCorePartners> = {};

export function registerAttendanceCorePartners(services: AttendanceCorePartners): void {
  Object.assign(partners, services);
}

/** Some of them alone, as tests need them. */
export function replaceAttendanceCorePartners(services: Partial<AttendanceCorePartners>): void {
  Object.assign(partners, services);
}

/** Throws while the service is not there: to go on without it would answer for a worker that nobody asked about. */
export function attendanceCorePartner<Name extends keyof AttendanceCorePartners>(
  name: Name,
): AttendanceCorePartners[Name] {
  const partner = partners[name];
  if (!partner) throw new Error(`attendance_core_partner_missing_${name}`);
  return partner;
}
