/*
 * Drives the attendance hook with a made-up server. The query watcher is replaced: `answers` holds
 * what each query returns, `asked` the names being watched, and `listeners` who is told of a
 * change. `answer` plays the server and `hold` the phone's own visit, each inside `act` so that
 * the hook has redrawn before the next check. Settling with the server is only counted, never
 * carried out, and each test unmounts its screen so that no watch is left for the next.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { convex } from '@/services/foundation/convex';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ActiveSession } from '@/services/timeTracking/timeTrackingService/types';
import { useTimeTracking } from './useTimeTracking';

const HOUR = 3_600_000;
/**
 * A query missing here reads as undefined, which the hook takes for not answered yet.
 */
const answers: Record<string, unknown> = {};
const listeners = new Set<() => void>();
const asked = new Set<string>();
/**
 * The visit is a hundred hours old, so the elapsed time needs three digits for the hours.
 */
const visit: ActiveSession = {
  workerId: 'ana',
  projectId: 'bloc',
  projectName: 'Bloc',
  checkInTime: Date.now() - 100 * HOUR,
  checkInLocation: { latitude: 44.4, longitude: 26.1 },
  date: '2026-06-15',
};

/** The server's new answers. */
function answer(next: Record<string, unknown>): void {
  act(() => {
    Object.assign(answers, next);
    for (const listener of listeners) listener();
  });
}

function hold(session: ActiveSession | null): void {
  act(() => {
    timeTrackingService.activeSession = session;
    timeTrackingService.notifyListeners();
  });
}

beforeAll(async () => {
  await sessionStoreStarted();
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => ({
    localQueryResult: () => answers[name] as never,
    onUpdate: (listener) => {
      asked.add(name);
      listeners.add(listener);
      return () => {
        asked.delete(name);
        listeners.delete(listener);
      };
    },
  }));
  jest.spyOn(timeTrackingService, 'reconcileWithServer').mockResolvedValue();
  jest.spyOn(timeTrackingService, 'initialize').mockResolvedValue();
});

afterAll(() => offlineV2SqliteClient.destroy());

beforeEach(() => {
  // Emptied in place, because the mocked watcher reads this very object.
  for (const name of Object.keys(answers)) delete answers[name];
  jest.mocked(timeTrackingService.reconcileWithServer).mockClear();
  act(() => signIn({ companyId: 'firma', workerId: 'ana', sessionGeneration: 1 }));
  timeTrackingService.activeSession = null;
});

async function open(visible = true) {
  let drawn = 0;
  const screen = renderHook(
    (props: { visible: boolean }) => {
      drawn += 1;
      return useTimeTracking(props);
    },
    { initialProps: { visible } },
  );
  if (visible) await waitFor(() => expect(screen.result.current.isLoading).toBe(false));
  // The count is read through a function, since a plain number would stay at its value of this
  // moment.
  return { ...screen, timesDrawn: () => drawn };
}

test('the screen follows the held visit, is drawn again only for what it shows, and shows nobody else’s', async () => {
  const { result, timesDrawn, unmount } = await open();
  expect(result.current).toMatchObject({ isCheckedIn: false, elapsedTime: '00:00:00', hasHydratedSession: true });
  hold(visit);
  expect(result.current).toMatchObject({
    isCheckedIn: true,
    elapsedTime: expect.stringMatching(/^100:00:\d\d$/),
    syncTruth: { code: expect.stringMatching(/^local_only/) },
  });
  const drawn = timesDrawn();
  // Equal content in new objects, and then an announcement without a change: neither may redraw.
  hold({ ...visit, checkInLocation: { ...visit.checkInLocation! } });
  act(() => offlineSyncService.notifyListeners());
  expect(timesDrawn()).toBe(drawn);
  hold({ ...visit, workerId: 'ion' });
  expect(result.current).toMatchObject({ isCheckedIn: false, activeSession: null });
  unmount();
});

test('a screen that is not in front asks and follows nothing, and starts only once', async () => {
  const { result, rerender, unmount } = await open(false);
  hold(visit);
  expect([...asked]).toEqual([]);
  expect(result.current.isCheckedIn).toBe(false);
  rerender({ visible: true });
  await waitFor(() => expect(result.current.isCheckedIn).toBe(true));
  expect([...asked]).toEqual(['timeEntries:listTodayForSession', 'attendancePresence:listTodayForSession']);
  const starts = jest.mocked(timeTrackingService.initialize).mock.calls.length;
  rerender({ visible: false });
  expect([...asked]).toEqual([]);
  rerender({ visible: true });
  await waitFor(() => expect(asked.size).toBe(2));
  expect(jest.mocked(timeTrackingService.initialize).mock.calls).toHaveLength(starts);
  act(() => signOut());
  // Without a token the queries go by their names without the suffix, and the visible screen still
  // asks them.
  expect([...asked]).toEqual(['timeEntries:listToday', 'attendancePresence:listToday']);
  unmount();
  expect([...asked]).toEqual([]);
});

test('the held visit is settled with the server’s open entry, and not for every answer', async () => {
  const { result, unmount } = await open();
  const settled = () =>
    jest.mocked(timeTrackingService.reconcileWithServer).mock.calls.map(([entry]) => entry?._id ?? null);
  // No answer yet is undefined and settles nothing; an answered day without an open entry is null
  // and does settle.
  expect(settled()).toEqual([]);
  const entry = { _id: 'e1', workerId: 'ana', checkIn: 1 };
  // None of these is the worker's open entry: e0 is another's, e9 has a check-out and e8 is
  // interrupted.
  const others = [
    { _id: 'e0', workerId: 'ion' },
    { _id: 'e9', workerId: 'ana', checkOut: 2 },
    { _id: 'e8', workerId: 'ana', operationalState: 'interrupted' },
  ];
  answer({ 'timeEntries:listTodayForSession': [...others, entry] });
  answer({ 'timeEntries:listTodayForSession': [...others, { ...entry }] });
  answer({ 'timeEntries:listTodayForSession': others });
  // Three answers, one settling: the equal copy of e1 adds nothing, and the change to no open
  // entry comes too soon after the first.
  expect(settled()).toEqual(['e1']);
  const later = jest.spyOn(Date, 'now').mockReturnValue(Date.now() + 10_000);
  // The same rows in a new array count as a new answer, and ten seconds on, the held-back null
  // goes through.
  answer({ 'timeEntries:listTodayForSession': [...others] });
  expect(settled()).toEqual(['e1', null]);
  later.mockRestore();
  answer({ 'attendancePresence:listTodayForSession': [{ workerId: 'ana', live: true }] });
  expect(result.current.syncTruth.code).toBe('server_only_recovery');
  unmount();
});

test('an entry that the office has opened during a visit is taken over when that visit ends', async () => {
  const { unmount } = await open();
  jest.useFakeTimers();
  const looks = () => jest.mocked(timeTrackingService.reconcileWithServer).mock.calls.length;
  hold(visit);
  answer({ 'timeEntries:listTodayForSession': [{ _id: 'moved', workerId: 'ana', checkIn: 1 }] });
  jest.advanceTimersByTime(4000);
  hold(null);
  // Four seconds after the first look the end of the visit is still held back; at ten seconds it
  // goes through without a new answer.
  expect(looks()).toBe(1);
  jest.advanceTimersByTime(6000);
  expect(looks()).toBe(2);
  unmount();
  jest.useRealTimers();
});

test('an entry that the phone could not take over yet is tried again when the screen comes to the front', async () => {
  const { rerender, unmount } = await open();
  const looks = () => jest.mocked(timeTrackingService.reconcileWithServer).mock.calls.length;
  const entries = { 'timeEntries:listTodayForSession': [{ _id: 'e1', workerId: 'ana', checkIn: 1 }] };
  answer(entries);
  expect(looks()).toBe(1);
  rerender({ visible: false });
  // Only the reading of the clock moves on, so the second look comes from the return to the front
  // or the answer after it, not from a timer.
  const later = jest.spyOn(Date, 'now').mockReturnValue(Date.now() + 10_000);
  rerender({ visible: true });
  answer(entries);
  expect(looks()).toBe(2);
  later.mockRestore();
  unmount();
});

test('without a signed-in worker nobody is checked in', async () => {
  act(() => signOut());
  const { result, unmount } = await open();
  // The refusal comes as a result, not as a thrown error.
  expect(await result.current.checkIn('bloc', 'Bloc')).toEqual({ success: false, error: 'No worker ID available' });
  unmount();
});
