import { keepCoreInDisplayLanguage } from '@/services/attendanceCore/displayLanguage';
import { registerAttendanceCorePartners } from '@/services/attendanceCore/partners';

export function connectAttendanceCore(): void {
  registerAttendanceCorePartners({ loadIOSLocalRecovery: () => import('@/services/attendanceCore/iosLocalRecovery') });
  keepCoreInDisplayLanguage();
}
