/*
 * Runs the evidence engine against a simulated backend and checks what arrives, and when, while
 * something gets in the way: an attendance error, a sign-out, an answer that is held back or a
 * token that changes. The tests share one `world`, through which they add samples, sign workers
 * in, set faults and read what was received. Some run only the evidence stage through `runStage`,
 * others the engine's whole pass or its single sync methods.
 */
import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import { hashOf, newSecret } from '@simulator/backend/rules/sessions';
import { until } from '@simulator/testing/until';
import { offlineV2Store } from '@/database/offlineV2';
import { onBoard } from '@/services/attendanceCore/testing';
import { convex } from '@/services/foundation/convex';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import type { SyncResult } from '@/services/offlineSync/offlineSyncService';
import { outboxRows, recordVisit } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { ANDREI, HOUR, ION, OWNER, withEvidence } from './testing';

const world = withEvidence();

/**
 * The errors stand in the result before the stage starts, as if the attendance part of the pass
 * had left them there. The answer is read from the engine's status afterwards, not from the
 * result.
 */
async function runStage(attendanceErrors: string[] = []): Promise<number> {
  const result: SyncResult = { success: true, pushed: 0, pulled: 0, activitySynced: 0, errors: attendanceErrors };
  await world.engine.runEvidenceStage(result);
  return world.engine.status.activitySamplesPending;
}

test('the worker is told of activity that waits, and no longer once it has gone', async () => {
  await world.addSamples(2);
  // With an attendance error in the result both samples stay behind, so 2 wait; the next run has
  // no error and brings the count to 0.
  expect(await runStage(['refused'])).toBe(2);
  expect(await runStage()).toBe(0);
  await world.addSamples(3, world.shiftStart + 5000);
  expect(await runStage()).toBe(0);
});

test('unsent activity outlasts a sign-out, is not counted for a colleague, and goes when its worker is back', async () => {
  await world.addSample(world.shiftStart, { latitude: null, longitude: null });
  // True although the sample has not been sent: waiting activity does not hold up the sign-out.
  expect(await offlineV2Store.clearAllDataWhenSent()).toBe(true);
  await world.signIn(ANDREI);
  expect(await runStage()).toBe(0);
  await world.signIn(ION);
  await runStage();
  // The sample arrives once, under the worker who was signed in when it was added, and nothing
  // arrives under the colleague.
  expect([ION, ANDREI].map((worker) => world.received('activitySample', worker).length)).toEqual([1, 0]);
});

test('a visit that is recorded while the archive gets no answer reaches the office before that answer does', async () => {
  const OPEN = 'locationArchive:openLocationArchiveStream';
  const { engine, office, shiftStart } = world;
  engine.status.isOnline = true;
  Object.assign(onBoard.replaced, { listPendingAttendanceOutbox: async () => [] });
  await world.addSamples(2);
  world.fault(OPEN, { do: 'hold' }, 1);
  // Not awaited, because the held call keeps this pass open until the fault is lifted.
  const pass = engine.sync();
  // The visit may only be recorded once the archive call is out; earlier, it could go with the
  // ordinary start of the pass.
  await until(() => expect(world.calls(OPEN)).toBe(1));

  await recordVisit({ checkIn: shiftStart, checkOut: shiftStart + HOUR });
  // A second pass is refused, so it cannot be what brings the visit to the office.
  expect((await engine.sync()).errors).toEqual(['Sync already in progress']);
  // Both rows of the visit are done while the archive is still held, since the fault is lifted
  // only after this.
  await until(async () => expect((await outboxRows()).map(({ state }) => state)).toEqual(['done', 'done']));
  office.liftFault();
  expect(await pass).toMatchObject({ success: true, errors: [], pushed: 2 });
});

/** The first call of each function arrives with a token that the server has replaced on its way. */
function renewTokenUnderEachCall(): void {
  // Shared by the three kinds of call, so each function name meets a changed token once.
  const asked = new Set<string>();
  for (const kind of ['mutation', 'action', 'query'] as const) {
    // Bound before the spy takes its place; otherwise the replacement would call itself.
    const call = convex[kind].bind(convex);
    jest.spyOn(convex, kind as 'mutation').mockImplementation(async (name, args) => {
      if (!asked.has(name)) {
        const sessionToken = newSecret();
        world.backend().change((db) => {
          const { _id } = db.first('sessions', (one) => one.workerId === ION && one.state === 'active')!;
          // The new hash replaces the whole list, so the token already placed in `args` no longer
          // matches the session.
          db.patch('sessions', _id, { tokenHashes: [hashOf(sessionToken)] });
        });
        useAuthStore.setState({ sessionToken });
      }
      // Noted before the call goes out, so a repeat of the same function keeps the token it was
      // given.
      asked.add(name);
      return call(name, args);
    });
  }
}

test('a token that is renewed while evidence is on its way holds nothing back', async () => {
  const { engine, core, shiftStart } = world;
  world.buildWith({ ATTENDANCE_EVIDENCE_SYNC: 'true', ATTENDANCE_DIAG_SYNC: 'true' });
  await world.addSamples(2);
  core.decisions.add('arrival', shiftStart, OWNER, { committed_at: shiftStart, is_mocked: true });
  core.diagnose(OWNER, 'attendance_direct_boot_started');
  await criticalOperationTelemetryService.captureEvent({ stage: 'x', outcome: 'info', ...OWNER });
  // Comes after the set-up, so the renewals fall on the sync calls below.
  renewTokenUnderEachCall();

  // The two samples give both counts of 2, here and for the activity snapshots; the decision, the
  // event and the diagnosis count 1 each.
  expect(await engine.syncLocationSamples()).toEqual({ synced: 2 });
  expect(await engine.syncLocationDecisionEvidence()).toEqual({ synced: 1 });
  expect(await engine.syncActivitySnapshots()).toEqual({ synced: 2 });
  expect(await engine.syncCriticalOperationTelemetry()).toEqual({ synced: 1 });
  expect(await engine.syncAttendanceDiagnostics()).toEqual({ synced: 1 });
});
