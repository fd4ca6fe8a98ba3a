/*
 * Gives the attendance core its partners and then has it follow the display language. The partners
 * come from a function, and the iOS recovery module is imported only when its loader is called.
 * The background follow-up runs in two stages: first the visits, then the notices and the
 * tracking.
 */
import { keepCoreInDisplayLanguage } from '@/services/attendanceCore/displayLanguage';
import { registerAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { renewPlannedNotices } from '@/services/autoTracking/scheduleAlarms';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { finishMobileAgentRelease1Media, handleMobileAgentRelease1Wake } from '@/services/mobileAgent/bridge';
import { planDutyRemindersInBackground } from '@/services/notifications/attendanceDutyReminders';
import { tidyTray } from '@/services/notifications/tray';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';

export function connectAttendanceCore(): void {
  registerAttendanceCorePartners(() => ({
    pontajModeService,
    loadIOSLocalRecovery: () => import('@/services/attendanceCore/iosLocalRecovery'),
    handleMobileAgentRelease1Wake,
    finishMobileAgentRelease1Media,
    async followUpInBackground() {
      // A failure here is swallowed, so the open visit's duty is resumed all the same.
      await timeTrackingService.letGoOfEndedVisit().catch(() => undefined);
      // This one is not caught: if it rejects, the four tasks below do not start.
      await timeTrackingService.resumeDutyOfOpenVisit();
      await Promise.all([
        planDutyRemindersInBackground(),
        renewPlannedNotices(),
        tidyTray(),
        seamlessTracking.finishDisabling(),
      ]);
    },
  }));
  keepCoreInDisplayLanguage();
}
