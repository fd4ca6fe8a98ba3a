import { registerAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { registerFieldActionQueue } from '@/services/fieldWork/workerDailyLogs/partners';
import {
  drainMobileAgentRelease1Media,
  finishMobileAgentRelease1Media,
  handleMobileAgentRelease1Wake,
  listMobileAgentRelease1FieldActions,
  recordMobileAgentRelease1FieldAction,
  recordMobileAgentRelease1NotificationOpened,
} from '@/services/mobileAgent/bridge';
import { registerAgentOpenedRecorder } from '@/services/notifications';
import { registerMobileAgentWake } from '@/services/notifications/attendanceWakeHandler';
import { registerOfflineSyncPartners } from '@/services/offlineSync/partners';

export function connectMobileAgent(): void {
  registerMobileAgentWake(handleMobileAgentRelease1Wake);
  registerAgentOpenedRecorder(recordMobileAgentRelease1NotificationOpened);
  registerAttendanceCorePartners({ handleMobileAgentRelease1Wake, finishMobileAgentRelease1Media });
  registerOfflineSyncPartners({ drainMobileAgentRelease1Media });
  registerFieldActionQueue({
    listMobileAgentRelease1FieldActions,
    recordMobileAgentRelease1FieldAction,
    handleMobileAgentRelease1Wake,
  });
}
