/*
 * Runs the retention rules against a ledger database that is opened anew for each test and closed
 * after it. Rows go in through small helpers that turn an envelope into columns, and the outcome
 * is read back with plain SQL. The SQL conditions and the application's own checks both depend on
 * the retention clock, so a test sets that clock before it builds a condition or asks for a
 * verdict. The last group needs no rows: it hands sample objects straight to the reader of stored
 * GPS fixes.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { RAW_RETENTION_MS, type RawRetentionEnvelope } from '@/utils/rawRetention';
import { fieldOf, selectAsRecord } from '../columns';
import { insertRow, type StoredRow } from '../store/rows';
import { openFreshLedger } from '../testing/freshLedger';
import { capturedAt, setRetentionClock, UNANCHORED } from '../testing/retentionClock';
import {
  archivableRawSampleSql,
  canReadRawEvidence,
  canUploadRawEvidence,
  expiredRawSql,
  isRawEvidenceExpired,
  persistRawEnvelope,
  RAW_RETENTION_COLUMNS,
  readableRawSql,
  readStoredRawLocation,
  resolveRawSampleCaptureClock,
  retireRawEvidenceBatch,
  SAMPLE_RAW_NULLS,
} from './index';

/**
 * Times are written as offsets from this fixed instant, so a test can stand one millisecond on
 * either side of a limit.
 */
const T = 1_700_000_000_000;
const SAMPLES = 'location_activity_samples_v2';

let ledger: SqliteConnection;

beforeEach(async () => {
  ledger = await openFreshLedger();
});

afterEach(async () => {
  await ledger.close();
});

/**
 * A field the envelope lacks becomes NULL, so an empty envelope gives a row from before retention
 * versions.
 */
function columnsOf(envelope: Partial<RawRetentionEnvelope>): Record<string, SqlValue> {
  const values = envelope as Record<string, SqlValue | undefined>;
  return Object.fromEntries(RAW_RETENTION_COLUMNS.map((column) => [column, values[fieldOf(column)] ?? null]));
}

/**
 * The extra columns are spread last and therefore win over the defaults, as when a test stores a
 * sample for another company.
 */
async function addSample(key: string, envelope: Partial<RawRetentionEnvelope>, columns: Record<string, SqlValue> = {}) {
  await insertRow(ledger, SAMPLES, {
    ...columnsOf(envelope),
    sample_key: key,
    sample_id: key,
    company_id: 'company',
    worker_id: 'worker',
    timestamp: T,
    latitude: 44.4,
    motion_metrics: 'é',
    created_at: T,
    updated_at: T,
    ...columns,
  });
}

async function addStream() {
  const stream = { stream_id: 's', company_id: 'company', worker_id: 'worker', status: 'current', next_sequence: 0 };
  const rest = { next_ordinal: 0, protocol_version: 1, created_at: T, updated_at: T };
  await insertRow(ledger, 'gps_archive_streams_v1', { ...stream, ...rest });
}

/**
 * The blob really has the given size, and byte_length agrees with it, so a test can make a chunk
 * too large for one batch.
 */
async function addChunk(sequence: number, bytes: number, envelope: Partial<RawRetentionEnvelope>) {
  await insertRow(ledger, 'gps_archive_chunks_v1', {
    ...columnsOf(envelope),
    chunk_id: `chunk-${sequence}`,
    company_id: 'company',
    stream_id: 's',
    sequence,
    day_key: '2024-05-02',
    first_ordinal: 0,
    last_ordinal: 0,
    point_count: 1,
    recorded_from: T,
    recorded_to: T,
    sample_merkle_root: 'root',
    object_sha256: 'hash',
    byte_length: bytes,
    compressed_bytes: new Uint8Array(bytes),
    state: 'chunk_ready',
    created_at: T,
    updated_at: T,
  });
}

const keysWhere = async (condition: string) =>
  (await ledger.all<{ key: string }>(`SELECT sample_key AS key FROM ${SAMPLES} WHERE ${condition}`)).map(
    (row) => row.key,
  );

test('the database judges every row as the application does, whatever the phone knows of the time', async () => {
  const anchored = capturedAt(T);
  // Without a capture time only the boot count and the elapsed time can prove the age of such a
  // row.
  const elapsed = { ...anchored, rawCapturedAtUtc: null, rawCaptureTimeTrust: 'device_wall_unanchored' as const };
  const rows: Partial<RawRetentionEnvelope>[] = [
    {},
    anchored,
    { ...anchored, rawCaptureBootCount: 7, rawCaptureElapsedMs: 500 },
    { ...elapsed, rawCaptureBootCount: 7, rawCaptureElapsedMs: 500 },
    { ...elapsed, rawCaptureBootCount: 6, rawCaptureElapsedMs: 500 },
    { ...elapsed, rawCaptureBootCount: 7 },
    { ...anchored, rawCapturedAtUtc: 0 },
    { ...anchored, rawCaptureTimeTrust: 'uncertain_after_reboot' },
    { ...anchored, rawRetentionVersion: 2 },
    { ...anchored, rawRetiredReason: 'raw_retention_expired' },
    { rawRetiredReason: 'other' },
  ];
  // The position in the list becomes the sample key, which lets the verdicts of both sides be
  // compared as lists of keys.
  for (const [index, envelope] of rows.entries()) await addSample(String(index), envelope);

  // For a capture at T these are: no trusted time, a capture still in the future, age zero, the
  // last readable millisecond and the first expired one. At T + RAW_RETENTION_MS - 1 the oldest
  // fresh time is T itself; one millisecond later T falls into the expired range.
  const trustedTimes = [null, T - 1, T, T + RAW_RETENTION_MS - 1, T + RAW_RETENTION_MS];
  // The same five positions for the boot witness, around a capture at 500 ms after boot.
  const elapsedTimes = [null, 499, 500, 500 + RAW_RETENTION_MS - 1, 500 + RAW_RETENTION_MS];
  const verdicts = new Set<string>();
  for (const trustedNowUtc of trustedTimes) {
    for (const elapsedRealtimeMs of elapsedTimes) {
      // The conditions carry the clock's numbers as literals, so they have to be built again after
      // each change of the clock.
      setRetentionClock({ trustedNowUtc, elapsedRealtimeMs, bootCount: 7 });
      const expected = (judge: (row: Partial<RawRetentionEnvelope>) => boolean) =>
        rows.flatMap((row, index) => (judge(row) ? [String(index)] : []));
      const readable = expected(canReadRawEvidence);
      verdicts.add(readable.join());
      expect(await keysWhere(readableRawSql())).toEqual(readable);
      // The SQL picks only rows that still have to be retired, so rows with a retired reason are
      // taken out of the expectation too.
      expect(await keysWhere(expiredRawSql())).toEqual(
        expected((row) => isRawEvidenceExpired(row) && !row.rawRetiredReason),
      );
      // The SQL also compares the sample's timestamp with its capture time, which
      // canUploadRawEvidence does not. Both agree here because addSample stores T as timestamp and
      // the anchored rows were captured at T.
      expect(await keysWhere(archivableRawSampleSql())).toEqual(expected(canUploadRawEvidence));
    }
  }
  // Guards against an empty success: if the clocks made no difference to the readable rows, the
  // comparisons above would prove little.
  expect(verdicts.size).toBeGreaterThan(5);
});

test('samples of this boot learn their capture time once the phone knows a trusted time', async () => {
  const unanchored = {
    rawRetentionVersion: 1,
    rawCaptureTimeTrust: 'device_wall_unanchored',
    rawCaptureBootCount: 7,
    rawCaptureElapsedMs: 1000,
  } as const;
  await addSample('this boot', unanchored);
  await addSample('earlier boot', { ...unanchored, rawCaptureBootCount: 6 });
  await addSample('uncertain', { ...unanchored, rawCaptureTimeTrust: 'uncertain_after_reboot' });
  // 9000 ms lies beyond the 4000 ms that this boot has lasted, so the upper bound of the query
  // leaves it out.
  await addSample('from the future', { ...unanchored, rawCaptureElapsedMs: 9000 });
  await addSample('foreign', unanchored, { company_id: 'other' });

  // Without a trusted time the boot cannot be placed on the calendar, and the function returns
  // before its UPDATE.
  setRetentionClock({ bootCount: 7, elapsedRealtimeMs: 4000 });
  await resolveRawSampleCaptureClock(ledger, 'company');
  expect(await keysWhere('raw_captured_at_utc IS NOT NULL')).toEqual([]);

  setRetentionClock({ trustedNowUtc: T, bootCount: 7, elapsedRealtimeMs: 4000 });
  await resolveRawSampleCaptureClock(ledger, 'company');
  // The phone booted at T - 4000 and the sample was taken 1000 ms later, hence T - 3000.
  expect(
    await ledger.all(
      `SELECT ${selectAsRecord(['sample_key', 'raw_captured_at_utc', 'raw_expires_at_utc', 'raw_capture_time_trust'])}
        FROM ${SAMPLES} WHERE raw_captured_at_utc IS NOT NULL`,
    ),
  ).toEqual([
    {
      sampleKey: 'this boot',
      rawCapturedAtUtc: T - 3000,
      rawExpiresAtUtc: T - 3000 + RAW_RETENTION_MS,
      rawCaptureTimeTrust: 'trusted_server_anchor',
    },
  ]);
});

test('expired evidence goes in small batches, and what is too large lets the next one pass', async () => {
  await addStream();
  const old = capturedAt(T - RAW_RETENTION_MS);
  // One transaction spares a commit for each of the 300 inserts.
  await ledger.exec('BEGIN');
  for (let index = 0; index < 300; index += 1) await addSample(`old-${1000 + index}`, old);
  await ledger.exec('COMMIT');
  // One millisecond short of the retention span, so it must outlast both batches.
  await addSample('young', capturedAt(T - RAW_RETENTION_MS + 1));
  await addChunk(1, 4_194_305, old);
  await addChunk(2, 10, old);
  await insertRow(ledger, 'gps_archive_live_pulse_v1', {
    ...columnsOf(old),
    ...{ stream_id: 's', company_id: 'company', last_sent_at: T, recorded_at: T, latitude: 44, longitude: 26 },
    updated_at: T,
  });
  const isRetired = "raw_retired_reason = 'raw_retention_expired'";
  setRetentionClock({ trustedNowUtc: T });

  // The first call takes 250 of the 300 old samples and no chunk; the second takes the other 50
  // and reaches the chunks.
  await retireRawEvidenceBatch(ledger);
  const first = await keysWhere(isRetired);
  expect([first.length, first.at(-1)]).toEqual([250, 'old-1249']);
  expect(await ledger.all(`SELECT 1 FROM gps_archive_chunks_v1 WHERE ${isRetired}`)).toEqual([]);

  await retireRawEvidenceBatch(ledger);
  // A row that is not retired has a NULL reason, and the comparison then yields NULL. IS NOT TRUE
  // keeps such a row, where a plain NOT would lose it.
  expect(await keysWhere(`${isRetired} IS NOT TRUE`)).toEqual(['young']);
  const [sample] = await ledger.all<StoredRow>(`SELECT * FROM ${SAMPLES} WHERE ${isRetired} LIMIT 1`);
  expect(SAMPLE_RAW_NULLS.map((column) => sample?.[column])).toEqual(SAMPLE_RAW_NULLS.map(() => null));
  expect(sample).toMatchObject({ raw_retired_at_utc: T, worker_id: 'worker' });
  // The oversized chunk keeps its state and bytes, yet does not stop the one behind it from being
  // emptied.
  expect(
    await ledger.all('SELECT chunk_id AS id, state, length(compressed_bytes) AS bytes FROM gps_archive_chunks_v1'),
  ).toEqual([
    { id: 'chunk-1', state: 'chunk_ready', bytes: 4_194_305 },
    { id: 'chunk-2', state: 'retention_expired', bytes: 0 },
  ]);
  // The live pulse is deleted outright, whereas samples and chunks keep their emptied rows.
  expect(await ledger.all('SELECT * FROM gps_archive_live_pulse_v1')).toEqual([]);
});

test('an envelope that is written leaves alone what it does not say', async () => {
  await addSample('a', capturedAt(T));
  // A null counts as not said, so the stored capture time has to survive it.
  await persistRawEnvelope(ledger, SAMPLES, 'sample_key', 'a', { rawRetiredReason: 'x', rawCapturedAtUtc: null });
  // A record without envelope fields leaves no column to set, and the function returns before it
  // would build an UPDATE with an empty SET.
  await persistRawEnvelope(ledger, SAMPLES, 'sample_key', 'a', { latitude: 1 });
  const [row] = await ledger.all(`SELECT * FROM ${SAMPLES}`);
  expect(row).toMatchObject({ raw_retired_reason: 'x', raw_captured_at_utc: T, latitude: 44.4 });
});

describe('the GPS fix inside a native activity sample', () => {
  const capture = { ...capturedAt(T + 10), lat: 44.4268, lng: 26.1025, timestamp: T + 10 };
  // The fix at T + 10 lies between the sample's capture at T and its timestamp at T + 20, the
  // order that the refused cases below break from either side.
  const sample = {
    ...capturedAt(T),
    origin: 'activity_recognition_native',
    timestamp: T + 20,
    latitude: 44.4268,
    longitude: 26.1025,
    rawLocationCapturedAtUtc: T + 10,
  };
  // The padding lengthens the metrics without touching the capture inside them.
  const withCapture = (changes: object, padding = '') =>
    JSON.stringify({ padding, rawLocationCapture: { ...capture, ...changes } });

  beforeEach(() => {
    setRetentionClock({ trustedNowUtc: T + 1000 });
  });

  test('is read when it is sound', () => {
    expect(readStoredRawLocation({ ...sample, motionMetrics: withCapture({}) })).toEqual(capture);
    const unstamped = { ...sample, rawLocationCapturedAtUtc: null, motionMetrics: withCapture({}) };
    expect(readStoredRawLocation(unstamped)).toBeNull();
    // With false as second argument the missing capture time in the sample's own column is
    // tolerated.
    expect(readStoredRawLocation(unstamped, false)).toEqual(capture);
  });

  // Each case changes one property of the sound sample, so a refusal can be put down to that
  // property alone.
  test.each([
    ['another origin', { origin: 'runtime' }],
    ['no retention version of the sample', { rawRetentionVersion: null }],
    ['metrics that are no JSON', { motionMetrics: '{' }],
    ['metrics that are too long', { motionMetrics: withCapture({}, 'x'.repeat(262_144)) }],
    ['a latitude that differs in its last digit', { latitude: 44.426801 }],
    ['an expiry of its own', { motionMetrics: withCapture({ rawExpiresAtUtc: T + 11 + RAW_RETENTION_MS }) }],
    ['a time before the sample was captured', { rawCapturedAtUtc: T + 11 }],
    ['a time after the sample', { timestamp: T + 9 }],
    [
      'a capture without proof of its time',
      { motionMetrics: withCapture({ ...UNANCHORED, rawCaptureTimeTrust: 'x' }) },
    ],
  ])('is refused for %s', (_, changes) => {
    // The changes come last, so a case may also replace the sound metrics.
    expect(readStoredRawLocation({ ...sample, motionMetrics: withCapture({}), ...changes })).toBeNull();
  });
});
