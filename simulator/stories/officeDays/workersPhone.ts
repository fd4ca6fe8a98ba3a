import {
  confirmAttendanceContinuation,
  getAttendanceContinuationState,
} from '@/services/attendanceMode/attendanceContinuationService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { monthOfDay } from '@/utils/calendarMonth';
import { startApplication } from './application';
import { type Says, whatScreensSay } from './says';
import { openScreens } from './screens';

export type WorkersPhone = Awaited<ReturnType<typeof startWorkersPhone>>;

/** What a worker does with the application, and reads there. */
export async function startWorkersPhone(dayKey: string) {
  const application = await startApplication(() => openScreens(monthOfDay(dayKey)));
  return {
    ...application,
    says: (): Says => whatScreensSay(application.screens(), dayKey, timeTrackingService.isCheckedIn()),
    /** Once the server has refused it, the calendar asks again only when somebody taps. Answers whether he had to. */
    askAgain(): boolean {
      const { state, retry } = application.screens().calendar.feed;
      if (state === 'error') retry();
      return state === 'error';
    },
    checkIn: () => application.screens().attendance.actions.handleCheckIn(),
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
