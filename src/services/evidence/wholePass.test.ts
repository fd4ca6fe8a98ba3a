import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import { until } from '@simulator/testing/until';
import { offlineV2Store } from '@/database/offlineV2';
import { onBoard } from '@/services/attendanceCore/testing';
import type { SyncResult } from '@/services/offlineSync/offlineSyncService';
import { outboxRows, recordVisit } from '@/services/offlineSync/testing';
import { ANDREI, HOUR, ION, withEvidence } from './testing';

const world = withEvidence();

async function runStage(attendanceErrors: string[] = []): Promise<number> {
  const result: SyncResult = { success: true, pushed: 0, pulled: 0, activitySynced: 0, errors: attendanceErrors };
  await world.engine.runEvidenceStage(result);
  return world.engine.status.activitySamplesPending;
}

test('the worker is told of activity that waits, and no longer once it has gone', async () => {
  await world.addSamples(2);
  expect(await runStage(['refused'])).toBe(2);
  expect(await runStage()).toBe(0);
  await world.addSamples(3, world.shiftStart + 5000);
  expect(await runStage()).toBe(0);
});

test('unsent activity outlasts a sign-out, is not counted for a colleague, and goes when its worker is back', async () => {
  await world.addSample(world.shiftStart, { latitude: null, longitude: null });
  expect(await offlineV2Store.clearAllDataWhenSent()).toBe(true);
  await world.signIn(ANDREI);
  expect(await runStage()).toBe(0);
  await world.signIn(ION);
  await runStage();
  expect([ION, ANDREI].map((worker) => world.received('activitySample', worker).length)).toEqual([1, 0]);
});

test('a visit that is recorded while the archive gets no answer reaches the office before that answer does', async () => {
  const OPEN = 'locationArchive:openLocationArchiveStream';
  const { engine, office, shiftStart } = world;
  engine.status.isOnline = true;
  Object.assign(onBoard.replaced, { listPendingAttendanceOutbox: async () => [] });
  await world.addSamples(2);
  world.fault(OPEN, { do: 'hold' }, 1);
  const pass = engine.sync();
  await until(() => expect(world.calls(OPEN)).toBe(1));

  await recordVisit({ checkIn: shiftStart, checkOut: shiftStart + HOUR });
  expect((await engine.sync()).errors).toEqual(['Sync already in progress']);
  await until(async () => expect((await outboxRows()).map(({ state }) => state)).toEqual(['done', 'done']));
  office.liftFault();
  expect(await pass).toMatchObject({ success: true, errors: [], pushed: 2 });
});
