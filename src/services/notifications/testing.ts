import { phone } from '@simulator/testing/phone';
import { mmkvStorage } from '@/database/mmkvStorage';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { notificationFeed } from './feed';
import type { SourceAnswers } from './sourceRows';

export const BOGDAN = { companyId: 'firma-1', workerId: 'bogdan' };
export const CARMEN = { companyId: 'firma-1', workerId: 'carmen' };

let signIns = 0;

/** As the session store stands after a sign-in, without a server. */
export function signInAs({ companyId, workerId }: typeof BOGDAN, sessionToken = `token-of-${workerId}`): void {
  signIns += 1;
  useAuthStore.setState({
    isLoading: false,
    isAuthenticated: true,
    needsReLogin: false,
    sessionToken,
    sessionGeneration: signIns,
    workerId,
    user: { id: workerId, workerId, companyId } as AuthState['user'],
  });
}

const FEED = '@notif_state_v2';

export const readStoredFeed = () => mmkvStorage.getItem(FEED);

/** The worker's next process, which finds this feed on the phone, or none. */
export async function startWithFeed(worker: typeof BOGDAN, stored: string | null): Promise<void> {
  // A session that has been cleared shows nothing more.
  signInAs(worker);
  await notificationFeed.clearAll();
  if (stored !== null) await mmkvStorage.setItem(FEED, stored);
  signInAs(worker);
}

/** Of each source one row that the worker knows from the start, in a state that is no news. */
export const QUIET_DAY = {
  bootstrap: {
    status: 'ok',
    recentEntries: { rows: [{ _id: 'e1', date: Date.UTC(2026, 5, 14), payrollStatus: 'eligible' }] },
    tasks: { topRows: [{ _id: 't1', status: 'open', title: 'Cofraj' }] },
    schedule: { allSchedules: [{ projectName: 'Bloc A', scheduleType: 'fixed', fixedStartTime: '08:00' }] },
    payroll: { periodMonthKey: '2026-06', month: { locked: false, workedMinutes: 150, payableMinutes: 89 } },
  },
  disputes: [{ _id: 'd1', status: 'pending', type: 'missing_hours' }],
  materials: [{ _id: 'm1', status: 'pending', items: [{ materialName: 'Ciment' }] }],
  leaves: { page: [{ _id: 'l1', status: 'pending', requestSource: 'worker_app' }] },
  announcements: [{ _id: 'a1', title: 'Ședință', body: 'Luni' }],
  documents: [{ id: 'x1', title: 'Fișa SSM', source: 'workerTraining', status: 'valid' }],
} satisfies SourceAnswers;

/** The feed items that the phone's tray shows. */
export const idsInTray = () => phone.notifications.state().shown.map(({ content }) => content.data?.notificationId);

export async function clearTray(): Promise<void> {
  for (const { identifier } of phone.notifications.state().shown) await phone.notifications.dismiss(identifier);
}
