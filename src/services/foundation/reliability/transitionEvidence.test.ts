/*
 * Checks how reports of a check-in become one evidence record, from the first report through later
 * merges. Most tests go through the report helper, which feeds reports into a fresh list and
 * returns the single record left. The tables cover the verdict on a lone report and then the
 * verdict when a second one joins it. The last tests call addTransitionEvidence directly, because
 * they need a full list or a stored record with fields missing.
 */
import {
  addTransitionEvidence,
  type TransitionEvidenceInput,
  type TransitionEvidenceRecord,
  type TransitionSurroundings,
} from './transitionEvidence';

const OPERATION = 'op_checkin_1718000000000_abc12345';
const surroundings: TransitionSurroundings = {
  capturedAt: 100,
  deviceId: 'dev_1',
  manufacturer: 'Fabrica',
  osVersion: '14',
  appState: 'background',
  policy: { policyState: 'BYOD', source: 'default' },
  context: { buildFingerprint: 'f' },
};

/** The record after some reports of one check-in, one after the other. */
function report(...inputs: Partial<TransitionEvidenceInput>[]): TransitionEvidenceRecord {
  // A new array for each call also means a new set of known names, since the module keeps those
  // per array.
  const records: TransitionEvidenceRecord[] = [];
  for (const [index, input] of inputs.entries()) {
    // The spread comes last, so a case overrides only the fields it names. The capture time falls
    // by one per report: the first has 100, the second 99.
    addTransitionEvidence(
      records,
      { transitionType: 'checkin', operationId: OPERATION, outcome: 'success', ...input },
      { ...surroundings, capturedAt: 100 - index },
    );
  }
  // All reports share one operation id and type, so a second entry here would mean that the lookup
  // missed the first record.
  expect(records).toHaveLength(1);
  return records[0]!;
}

// The report's own policyStateSource of 'mine' must lose to the 'default' of the policy in use,
// while its note sits beside the buildFingerprint from the surroundings.
test('the first report makes a record with references of its own', () => {
  expect(
    report({ metadata: { note: 'x', policyStateSource: 'mine' }, pendingSync: true, isOnline: true }),
  ).toMatchObject({
    transition_id: `transition:${OPERATION}:checkin`,
    evidence_ref: `transition:${OPERATION}:checkin`,
    operation_timeline_ref: `operation_timeline:${OPERATION}`,
    location_decision_ref: `${OPERATION}:location_decision`,
    oem: 'Fabrica',
    app_state: 'background',
    network_profile: 'online_pending_sync',
    tier: 'eligible_byod',
    outcome: 'success',
    sync_truth_state: 'server_unknown',
    metadata: { note: 'x', buildFingerprint: 'f', policyStateSource: 'default' },
  });
});

// A row gives the input, the expected outcome and the expected failure mode. Rows with two hints
// pin the order of checks: 'clock' beats 'kept', and a fallback step of 'A' is passed over for the
// 'B' in the chain.
test.each<[Partial<TransitionEvidenceInput>, string, string | null]>([
  [{ failureMode: 'late_receipt' }, 'success', null],
  [{ failureMode: 'degraded_gps' }, 'degraded_success', 'degraded_gps'],
  [{ outcome: 'failure', failureMode: 'late_receipt' }, 'failure', 'late_receipt'],
  [{ metadata: { degradedReason: 'clock', serverResolution: 'kept' } }, 'degraded_success', 'degraded_clock'],
  [{ metadata: { serverResolution: 'kept' } }, 'degraded_success', 'degraded_kept'],
  [{ metadata: { decisionState: 'duplicate' } }, 'degraded_success', 'degraded_sync_conflict_duplicate'],
  [{ metadata: { fallbackStep: 'C' } }, 'degraded_success', 'degraded_fallback_C'],
  [{ metadata: { fallbackStep: 'A', fallbackChain: ['A', 'B'] } }, 'degraded_success', 'degraded_fallback_B'],
  [{ metadata: { locationDecisionEnvelope: { fallbackStep: 'D' } } }, 'degraded_success', 'degraded_fallback_D'],
  [{ metadata: { needsReview: true } }, 'degraded_success', 'degraded_needs_review'],
  [{ metadata: { authorityDegradedState: 'stale' } }, 'degraded_success', 'degraded_stale'],
  [{ healthState: { precision: 'approximate' } }, 'degraded_success', 'degraded_device_eligibility'],
])('%j is judged %s, %s', (input, outcome, failureMode) => {
  expect(report(input)).toMatchObject({ outcome, failure_mode: failureMode });
});

/**
 * It sets no syncTruthState, so the conflictState in the metadata is what marks this failure as
 * coming from the server.
 */
const refusal = { outcome: 'failure', failureMode: 'duplicate', metadata: { conflictState: 'duplicate' } } as const;
/**
 * The outcome stays the helper's 'success'; the 'degraded_' prefix alone turns it into
 * 'degraded_success'.
 */
const lesser = { failureMode: 'degraded_fallback_B' } as const;

test.each<[string, Partial<TransitionEvidenceInput>, Partial<TransitionEvidenceInput>, string, string | null]>([
  [
    'a local failure gives way to the server',
    { outcome: 'failure', failureMode: 'x', syncTruthState: 'local_only' },
    { syncTruthState: 'server_visible' },
    'success',
    null,
  ],
  ['a refusal by the server outlives a replay', refusal, { syncTruthState: 'server_visible' }, 'failure', 'duplicate'],
  [
    'a later refusal by the server counts',
    {},
    { outcome: 'failure', failureMode: 'y', syncTruthState: 'server_visible' },
    'failure',
    'y',
  ],
  ['a lesser success stays known', {}, lesser, 'degraded_success', 'degraded_fallback_B'],
  ['a lesser success stays known when it came first', lesser, {}, 'degraded_success', 'degraded_fallback_B'],
  ['a local failure after a success changes nothing', {}, { outcome: 'failure', failureMode: 'z' }, 'success', null],
])('%s', (_name, first, second, outcome, failureMode) => {
  // The second report was captured at 99, so 100 shows that a merge keeps the larger time and not
  // the latest one written.
  expect(report(first, second)).toMatchObject({ outcome, failure_mode: failureMode, captured_at: 100 });
});

test('a merge keeps what was known first, and the cautious view of the phone', () => {
  const merged = report(
    {
      workerId: 'w1',
      eventTs: 5,
      triggerSource: 'server_confirm',
      healthState: { precision: 'blocked', worksitesLoaded: 3 },
    },
    {
      workerId: 'w2',
      eventTs: 9,
      triggerSource: 'sync_replay',
      isOnline: true,
      siteId: 's1',
      metadata: { late: true },
    },
  );
  // The second report has no health state, yet the blocked precision and the 3 worksites of the
  // first survive. The trigger moves on because 'server_confirm' counts as a word that says
  // nothing.
  expect(merged).toMatchObject({
    worker_id: 'w1',
    event_ts: 5,
    trigger_source: 'sync_replay',
    network_profile: 'online',
    site_id: 's1',
    eligibility_state: 'degraded:approximate_only',
    device_eligibility: { precise_location: false, worksites_loaded: 3, worksites_loaded_state: 'ready' },
    metadata: { late: true },
  });
  expect(report({ triggerSource: 'manual' }, { triggerSource: 'sync_replay' }).trigger_source).toBe('manual');
});

test('a report finds its record by any of its references, and the oldest record makes room', () => {
  const first = report({ transitionId: 't1', evidenceRef: 'e1' });
  // With the first record these make 500, the cap. They differ from it only in the three names a
  // lookup uses.
  const others = Array.from({ length: 499 }, (_, index) => ({
    ...first,
    transition_id: `o${index}`,
    evidence_ref: `o${index}`,
    operation_id: `o${index}`,
  }));
  // Each call copies the list, so one case can't see the replacement or removal made by another.
  const add = (input: Partial<TransitionEvidenceInput>) => {
    const records = [first, ...others];
    const report: TransitionEvidenceInput = { transitionType: 'checkin', outcome: 'success', ...input };
    return { records, record: addTransitionEvidence(records, report, surroundings) };
  };

  for (const reference of [{ transitionId: 't1' }, { evidenceRef: 'e1' }, { operationId: OPERATION }]) {
    const { records, record } = add(reference);
    // The match must be replaced at its own index, and the returned object must be the one stored
    // there.
    expect([records.length, records[0] === record]).toEqual([500, true]);
  }
  // Without a reference nothing matches, so the list grows to 501 and loses its first entry, which
  // leaves 'o0' in front.
  const { records, record } = add({});
  expect([records.length, records[0]!.transition_id, records.at(-1) === record]).toEqual([500, 'o0', true]);
});

test('a damaged stored record does not stop the next report', () => {
  // Operation id and type are just enough for the lookup to find it. Its missing
  // device_eligibility makes the merge take the new one whole.
  const damaged = { operation_id: OPERATION, transition_type: 'checkin' } as TransitionEvidenceRecord;
  const record = addTransitionEvidence(
    [damaged],
    { transitionType: 'checkin', operationId: OPERATION, outcome: 'success' },
    surroundings,
  );
  expect(record).toMatchObject({ operation_id: OPERATION, device_id: 'dev_1', tier: 'eligible_byod' });
});
