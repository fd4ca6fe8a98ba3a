/*
 * Pins down how raw native attendance data becomes what is sent to the backend, and how a refusal
 * is read back. The check-in tests pass one raw record through the normaliser and then the command
 * builder, while check-out evidence goes straight into its own builder. Whole payloads are
 * compared as JSON text, so the order of keys and the absence of a field count as much as the
 * values. The last table feeds each verdict it reads into the check for a final refusal.
 */
import {
  buildNativeCheckInCommand,
  buildNativeCheckoutPayload,
  extractSampleRejectVerdict,
  isTerminalSampleReject,
  normalizeNativeAttendancePayload,
} from '.';

/** Half an hour after midnight in Romania, still the day before in UTC. */
const NIGHT = Date.UTC(2024, 6, 1, 21, 30);

// Each row lists only the fields it is about, as toMatchObject ignores the rest of the result.
// Unusable input turns into null instead of throwing: a fraction is cut (7.9 gives 7), but a
// number written as text ('3', '12') is not converted. Where two names compete, the rows fix the
// winner: a blank projectId gives way to siteId, and localEntryId goes before serverEntryId. The
// length limit for a hash applies after trimming, so 96 characters between spaces pass and 97 do
// not; 2 ** 53 is no longer a safe integer.
test.each<[string, unknown, object]>([
  ['no record', [1], { action: null, integrityProof: null, requiresReview: null, transitionSemantics: null }],
  ['an action in any case', { action: ' CheckOut ' }, { action: 'checkout', transitionSemantics: 'checkout' }],
  ['an unknown action', { action: 'check_out', transitionSemantics: 'x' }, { action: null, transitionSemantics: 'x' }],
  [
    'a site in place of the project',
    { projectId: ' ', siteId: ' p ', siteName: 'P' },
    { projectId: 'p', projectName: 'P', candidateId: 'p' },
  ],
  [
    'snake case',
    { payload_hash: 'h', idempotency_key: 'i', time_trust: 't' },
    { payloadHash: 'h', idempotencyKey: 'i' },
  ],
  ['numbers', { sessionGeneration: 7.9, bootCount: '3', checkOutTs: 1.5 }, { sessionGeneration: 7, bootCount: null }],
  ['numbers that are none', { checkInTs: Number.NaN, checkOutTs: '12' }, { checkInTs: null, checkOutTs: null }],
  ['the transition', { operationId: 'o', triggerReason: 'r' }, { nativeTransitionId: 'o', reasonCode: 'r' }],
  ['entry ids', { serverEntryId: 's', localEntryId: 'l' }, { entryLookupId: 'l', offlineV2EntryId: null }],
  ['words for yes', { requiresReview: 'true', healthCounters: [] }, { requiresReview: null, healthCounters: null }],
  [
    'a proof, without what is too long or no position',
    { integritySequence: 0, previousChainHash: 'a'.repeat(97), integrityChainHash: ` ${'b'.repeat(96)} ` },
    { integrityProof: { integrityChainHash: 'b'.repeat(96) } },
  ],
  ['a proof of nothing', { integritySequence: 2 ** 53, integrityPublicKey: 5 }, { integrityProof: null }],
])('reads %s from a native payload', (_, raw, expected) => {
  expect(normalizeNativeAttendancePayload(raw)).toMatchObject(expected);
});

describe('a native check-in', () => {
  // A raw record, before normalising. Its requiresReview of false leaves no trace in the payload
  // expected below, and its reasonMessage comes out there as notes.
  const NATIVE = {
    kind: 'attendance_native_commit',
    projectId: 'p',
    projectName: 'P',
    checkInTs: NIGHT,
    payloadHash: 'h',
    fixConfidenceClass: 'high',
    bootCount: 3,
    integritySequence: 5,
    reasonMessage: 'Ajuns',
    boundaryPhase: 'idle',
    locationProofState: 'confirmed',
    requiresReview: false,
  };
  // Changes are laid over the raw record, so they pass through the normaliser too. The checkInTs
  // given to the command is a separate argument: changing it in the record alone does not move it.
  const build = (changes: object = {}, receiptNativeCheckInContextFieldsV1?: string[], checkInTs = NIGHT) =>
    buildNativeCheckInCommand({
      payload: normalizeNativeAttendancePayload({ ...NATIVE, ...changes }),
      companyId: 'c',
      workerId: 'w',
      sessionGeneration: 4,
      operationId: 'op',
      idempotencyKey: 'key',
      checkInTs,
      receiptNativeCheckInContextFieldsV1,
    });

  test('becomes the command that the ledger commits', () => {
    const { payload, ...command } = build();
    // NIGHT is 21:30 UTC on 1 July, which is 00:30 on 2 July in Romania, so the date key must be a
    // day ahead of the UTC date.
    expect(command).toEqual({
      companyId: 'c',
      workerId: 'w',
      projectId: 'p',
      projectName: 'P',
      checkInTs: NIGHT,
      dateKey: '2024-07-02',
      operationId: 'op',
      idempotencyKey: 'key',
      payloadHash: 'h',
      sessionGeneration: 4,
      fallbackStep: 'D',
    });
    // As text, this also fails when a key moves or when an undefined value becomes null:
    // fallback_reason_code must be present as null, whereas requiresReview must be missing.
    expect(JSON.stringify(payload)).toBe(
      JSON.stringify({
        companyId: 'c',
        worker_id: 'w',
        company_id: 'c',
        project_id: 'p',
        check_in: NIGHT,
        fix_confidence_class: 'high',
        bootCount: 3,
        integritySequence: 5,
        source: 'attendance_core_native_commit',
        sessionGeneration: 4,
        session_generation: 4,
        notes: 'Ajuns',
        operation_id: 'op',
        fallback_reason_code: null,
        locationProofState: 'confirmed',
        boundaryPhase: 'idle',
      }),
    );
    expect(build({ kind: 'attendance_manual_fallback' }).payload.source).toBe('attendance_core_manual_fallback');
  });

  // The offset is added to the phone's time before the day is taken. A clock 10 hours behind shows
  // 14:30 on 1 July in Romania, and adding 10 hours gives 00:30 on 2 July. A clock one hour ahead
  // is brought back to the same moment. In the last row 00:30 less one hour is 23:30, so the day
  // falls back to 1 July.
  test.each([
    [NIGHT - 10 * 3_600_000, 10 * 3_600_000, '2024-07-02'],
    [NIGHT + 3_600_000, -3_600_000, '2024-07-02'],
    [NIGHT, -3_600_000, '2024-07-01'],
  ])('is filed under the day on which the worker came, also by a wrong clock', (checkInTs, behindMs, day) => {
    // The record brings a date key that fits none of the rows, which proves that the day is worked
    // out anew and not taken over.
    const told = { checkInTs, deviceClockOffsetMs: behindMs, dateKey: '2024-06-30' };
    expect(build(told, undefined, checkInTs).dateKey).toBe(day);
  });

  // An empty list is not the same as no list: without one, the first test gets both context
  // fields, while an empty one must leave both out.
  test.each<[string[], object]>([
    [[], {}],
    [['boundaryPhase'], { boundaryPhase: 'idle' }],
    [['boundaryPhase', 'locationProofState'], { boundaryPhase: 'idle', locationProofState: 'confirmed' }],
  ])('that was restored carries exactly the context of its receipt: %j', (fields, context) => {
    const { boundaryPhase, locationProofState } = build({}, fields).payload;
    expect(JSON.parse(JSON.stringify({ boundaryPhase, locationProofState }))).toEqual(context);
  });

  // A blank project name counts as missing. The list of context fields may neither repeat a name
  // nor hold one that is no context field, such as notes. The name requiresReview gets past that
  // check, but fails against the false that the record captured.
  test.each<[string, object, string[] | undefined]>([
    ['native_outbox_missing_identity_fields', { projectName: ' ' }, undefined],
    ['native_checkin_context_metadata_invalid', {}, ['boundaryPhase', 'boundaryPhase']],
    ['native_checkin_context_metadata_invalid', {}, ['notes']],
    ['native_checkin_context_capture_mismatch', {}, ['requiresReview']],
  ])('is refused: %s', (code, changes, fields) => {
    expect(() => build(changes, fields)).toThrow(code);
  });
});

// A recovery label is replaced by the general source and survives only as recovery_origin; the
// label native passes unchanged, and a missing label gets the general source alone.
test.each([
  ['native_outbox_recovery', { source: 'attendance_core_native_commit', recovery_origin: 'native_outbox_recovery' }],
  ['native', { source: 'native' }],
  [null, { source: 'attendance_core_native_commit' }],
])('a native check-out labelled %s goes to the backend under a source that it knows', (sourceLabel, expected) => {
  // Each value tests one cleaning rule: 2.5 is cut to 2, the blank timeTrust and the false
  // requiresReview vanish from the payload, and the transition id loses its spaces.
  const evidence = { sourceLabel, bootCount: 2.5, timeTrust: ' ', requiresReview: false, nativeTransitionId: ' t ' };
  const payload = buildNativeCheckoutPayload(evidence, {
    companyId: 'c',
    workerId: 'w',
    projectId: 'p',
    checkInTs: NIGHT,
    checkOutTs: NIGHT + 1,
    hoursWorked: 0,
    operationId: 'op',
    claimKey: 't',
    claimOwner: 'sync',
  });
  // Zero hours must stay 0 and a missing outbox id must be written as null, so neither may be
  // dropped as empty.
  expect(JSON.stringify(payload)).toBe(
    JSON.stringify({
      companyId: 'c',
      company_id: 'c',
      worker_id: 'w',
      project_id: 'p',
      check_out: NIGHT + 1,
      check_in: NIGHT,
      bootCount: 2,
      hours_worked: 0,
      ...expected,
      operation_id: 'op',
      native_transition_id: 't',
      native_outbox_id: null,
      claim_key: 't',
      completion_owner: 'sync',
    }),
  );
});

const NO_VERDICT = { code: null, recoverable: null, sessionCode: null };
/**
 * The last test recognises this object by identity, so rows that expect a final refusal must use
 * this constant itself and not an equal copy.
 */
const LOST = { code: 'invalid_session', recoverable: false, sessionCode: 'session_not_found' };

// The data of an error goes before its message: the first error says other in its text, yet the
// code in its data wins. A blank code in the data sends the reader on to the message, where JSON
// may stand between other words. The message that ends early has its only closing brace before the
// opening one, so no JSON is found. An object without a prototype has no toString, and reading it
// must still not throw.
test.each<[string, unknown, object]>([
  ['nothing', undefined, NO_VERDICT],
  [
    'the data of the error',
    Object.assign(new Error('{"code":"other"}'), { data: { ...LOST, code: ' invalid_session ' } }),
    LOST,
  ],
  [
    'its message when the data has no code',
    { data: { code: ' ' }, message: `Uncaught ${JSON.stringify(LOST)} at x` },
    LOST,
  ],
  ['a plain text', JSON.stringify({ code: 'late', recoverable: 'no' }), { ...NO_VERDICT, code: 'late' }],
  ['a message that ends early', new Error('oops } {"code":"late"'), NO_VERDICT],
  ['what cannot be written', Object.create(null), NO_VERDICT],
])('reads why the backend refused evidence from %s', (_, error, expected) => {
  const verdict = extractSampleRejectVerdict(error);
  expect(verdict).toEqual(expected);
  // A refusal is final only when recoverable is false; the late verdict has a code but null there,
  // so it must not count.
  expect(isTerminalSampleReject(verdict)).toBe(expected === LOST);
});
