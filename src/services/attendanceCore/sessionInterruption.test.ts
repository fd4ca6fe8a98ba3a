/*
 * Checks how a shift that the native core cut short lands in the local ledger. One simulated phone
 * records a check-in and a cut, and the tests share these two rows. Each test then opens a fresh
 * ledger, commits the check-in and tells of the cut, often with some fields changed. Refused
 * evidence is judged by a ledger snapshot that must be the same before and after.
 */
import { FAR_AWAY, HOUR, MORNING, SITE_A, WORKER, workingPhone } from '@simulator/testing/attendanceCore';
import { checkOut, openTestStore } from '@/database/offlineV2/store/testing';
import { applyCaptureSkewToPayload } from '@/utils/time/captureSkew';
import { checkInOf } from './checkoutCompletion/testing';
import { normalizeNativeAttendancePayload } from './payloads';
import {
  buildNativeSessionInterruptionProof,
  materializeNativeSessionInterruption,
  type NativeSessionInterruptionEvidence,
} from './sessionInterruption';

type Evidence = Partial<NativeSessionInterruptionEvidence>;

/** What the native core records of a shift that it cut at its longest duration. */
async function recordCutShift() {
  // The window of 30 hours outlasts the 17 hours that pass below, so its end is not what cuts the
  // shift.
  const phone = await workingPhone([{ from: MORNING, to: MORNING + 30 * HOUR }]);
  phone.place = SITE_A;
  phone.core.surroundingsChanged();
  phone.pass(17 * HOUR);
  phone.place = FAR_AWAY;
  const [cameRow, cutRow] = await phone.module.listPendingAttendanceOutbox(10);
  return { cameRow: cameRow!, cutRow: cutRow! };
}

/**
 * Recorded once and only read afterwards; changes go into copies of the evidence.
 */
let recorded: Awaited<ReturnType<typeof recordCutShift>>;
beforeAll(async () => {
  recorded = await recordCutShift();
});

async function cutShift() {
  const { cameRow, cutRow } = recorded;
  const native = normalizeNativeAttendancePayload(cutRow.payload);
  // WORKER is spread after the payload, so its ids win over those recorded. A payload without a
  // version becomes 0, which the proof refuses.
  const evidence: NativeSessionInterruptionEvidence = {
    ...native,
    ...WORKER,
    version: native.interruptionVersion ?? 0,
    operationId: cutRow.operationId,
    idempotencyKey: cutRow.idempotencyKey,
    nativeOutboxId: cutRow.outboxId,
  };
  const ledger = await openTestStore();
  const visit = await ledger.store.commitCheckIn(checkInOf(cameRow));
  return {
    ...ledger,
    visit,
    evidence,
    interrupt: (changes: Evidence = {}) =>
      materializeNativeSessionInterruption({ ...evidence, ...changes }, ledger.store),
  };
}

// The ledger holds an offset of two hours for the visit, and the core tells either the same or
// none. Both times must come out two hours later in either case.
test.each([2 * HOUR, null])('the office reads by its own clock when a shift was cut (%s)', async (told) => {
  const { interrupt, evidence, outbox, database } = await cutShift();
  // At this point the check-in is the only row, so the update needs no condition. 7200000 ms are
  // the two hours expected below.
  await database.run(`UPDATE outbox_v2 SET payload_json = json_set(payload_json, '$.device_clock_offset_ms', 7200000)`);
  await interrupt({ deviceClockOffsetMs: told });
  const [, row] = await outbox();
  const payload = JSON.parse(row!.payload_json as string);
  applyCaptureSkewToPayload(payload);
  expect([payload.check_in, payload.interruptedAt]).toEqual([
    evidence.checkInTs! + 2 * HOUR,
    evidence.interruptedAt! + 2 * HOUR,
  ]);
});

test('a shift without a known end is left to people, once however often it is told', async () => {
  const { interrupt, evidence, visit, entries, outbox, snapshot, store } = await cutShift();
  const { outboxId, entry } = await interrupt();
  expect(entry).toMatchObject({ entryId: visit.entryId, operationalState: 'interrupted', checkOutTs: null });
  expect(await entries()).toMatchObject([{ hours_worked: null, needs_review: 1, check_out_ts: null }]);
  const [, row] = await outbox();
  expect(row).toMatchObject({ outbox_id: outboxId, event_type: 'session_interrupted', session_generation: 3 });
  expect(JSON.parse(row!.payload_json as string)).toMatchObject({
    source: 'attendance_core_native_commit',
    nativeInterruption: buildNativeSessionInterruptionProof(evidence),
  });

  // A repeat must answer the first result without writing, and the same operation with another
  // reason must be refused, also without writing.
  const before = await snapshot();
  expect(await interrupt()).toEqual({ outboxId, entry });
  await expect(interrupt({ interruptionReason: 'other' })).rejects.toThrow('native_interruption_identity_conflict');
  expect(await snapshot()).toBe(before);

  const { projectId, interruptedAt } = evidence;
  // A person settles the hours. The check-out names the interruption that it resolves and the
  // revision that the interruption left.
  await store.commitCheckOut({
    ...checkOut(visit, 'settled', { checkOutTs: interruptedAt!, projectId: projectId! }),
    ...WORKER,
    expectedLocalRevision: entry.localRevision,
    resolvesInterruptionOperationId: entry.interruptionOperationId,
  });
  // Even after the visit is closed, a late repeat gets the first outbox id, now with the closed
  // entry.
  expect(await interrupt()).toMatchObject({ outboxId, entry: { operationalState: 'closed' } });
});

const INVALID = 'native_interruption_invalid_evidence';
const UNLINKED = 'native_interruption_linkage_missing';

// Every case changes the valid evidence just enough to break one rule: 161 characters are one too
// many, an end one below the start is too early, and a start moved by one no longer matches the
// visit.
test.each<[string, (known: { visit: { entryId: string; sessionId: string }; evidence: Evidence }) => Evidence]>([
  [INVALID, () => ({ version: 2 })],
  [INVALID, () => ({ nativeTransitionId: 'other' })],
  [INVALID, () => ({ interruptionReason: 'x'.repeat(161) })],
  [INVALID, ({ evidence }) => ({ interruptedAt: evidence.checkInTs! - 1 })],
  [INVALID, () => ({ sessionGeneration: 1.5 })],
  [INVALID, () => ({ workerId: ' ' })],
  [UNLINKED, () => ({ originCheckInOperationId: 'unknown' })],
  [UNLINKED, () => ({ originCheckInOperationId: null })],
  [UNLINKED, () => ({ originCheckInOperationId: null, offlineV2EntryId: 'unknown' })],
  [UNLINKED, ({ evidence }) => ({ checkInTs: evidence.checkInTs! + 1 })],
  ['native_interruption_scope_mismatch', () => ({ workerId: 'ion' })],
  ['native_interruption_scope_mismatch', () => ({ offlineV2SessionId: 'other' })],
  ['native_interruption_original_operation_mismatch', () => ({ sessionGeneration: 5 })],
])('an interruption that cannot be proven changes nothing: %s', async (code, change) => {
  const { interrupt, snapshot, ...known } = await cutShift();
  const before = await snapshot();
  await expect(interrupt(change(known))).rejects.toThrow(code);
  expect(await snapshot()).toBe(before);
});

// A reason of 160 characters and an end equal to the start still pass. Without a usable origin,
// the session id alone leads to the visit.
test.each([null, 'not in the ledger'])(
  'the limits themselves are valid, and a local link serves as well as the origin %s',
  async (origin) => {
    const { interrupt, visit, evidence, outbox } = await cutShift();
    await interrupt({
      originCheckInOperationId: origin,
      offlineV2SessionId: visit.sessionId,
      interruptionReason: 'x'.repeat(160),
      interruptedAt: evidence.checkInTs,
      sessionGeneration: null,
    });
    // The evidence named no generation, so the 3 comes from the visit's check-in.
    expect((await outbox())[1]).toMatchObject({ session_generation: 3 });
  },
);
