/*
 * Starts the sync service and a site refresh at the same moment, and checks that the service ends
 * up initialized and begins a pass.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { convex } from '@/services/foundation/convex';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { SyncResult } from '@/services/offlineSync/syncResult';
import { connectServices } from '@/startup/connectServices';
import { refreshSiteSnapshotHeadless } from './siteRefresh';

test('hours that wait are sent as soon as the application starts, also where the office wants its sites brought then', async () => {
  await sessionStoreStarted();
  connectServices();
  phone.network.connect();
  signIn();
  // With null for an answer the refresh ends early, after it has initialized the service too.
  jest.spyOn(convex, 'query').mockResolvedValue(null);
  const sync = jest.spyOn(offlineSyncService, 'sync').mockResolvedValue({ errors: [] as string[] } as SyncResult);
  await Promise.all([offlineSyncService.initialize(), refreshSiteSnapshotHeadless()]);
  expect(offlineSyncService.initialized).toBe(true);
  // The pass may begin after both promises have settled, so the call is waited for.
  await until(() => expect(sync).toHaveBeenCalled());
  offlineSyncService.destroy();
});
