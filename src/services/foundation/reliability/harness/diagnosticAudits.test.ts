/*
 * Feeds hand-made bundles to the judge of a single bundle and to the two audits built upon it, and
 * compares messages, results and root causes. Small builders make a healthy bundle, and a case
 * overrides just the sections it wants troubled. The values sit on either side of the limits, so a
 * changed comparison or minimum count shows up as a missing or an extra message.
 */
import {
  buildSwarmDiagnosticAuditReport,
  buildWorkerDiagnosticAuditReport,
  buildFieldExecutionEvidenceFromDiagnosticBundle as judge,
} from '.';

const START = 1_800_000_000_000;

/**
 * The spread is shallow: a section named in `more` replaces the default one whole, so a case that
 * changes pontajConfig must give both mode and geofenceEnabled again.
 */
const bundleOf = (more: object = {}) => ({
  meta: { testRunId: 'run', timestamp: START },
  auth: { workerId: 'a***34' },
  pontajConfig: { mode: 'full_auto', geofenceEnabled: true },
  ...more,
});
/**
 * n samples make n - 1 intervals: 6 samples give the 5 that the moving median needs, 4 give the 3
 * that the stationary p95 needs.
 */
const samplesEvery = (seconds: number, count: number, sample: object = {}) =>
  Array.from({ length: count }, (_, position) => ({ timestamp: START + position * seconds * 1000, ...sample }));
const row = { table_name: 'time_entries', record_id: 'abc', operation: 'create', status: 'pending' };
/**
 * The null stage must be skipped without an error, and the outcome in capitals must still count as
 * a success.
 */
const checkinAt = (at: number) => ({
  operationType: 'auto_checkin',
  stages: [null, { outcome: 'SUCCESS', timestamp: START + at }],
});

// Messages are compared in order, so the order of the judges matters too. The check-ins arrive
// unsorted: sorted they stand at 0, 120000 and 240001 ms, where the first gap is just within the
// burst limit and the second 1 ms beyond it, hence one burst.
test.each<[string, object, string[]]>([
  ['nothing wrong', {}, []],
  [
    'geofences off under automatic attendance',
    { pontajConfig: { mode: ' Full_Auto ', geofenceEnabled: false } },
    ['Orvanta activ, dar geofenceEnabled=false in config.'],
  ],
  [
    'a row queued twice',
    { sync: { queue: { items: [row, row, null] } } },
    ['Detectate 1 chei duplicate in sync queue.'],
  ],
  ['a row that failed once before', { sync: { queue: { items: [row, { ...row, status: 'FAILED' }] } } }, []],
  [
    'check-ins two minutes apart, and one later',
    { automation: { recentOperationTimelines: [checkinAt(240_001), checkinAt(0), checkinAt(120_000)] } },
    ['Timeline-ul operatiilor indica 1 burst-uri de check-in duplicat.'],
  ],
  [
    'rows that fail online, and a full phone',
    { sync: { status: { failedCount: 2, isOnline: true, offlineCapacityBudget: { warningLevel: 'Critical' } } } },
    [
      'Sync status degradat: failedCount=2, criticalPending=0, online=true.',
      'Offline capacity budget in nivel CRITICAL.',
    ],
  ],
  [
    'five steps at 25 seconds',
    { samplePreview: { recentWorkerSamples: samplesEvery(25, 6, { stepsSinceLast: 3 }) } },
    ['Moving cadence sub tinta: p50=25.0s (target 10s).'],
  ],
  ['a night at rest', { samplePreview: { recentWorkerSamples: samplesEvery(86_401, 6) } }, []],
  [
    'samples too rare at rest',
    { samplePreview: { recentWorkerSamples: samplesEvery(76, 4, { activityType: 'Break' }) } },
    ['Stationary cadence prea rar: p95=76.0s (expected <= 75.0s).'],
  ],
])('an exported bundle with %s', (_, more, messages) => {
  const { violations, result, artifacts } = judge({ bundle: bundleOf(more) });
  expect(violations.map(({ message }) => message)).toEqual(messages);
  expect(result).toBe(messages.length > 0 ? 'failed' : 'passed');
  expect(artifacts.some(({ type }) => type === 'repro')).toBe(messages.length > 0);
});

// Without a meta section the result is blocked, which counts neither as passed nor as failed. The
// causes come gravest first; by code alone RC_INSUFFICIENT_FIELD_SAMPLES would lead.
test('no bundle at all clears no phone', () => {
  expect(judge()).toMatchObject({ result: 'blocked', mode: 'manual', device: 'android-field', violations: [] });
  const { entries, summary } = buildSwarmDiagnosticAuditReport([undefined]);
  expect(entries[0]!.rootCauses.map(({ code }) => code)).toEqual([
    'RC_MODE_NOT_FULL_AUTO',
    'RC_INSUFFICIENT_FIELD_SAMPLES',
  ]);
  expect(summary).toMatchObject({ totalBundles: 1, passedBundles: 0, failedBundles: 0, p1Bundles: 1, p2Bundles: 1 });
});

test('the audit of one worker finds his masked bundles, and what blocks his automatic check-in', () => {
  const troubled = bundleOf({
    pontajConfig: { mode: 'full_auto', geofenceEnabled: false },
    automation: { bgProviderState: { isTracking: false } },
    sync: { queue: { items: [row, row] }, status: { failedCount: 1, criticalPendingCount: 1 } },
  });
  // The filter matches a***34 as abc1234 starts with a and ends with 34. b***34 fails on its first
  // character, and a bare mask names nobody. The inner audit still holds all four bundles.
  const report = buildWorkerDiagnosticAuditReport(
    [troubled, bundleOf(), bundleOf({ auth: { workerId: 'b***34' } }), bundleOf({ auth: { workerId: '***' } })],
    { workerId: 'ABC1234' },
  );
  expect(report.runs.map(({ index }) => index)).toEqual([0, 1]);
  expect(report.diagnosticAudit.entries).toHaveLength(4);
  // The healthy bundle has no queue and does not mention tracking: the depth is (2 + 0) / 2 = 1,
  // and the tracking ratio is 0 of 2, not null, since one bundle did answer.
  expect(report.summary).toMatchObject({
    totalRuns: 2,
    failedRuns: 1,
    dominantMode: 'full_auto',
    geofenceEnabledRatio: 0.5,
    bgTrackingEnabledRatio: 0,
    avgQueueDepth: 1,
    likelyAutoCheckinBlockers: [
      'RC_BG_PROVIDER_NOT_TRACKING',
      'RC_GEOFENCE_DISABLED',
      'RC_GEOFENCE_TRANSITION_INVARIANT',
      'RC_QUEUE_DUPLICATE_REPLAY_KEYS',
      'RC_QUEUE_INTEGRITY_INVARIANT',
      'RC_SYNC_BACKLOG_OR_FAILURE',
    ],
  });
  // An unmasked id must contain the filter, not the other way round, so worker_1 is not taken for
  // worker_12.
  const unmasked = ['worker_1', 'worker_12'].map((workerId) => bundleOf({ auth: { workerId } }));
  const { runs } = buildWorkerDiagnosticAuditReport(unmasked, { workerId: 'worker_12' });
  expect(runs.map(({ workerId }) => workerId)).toEqual(['worker_12']);
  expect(buildWorkerDiagnosticAuditReport([bundleOf()]).summary.bgTrackingEnabledRatio).toBeNull();
  expect(buildWorkerDiagnosticAuditReport([]).summary).toMatchObject({
    dominantMode: 'unknown',
    avgMovingP50Sec: null,
  });
});
