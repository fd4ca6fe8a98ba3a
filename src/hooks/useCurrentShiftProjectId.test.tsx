/*
 * Checks which site a form is about: the open visit's, else the last one of the same shift, else
 * none. The first test submits real check-ins and check-outs to the attendance core and carries
 * them over to the local store before the hook reads them. The second switches the ledger off and
 * feeds sessions straight to the time tracking service.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { withNativeAttendance } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ActiveSession } from '@/services/timeTracking/timeTrackingService/types';
import { useCurrentShiftProjectId } from './useCurrentShiftProjectId';

const current = withNativeAttendance();

/** The form is opened anew each time, by a process that has not looked for a session. */
async function siteOfForm(expected: string | null) {
  const { result, unmount } = renderHook(useCurrentShiftProjectId);
  await waitFor(() => expect(result.current).toBe(expected));
  unmount();
}

async function submit(action: 'checkin' | 'checkout', siteId: string): Promise<void> {
  // The phone's time is part of the id, so the two check-ins of one test remain separate
  // operations.
  const operationId = `${action} ${current.phone.now}`;
  await act(async () => {
    await attendanceCoreModule.submitManualFallback({ ...WORKER, action, siteId, operationId });
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  });
}

test('what he writes is about the site where he is at work, or was last in the same shift, also after midnight', async () => {
  Object.assign(offlineSyncService, { updatePendingCounts: async () => undefined });
  current.phone.pass(12 * HOUR);
  await submit('checkin', SITE_A.id);
  current.phone.pass(3 * HOUR);
  await submit('checkout', SITE_A.id);
  await siteOfForm(SITE_A.id);
  // One hour between the visits does not end the shift: the second check-in moves the answer from
  // A to B.
  current.phone.pass(HOUR);
  await submit('checkin', SITE_B.id);
  await siteOfForm(SITE_B.id);
  current.phone.pass(3 * HOUR);
  await submit('checkout', SITE_B.id);
  const { result, unmount } = renderHook(useCurrentShiftProjectId);
  await waitFor(() => expect(result.current).toBe(SITE_B.id));
  current.phone.pass(24 * HOUR);
  // Announces a change in the ledger, so that the mounted hook reads again and finds that the
  // shift of a day ago is over.
  act(() => offlineSyncService.takenFromCore.tell());
  await waitFor(() => expect(result.current).toBeNull());
  unmount();
});

test('a phone without the ledger remembers where his visit was', async () => {
  process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';
  const { result, unmount } = renderHook(useCurrentShiftProjectId);
  // The null that follows the session is the check-out. With the ledger off, the hook keeps the
  // earlier site instead of dropping it.
  for (const session of [{ projectId: SITE_A.id }, null]) {
    await act(async () => {
      timeTrackingService.activeSession = session as ActiveSession | null;
      timeTrackingService.notifyListeners();
    });
  }
  expect(result.current).toBe(SITE_A.id);
  unmount();
  // The flag lives in the process's environment and would otherwise stay off for whatever runs
  // next.
  delete process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED;
});
