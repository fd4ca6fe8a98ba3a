/*
 * Renders the display hook three times in one go, each with its own history scope, and expects the
 * same check-in state, site, start time and hours from all three. The worker's own actions go
 * through the attendance core and its outbox, while office answers are read from a table that
 * stands in for the backend's queries. Hours come from moving the simulated phone's clock forward,
 * not from waiting.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, MINUTE, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import { convex } from '@/services/foundation/convex';
import { CAME, withNativeAttendance } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useOfficeAccount } from './hours/useOfficeAccount';
import { useAttendanceDisplayTruth } from './useAttendanceDisplayTruth';
import { type LocalAttendanceHistoryOptions, useLocalAttendanceHistory } from './useLocalAttendanceHistory';
import { useMobileSessionBootstrap } from './useMobileSessionBootstrap';
import { useOfficialAttendanceMirror } from './useOfficialAttendanceMirror';

const current = withNativeAttendance();
/**
 * Keyed by query name. A name without an entry reads as undefined, which is a query still waiting
 * for its answer. Entries outlast a test, and the first test runs before there are any.
 */
const answers: Record<string, unknown> = {};

beforeEach(() => {
  Object.assign(offlineSyncService, { updatePendingCounts: async () => undefined });
  // The stub never calls an update listener, so an answer has to be in the table before the
  // screens open.
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => ({
    localQueryResult: () => answers[name] as never,
    onUpdate: () => () => undefined,
  }));
  // The check-in is made at exactly this moment, which is why `since` can be compared with CAME.
  current.phone.passUntil(CAME);
});

function useTruth(scope?: LocalAttendanceHistoryOptions) {
  const office = useOfficeAccount(useMobileSessionBootstrap(), useOfficialAttendanceMirror());
  return useAttendanceDisplayTruth(useLocalAttendanceHistory(scope).displaySnapshot, office);
}

/** The home screen, the attendance screen and the list of hours, open at the same time. */
function openScreens() {
  return renderHook(() => [
    useTruth(),
    useTruth({ workerId: WORKER.workerId }),
    useTruth({ fromDateKey: '2026-06-01' }),
  ]);
}

const submit = (action: 'checkin' | 'checkout') =>
  attendanceCoreModule.submitManualFallback({ ...WORKER, action, siteId: SITE_A.id, operationId: `op-${action}` });

const outside = { isCheckedIn: false, at: null, since: null };

test('every screen says the same, before and after the ledger knows, after a restart and over midnight', async () => {
  let screens = openScreens();
  // Reads `screens` at each call, so it also works on the set that is mounted later in the test.
  const say = async (expected: object) => {
    const seen = () =>
      screens.result.current.map(({ isCheckedIn, activeSession, todayHours }) => ({
        isCheckedIn,
        at: activeSession?.projectId ?? null,
        since: activeSession?.checkInTime ?? null,
        todayHours,
      }));
    await waitFor(() => expect(seen()).toEqual([expected, expected, expected]));
  };
  // The refresh comes after the news and inside the same `act`, so the snapshot already includes
  // it when the screens are drawn.
  const tell = (news: () => Promise<unknown>) =>
    act(async () => {
      await news();
      await attendanceCoreSnapshotCoordinator.requestRefresh('test');
    });
  const carryOver = () => offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  await say({ ...outside, todayHours: 0 });

  await tell(() => submit('checkin'));
  const atWork = { isCheckedIn: true, at: SITE_A.id, since: CAME };
  await say({ ...atWork, todayHours: 0 });
  // 90 minutes after CAME the open visit counts 90 / 60 = 1.5 hours, and checking out at that same
  // moment leaves the figure unchanged.
  current.phone.pass(90 * MINUTE);
  await tell(carryOver);
  await say({ ...atWork, todayHours: 1.5 });

  await tell(() => submit('checkout').then(carryOver));
  await say({ ...outside, todayHours: 1.5 });
  screens.unmount();
  screens = openScreens();
  await say({ ...outside, todayHours: 1.5 });
  // A day later the 1.5 hours belong to yesterday, so today's count is back at 0.
  current.phone.pass(24 * HOUR);
  screens.rerender({});
  await say({ ...outside, todayHours: 0 });
  screens.unmount();
});

test('hours that the server counted yesterday are not today’s', async () => {
  answers['mobileSessionBootstrap:getMobileSessionBootstrapV2'] = {
    status: 'ok',
    generatedAt: CAME,
    dashboardStats: { todayHours: 7, isCheckedIn: false },
  };
  const { result, rerender, unmount } = openScreens();
  const hours = () => result.current.map(({ todayHours }) => todayHours);
  await waitFor(() => expect(hours()).toEqual([7, 7, 7]));
  // The office's answer is still the same 7 hours, but it was generated a day ago and no longer
  // counts for today.
  current.phone.pass(24 * HOUR);
  rerender({});
  expect(hours()).toEqual([0, 0, 0]);
  unmount();
});

test('the hours of a visit that only the office knows grow on the screen', async () => {
  // No check-in is submitted on the phone here: the open visit, with `checkOut` null, comes from
  // the office alone.
  const visit = { _id: 'official', ...WORKER, projectId: SITE_A.id, date: '2026-06-15', checkIn: CAME, checkOut: null };
  answers['mobileSessionBootstrap:getMobileSessionBootstrapV2'] = {
    status: 'ok',
    generatedAt: CAME,
    dashboardStats: { todayHours: 0, isCheckedIn: true },
    recentEntries: { rows: [visit] },
  };
  const { result, unmount } = openScreens();
  const hours = () => result.current.map(({ todayHours }) => todayHours);
  await waitFor(() => expect(hours()).toEqual([0, 0, 0]));
  current.phone.pass(2 * HOUR);
  // Nothing rerenders the screens by hand: the hook's own tick each second has to do it, so the
  // wait is longer than the default. From 0 served hours, two more on the clock give 2.
  await waitFor(() => expect(hours()).toEqual([2, 2, 2]), { timeout: 5000 });
  unmount();
});
