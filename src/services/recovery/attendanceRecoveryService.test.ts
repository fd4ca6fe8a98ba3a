/*
 * Runs the recovery service against a simulated phone and backend, and compares what the backend
 * holds with what the ledger exports. A typical test records visits, lets runs stage packs with
 * the native core, and then expects `world.copy().rows` to equal `exportedRows()`. Others change
 * the worker, the token, the network or the core's cursor in the middle of a run, because that is
 * where an owner check or a stale range matters. The service, the ledger and `world` are shared by
 * the whole suite, so cursors and row counts are often taken relative to a copy made at the start
 * of the test. The bare import stands first because modules are evaluated in import order.
 */
import './testing/deployment';
import { DEMONSTRATION } from '@simulator/backend/demonstration';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { convex } from '@/services/foundation/convex';
import { ANDREI, HOUR, ION, recordVisit, SITE, VASILE } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { attendanceRecoveryService as service } from './attendanceRecoveryService';
import { sendRecoveryMutation } from './boundedCall';
import { deriveRecoveryStatus } from './status';
import { copyEverything, exportedRows, recordVisits, runRecovery, signIn, withRecovery } from './testing';

const world = withRecovery();

// A test may end offline or with another worker signed in. Connecting and signing in again gives
// the next one a known worker and a fresh session.
beforeEach(() => {
  phone.network.connect();
  signIn(world.newSession());
});

const statusKind = async () => deriveRecoveryStatus(await service.readStatus()).kind;

/**
 * Verification takes time as well as runs, so five simulated minutes pass before each run. Ten
 * steps bound the wait at 50 minutes, and the final expectation fails with the status that was
 * reached instead of looping for good.
 */
async function checkUntilVerified(): Promise<void> {
  for (let steps = 0; steps < 10 && (await statusKind()) !== 'verified'; steps += 1) {
    world.pass(300_000);
    await runRecovery();
  }
  expect(await statusKind()).toBe('verified');
}

async function count(from: string): Promise<number> {
  const db = await offlineV2SqliteClient.getDb();
  return (await db.first<{ n: number }>(`SELECT count(*) AS n FROM ${from}`))!.n;
}

test('the backend comes to hold exactly the ledger, and a visit recorded offline is not reported as copied', async () => {
  await recordVisits(3);
  await copyEverything();
  // A finished visit leaves four rows in the copy, so three visits give 3 × 4 = 12. The fixed
  // number also keeps the comparison below from passing with two empty sides.
  expect(Object.keys(world.copy().rows)).toHaveLength(12);
  expect(world.copy().rows).toEqual(await exportedRows());
  await checkUntilVerified();

  phone.network.disconnect();
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  expect(await statusKind()).toBe('pending');
  // A run without a network must neither claim success nor change the copy: the status stays
  // pending and the backend still has its 12 rows.
  await runRecovery();
  expect([await statusKind(), Object.keys(world.copy().rows).length]).toEqual(['pending', 12]);

  phone.network.connect();
  // No run is asked for once the network is back. Waiting for the core's own uploads is enough for
  // the offline visit to arrive.
  await phone.attendanceCore.uploadsSettled();
  expect(world.copy().rows).toEqual(await exportedRows());
  await checkUntilVerified();
});

test('one run copies what came meanwhile, and no pack on the way ends between a visit and its operation', async () => {
  await copyEverything();
  await recordVisits(70);
  await runRecovery();
  const { rows, packs } = world.copy();
  expect(rows).toEqual(await exportedRows());
  // The same worker can have packs of other projects and sources, and each such stream is cut
  // separately, so the sizes are checked within one stream.
  const sent = packs.filter(({ projectId, source }) => projectId === SITE && source === 'offline_v2');
  // A check-in and a check-out write three change records each, so 70 visits make 70 × 6 = 420 =
  // 198 + 198 + 24. Both full packs stop at 198, a multiple of three, which keeps a visit's rows
  // together with the outbox row of the same operation. Taking the last three leaves out what the
  // first copy sent.
  expect(sent.slice(-3).map(({ records }) => records.length)).toEqual([198, 198, 24]);
  expect(sent.slice(-3).map(({ records }) => records.at(-1)!.sourceTable)).toEqual(Array(3).fill('outbox_v2'));
});

test('a backend that keeps refusing asks for attention, and what waited arrives when it stops', async () => {
  await copyEverything();
  world.backend().controls.addFault({ target: '/api/recovery/packs', fault: { do: 'fail' } });
  await recordVisits(1);
  // Three refusals in a row do not yet raise the alarm. It is the hour that passes afterwards,
  // with the data still waiting, that turns pending into attention.
  for (let attempt = 0; attempt < 3; attempt += 1) await runRecovery();
  expect(await statusKind()).toBe('pending');
  world.pass(HOUR);
  expect(await statusKind()).toBe('attention');

  world.backend().controls.liftFault();
  await copyEverything();
  expect(world.copy().rows).toEqual(await exportedRows());
});

test('a long stream is begun afresh without losing a check-in made meanwhile, and pruned only afterwards', async () => {
  signIn(world.newSession(VASILE));
  const db = await offlineV2SqliteClient.getDb();
  const changes = () => count(`recovery_export_changes_v1 WHERE worker_id = '${VASILE}' AND project_id = '${SITE}'`);
  const job = () =>
    db.first<{ phase: string }>('SELECT phase FROM recovery_rebase_jobs_v1 WHERE worker_id = ?', [VASILE]);
  // Goes one run at a time and stops in the wanted phase, so that a visit can be recorded exactly
  // there. After 20 runs the expectation fails and shows the phase in which the job stuck.
  const runUntil = async (phase: string) => {
    for (let runs = 0; runs < 20 && (await job())?.phase !== phase; runs += 1) await runRecovery();
    expect(await job()).toEqual({ phase });
  };
  await recordVisits(60, VASILE);
  // Without their outbox rows the 60 visits have far fewer current rows than recorded changes,
  // which is the state in which a stream is begun afresh.
  await db.run(`DELETE FROM outbox_v2 WHERE worker_id = ?`, [VASILE]);

  await runUntil('capturing');
  // A visit recorded while rows are being captured makes that capture out of date, so the job has
  // to reach abandoned before it can start over.
  await recordVisit({ workerId: VASILE, checkIn: clock.now() - 2 * HOUR, checkOut: clock.now() - HOUR });
  await runUntil('abandoned');
  await recordVisit({ workerId: VASILE, checkIn: clock.now() - HOUR, checkOut: clock.now() - 1000 });
  await runUntil('frozen');
  const beforePruning = await changes();
  await recordVisit({ workerId: VASILE, checkIn: clock.now(), checkOut: null });
  await runUntil('active');
  // The open visit adds three changes after the freeze: its session, its entry and its check-in
  // operation. Finding exactly three more once the job is active shows that activation has pruned
  // nothing yet.
  expect(await changes()).toBe(beforePruning + 3);

  await copyEverything();
  for (let runs = 0; runs < 4; runs += 1) await runRecovery();
  const { rows, packs } = world.copy(VASILE);
  expect(rows).toEqual(await exportedRows(VASILE));
  const records = packs
    .filter((pack) => pack.projectId === SITE && pack.source === 'offline_v2')
    .flatMap((pack) => pack.records);
  // The stream carries one record more than there are distinct rows, so the old history was not
  // sent along with the new one. After the further runs, three changes are left, as many as the
  // open visit added.
  expect([records.length, await changes()]).toEqual([Object.keys(rows).length + 1, 3]);
  await checkUntilVerified();
});

test('when a colleague signs in during a run, nothing of the first worker is staged and the colleague gets a copy of their own', async () => {
  await copyEverything();
  const copied = world.copy().rows;
  await recordVisits(2);
  await recordVisits(1, ANDREI);
  const authority = await service.getRestoreAuthority();
  const readCursor = attendanceCoreModule.getRecoveryUploadCursor;
  // The reading of the cursor lies inside a run, after its owner was captured, so changing the
  // worker here is a change in mid-run. The real function was kept beforehand, since calling it
  // through the module would reach the spy again.
  jest.spyOn(attendanceCoreModule, 'getRecoveryUploadCursor').mockImplementationOnce(async (scope) => {
    await service.clearForLogout();
    // The session store still names the first worker at this point. The status is refused because
    // `clearForLogout` has noted that sign-in as left.
    expect(await service.readStatus()).toEqual({ kind: 'authorization_required' });
    signIn(world.newSession(ANDREI));
    return readCursor(scope);
  });
  const stage = jest.spyOn(attendanceCoreModule, 'stageRecoveryPack');

  await runRecovery();
  await copyEverything();
  expect(new Set(stage.mock.calls.map(([text]) => JSON.parse(text).workerId))).toEqual(new Set([ANDREI]));
  // The first worker's copy stays as it was before his two later visits, which the interrupted run
  // must not have sent. His earlier authority is refused as well, because `sign` checks the owner
  // before it uses the key.
  expect([world.copy(ION).rows, world.copy(ANDREI).rows]).toEqual([copied, await exportedRows(ANDREI)]);
  await expect(authority.sign('anything')).rejects.toThrow('recovery_owner_changed');
});

test('what a worker asks of the office without a network is told as awaiting it', async () => {
  phone.network.disconnect();
  const asking = sendRecoveryMutation('attendanceRecoveryRestores:requestRestore', {});
  await expect(asking).rejects.toThrow('recovery_network_pending');
});

test('while a worker signs out, a kick begins nothing', async () => {
  const ended = jest.fn();
  const stop = service.subscribeStatus(ended);
  const leaving = service.clearForLogout();
  // `clearForLogout` sets its leaving flag before its first await, so this kick already finds it
  // and returns. A run that had started would tell the listener when it ended, even if it found
  // nobody to work for.
  service.kick();
  await leaving;
  stop();
  expect(ended).not.toHaveBeenCalled();
});

test('what a kiosk took down is in no copy but its own worker’s, with an interruption of a visit that the server knows', async () => {
  const { elena: manager, mihai: workerId } = DEMONSTRATION.workers;
  const db = await offlineV2SqliteClient.getDb();
  signIn(world.newSession(manager));
  await recordVisit({ workerId: manager, checkIn: clock.now() - 3 * HOUR, checkOut: clock.now() });
  await recordVisit({ workerId, checkIn: clock.now() - 2 * HOUR, checkOut: null }, { source: 'kiosk' });
  // The update comes between the two visits so that it marks just the open one. The next check-in
  // then interrupts a visit that already has a server entry, and that pairing has to survive in
  // the copy.
  await db.run(`UPDATE time_entries_v2 SET server_entry_id = 'on-server' WHERE worker_id = ?`, [workerId]);
  await recordVisit({ workerId, checkIn: clock.now() - HOUR, checkOut: clock.now() }, { source: 'kiosk' });
  await copyEverything();
  expect(world.copy(manager).rows).toEqual(await exportedRows(manager));
  // The manager's phone holds the kiosk visits in its ledger, yet her packs never mention the
  // worker, and nothing is sent in his name until he signs in himself.
  expect([world.copy(manager).texts.join().includes(workerId), world.copy(workerId).texts]).toEqual([false, []]);

  await service.clearForLogout();
  signIn(world.newSession(workerId));
  await copyEverything();
  const { rows, texts } = world.copy(workerId);
  expect([rows, texts.join().includes(manager)]).toEqual([await exportedRows(workerId), false]);
  expect(Object.values(rows)).toContainEqual(
    expect.objectContaining({ operational_state: 'interrupted', server_entry_id: 'on-server' }),
  );
});

test('a range that the native core has in preparation is staged exactly, and one that the ledger lacks not at all', async () => {
  await copyEverything();
  await recordVisits(1);
  const readCursor = attendanceCoreModule.getRecoveryUploadCursor;
  const cursor = jest.spyOn(attendanceCoreModule, 'getRecoveryUploadCursor');
  const stage = jest.spyOn(attendanceCoreModule, 'stageRecoveryPack');
  // The prepared range has to agree with the stream's baseline, so the mark is taken from the last
  // pack that was really sent for it.
  const { baselineCompleteSequence } = world
    .copy()
    .packs.findLast((pack) => pack.projectId === SITE && pack.source === 'offline_v2')!;
  const stagedWhilePreparing = async (from: number, to: number) => {
    stage.mockClear();
    cursor.mockImplementation(async (scope) => {
      const real = (await readCursor(scope)) as { afterSequence: number };
      // The bounds are offsets from the real cursor. With a cursor at 100, the pair (1, 2) asks
      // for changes 101 to 102.
      const [fromSequence, toSequence] = [real.afterSequence + from, real.afterSequence + to];
      return { ...real, preparing: { fromSequence, toSequence, baselineCompleteSequence } };
    });
    await runRecovery();
    return stage.mock.calls.map(([text]) => JSON.parse(text).records.length);
  };
  // Starting at 2 would skip a change, (1, 0) ends before it begins, and (1, 199) asks for more
  // than one visit has written. None of them may be staged, not even in part. The valid range of
  // two comes last and gives one pack of two records.
  expect(await stagedWhilePreparing(2, 3)).toEqual([]);
  expect(await stagedWhilePreparing(1, 0)).toEqual([]);
  expect(await stagedWhilePreparing(1, 199)).toEqual([]);
  expect(await stagedWhilePreparing(1, 2)).toEqual([2]);

  cursor.mockRestore();
  await copyEverything();
  expect(world.copy().rows).toEqual(await exportedRows());
});

test('a core that moves its cursor only after an upload is asked for each pack once', async () => {
  await copyEverything();
  await recordVisits(70);
  // A pack carries the fields that name its stream, so the last one sent can serve as the scope
  // for reading the cursor.
  const scope = { ...world.copy().packs.findLast((pack) => pack.projectId === SITE && pack.source === 'offline_v2')! };
  const held = await attendanceCoreModule.getRecoveryUploadCursor(scope);
  const cursor = jest.spyOn(attendanceCoreModule, 'getRecoveryUploadCursor').mockResolvedValue(held);
  const stage = jest.spyOn(attendanceCoreModule, 'stageRecoveryPack');
  await runRecovery();
  // The 70 visits need three packs, but the cursor is held still. The run must stop after staging
  // the first one and not offer the same range again. The rest follows once the real cursor is
  // back.
  expect(stage).toHaveBeenCalledTimes(1);
  cursor.mockRestore();
  await copyEverything();
  expect(world.copy().rows).toEqual(await exportedRows());
});

test('kicks during a run give one more run', async () => {
  // The grant is obtained first, so that the runs counted below are plain copying runs and no
  // enrolment is mixed in.
  await service.getRestoreAuthority();
  const wake = jest.spyOn(attendanceCoreModule, 'requestRecoverySync');
  const ends: number[] = [];
  await new Promise<void>((done) => {
    const stop = service.subscribeStatus(() => {
      // Notes how often the core had been woken by the end of each run, and waits for the second
      // end. The first kick starts a run and the other three share one flag, so four kicks give
      // [1, 2].
      if (ends.push(wake.mock.calls.length) < 2) return;
      stop();
      done();
    });
    for (let kicks = 0; kicks < 4; kicks += 1) service.kick();
  });
  expect(ends).toEqual([1, 2]);
});

test('a token that is renewed in the middle of a run ends neither the run, nor its grant, nor a restore under way', async () => {
  await copyEverything();
  const restoring = await service.getRestoreAuthority({ transfer: true });
  await recordVisits(1);
  const readCursor = attendanceCoreModule.getRecoveryUploadCursor;
  jest.spyOn(attendanceCoreModule, 'getRecoveryUploadCursor').mockImplementationOnce((scope) => {
    // Only the token changes, not the worker. As `start` has subscribed to owner changes, a
    // renewal taken for such a change would drop the grant, and `restoring` would no longer be
    // current.
    useAuthStore.setState({ sessionToken: world.newSession().sessionToken });
    return readCursor(scope);
  });
  service.start();
  await runRecovery();
  service.stop();
  expect(world.copy().rows).toEqual(await exportedRows());
  expect([restoring.isCurrent(), (await service.getRestoreAuthority()).grantId]).toEqual([true, restoring.grantId]);
});

test('the run of the worker before does not cost the next one his authority', async () => {
  const fault = { do: 'delay', ms: 300 } as const;
  // The delay holds the first worker's run inside its enrolment long enough for the next worker to
  // sign in. It applies once, so the second enrolment is not slowed.
  world.backend().controls.addFault({ target: 'attendanceRecovery:openEnrollment', times: 1, fault });
  signIn(world.newSession(ANDREI));
  const open = jest.spyOn(convex, 'mutation');
  service.start();
  await until(() => expect(open).toHaveBeenCalled());
  signIn(world.newSession(ION));
  // The run under way belongs to the worker before and yields no grant for this one.
  // `getRestoreAuthority` therefore waits for it and then for one more, and the spacing was
  // cleared with the change of owner.
  expect((await service.getRestoreAuthority()).workerId).toBe(ION);
  service.stop();
});

test('a failed enrolment is tried again after a quarter of an hour, with a new request when its challenge had expired', async () => {
  const { controls } = world.backend();
  const requestId = async () =>
    (await offlineV2SqliteClient.getDb()).first(
      `SELECT value FROM schema_meta WHERE key LIKE 'recovery_enrollment%${ION}%'`,
    );
  const before = await requestId();
  const fault = { do: 'fail', message: 'recovery_challenge_expired' } as const;
  controls.addFault({ target: 'attendanceRecovery:completeEnrollment', fault });
  await expect(service.getRestoreAuthority()).rejects.toThrow('recovery_restore_authorization_pending');
  // An expired challenge cannot be completed later, so the stored request has to be replaced and
  // not repeated.
  expect(await requestId()).not.toEqual(before);

  controls.liftFault();
  // The backend works again, but the failed attempt started a pause of 900,000 ms, and until it is
  // over a run returns without enrolling.
  await expect(service.getRestoreAuthority()).rejects.toThrow('recovery_restore_authorization_pending');
  world.pass(900_000);
  expect((await service.getRestoreAuthority()).isCurrent()).toBe(true);
});

test('an hour that only the native core knows is copied without the application, and stands in the way of a restore’s hold', async () => {
  await copyEverything();
  const { companyId, workerId, installKeyId } = await service.getRestoreAuthority();
  const payload = {
    action: 'checkin',
    projectId: SITE,
    reasonCode: 'dwell',
    latitude: 44.4,
    manualPhotoUri: 'file:///a',
  };
  const row = { outboxId: 'native', operationId: 'op', idempotencyKey: 'key', companyId, workerId, payload };
  phone.network.disconnect();
  await attendanceCoreModule.restoreNativeAttendanceSnapshot({ outbox: [row] });
  expect(await service.readStatus()).toMatchObject({ archive: { newerDataPending: true } });

  phone.network.connect();
  await phone.attendanceCore.uploadsSettled();
  const { state, payload_json: text } = world.copy().nativeRows['attendance_sync_outbox/native']!;
  // The copy keeps the action and the project, carries `reasonCode` over as `triggerReason` and
  // takes the idempotency key from the row. The position and the photo path do not leave the phone
  // with it.
  expect([state, JSON.parse(String(text))]).toEqual([
    'pending',
    { action: 'checkin', projectId: SITE, triggerReason: 'dwell', idempotencyKey: 'key' },
  ]);
  const hold = { companyId, workerId, installKeyId, restoreId: 'r', candidateHash: 'h' };
  // The row is still pending in the core although the backend has a copy of it, so a restore may
  // not take hold of the phone's data.
  await expect(attendanceCoreModule.acquireRecoveryRestoreHold(hold)).rejects.toThrow('restore_hold_local_data');
});
