import '@simulator/testing/coreOnBoard';
import { MINUTE, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { renderHook, waitFor } from '@testing-library/react-native';
import { offlineDb } from '@/database/asyncStorageDb';
import { convex } from '@/services/foundation/convex';
import { keepHomeDashboard } from '@/services/hours/homeDashboard';
import { CAME, withNativeAttendance } from '@/services/offlineSync/nativeRoad/testing';
import { usePontajScreen } from './usePontajScreen';

const current = withNativeAttendance();

beforeEach(() => {
  jest.spyOn(convex, 'watchQuery').mockReturnValue({
    localQueryResult: () => undefined,
    onUpdate: () => () => undefined,
  } as never);
  current.phone.passUntil(CAME);
});

test('whoever came by the kiosk ends his visit on the phone, also where it was started anew without a network', async () => {
  const visit = { _id: 'kiosk', ...WORKER, projectId: SITE_A.id, projectName: 'Bloc A', date: CAME, checkIn: CAME };
  const answer = { status: 'ok', generatedAt: CAME, dashboardStats: {}, recentEntries: { rows: [visit] } };
  await keepHomeDashboard(answer as never, WORKER);
  current.phone.pass(MINUTE);
  const { result, unmount } = renderHook(usePontajScreen);
  await waitFor(() => expect(result.current.isStopReady).toBe(true));
  expect(result.current).toMatchObject({ isCheckedIn: true, canStart: false, session: { projectId: SITE_A.id } });
  unmount();
});

test('he comes to work by hand while the older store is silent: the ledger records him', async () => {
  await offlineDb.initialize();
  const silence = jest.replaceProperty(offlineDb, 'readOnlyMode', true);
  const { result, unmount } = renderHook(usePontajScreen);
  await waitFor(() => expect(result.current.canStart).toBe(true));
  unmount();
  silence.restore();
});
