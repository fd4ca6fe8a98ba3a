/*
 * Runs the automatic check-in through createSeamlessCallbacks, with a clock set by hand and
 * substitute sensors. Both tests check what happens when the phone's own session and the entry
 * known from the server disagree.
 */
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

let now: jest.SpyInstance<number>;
/**
 * What the server is said to know. The host reads it through a function, so each test sets it
 * before the check-in that should see it.
 */
let todayEntry: Partial<ServerTimeEntry> | null;

beforeEach(() => {
  now = jest.spyOn(Date, 'now');
  signIn();
  replaceTimeTrackingPartners({ offlineSyncService, activitySensing: new Sensors().services });
  todayEntry = null;
});

const scheduled = { operationId: 'in', triggerReason: 'scheduled_checkin' };

/**
 * Builds a new host for each call, with just the members that these tests need, hence the casts.
 * The visit itself lives in timeTrackingService, so a later call meets the session of an earlier
 * one.
 */
function checkInAt(time: number) {
  now.mockReturnValue(time);
  const host = { todayEntry: () => todayEntry, refreshSeamlessState() {}, startClassificationForwarding() {} };
  const evaluation = { owner: readTrackingOwner(), runtime: {}, assignment: { projects: [] } } as unknown as Evaluation;
  return createSeamlessCallbacks({ host: host as never, evaluation }).onAutoCheckIn(SITE_A, scheduled);
}

const { id: projectId, name: projectName } = SITE_A;
const { workerId } = WORKER;
const openAtServer = (_id: string, checkIn: number) => ({ _id, workerId, projectId, projectName, checkIn });

// He arrives at MORNING and leaves four hours later, while the server's entry still looks open.
// The check-in at five hours must start a session of its own and not bring back the one from
// MORNING.
test('whoever has left is checked in for his next shift before the server has heard of it', async () => {
  await checkInAt(MORNING);
  todayEntry = openAtServer('entry', MORNING);
  now.mockReturnValue(MORNING + 4 * HOUR);
  expect(await timeTrackingService.checkOut()).toMatchObject({ success: true });
  expect(await checkInAt(MORNING + 5 * HOUR)).toMatchObject({ persisted: true });
  expect(timeTrackingService.getActiveSession()).toMatchObject({ checkInTime: MORNING + 5 * HOUR });
});

// The visit begun at MORNING + 5 h was never ended. The server's entry starts at MORNING + 28 h,
// one hour before the callback at 29 h. The old visit must give way to that entry, so the refusal
// is the local one and the session starts at 28 h.
test('whoever forgot to leave and is back by the kiosk is not checked in again', async () => {
  const nextMorning = MORNING + 29 * HOUR;
  await checkInAt(MORNING + 5 * HOUR);
  todayEntry = openAtServer('by-kiosk', nextMorning - HOUR);
  expect(await checkInAt(nextMorning)).toMatchObject({ error: 'already_checked_in_local' });
  expect(timeTrackingService.getActiveSession()).toMatchObject({ checkInTime: nextMorning - HOUR });
});
