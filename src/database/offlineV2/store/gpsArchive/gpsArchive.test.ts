/*
 * Exercises the GPS archive through a real test store: samples are added, reserved on a stream,
 * packed into chunks and moved from state to state until they count as evidence. That order
 * matters, since a chunk is accepted only for samples already reserved on the current stream at
 * matching ordinals. The two builders below make samples and matching chunks from the same map of
 * sample id to timestamp, and each test overrides just the fields it is about. Some tests write to
 * the tables directly, to reach situations that the store's own methods would not produce.
 */
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { countDatabaseWrites } from '../../../atomicTransaction';
import { retireRawEvidenceBatch } from '../../rawEvidenceRetention';
import { capturedAt, setRetentionClock } from '../../testing/retentionClock';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from '../testing';
import type { GpsArchiveChunkInput, GpsArchiveChunkState } from './index';

const DAY = '2024-07-01';
const STREAM = { ...OWNER, streamId: 's1' };

type TestStore = Awaited<ReturnType<typeof openTestStore>>;

/**
 * The keys of the map are sample ids and the values their timestamps, which also serve as the
 * capture time of the retention envelope. The changes are spread last, so they override any
 * default, the envelope included.
 */
async function addSamples(store: TestStore['store'], samples: Record<string, number>, changes: object = {}) {
  for (const [sampleId, timestamp] of Object.entries(samples)) {
    await store.insertOrMergeLocationActivitySample({
      ...{ ...OWNER, sampleKey: `key of ${sampleId}`, sampleId, timestamp, latitude: 44.4, longitude: 26.1 },
      ...capturedAt(timestamp),
      ...changes,
    });
  }
}

/**
 * Points must be given in capture order, because the first and last entries become recordedFrom
 * and recordedTo. A first ordinal passed in the changes also moves the last one: two points from
 * 40 give lastOrdinal 41 and pointCount 2. Other changes replace a field without adjusting the
 * rest.
 */
function chunkOf(points: Record<string, number>, changes: Partial<GpsArchiveChunkInput> = {}): GpsArchiveChunkInput {
  const times = Object.values(points);
  const firstOrdinal = changes.firstOrdinal ?? 0;
  return {
    ...capturedAt(times[0] as number),
    ...{ chunkId: 'c0', companyId: 'company', streamId: 's1', sequence: 0, dayKey: DAY },
    ...{ firstOrdinal, lastOrdinal: firstOrdinal + times.length - 1, pointCount: times.length },
    ...{ recordedFrom: times[0] as number, recordedTo: times.at(-1) as number, previousChunkHash: null },
    ...{ sampleMerkleRoot: 'root', objectSha256: 'a'.repeat(64), compressedBytes: new Uint8Array([1, 2, 3]) },
    sampleIds: Object.keys(points),
    sampleKeysById: Object.fromEntries(Object.keys(points).map((id) => [id, `archive key of ${id}`])),
    ...changes,
  };
}

const idsOf = (samples: { sampleId: string }[]) => samples.map((sample) => sample.sampleId);

// The trusted clock stands one hour after the first fixes, well within their retention. Setting it
// before each test also undoes the jump that the retention test makes.
beforeEach(() => {
  setRetentionClock({ trustedNowUtc: NINE + HOUR });
});

test('a day of points becomes a chain of chunks that the backend verifies', async () => {
  const { store, database, time } = await openTestStore();
  const visit = await store.commitCheckIn(checkIn('in'));
  await store.commitCheckOut(checkOut(visit, 'out'));
  // The check-out alone leaves a day to be closed, before the test has opened a stream.
  expect(await store.listPendingGpsArchiveCloseRequests('company', 'worker')).toMatchObject([{ dayKey: DAY }]);
  // Added out of order, and with a and b at the same time, so that the expected order proves a
  // sort by time and then by id.
  await addSamples(store, { c: NINE + 1, b: NINE, a: NINE, d: NINE + 2 });
  // This sample and the next are never candidates, one for want of a latitude, the other because
  // its capture time differs from its timestamp. Both still count as pending further down.
  await addSamples(store, { 'without a place': NINE }, { latitude: null });
  await addSamples(store, { 'at no proven time': NINE }, { rawCapturedAtUtc: NINE - 1 });
  await store.upsertGpsArchiveStream({ ...STREAM, nextOrdinal: 40 });
  await store.requestGpsArchiveCloseBoundary({ ...STREAM, dayKey: DAY, reason: 'checkout' });

  const candidates = await store.listGpsArchiveCandidateSamples('company', 'worker', 1000, 's1');
  expect(idsOf(candidates)).toEqual(['a', 'b', 'c', 'd']);
  // A limit of 0 is raised to 1 and does not return an empty list.
  expect(idsOf(await store.listGpsArchiveCandidateSamples('company', 'worker', 0))).toEqual(['a']);
  // The cursor compares time and id together: b shares its time with a and must still come next,
  // where a cursor on time alone would skip it.
  const after = { capturedAt: NINE, sampleId: 'a' };
  expect(idsOf(await store.listGpsArchiveCandidateSamples('company', 'worker', 2, null, { after }))).toEqual([
    'b',
    'c',
  ]);

  // The list is untidy on purpose: unsorted, with a padded id, a duplicate and a blank. Ordinals
  // follow capture order and start at the stream's nextOrdinal, so b, c and d get 40, 41 and 42.
  // Asking a second time returns the same places and uses up no new ones.
  const reservation = { ...STREAM, sampleIds: ['d', ' c', 'b', 'c', ' '] };
  for (let asked = 0; asked < 2; asked += 1) {
    expect(await store.reserveGpsArchiveSamples(reservation)).toMatchObject([
      { sampleId: 'b', archiveOrdinal: 40 },
      { sampleId: 'c', archiveOrdinal: 41 },
      { sampleId: 'd', archiveOrdinal: 42 },
    ]);
  }
  // Once the stream has reserved samples that wait for a chunk, those alone are listed; a is free
  // but has to wait.
  expect(idsOf(await store.listGpsArchiveCandidateSamples('company', 'worker', 257, 's1'))).toEqual(['b', 'c', 'd']);

  const first = chunkOf({ b: NINE, c: NINE + 1 }, { firstOrdinal: 40, closeReason: 'points' });
  const stored = await store.persistGpsArchiveChunk(first);
  expect(stored).toMatchObject({ state: 'chunk_ready', byteLength: 3, rawCapturedAtUtc: NINE, retryCount: 0 });
  expect(stored.compressedBytes).toEqual(new Uint8Array([1, 2, 3]));
  // Storing the same chunk again returns the stored one, so a caller may repeat the call after an
  // interruption.
  expect(await store.persistGpsArchiveChunk(first)).toEqual(stored);
  // A chunk closed for 'points' does not settle the day; the request stays until the chunk closed
  // for 'checkout' is stored.
  expect(await store.listPendingGpsArchiveCloseRequests('company', 'worker')).toHaveLength(1);

  // The second chunk has to continue the first: sequence 1 after 0, ordinal 42 after 41, and the
  // first chunk's object hash as previousChunkHash. Its own hash is in upper case, so that the
  // evidence at the end can show it lower-cased.
  const next = { chunkId: 'c1', sequence: 1, firstOrdinal: 42, objectSha256: 'B'.repeat(64) };
  const last = chunkOf({ d: NINE + 2 }, { ...next, previousChunkHash: 'a'.repeat(64), closeReason: 'checkout' });
  await store.persistGpsArchiveChunk(last);
  expect(await store.listPendingGpsArchiveCloseRequests('company', 'worker')).toEqual([]);
  // The stream already stands at sequence 2 and ordinal 43. The lower numbers passed here do not
  // pull it back, which would hand out places that are already taken.
  expect(await store.upsertGpsArchiveStream({ ...STREAM, nextSequence: 1, nextOrdinal: 3 })).toMatchObject({
    ...{ nextSequence: 2, nextOrdinal: 43, previousChunkHash: 'B'.repeat(64), pendingCloseReason: null },
  });
  expect(await store.listPendingGpsArchiveChunks('company', 20, 's1')).toMatchObject([
    { chunkId: 'c0' },
    { chunkId: 'c1' },
  ]);
  expect(await store.listGpsArchiveChunkSampleIds('company', 'c0')).toEqual(['b', 'c']);
  // Six are the four candidates plus the two samples that can never enter a chunk.
  expect(await store.getGpsArchivePendingHealthForWorker('company', 'worker')).toMatchObject({ pendingPoints: 6 });

  const move = (toState: GpsArchiveChunkState) =>
    store.transitionGpsArchiveChunk({ companyId: 'company', chunkId: 'c1', toState, uploadId: 'upload' });
  // Going straight to 'pending_verification' also sets uploadedAt, as the check after the next
  // move shows. The clock is moved in between to tell the two times apart.
  await move('pending_verification');
  time.now = NINE + HOUR;
  expect(await move('verified')).toMatchObject({ uploadedAt: NINE, verifiedAt: NINE + HOUR, uploadId: 'upload' });
  // Verifying the chunk marks its own sample as synced and leaves b and c, which sit in the other
  // chunk, alone. The archive key comes from the sampleKeysById of the chunk.
  expect(
    await database.all(`SELECT sample_id AS id, archive_verified_at AS at, archive_sample_key_v1 AS archiveKey
      FROM location_activity_samples_v2 WHERE synced_location = 1`),
  ).toEqual([{ id: 'd', at: NINE + HOUR, archiveKey: 'archive key of d' }]);
  expect(await store.getGpsArchivePendingHealthForWorker('company', 'worker')).toMatchObject({ pendingPoints: 5 });
  // The clock is now an hour past the fix, so the default window of ten minutes would miss it. The
  // sample has no accuracy, hence 'coarse' and no accuracyMeters.
  expect(await store.getLatestVerifiedGpsArchiveEvidence('company', 'worker', 2 * HOUR)).toEqual({
    ...{ capturedAt: NINE + 2, locationState: 'coarse', mockState: 'unknown' },
    archiveRef: { streamId: 's1', sequence: 1, ordinal: 42, objectSha256: 'b'.repeat(64) },
  });
});

test('a chunk goes from state to state as the archive allows, and its samples with it', async () => {
  const { store, database } = await openTestStore();
  await addSamples(store, { a: NINE });
  await store.upsertGpsArchiveStream(STREAM);
  await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['a'] });
  await store.persistGpsArchiveChunk(chunkOf({ a: NINE }));

  // Each key is a state to start from and its list holds the states that may follow. Most states
  // accept themselves, which lets a move be repeated, but 'tenant_quarantined' accepts nothing,
  // not even itself. All 49 pairs are tried below.
  const allowed: Record<GpsArchiveChunkState, GpsArchiveChunkState[]> = {
    chunk_ready: ['chunk_ready', 'uploading', 'pending_verification'],
    uploading: ['uploading', 'uploaded', 'pending_verification'],
    uploaded: ['uploaded', 'pending_verification'],
    pending_verification: ['pending_verification', 'verified'],
    verified: ['verified'],
    retention_expired: ['retention_expired'],
    tenant_quarantined: [],
  };
  const states = Object.keys(allowed) as GpsArchiveChunkState[];
  for (const from of states) {
    for (const toState of states) {
      // The state is forced by SQL because many starting states cannot be reached by allowed moves
      // from the pair before. Chunk and sample are set together, so the starting point is
      // consistent.
      await database.run('UPDATE gps_archive_chunks_v1 SET state = ?', [from]);
      await database.run('UPDATE location_activity_samples_v2 SET archive_state = ?', [from]);
      const moving = store.transitionGpsArchiveChunk({ companyId: 'company', chunkId: 'c0', toState });
      // A refusal is turned into its message, so that allowed and refused moves can be compared in
      // the same way and a failure shows the pair concerned.
      const moved = await moving.then(
        (chunk) => chunk.state,
        (error: Error) => error.message,
      );
      const isAllowed = allowed[from].includes(toState);
      expect([from, toState, moved]).toEqual([
        from,
        toState,
        isAllowed ? toState : expect.stringContaining('_invalid_'),
      ]);
      // The sample follows an allowed move and keeps its old state after a refused one.
      expect(await store.getLatestSampleForWorker('company', 'worker')).toMatchObject({
        archiveState: isAllowed ? toState : from,
      });
    }
  }
});

test('a chunk beyond its retention is neither sent nor moved', async () => {
  const { store, database } = await openTestStore();
  await addSamples(store, { a: NINE });
  await store.upsertGpsArchiveStream(STREAM);
  await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['a'] });
  await store.persistGpsArchiveChunk(chunkOf({ a: NINE }));
  const upload = () => store.transitionGpsArchiveChunk({ companyId: 'company', chunkId: 'c0', toState: 'uploading' });

  // Retention ends at exactly this moment: a fix of age RAW_RETENTION_MS is already beyond it.
  setRetentionClock({ trustedNowUtc: NINE + RAW_RETENTION_MS });
  expect(await store.listPendingGpsArchiveChunks('company')).toEqual([]);
  // Until the retirement batch has run, the move is refused with an error. Afterwards the same
  // call resolves with the retired chunk, whose bytes are gone, and does not bring it back to
  // 'uploading'.
  await expect(upload()).rejects.toThrow('raw_retention_hold');
  await retireRawEvidenceBatch(database);
  expect(await upload()).toMatchObject({ state: 'retention_expired', compressedBytes: new Uint8Array() });
});

test('a refused chunk leaves no trace', async () => {
  const { store, database } = await openTestStore();
  const points = { a: NINE, b: NINE + 1 };
  // The sample named free exists but is never reserved, which is what makes it a conflict inside a
  // chunk.
  await addSamples(store, { ...points, free: NINE + 2 });
  await store.upsertGpsArchiveStream(STREAM);
  await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['a', 'b'] });
  // Each case starts from a chunk that would be accepted and spoils it in one respect, paired with
  // the error code expected for it.
  const cases: [string, Partial<GpsArchiveChunkInput>][] = [
    ['gps_archive_chunk_company_scope_required', { companyId: '' }],
    ['gps_archive_chunk_point_count_mismatch', { pointCount: 3 }],
    ['gps_archive_chunk_point_count_mismatch', { pointCount: 0, sampleIds: [] }],
    ['gps_archive_chunk_empty', { compressedBytes: new Uint8Array() }],
    ['raw_retention_hold', capturedAt(NINE + HOUR - RAW_RETENTION_MS)],
    ['gps_archive_stream_not_current', { streamId: 'unknown' }],
    ['gps_archive_stream_not_current', { companyId: 'other' }],
    ['gps_archive_sequence_mismatch', { sequence: 1 }],
    ['gps_archive_previous_hash_mismatch', { previousChunkHash: 'x' }],
    ['gps_archive_chunk_duplicate_sample', { sampleIds: ['a', 'a'] }],
    ['gps_archive_chunk_sample_conflict', { sampleIds: ['a', 'free'] }],
    ['gps_archive_chunk_ordinal_mismatch', { firstOrdinal: 1 }],
    ['gps_archive_chunk_interval_mismatch', { lastOrdinal: 2 }],
    ['gps_archive_chunk_interval_mismatch', { recordedFrom: NINE + 1 }],
  ];
  for (const [code, changes] of cases) {
    // The changes are spread after the chunk is built, so derived fields do not follow them. With
    // firstOrdinal 1, for instance, lastOrdinal stays 1 and pointCount stays 2.
    await expect(store.persistGpsArchiveChunk({ ...chunkOf(points), ...changes })).rejects.toThrow(code);
  }
  expect(await database.all('SELECT * FROM gps_archive_chunks_v1')).toEqual([]);
  // The untouched chunk still fits at sequence 0 and ordinal 0, so none of the refusals moved the
  // stream on.
  await store.persistGpsArchiveChunk(chunkOf(points));
  // The same sequence with another object hash is a conflict and not a repeat, as the bytes
  // already stored must not be replaced.
  const otherBytes = chunkOf(points, { objectSha256: 'c'.repeat(64) });
  await expect(store.persistGpsArchiveChunk(otherBytes)).rejects.toThrow('gps_archive_sequence_hash_conflict');
});

test('points that wait on a superseded stream move on to the new one', async () => {
  const { store } = await openTestStore();
  await addSamples(store, { a: NINE, b: NINE + 1, c: NINE + 2 });
  await store.upsertGpsArchiveStream(STREAM);
  await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['a'] });
  await store.persistGpsArchiveChunk(chunkOf({ a: NINE }));
  // Here a is in a chunk of s1, while b is merely reserved there and c is free. The difference
  // decides which of them can move.
  await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['b'] });

  const second = { ...OWNER, streamId: 's2' };
  await store.upsertGpsArchiveStream(second);
  await expect(store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['b'] })).rejects.toThrow('_not_current');
  // Opening s2 supersedes s1. The waiting b is offered to the new stream along with c, whereas a
  // stays with the chunk that holds it.
  expect(idsOf(await store.listGpsArchiveCandidateSamples('company', 'worker', 257, 's2'))).toEqual(['b', 'c']);
  // Ordinals count per stream, so b gives up its place 1 on s1 and takes place 0 on s2.
  expect(await store.reserveGpsArchiveSamples({ ...second, sampleIds: ['b'] })).toMatchObject([{ archiveOrdinal: 0 }]);

  // The backend may return to the earlier stream: it goes on where its last chunk ended.
  expect(await store.upsertGpsArchiveStream(STREAM)).toMatchObject({
    status: 'current',
    closedAt: null,
    nextOrdinal: 1,
  });
  // Place 1 is given out again, because b held it without ever reaching a chunk of s1.
  expect(await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['b', 'c'] })).toMatchObject([
    { archiveOrdinal: 1 },
    { archiveOrdinal: 2 },
  ]);
  await expect(store.upsertGpsArchiveStream({ ...STREAM, workerId: 'other' })).rejects.toThrow('_scope_conflict');
});

test('opening the stream that the phone has writes nothing, unless a backup brought back another', async () => {
  const { store, database } = await openTestStore();
  const opened = await store.upsertGpsArchiveStream({ ...STREAM, nextOrdinal: 3, localSessionId: 'session' });
  const writes = countDatabaseWrites();
  // Nothing in this call is news to the stored stream: the ordinal is lower than the 3 it has and
  // the session is the same.
  const known = { ...STREAM, nextOrdinal: 2, nextSequence: 0, localSessionId: 'session' };
  // The array is evaluated from left to right, so the count is read after the call has finished.
  expect([await store.upsertGpsArchiveStream(known), countDatabaseWrites()]).toEqual([opened, writes]);

  // A second current stream for the same worker is put in by SQL, as a restored backup might. The
  // call that wrote nothing before now has to write, to leave s1 as the one current stream.
  await database.run(`INSERT INTO gps_archive_streams_v1 (stream_id, company_id, worker_id, status, next_sequence,
    next_ordinal, protocol_version, created_at, updated_at) VALUES ('old', 'company', 'worker', 'current', 0, 0, 1, 1, 1)`);
  await store.upsertGpsArchiveStream(known);
  expect(await database.all("SELECT stream_id FROM gps_archive_streams_v1 WHERE status = 'current'")).toEqual([
    { stream_id: 's1' },
  ]);
});

test('samples are reserved together or not at all', async () => {
  const { store } = await openTestStore();
  await addSamples(store, { a: NINE, b: NINE + 1 });
  await store.upsertGpsArchiveStream(STREAM);
  await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['a'] });
  const reserve = (sampleIds: string[]) => store.reserveGpsArchiveSamples({ ...STREAM, sampleIds });
  // One sample is reserved and the other is not, so the request is neither a repeat nor a fresh
  // reservation and is refused as a whole.
  await expect(reserve(['a', 'b'])).rejects.toThrow('gps_archive_partial_reservation_conflict');
  await expect(reserve(['b', 'unknown'])).rejects.toThrow('gps_archive_sample_reservation_conflict');
  await expect(reserve(Array.from({ length: 257 }, (_, index) => `s${index}`))).rejects.toThrow('_too_large');
  expect(await reserve([' '])).toEqual([]);
  // Ordinal 1 directly follows the 0 of a, so the refused requests consumed no places and left b
  // free.
  expect(await reserve(['b'])).toMatchObject([{ archiveOrdinal: 1 }]);
});

test('a stream keeps the latest day that is to be closed, and never weakens a check-out', async () => {
  const { store } = await openTestStore();
  await store.upsertGpsArchiveStream(STREAM);
  // The rows run in order against the same stream, each giving a reason, a day and the boundary
  // that should then be pending. A later day replaces an earlier one whatever the reason; on the
  // same day a check-out replaces a day boundary, but not the reverse.
  const requests = [
    ['checkout', '2024-05-02', 'checkout 2024-05-02'],
    ['day_boundary', '2024-05-02', 'checkout 2024-05-02'],
    ['day_boundary', '2024-05-01', 'checkout 2024-05-02'],
    ['day_boundary', '2024-05-03', 'day_boundary 2024-05-03'],
    ['checkout', '2024-05-03', 'checkout 2024-05-03'],
  ] as const;
  for (const [reason, dayKey, pending] of requests) {
    const stream = await store.requestGpsArchiveCloseBoundary({ ...STREAM, reason, dayKey });
    expect(`${stream.pendingCloseReason} ${stream.pendingCloseDayKey}`).toBe(pending);
  }
  // One wrong field at a time: a day without zero padding, a reason that suits a chunk but not a
  // boundary, and a blank worker.
  for (const wrong of [{ dayKey: '2024-5-2' }, { reason: 'points' as never }, { workerId: '' }]) {
    const request = { ...STREAM, reason: 'checkout', dayKey: DAY, ...wrong } as const;
    await expect(store.requestGpsArchiveCloseBoundary(request)).rejects.toThrow('gps_archive_close_boundary_invalid');
  }
});

test('a stream remembers its latest live position, with the retention of that one only', async () => {
  const { store } = await openTestStore();
  await store.upsertGpsArchiveStream(STREAM);
  const pulse = { streamId: 's1', companyId: 'company', latitude: 44.4, longitude: 26.1, isMocked: true };
  const record = (recordedAt: number, changes: object = {}) =>
    store.recordGpsArchiveLivePulse({ ...pulse, lastSentAt: NINE, recordedAt, ...changes });
  const readPulse = () => store.getGpsArchiveLivePulseState('company', 's1');

  // Of these four pulses the first alone is kept. The second is no later than it, the third
  // belongs to another company, and the fourth is later but already beyond its retention.
  await record(NINE, { ...capturedAt(NINE), accuracy: 5 });
  await record(NINE, { latitude: 45 });
  await record(NINE + 1, { companyId: 'other' });
  await record(NINE + 1, capturedAt(NINE + HOUR - RAW_RETENTION_MS));
  expect(await readPulse()).toMatchObject({ latitude: 44.4, accuracy: 5, isMocked: true, rawCapturedAtUtc: NINE });
  // The time is cut to NINE + 1, which is still later than the stored NINE. The new pulse has no
  // accuracy and no envelope, so the full comparison below shows that neither is left over from
  // the old one.
  await record(NINE + 1.5);
  expect(await readPulse()).toEqual({
    ...pulse,
    lastSentAt: NINE,
    recordedAt: NINE + 1,
    accuracy: null,
    provider: null,
  });
  await expect(record(NINE, { streamId: 'unknown' })).rejects.toThrow('FOREIGN KEY');
});

// The cases sit on either side of the 100 metre limit, and the last shows that a mocked fix stays
// mocked at 5 metres.
test.each([
  [
    { accuracy: 100, provider: 'gps' },
    { locationState: 'exact', accuracyMeters: 100, provider: 'gps' },
  ],
  [{ accuracy: 100.5 }, { locationState: 'coarse' }],
  [
    { accuracy: 5, isMocked: 1 },
    { locationState: 'mocked', mockState: 'mocked' },
  ],
])('a verified position is as good as its fix: %j', async (sample, evidence) => {
  const { store } = await openTestStore();
  await addSamples(store, { a: NINE }, sample);
  await store.upsertGpsArchiveStream(STREAM);
  await store.reserveGpsArchiveSamples({ ...STREAM, sampleIds: ['a'] });
  await store.persistGpsArchiveChunk(chunkOf({ a: NINE }));
  const find = (now: number) => store.getLatestVerifiedGpsArchiveEvidence('company', 'worker', 60_000, now);
  // A stored chunk is not evidence yet; the position appears once the chunk and its sample are
  // verified.
  expect(await find(NINE)).toBeNull();
  for (const toState of ['pending_verification', 'verified'] as const) {
    await store.transitionGpsArchiveChunk({ companyId: 'company', chunkId: 'c0', toState });
  }
  // The fix may be up to 30 seconds ahead of now: 29 seconds pass and 31 do not. On the other
  // side, the 60 second window has just closed at NINE + 60,001.
  expect(await find(NINE - 29_000)).toMatchObject(evidence);
  expect(await find(NINE - 31_000)).toBeNull();
  expect(await find(NINE + 60_001)).toBeNull();
});
