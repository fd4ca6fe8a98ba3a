/*
 * Checks how seldom the synchronisation hook redraws its component. Changes are written straight
 * into the service's status and then announced to the listeners, while a counter in the render
 * callback tells how often the component was drawn.
 */
import { act, renderHook } from '@testing-library/react-native';
import { offlineSyncService, type SyncStatus } from '@/services/offlineSync/offlineSyncService';
import { useSyncStatus } from './useSyncStatus';

const announce = (change: Partial<SyncStatus>) =>
  act(() => {
    Object.assign(offlineSyncService.status, change);
    offlineSyncService.notifyListeners();
  });

test('a component is drawn again only for what it can show, and rests while it is switched off', () => {
  let drawings = 0;
  const { result, rerender } = renderHook(
    ({ enabled }: { enabled: boolean }) => {
      drawings += 1;
      return useSyncStatus({ enabled });
    },
    { initialProps: { enabled: true } },
  );
  expect(result.current).toMatchObject({ isOnline: false, lastSyncAt: null, hasErrors: false });
  expect(drawings).toBe(1);

  // This count is not among the fields of the view, so the announcement must not draw.
  announce({ foreignWorkerSyncQueueCount: 4 });
  expect(drawings).toBe(1);
  announce({ isOnline: true, pendingCount: 2, lastSyncAt: 1_000, lastError: 'x' });
  expect(drawings).toBe(2);
  expect(result.current).toMatchObject({
    isOnline: true,
    pendingCount: 2,
    lastSyncAt: new Date(1_000),
    hasErrors: true,
  });

  rerender({ enabled: false });
  announce({ pendingCount: 3 });
  expect(result.current.pendingCount).toBe(2);
  // Nothing is announced here: subscribing again must itself bring the 3 that was missed.
  rerender({ enabled: true });
  expect(result.current.pendingCount).toBe(3);
});
