/*
 * Runs the activity passes of `world.engine` against a simulated backend and a fake native module.
 * Tests put rows into `queue`, which the fake module lists, and the outcomes it is told of collect
 * in `acks`; both are emptied before each test. A test then compares three things: the result of
 * the pass, the acknowledgements, and what reached the backend. Stored segments and calibration
 * samples do not come from `queue`, so their tests install stores of their own.
 */
import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import type { Fault } from '@simulator/backend/faults';
import { clock } from '#platform/clock';
import { offlineDb, replaceOfflineDbPartners } from '@/database/asyncStorageDb';
import { capturedAt } from '@/database/offlineV2/testing/retentionClock';
import { hasModelTrainingAuthorization } from '@/services/attendanceCore/sensingPrivacy';
import { replaceOfflineSyncPartners } from '@/services/offlineSync/partners';
import { ANDREI, COMPANY, HOUR, ION, MINUTE, SITE, times, withEvidence } from '../testing';
import type { ActivitySyncAck, NativeActivityPageEntry, StoredCalibrationSample } from './types';

// The rest of the module stays real. The bare `jest.fn()` returns undefined, so the calibration
// pass counts as unauthorised until a test makes it return true.
jest.mock('@/services/attendanceCore/sensingPrivacy', () => ({
  ...jest.requireActual('@/services/attendanceCore/sensingPrivacy'),
  hasModelTrainingAuthorization: jest.fn(),
}));

const world = withEvidence();
const SEGMENTS = 'activitySegments:bulkInsertWithSession';

let queue: NativeActivityPageEntry[];
let acks: ActivitySyncAck[];

/**
 * One text per acknowledgement, in the order given. `join` turns a missing error code into
 * nothing, and `trim` removes the space left behind, so a success reads 'own done'.
 */
const told = () => acks.map(({ outboxId, status, errorCode }) => [outboxId, status, errorCode].join(' ').trim());

/**
 * `payload` is spread over the default owner and `row` over the finished entry. A test can
 * therefore change the owner inside the payload, or give the row a company that contradicts it,
 * without touching the other.
 */
function enqueue(outboxId: string, at: number, payload: object, row: object = {}): void {
  const owned = { companyId: COMPANY, workerId: ION, projectId: SITE, ...payload };
  queue.push({ ...capturedAt(at), outboxId, createdAt: at, payload: owned, ...row });
}

const span = (at: number) => ({ activityType: 'walking', startTime: at, endTime: at + MINUTE, avgConfidence: 70 });
const enqueueSegment = (id: string, payload: object = {}, row: object = {}) =>
  enqueue(id, world.shiftStart, { ...span(world.shiftStart), ...payload }, row);

// Both listings return the same `queue` and ignore limit and cursor. The variable is read when the
// listing is called, so rows added later in the test are seen.
beforeEach(() => {
  [queue, acks] = [[], []];
  const list = async () => queue;
  replaceOfflineSyncPartners({
    activityRecognitionCoreModule: {
      listPendingActivitySnapshots: list,
      listPendingActivitySegments: list,
      // `push` returns the new length, which is at least 1, so `acked` is true here. The segment
      // pass treats any other answer as an acknowledgement that was not stored.
      ackActivitySync: async (ack) => ({ acked: acks.push(ack) > 0 }),
    },
  });
});

describe('native snapshots', () => {
  const materialize = () => world.engine.materializeNativeActivitySnapshots();
  const window = (at: number) => ({ windowStart: at, windowEnd: at + 5000, generatedAt: at + 5000 });

  // Six entries, three acknowledgements: the snapshot from before the shift, the colleague's and
  // the marker are passed over without a word to the module. The entry with two companies fails
  // for good, because its row says 'other' while its payload names `COMPANY`.
  test('go on as activity, and their own fix goes into the archive at the time it was taken', async () => {
    const at = world.shiftStart;
    const location = { ...capturedAt(at + 1000), timestamp: at + 1000, lat: 44.5, lng: 26.1 };
    const evidenceSummary = { distanceMeters: -5, sensorContributions: { gyroscope: 'x' } };
    enqueue('proven', at, { ...window(at), location, fineActivity: 'digging', evidenceSummary });
    enqueue('unproven fix', at, { ...window(at + MINUTE), location: { lat: 44.5, lng: 26.1 } });
    enqueue('too early', at - 3 * HOUR, window(at - 3 * HOUR));
    enqueue('colleague', at, { ...window(at), workerId: ANDREI });
    enqueue('two companies', at, window(at), { companyId: 'other' });
    // Exactly these three members make a valid marker, which yields no row.
    queue.push({ outboxId: 'marker', createdAt: at, scanSkipOnly: true });

    expect(await materialize()).toEqual({ synced: 2, error: 'activity_company_scope_mismatch' });
    expect(told()).toEqual([
      'proven done',
      'unproven fix done',
      'two companies failed activity_company_scope_mismatch',
    ]);
    expect(await world.engine.syncActivitySnapshots()).toEqual({ synced: 2 });
    // A distance of -5 arrives as 0. The gyroscope's 'x' is no number, and with it gone
    // `sensorContributions` is left out altogether. The second fix has coordinates but no capture
    // details or timestamp, so its sample goes out without GPS.
    const [proven, unproven] = world.received('activitySample');
    expect(proven).toMatchObject({ activityType: 'digging', latitude: 44.5, recognitionSnapshot: { windowStart: at } });
    expect(proven.recognitionSnapshot).toHaveProperty('evidenceSummary', { distanceMeters: 0 });
    expect(unproven.hasGps).toBe(false);
    await world.engine.syncLocationSamples();
    // The archived point bears the time of the fix, one second into the window, and not the end of
    // the window at five seconds.
    expect(world.office.listArchivedPoints({ workerId: ION })).toMatchObject([{ recordedAt: at + 1000 }]);
  });

  test('are tried again while they would only be in memory', async () => {
    enqueue('one', world.shiftStart, window(world.shiftStart));
    // In read-only mode the durable write does not succeed, so the module is told to retry and
    // never hears 'done'.
    jest.replaceProperty(offlineDb, 'readOnlyMode', true);
    expect((await materialize()).synced).toBe(0);
    expect(told()).toEqual(['one retrying activity_snapshot_materialization_failed']);
  });

  test('are not read from a page with a marker that carries more', async () => {
    // This entry has a marker's flag along with a payload and other members, so it is neither a
    // row nor a marker, and the pass ends with an error.
    enqueue('one', world.shiftStart, {}, { scanSkipOnly: true });
    expect(await materialize()).toEqual({ synced: 0, error: 'activity_scan_skip_invalid' });
  });
});

describe('native segments', () => {
  const send = () => world.engine.syncNativeActivityRecognitionSegments();

  // Refusals come first in the list although 'own' was queued before them, because foreign rows
  // are answered while the page is sorted, ahead of the upload. The reported error is that of the
  // upload, which takes precedence over the first refusal. 'too early' gets no answer at all.
  test('are settled one by one, and only the worker’s own are sent', async () => {
    enqueueSegment('own', { sampleCount: 3, supportedPlacement: 'true', mobile_session_id: ' s ' });
    enqueueSegment('lost site', { targetProjectId: 'gone' });
    enqueueSegment('too early', span(world.shiftStart - HOUR - 1));
    enqueueSegment('colleague', { workerId: ANDREI });
    enqueueSegment('other firm', { companyId: 'other' });
    enqueueSegment('nobody', { workerId: ' ' });
    expect(await send()).toEqual({ synced: 1, error: 'project_not_found' });
    expect(told()).toEqual([
      'colleague retrying activity_worker_scope_not_authenticated',
      'other firm retrying activity_company_scope_not_authenticated',
      'nobody failed activity_worker_scope_missing',
      'own done',
      'lost site failed project_not_found',
    ]);
    // The blanks around the session id are trimmed and `sampleCount` arrives as `snapshotCount`.
    // The text 'true' is not a boolean, so `supportedPlacement` is dropped.
    const [own] = world.received('activitySegment');
    expect([own.mobileRecordId, own.mobileSessionId, own.recognitionMetadata]).toEqual([
      'own',
      's',
      { snapshotCount: 3 },
    ]);
  });

  // A receipt that fits the segment 'one'. Each `answer` case spoils a single member of it, which
  // is enough to make the row wait for another try.
  const item = { index: 0, mobileRecordId: 'one', status: 'accepted', serverSegmentId: 'id' };
  const answer = (change: object): Fault => ({
    do: 'answer',
    body: { contractVersion: 1, items: [{ ...item, ...change }] },
  });
  // All three refusals say that they are not recoverable, yet only 'worker_inactive' fails the
  // row; a bad session or an oversized batch still leads to a retry.
  const refuse = (code: string): Fault => ({ do: 'fail', data: { code, recoverable: false } });

  test.each<[string, string, Fault]>([
    ['retrying', 'activity_segment_receipt_mismatch', answer({ mobileRecordId: 'two' })],
    ['retrying', 'activity_segment_receipt_mismatch', answer({ serverSegmentId: '' })],
    ['retrying', 'activity_segment_receipt_mismatch', answer({ status: 'needs_review' })],
    ['retrying', 'activity_segment_upload_retry', { do: 'fail' }],
    ['retrying', 'invalid_session', refuse('invalid_session')],
    ['retrying', 'batch_too_large', refuse('batch_too_large')],
    ['failed', 'worker_inactive', refuse('worker_inactive')],
  ])('are %s after %s', async (status, error, fault) => {
    enqueueSegment('one', {}, { retryCount: 3 });
    world.fault(SEGMENTS, fault);
    const before = clock.now();
    expect([await send(), told()]).toEqual([{ synced: 0, error }, [`one ${status} ${error}`]]);
    // After three earlier tries the next one lies at least 16 seconds ahead. `before` is read
    // ahead of the pass, so the bound holds however long sending takes. A failed row must not have
    // such a time.
    expect((acks[0].nextRetryAt ?? 0) >= before + 16_000).toBe(status === 'retrying');
  });

  // A hold is no verdict on the rows, so none is acknowledged, even though the endpoint was called
  // three times.
  test('stay as they are under a privacy hold', async () => {
    times(2, (n) => enqueueSegment(`held-${n}`));
    world.office.holdSensorData({ workerId: ION, isHeld: true });
    expect([await send(), told(), world.calls(SEGMENTS)]).toEqual([{ synced: 0, error: 'sensor_privacy_hold' }, [], 3]);
  });
});

test('stored segments are read by position, and from the start again when their list was replaced', async () => {
  const segment = (id: string, workerId: string = ION) => ({
    id,
    workerId,
    projectId: SITE,
    ...span(world.shiftStart),
  });
  // The null slot has a position too: 'a' sits at place 1, and the cursor behind it has offset 2.
  let [revision, list] = [10, [null, segment('a'), segment('colleague', ANDREI)]];
  const marked: string[] = [];
  replaceOfflineDbPartners({
    activitySegmentService: {
      getUnsyncedSegments: jest.fn(),
      markSegmentsSyncResult: jest.fn(),
      markSegmentsSynced: async (ids) => void marked.push(...ids),
      isPendingSegmentPageCurrent: (asked) => asked === revision,
      async getUnsyncedSegmentsPage({ after }) {
        // Only a cursor from another revision causes a reset; without a cursor, `slice(undefined)`
        // reads from the start as well. In the second pass, any offset kept from revision 10 is at
        // least 1 and would cut off 'b', the sole entry of revision 11.
        const reset = Boolean(after) && after?.revision !== revision;
        const slots = list.map((one, place) => ({ segment: one, after: { revision, offset: place + 1 } }));
        return { reset, rows: slots.slice(reset ? 0 : after?.offset) };
      },
    },
  });
  expect(await world.engine.syncActivitySegments()).toEqual({ synced: 1 });
  [revision, list] = [11, [segment('b')]];
  expect(await world.engine.syncActivitySegments()).toEqual({ synced: 1 });
  expect(marked).toEqual(['a', 'b']);
});

test('calibration samples go only with authorisation, and never under the next worker’s token', async () => {
  const labels = {
    labeledActivity: 'a',
    labelSource: 's',
    labelConfidence: 'c',
    phonePlacement: 'p',
    deviceModel: 'm',
  };
  const samples: StoredCalibrationSample[] = times(101, (n) => ({
    ...{ id: `cal_${n}`, companyId: COMPANY, workerId: ION, projectId: SITE, timestamp: world.shiftStart },
    ...{ ...labels, sensorWindow: [[1]], mlConfidence: 0, reviewedAt: 'today' },
  }));
  // Marking the first batch signs in another worker, so the session changes exactly between two
  // batches.
  const calibrationDataService = { getUnsyncedSamples: () => samples, markSynced: () => world.signIn(ANDREI) };
  replaceOfflineSyncPartners({ calibrationDataService });
  expect(await world.engine.syncCalibrationSamples()).toEqual({ synced: 0 });

  jest.mocked(hasModelTrainingAuthorization).mockReturnValue(true);
  // Of 101 samples the first 100 are sent and marked. The last would be a second batch, but the
  // owner check stops it before the backend is called.
  expect(await world.engine.syncCalibrationSamples()).toEqual({ synced: 100, error: 'evidence_owner_changed' });
  expect(world.calls('calibrationSamples:bulkInsertWithSession')).toBe(1);
  // Owner ids are not part of the upload. The confidence of 0 and the review time 'today' are left
  // out as well.
  expect(world.received('calibrationSample')[0]).toEqual({
    ...{ mobileRecordId: 'cal_0', projectId: SITE, timestamp: world.shiftStart, sensorWindow: '[[1]]' },
    ...labels,
  });
});
