import '@simulator/testing/coreOnBoard';
import { HOUR, MORNING, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { replaceTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService/partners';
import { Sensors } from '@/services/timeTracking/timeTrackingService/testing';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import type { Evaluation } from '../../evaluation';
import { readTrackingOwner } from '../../owner';
import { createSeamlessCallbacks } from '..';

beforeAll(sessionStoreStarted);
afterAll(() => offlineV2SqliteClient.destroy());

test('whoever has left is checked in for his next shift before the server has heard of it', async () => {
  const now = jest.spyOn(Date, 'now').mockReturnValue(MORNING);
  signIn();
  replaceTimeTrackingPartners({ offlineSyncService, activitySensing: new Sensors().services });
  let todayEntry: Partial<ServerTimeEntry> | null = null;
  const host = { todayEntry: () => todayEntry, refreshSeamlessState() {}, startClassificationForwarding() {} };
  const evaluation = { owner: readTrackingOwner(), runtime: {}, assignment: { projects: [] } } as unknown as Evaluation;
  const { onAutoCheckIn } = createSeamlessCallbacks({ host: host as never, evaluation });

  const scheduled = { operationId: 'in', triggerReason: 'scheduled_checkin' };
  await onAutoCheckIn(SITE_A, scheduled);
  todayEntry = { _id: 'entry', workerId: WORKER.workerId, projectId: SITE_A.id, checkIn: MORNING };
  now.mockReturnValue(MORNING + 4 * HOUR);
  expect(await timeTrackingService.checkOut()).toMatchObject({ success: true });
  now.mockReturnValue(MORNING + 5 * HOUR);
  expect(await onAutoCheckIn(SITE_A, scheduled)).toMatchObject({ persisted: true });
  expect(timeTrackingService.getActiveSession()).toMatchObject({ checkInTime: MORNING + 5 * HOUR });
});
