/*
 * Runs the GPS archive from end to end against a simulated backend and checks that each point
 * arrives once, in order, or rightly stays on the phone. A test puts points and visits into the
 * phone's database, may plant a fault on a named backend call, and then runs one or more drains.
 * It compares the result of the drain with what the office can read and with what still waits in
 * the phone's own store. Repeated drains matter: the first often leaves a half-finished chunk in
 * the database, and the next has to carry on from there.
 */
import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import type { Fault } from '@simulator/backend/faults';
import { STORAGE_PATHS } from '@simulator/backend/storage';
import { clock } from '#platform/clock';
import { http } from '#platform/http';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { convex } from '@/services/foundation/convex';
import { getMobileAgentRelease1VerifiedEvidence } from '@/services/mobileAgent/bridge';
import { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { recordVisit } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { ANDREI, COMPANY, HOUR, ION, MINUTE, withEvidence } from '../testing';
import { buildGpsArchiveChunk } from './protocol';
import { gpsArchiveRemoteAs, putGpsArchiveObject } from './remote';

jest.setTimeout(60_000);

const world = withEvidence();
/**
 * These names serve both to plant a fault on a backend call and to count how often it was made.
 */
const OPEN = 'locationArchive:openLocationArchiveStream';
const BEGIN = 'locationArchive:beginLocationArchiveUpload';
const COMMIT = 'locationArchive:commitLocationArchiveUpload';

/**
 * Reads world.engine on each call, so a test that replaces the engine drains with the new one from
 * then on.
 */
const drain = (force?: 'checkout') => world.engine.syncLocationSamples(force);
const evidence = (workerId: string = ION) => world.office.readEvidence({ workerId });
const archived = () => world.office.listArchivedPoints({ workerId: ION });
const archivedIds = () => archived().map(({ localId }) => localId);
const closings = () => evidence().chunks.map(({ pointCount, closeReason }) => [pointCount, closeReason]);
/**
 * Asks the phone's store for Ion by name, so the number stays his even while a colleague is signed
 * in.
 */
const waiting = async () => (await offlineV2Store.getGpsArchivePendingHealthForWorker(COMPANY, ION)).pendingPoints;

test('full chunks go at once, young points wait for their check-out, and the hashes chain', async () => {
  // Of 300 points, 256 fill a chunk and go at once. The other 300 - 256 = 44 are too few and too
  // young to close a chunk, so they go only with the forced check-out.
  const ids = await world.addSamples(300, clock.now() - 5 * MINUTE);
  expect(await drain()).toEqual({ synced: 256 });
  expect(evidence().livePosition).toMatchObject({ latitude: 44.48 });
  expect(await drain('checkout')).toEqual({ synced: 44 });

  const [first, second] = evidence().chunks;
  expect(closings()).toEqual([
    [256, 'points'],
    [44, 'checkout'],
  ]);
  // Each chunk names the hash of the one before it, and the first of a stream has null there.
  expect([first.previousChunkHash, second.previousChunkHash]).toEqual([null, first.objectSha256]);
  expect(archivedIds()).toEqual(ids);
  expect(await waiting()).toBe(0);
  expect(world.calls('locationArchive:upsertLiveLocationPulse')).toBe(1);
});

test('each day of an offline stretch closes with the check-out that the ledger noted for it', async () => {
  const days = [world.shiftStart, world.office.nextShift({ workerId: ION })!];
  // The phone wakes after both visits have ended, so a single drain has to close two days.
  world.moveTo(days[1] + 4 * HOUR);
  for (const start of days) {
    await world.addSamples(3, start);
    await recordVisit({ checkIn: start, checkOut: start + HOUR });
  }
  expect(await drain()).toEqual({ synced: 6 });
  // The first day could also have closed as 'day_boundary', because points of the next day follow
  // it. A check-out noted for the day takes precedence over that.
  expect(closings()).toEqual(Array(2).fill([3, 'checkout']));
});

test('a month of check-outs that had no point to close does not hide the next one', async () => {
  // Makes 31 visits without points, from 32 days down to 2 days before the shift. Their close
  // requests are never used up. If the phone looked only at the oldest request, it would find the
  // wrong day each time and the real check-out would never close its points.
  for (let day = 31; day > 0; day -= 1) {
    const checkIn = world.shiftStart - (day + 1) * 24 * HOUR;
    await recordVisit({ checkIn, checkOut: checkIn + HOUR });
  }
  await world.addSamples(3);
  await recordVisit({ checkIn: world.shiftStart, checkOut: world.shiftStart + HOUR });
  await drain();
  expect(closings()).toEqual([[3, 'checkout']]);
});

// The errors run from 960 hours behind to 480 hours ahead.
test.each([-5, -40 * 24, 14, 20 * 24])(
  'a clock that is wrong by %i hours since the visit keeps no point and no position back',
  async (hours) => {
    await world.addSamples(2, clock.now() - 6 * MINUTE);
    // The clock goes wrong only after the points were stored. At five hours behind, an age taken
    // from it would be negative, would count as 0 in cutChunk, and would leave the points waiting.
    world.setPhoneClock(hours * HOUR);
    expect(await drain()).toEqual({ synced: 2 });
    expect(evidence().livePosition).toMatchObject({ latitude: 44.48 });
  },
);

test.each([-20, 20])('a phone whose clock is %i minutes off gives its last position as evidence', async (minutes) => {
  const capturedAt = clock.now() - 2 * MINUTE;
  await world.addSamples(1, capturedAt);
  await drain('checkout');
  world.setPhoneClock(minutes * MINUTE);
  // The offset has the opposite sign to the clock error, so the two cancel: 20 minutes fast goes
  // with an offset of -20 minutes. The evidence must then show the original capture time, not a
  // shifted one.
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(-minutes * MINUTE);
  expect(await getMobileAgentRelease1VerifiedEvidence()).toMatchObject({ locationState: 'coarse', capturedAt });
});

test('what may not be sent, or is unsound, stays behind and keeps nothing back', async () => {
  // These points lie before the authorised hours, and 260 of them are more than the 257 rows of
  // one page. The scan has to pass over a whole page without a usable point before it reaches the
  // one that may go.
  await world.addSamples(260, world.shiftStart - 3 * HOUR);
  await world.addSample(world.shiftStart, { latitude: 144 });
  await world.addSample(world.shiftStart + 1, { worker_id: ANDREI });
  // A negative speed does not make the point unsound: the point is archived and only the speed is
  // left out.
  const id = await world.addSample(world.shiftStart + 2, { speed: -1, accuracy: -5 });
  expect(await drain()).toEqual({ synced: 1 });
  expect(archivedIds()).toEqual([id]);
  expect(Object.keys(archived()[0])).not.toEqual(expect.arrayContaining(['speedMps']));
});

test('a chunk that waited for thirty days no longer leaves the phone', async () => {
  await world.addSamples(2);
  // The failed begin leaves a finished chunk on the phone. It also accounts for the single call
  // counted at the end, so the last drain must not even ask for an upload.
  world.fault(BEGIN, { do: 'fail' }, 1);
  await drain();
  world.moveTo(world.shiftStart + 30 * 24 * HOUR + MINUTE);
  await world.signIn(ION);
  expect(await drain()).toEqual({ synced: 0 });
  expect(world.calls(BEGIN)).toBe(1);
});

/**
 * The lost answer differs from the other two: the phone cannot tell whether the call took effect,
 * so the repeat must do no harm if it did.
 */
const FAILURES: [string, Fault][] = [
  ['fails', { do: 'fail', message: 'Too many bytes read' }],
  ['loses its answer', { do: 'drop' }],
  ['answers nonsense', { do: 'answer', body: 'ok', status: 403 }],
];

// The four calls stand in the order in which an upload makes them, so each failure leaves the
// chunk at a different stage.
describe.each([OPEN, BEGIN, STORAGE_PATHS.put, COMMIT])('%s', (target) => {
  test.each(FAILURES)('%s: the points go later, once', async (_, fault) => {
    const ids = await world.addSamples(2);
    world.fault(target, fault, 1);
    // A dropped answer ends only when the call's time runs out, so the limit is short here and
    // goes back up before the retry.
    world.callLimitMs = 500;
    expect(await drain()).toEqual({ synced: 0, error: expect.any(String) });
    world.callLimitMs = 15_000;
    world.office.disconnect();
    expect(await drain()).toEqual({ synced: 2 });
    // The exact list also rules out duplicates, which matters where the first attempt had reached
    // the backend before its answer was lost.
    expect(archivedIds()).toEqual(ids);
  });
});

// The number says how many such writes succeed before the process dies. The moves of a chunk are
// to 'uploading', to 'uploaded', and then to what the commit answered. With 2, the bytes and the
// commit have therefore reached the backend and only the phone does not know it.
test.each([
  ['persistGpsArchiveChunk', 0],
  ['transitionGpsArchiveChunk', 0],
  ['transitionGpsArchiveChunk', 1],
  ['transitionGpsArchiveChunk', 2],
] as const)(
  'a process that gets no further than %s number %i is followed by one that finishes',
  async (write, done) => {
    const ids = await world.addSamples(3);
    // Taken before the spy replaces the method, because the first writes must still reach the
    // database. Jest uses up the one-time implementations first and then falls back to the
    // rejection.
    const real = offlineV2Store[write] as (input: unknown) => Promise<never>;
    const dying = jest.spyOn(offlineV2Store, write).mockRejectedValue(new Error('killed') as never);
    for (let call = 0; call < done; call += 1) dying.mockImplementationOnce(real);
    expect(await drain()).toEqual({ synced: 0, error: 'killed' });
    dying.mockRestore();

    // This point is older than the shift's start but comes after the three have reserved their
    // ordinals. It must not slip into their chunk, which is why it is expected last and not in
    // order of time.
    const late = await world.addSample(world.shiftStart - 1);
    // A new service has nothing in memory from the old one, so all that carries over is what the
    // database holds.
    world.engine = new OfflineSyncService();
    expect(await drain()).toEqual({ synced: 4 });
    expect(archivedIds()).toEqual([...ids, late]);
  },
);

test('bytes that the storage confirmed and did not keep are uploaded again', async () => {
  const ids = await world.addSamples(2);
  // The storage answers 200 without keeping the object, so the chunk counts as uploaded and the
  // commit is refused. The next drain tries the commit again first, and sends the bytes once more
  // when that is refused too.
  world.fault(STORAGE_PATHS.put, { do: 'answer', body: 'ok', status: 200 }, 1);
  expect((await drain()).error).toContain('archive_object_invalid');
  expect(await drain()).toEqual({ synced: 2 });
  expect(archivedIds()).toEqual(ids);
});

test('a delayed verification ends with a receipt, and nothing is uploaded twice', async () => {
  await world.addSamples(2);
  // While verification is delayed, the commit gives no confirmation and the chunk waits as
  // 'pending_verification'. From there only a receipt can finish it, so the second drain must not
  // begin a new upload.
  world.office.delayArchiveVerification({ workerId: ION, isDelayed: true });
  expect([await drain(), await drain()]).toEqual([{ synced: 0 }, { synced: 0 }]);
  world.office.delayArchiveVerification({ workerId: ION, isDelayed: false });
  expect(await drain()).toEqual({ synced: 2 });
  expect([world.calls(BEGIN), await waiting()]).toEqual([1, 0]);
});

/** The same worker, signed in on another phone, archives one point as the next chunk. */
async function archiveFromAnotherPhone(localId: string, isGivenUp = false): Promise<void> {
  // Talks to the backend directly and bypasses this phone's database, so the phone learns of the
  // chunk only from the backend's answers.
  const remote = gpsArchiveRemoteAs(captureSession());
  const opened = await remote.openStream({ protocolVersion: 1 });
  const place = { streamId: `${opened.streamId}`, sequence: Number(opened.nextSequence), previousChunkHash: null };
  const position = { timestamp: world.shiftStart, latitude: 44, longitude: 26 };
  const point = { archiveOrdinal: Number(opened.nextOrdinal), localId, ...position };
  const chunk = await buildGpsArchiveChunk({ ...place, samples: [point] });
  // The backend takes the header without its schema version as the manifest.
  const { schemaVersion: _, ...manifest } = chunk.header;
  const object = { objectSha256: chunk.objectSha256, byteLength: chunk.byteLength };
  const { uploadId, uploadUrl } = await remote.beginUpload({ ...manifest, ...object });
  // Stopping here leaves the place taken, with no bytes behind it and no receipt for it.
  if (isGivenUp) return;
  await putGpsArchiveObject(`${uploadUrl}`, { 'Content-Type': 'application/gzip' }, chunk.compressedBytes);
  await remote.commitUpload({ uploadId, ...object });
}

test('a chunk whose place another phone has filled meanwhile is taken apart, and its points go in a later one', async () => {
  const ids = await world.addSamples(2);
  // The chunk is built and stored for the next free place but never leaves the phone, so the other
  // phone can fill that same place.
  world.fault(BEGIN, { do: 'fail' }, 1);
  await drain();
  await archiveFromAnotherPhone('from the other phone');

  // The refusal releases the points, because a chunk's place is part of what was built and cannot
  // be changed afterwards. Both points count as waiting again, and the next drain builds them into
  // a chunk behind the other phone's.
  expect((await drain()).error).toContain('archive_sequence_conflict');
  expect(await waiting()).toBe(2);
  expect(await drain()).toEqual({ synced: 2 });
  expect(archivedIds()).toEqual(['from the other phone', ...ids]);
});

test('a place that another phone has taken and never filled keeps no points waiting', async () => {
  const ids = await world.addSamples(2);
  world.fault(BEGIN, { do: 'fail' }, 1);
  await drain();
  await archiveFromAnotherPhone('never sent', true);

  // No receipt exists for the abandoned place, so the refusal of the begin call has to be enough
  // to release the points.
  await drain();
  expect(await drain()).toEqual({ synced: 2 });
  expect(archivedIds()).toEqual(ids);
});

test.each<[string, Record<string, string>]>([
  [
    'from outside the authorised hours',
    { recorded_from: `recorded_from - ${3 * HOUR}`, recorded_to: `recorded_to - ${3 * HOUR}` },
  ],
  ['that the backend refuses for what they say', { point_count: '1000' }],
  ['that it refuses for what they hold', {}],
])('chunks %s, however many, hold back none that may go', async (_, unfit) => {
  // All 21 points end up in one stored chunk, which is then copied 20 times to put unfit chunks
  // beside it.
  await world.addSamples(21);
  world.fault(BEGIN, { do: 'fail' }, 1);
  await drain();
  const ledger = await offlineV2SqliteClient.getDb();
  const columns = await ledger.all<{ name: string }>(`SELECT name FROM pragma_table_info('gps_archive_chunks_v1')`);
  // The values are SQL expressions, not plain data. A column without an entry copies its own value
  // from the real chunk, so the last case differs from it only in id, place and creation time.
  const values: Record<string, string> = { chunk_id: `'early' || n`, sequence: '100 + n', created_at: '1', ...unfit };
  // The recursive part yields 1 to 20, and joined with the one real chunk it gives 20 rows at the
  // places 101 to 120.
  await ledger.run(
    `WITH RECURSIVE place(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM place WHERE n < 20)
      INSERT INTO gps_archive_chunks_v1 (${columns.map(({ name }) => name).join(', ')})
        SELECT ${columns.map(({ name }) => values[name] ?? name).join(', ')} FROM gps_archive_chunks_v1, place`,
  );
  // What the backend finds in a chunk's bytes counts once it has had them twice.
  for (const _time of [1, 2, 3]) await drain();
  // The 21 points come from the real chunk, while the 20 copies stay in the table, neither sent
  // nor deleted.
  expect(archived()).toHaveLength(21);
  const kept = await ledger.first(`SELECT count(*) AS count FROM gps_archive_chunks_v1 WHERE chunk_id LIKE 'early%'`);
  expect(kept).toEqual({ count: 20 });
});

test('what was built behind such a chunk is built again too, closes with its check-outs, and continues the chain', async () => {
  const days = [world.shiftStart, world.office.nextShift({ workerId: ION })!];
  world.moveTo(days[1] + 4 * HOUR);
  const ids: string[] = [];
  for (const start of days) {
    ids.push(...(await world.addSamples(3, start)));
    await recordVisit({ checkIn: start, checkOut: start + HOUR });
  }
  world.fault(BEGIN, { do: 'fail' }, 2);
  await drain();
  await archiveFromAnotherPhone('from the other phone');
  await drain();
  expect(await drain()).toEqual({ synced: 6 });
  // The first chunk is the other phone's. The rebuilt ones must close with 'checkout' again, so
  // releasing the points must not lose the check-outs noted for their days.
  expect(closings().slice(1)).toEqual(Array(2).fill([3, 'checkout']));

  // This time nothing is built on this phone while the other one archives, so the new point takes
  // the right place in a single drain.
  await archiveFromAnotherPhone('again');
  ids.push(await world.addSample(days[1] + 2 * HOUR));
  expect(await drain()).toEqual({ synced: 1 });
  expect(archivedIds()).toEqual(['from the other phone', ...ids.slice(0, 6), 'again', ids[6]]);
});

test('a chunk that the backend refuses for what it holds draws no later point into its refusal', async () => {
  const ask = convex.action.bind(convex);
  jest.spyOn(convex, 'action').mockImplementation(async (name, args) => {
    // Refuses any chunk that starts with the first point and lets everything else through. If that
    // point were released, it would be built together with the later ones, the new chunk would
    // start at the same time, and they would be refused with it.
    if (args?.recordedFrom !== world.shiftStart) return ask(name, args);
    throw Object.assign(new Error('Server Error'), { data: { code: 'refused_for_good', recoverable: false } });
  });
  await world.addSample(world.shiftStart);
  await drain();
  const ids: string[] = [];
  for (const later of [1, 2, 3]) {
    ids.push(await world.addSample(world.shiftStart + later));
    await drain();
  }
  expect(archivedIds()).toEqual(ids);
});

test('chunks of a stream that the office replaced still arrive, under their own stream', async () => {
  await world.addSamples(2);
  // The hold stops the chunk after it was built for the old stream, so it has to be sent under
  // that stream even though a new one has taken over. The 5 points are 2 from the old and 3 from
  // the new.
  world.office.holdSensorData({ workerId: ION, isHeld: true });
  expect((await drain()).error).toContain('sensor_privacy_hold');
  world.office.holdSensorData({ workerId: ION, isHeld: false });
  world.office.startNewArchiveStream({ workerId: ION });
  await world.addSamples(3, world.shiftStart + HOUR);
  expect(await drain()).toEqual({ synced: 5 });
  expect(new Set(evidence().chunks.map(({ streamId }) => streamId)).size).toBe(2);
});

test('a colleague who signs in during an upload sends and marks nothing of it, and cannot use the stream', async () => {
  await world.addSamples(2);
  const put = http.request;
  // The colleague signs in just before the bytes go out. The request itself still finishes, but
  // the owner check after it stops the drain before the commit.
  jest.spyOn(http, 'request').mockImplementationOnce(async (request) => {
    await world.signIn(ANDREI);
    return put(request);
  });
  expect(await drain()).toEqual({ synced: 0, error: 'evidence_owner_changed' });
  expect(await drain()).toEqual({ synced: 0 });
  expect([world.calls(COMMIT), evidence(ANDREI).chunks, await waiting()]).toEqual([0, [], 2]);
  // Joins Andrei's session with the id of Ion's stream, which the backend must treat as a stream
  // that does not exist.
  const theft = { sessionToken: useAuthStore.getState().sessionToken, streamId: evidence().chunks[0].streamId };
  await expect(convex.query('locationArchive:listLocationArchiveReceipts', theft)).rejects.toThrow('stream_not_found');

  await world.signIn(ION);
  expect(await drain()).toEqual({ synced: 2 });
});

test('points that are in no chunk yet outlast the clearing of a sign-out', async () => {
  await world.addSamples(2);
  await drain();
  await world.engine.syncActivitySnapshots();
  // Marked as already sent for activity, so the archive is the only thing that still needs this
  // point.
  const young = await world.addSample(clock.now(), { synced_activity: 1 });
  // Clearing reports success and still keeps the one point that no chunk holds.
  expect(await offlineV2Store.clearAllDataWhenSent()).toBe(true);
  expect((await offlineV2Store.getSampleStoreHealth()).totalSamples).toBe(1);
  await drain('checkout');
  expect(archivedIds().slice(2)).toEqual([young]);
});

test('a second call joins the drain that runs', async () => {
  await world.addSamples(2);
  await Promise.all([drain(), drain()]);
  expect([world.calls(OPEN), closings()]).toEqual([1, [[2, 'age']]]);
});

test('the backend refuses another chunk in a taken place, and one from outside the authorised hours', async () => {
  await world.addSamples(2);
  await drain();
  // The manifest is sent back as it was archived, so an unchanged repeat is a 'duplicate' and not
  // a conflict.
  const { status: _, ...manifest } = evidence().chunks[0];
  const begin = (change: object) =>
    convex.action(BEGIN, { ...manifest, ...change, sessionToken: useAuthStore.getState().sessionToken });
  expect(await begin({})).toMatchObject({ status: 'duplicate' });
  await expect(begin({ objectSha256: 'other' })).rejects.toThrow('archive_sequence_conflict');
  // Sequence 1 is still free, so the refusal can come only from the hours.
  await expect(begin({ sequence: 1, recordedFrom: world.shiftStart - 3 * HOUR })).rejects.toThrow(
    'sensor_privacy_hold',
  );
});
