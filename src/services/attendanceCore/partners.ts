import type { PontajModeService } from '@/services/attendanceMode/pontajModeService';
import { PartnerRegistry } from '@/utils/partners';

/** What the bridge leans on, handed over at the start of the application. */
interface AttendanceCorePartners {
  pontajModeService: Pick<PontajModeService, 'getConfig' | 'onConfigChange' | 'ensureCapturePrivacyDay'>;
  /** Only an iPhone ever asks for it. */
  loadIOSLocalRecovery(): Promise<typeof import('./iosLocalRecovery')>;
  handleMobileAgentRelease1Wake(): Promise<unknown>;
  finishMobileAgentRelease1Media(): Promise<void>;
  followUpInBackground(): Promise<unknown>;
}

export const {
  register: registerAttendanceCorePartners,
  replace: replaceAttendanceCorePartners,
  get: attendanceCorePartner,
} = new PartnerRegistry<AttendanceCorePartners>();
