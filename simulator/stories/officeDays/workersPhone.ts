import {
  confirmAttendanceContinuation,
  getAttendanceContinuationState,
} from '@/services/attendanceMode/attendanceContinuationService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { monthOfDay } from '@/utils/calendarMonth';
import { startApplication } from './application';
import { type Says, whatScreensSay } from './says';
import { openScreens, openTask, type TaskPage } from './screens';

export type WorkersPhone = Awaited<ReturnType<typeof startWorkersPhone>>;

/** What a worker does with the application, and reads there. */
export async function startWorkersPhone(dayKeys: readonly string[]) {
  const months = [...new Set(dayKeys.map(monthOfDay))];
  const application = await startApplication(() => openScreens(months));
  return {
    ...application,
    says: (): Says => whatScreensSay(application.screens(), dayKeys, timeTrackingService.isCheckedIn()),
    /** Once the server has refused it, the calendar asks again only when somebody taps. Answers whether he had to. */
    askAgain(): boolean {
      const refused = Object.values(application.screens().months).filter(({ feed }) => feed.state === 'error');
      for (const { feed } of refused) feed.retry();
      return refused.length > 0;
    },
    /** Opens the page of a task. */
    openTask(taskId: string) {
      const shown: { page?: TaskPage } = {};
      const onShow = (page: TaskPage) => {
        shown.page = page;
      };
      const { unmount: close } = openTask({ taskId, onShow });
      return { page: () => shown.page!, close };
    },
    /** Outside his hours no position is taken: he is asked for the site. */
    async checkIn(site: string): Promise<void> {
      const { actions } = application.screens().attendance;
      await actions.handleCheckIn();
      if (actions.store.getState().isPickerOpen) await actions.handleManualNoGpsPick(site);
    },
    /** Answers whether he may: the core has to see him at work. */
    async stayOn(): Promise<boolean> {
      const { rule } = await getAttendanceContinuationState();
      const answer = rule && (await confirmAttendanceContinuation(rule.ruleReceiptId, rule.dutyId));
      return answer?.accepted === true;
    },
    /** Held for long enough, the button asks nothing more. */
    checkOut: () => application.screens().attendance.actions.handleCheckOut({ skipConfirmation: true }),
  };
}
