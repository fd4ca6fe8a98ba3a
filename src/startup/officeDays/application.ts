/*
 * Wraps the stores, start-up effects and screens of one process in an object that acts like a
 * worker: he signs in, opens, presses and reads. `startApplication` waits for the stored session,
 * and nothing of the interface starts before `open`. The result of that first opening is kept in
 * `shown`, so `says`, `checkIn` and `checkOut` may be called only after it.
 */
import { phone } from '@simulator/testing/phone';
import { OUTBOX_STATES, type OutboxState } from '@/database/offlineV2/schema/states';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { outboxRows } from '@/services/offlineSync/testing/visits';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { waitForStoredSession } from '@/store/storedSession';
import { monthOfDay } from '@/utils/calendarMonth';
import { createStartupEffects } from '../effects';
import { startWorkerServices } from '../workerServices';
import { type Says, whatScreensSay } from './says';
import { openScreens, type Shown } from './screens';

export type Application = Awaited<ReturnType<typeof startApplication>>;

/** The application as a worker uses it. Until he opens it, its process only does the phone's background work. */
export async function startApplication(dayKey: string) {
  await waitForStoredSession();
  // The function itself, not its result: each `session()` reads the store as it is at that moment.
  const session = useAuthStore.getState;
  let shown: Shown | null = null;

  const start = (): Shown => {
    const effects = createStartupEffects(() => undefined);
    const show = () =>
      effects.show({ session: session(), hasScreens: false, pathname: null, navigation: null, handoff: null });
    // Shown once for the present state, since the subscription reports only later changes.
    show();
    useAuthStore.subscribe(show);
    startWorkerServices(session().workerId, { onSessionExpired() {}, openPermissions() {} });
    return openScreens(monthOfDay(dayKey));
  };

  return {
    // A session that needs a new login counts as nobody signed in.
    workerId: () => (session().isAuthenticated && !session().needsReLogin ? session().workerId : null),
    async signIn(link: string): Promise<void> {
      const { success, error } = await session().loginWithToken(link, { takesOver: true });
      if (!success) throw new Error(error);
      await session().setTrackingConsent(true, '1');
    },
    signOut: () => session().logout(),

    open(): void {
      phone.application.setState('active');
      // Opening again only brings the application to the foreground; effects, services and screens
      // are started once.
      shown ??= start();
    },
    /** What has not come to any end. What waits for a person at the office has. */
    async countUnsent(): Promise<number> {
      const native = await attendanceCoreModule.listUnresolvedAttendanceOutbox(100, null);
      const rows = await outboxRows();
      // Adds what the native core has not resolved to the outbox rows whose state is not among the
      // ended ones.
      return native.length + rows.filter(({ state }) => !OUTBOX_STATES.ended.includes(state as OutboxState)).length;
    },
    leave: () => phone.application.setState('background'),
    says: (): Says => whatScreensSay(shown!, dayKey, timeTrackingService.isCheckedIn()),

    checkIn: () => shown!.attendance.actions.handleCheckIn(),
    /** Held for long enough, the button asks nothing more. */
    checkOut: () => shown!.attendance.actions.handleCheckOut({ skipConfirmation: true }),
  };
}
