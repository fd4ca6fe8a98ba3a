import { OUTBOX_STATES, type OutboxState } from '@/database/offlineV2/schema/states';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { outboxRows } from '@/services/offlineSync/testing/visits';
import { createStartupEffects } from '@/startup/effects';
import { startWorkerServices } from '@/startup/workerServices';
import { useAuthStore } from '@/store/authStore';
import { waitForStoredSession } from '@/store/storedSession';
import { phone } from '../../testing/phone';

/** The application as people use it. Until somebody opens it, its process only does the phone's background work. */
export async function startApplication<Screens>(openScreens: () => Screens) {
  await waitForStoredSession();
  const session = useAuthStore.getState;
  let screens: Screens | null = null;

  const start = (): Screens => {
    const effects = createStartupEffects(() => undefined);
    const show = () =>
      effects.show({ session: session(), hasScreens: false, pathname: null, navigation: null, handoff: null });
    show();
    useAuthStore.subscribe(show);
    startWorkerServices(session().workerId, { onSessionExpired() {}, openPermissions() {} });
    return openScreens();
  };

  return {
    workerId: () => (session().isAuthenticated && !session().needsReLogin ? session().workerId : null),
    /** Answers why not, if so. */
    async signIn(link: string): Promise<string | null> {
      const { success, error } = await session().loginWithToken(link, { takesOver: true });
      if (!success) return String(error);
      await session().setTrackingConsent(true, '1');
      return null;
    },

    open(): void {
      phone.application.setState('active');
      screens ??= start();
    },
    /** Since it was opened for the first time. */
    screens: () => screens!,
    leave: () => phone.application.setState('background'),
    /** What has not come to any end. What waits for a person at the office has. */
    async countUnsent(): Promise<number> {
      const native = await attendanceCoreModule.listUnresolvedAttendanceOutbox(100, null);
      const rows = await outboxRows();
      return native.length + rows.filter(({ state }) => !OUTBOX_STATES.ended.includes(state as OutboxState)).length;
    },
  };
}
