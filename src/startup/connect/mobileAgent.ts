/*
 * Connects the mobile agent's bridge to notifications and to the field work queue. The same wake
 * handler goes to both, so a wake from either side ends in one function. Here the functions are
 * handed over directly.
 */
import { registerFieldActionQueue } from '@/services/fieldWork/workerDailyLogs/partners';
import {
  handleMobileAgentRelease1Wake,
  listMobileAgentRelease1FieldActions,
  recordMobileAgentRelease1FieldAction,
  recordMobileAgentRelease1NotificationOpened,
} from '@/services/mobileAgent/bridge';
import { registerAgentOpenedRecorder } from '@/services/notifications';
import { registerMobileAgentWake } from '@/services/notifications/attendanceWakeHandler';

export function connectMobileAgent(): void {
  registerMobileAgentWake(handleMobileAgentRelease1Wake);
  registerAgentOpenedRecorder(recordMobileAgentRelease1NotificationOpened);
  registerFieldActionQueue({
    listMobileAgentRelease1FieldActions,
    recordMobileAgentRelease1FieldAction,
    handleMobileAgentRelease1Wake,
  });
}
