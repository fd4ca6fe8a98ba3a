import { keepCoreInDisplayLanguage } from '@/services/attendanceCore/displayLanguage';
import { registerAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { tidyScheduleAlarms } from '@/services/autoTracking/scheduleAlarms';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { finishMobileAgentRelease1Media, handleMobileAgentRelease1Wake } from '@/services/mobileAgent/bridge';
import { planDutyRemindersInBackground } from '@/services/notifications/attendanceDutyReminders';

export function connectAttendanceCore(): void {
  registerAttendanceCorePartners(() => ({
    pontajModeService,
    loadIOSLocalRecovery: () => import('@/services/attendanceCore/iosLocalRecovery'),
    handleMobileAgentRelease1Wake,
    finishMobileAgentRelease1Media,
    followUpInBackground: () =>
      Promise.all([planDutyRemindersInBackground(), tidyScheduleAlarms(), seamlessTracking.finishDisabling()]),
  }));
  keepCoreInDisplayLanguage();
}
