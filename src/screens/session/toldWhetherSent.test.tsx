/*
 * Runs one scenario through two hooks that can send waiting attendance, signing out and the
 * calendar. The test holds the sync lock as a running pass would, starts a send, then frees the
 * lock and expects the send to succeed without a failure being reported.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import type { WorkerCalendarFeed } from '@/components/hours/WorkerCalendarServer';
import { convex } from '@/services/foundation/convex';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { SyncResult } from '@/services/offlineSync/syncResult';
import { readWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import { useCalendarMonth } from '../calendar/useCalendarMonth';
import { useWaitingAttendance } from './useWaitingAttendance';

jest.mock('expo-router', () => ({ router: {}, useIsFocused: () => true }));
jest.mock('@/services/workerSession/waitingAttendance');

const FEED = { entries: [], payroll: [], complete: true } as unknown as WorkerCalendarFeed;

/**
 * This wrapper and the next give both hooks the same shape, send and told, so that one test body
 * serves them.
 */
function useSignOut() {
  const { send, sending } = useWaitingAttendance(BOGDAN);
  return { send, told: sending };
}
function useCalendar() {
  const { act: press, resendMessage } = useCalendarMonth('2026-06', FEED);
  return { send: () => press('resend'), told: resendMessage };
}

test.each<[string, () => { send(): unknown; told: string | null }, unknown]>([
  ['who signs out', useSignOut, null],
  ['who sends from the calendar', useCalendar, expect.stringMatching(/^Starea a fost actualizată/)],
])('%s is not told that it failed while a pass is just sending it', async (_, useScreen, sent) => {
  signInAs(BOGDAN);
  // A query that never delivers anything, so no server data takes part.
  jest
    .spyOn(convex, 'watchQuery')
    .mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => undefined });
  // Shared by the two mocks below: attendance counts as unsent until a sync gets through.
  let isAtOffice = false;
  jest.mocked(readWaitingAttendance).mockImplementation(async () => ({ visit: null, isUnsent: !isAtOffice }));
  jest.replaceProperty(offlineSyncService, 'initialized', true);
  jest.spyOn(offlineSyncService, 'forceSync').mockImplementation(async () => {
    // As the engine answers while it is busy.
    isAtOffice = !offlineSyncService.getStatus().isSyncing;
    return { success: isAtOffice } as SyncResult;
  });
  const { result } = renderHook(useScreen);
  // Taken before the send, so the first attempt meets a busy engine.
  const pass = offlineSyncService.takeSyncLock()!;
  await act(async () => void result.current.send());
  // The lock must be free before the listeners hear of it, or a retry would find the engine still
  // busy.
  await act(async () => {
    offlineSyncService.releaseSyncLock(pass);
    offlineSyncService.notifyListeners();
  });
  await waitFor(() => expect([isAtOffice, result.current.told]).toEqual([true, sent]));
});
