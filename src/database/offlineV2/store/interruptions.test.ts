/*
 * Drives session interruptions through a test store that holds one open visit. The tests read the
 * session, entry, outbox and journal rows, and compare whole snapshots to show that a repeated or
 * refused command leaves the database as it was. Most go through the store; the archived check-in
 * cases call the transactional function directly, since the store's operation passes no archived
 * identity.
 */
import { commitSessionInterruptionTx, type SessionInterruptionCommand } from './interruptions';
import { checkIn, checkOut, HOUR, NINE, OWNER, openTestStore } from './testing';

async function openVisit() {
  const opened = await openTestStore();
  const { sessionId, entryId } = await opened.store.commitCheckIn(checkIn('in'));
  // Revision 0 and generation 4 are those of the fresh check-in. The payload holds two check-out
  // keys and a nested object with unsorted keys, so that both the stripping and the sorting show
  // in the stored text.
  const command: SessionInterruptionCommand = {
    ...OWNER,
    projectId: 'site',
    sessionId,
    entryId,
    checkInTs: NINE,
    interruptedAt: NINE + HOUR,
    interruptionReason: 'signal_lost',
    operationId: 'op-stop',
    idempotencyKey: 'key-stop',
    expectedLocalRevision: 0,
    sessionGeneration: 4,
    payload: { source: 'core', nativeInterruption: { b: 1, a: [2] }, hours_worked: 3, checkOutTs: 5 },
  };
  return { ...opened, command, visit: { sessionId, entryId } };
}

test('an interruption is committed once, and says nothing about hours', async () => {
  const { store, command, visit, sessions, entries, outbox, snapshot } = await openVisit();
  const first = await store.commitSessionInterruption(command);
  expect(first.outboxId).toBe('outbox_interruption_op-stop');
  expect(await sessions()).toMatchObject([{ status: 'interrupted_local' }]);
  expect(await entries()).toMatchObject([
    { operational_state: 'interrupted', hours_worked: null, needs_review: 1, local_revision: 1, status: 'pending' },
  ]);
  // Row 0 is the check-in's, row 1 the interruption's. The hours_worked and checkOutTs of the
  // command are gone, and keys are sorted at both levels, a before b.
  expect((await outbox())[1]!.payload_json).toBe(
    `{"check_in":${NINE},"company_id":"company","entry_id":"${visit.entryId}","expectedLocalRevision":0,` +
      `"interruptedAt":${NINE + HOUR},"interruptionReason":"signal_lost","interruptionVersion":1,` +
      `"nativeInterruption":{"a":[2],"b":1},"project_id":"site","session_id":"${visit.sessionId}","source":"core",` +
      `"worker_id":"worker"}`,
  );

  // The interruption raised the entry from revision 0 to 1, so the check-out has to name 1.
  const closing = { expectedLocalRevision: 1, resolvesInterruptionOperationId: 'op-stop' };
  await store.commitCheckOut(checkOut(visit, 'out', closing));
  const before = await snapshot();
  // The visit is closed by now and the command's revision 0 is outdated, yet the repeat succeeds,
  // because the earlier commit is looked up before the visit is checked.
  expect(await store.commitSessionInterruption(command)).toEqual(first);
  expect(await snapshot()).toBe(before);
});

test('a second interruption of an interrupted visit is only noted', async () => {
  const { store, command, entries, journalStages } = await openVisit();
  await store.commitSessionInterruption(command);
  const before = await entries();
  // New names make this another interruption, not a repeat; it expects revision 1, which the first
  // one left, and the entry stays at 1.
  const second = { operationId: 'op-2', idempotencyKey: 'key-2', expectedLocalRevision: 1 };
  await store.commitSessionInterruption({ ...command, ...second });
  expect(await entries()).toEqual(before);
  expect((await journalStages()).slice(1)).toEqual([
    'local_session_interrupted',
    'local_session_interruption_observed',
  ]);
});

// The invalid commands fail before the database is read, the others when compared with the stored
// visit. An undefined generation counts as null, which differs from the check-in's 4.
test.each<[string, Partial<SessionInterruptionCommand>]>([
  ['invalid_command', { interruptedAt: NINE - 1 }],
  ['invalid_command', { expectedLocalRevision: 1.5 }],
  ['scope_mismatch', { sessionGeneration: 5 }],
  ['scope_mismatch', { sessionGeneration: undefined }],
  ['scope_mismatch', { checkInTs: NINE + 1 }],
  ['stale_revision', { expectedLocalRevision: 1 }],
])('refuses with %s for %j', async (code, change) => {
  const { store, command, snapshot } = await openVisit();
  const before = await snapshot();
  await expect(store.commitSessionInterruption({ ...command, ...change })).rejects.toThrow(
    `Atomic transaction failed [offline_v2_interruption]: offline_v2_interruption_${code}`,
  );
  expect(await snapshot()).toBe(before);
});

test('refuses another interruption under a used name, and one of a closed visit', async () => {
  const { store, command, visit } = await openVisit();
  await store.commitSessionInterruption(command);
  // Each change keeps the operation id, the idempotency key or both, so the stored row is found
  // and then differs in reason, operation id or payload.
  for (const change of [{ interruptionReason: 'other' }, { operationId: 'op-2' }, { payload: {} }]) {
    await expect(store.commitSessionInterruption({ ...command, ...change })).rejects.toThrow('identity_conflict');
  }
  const closing = { expectedLocalRevision: 1, resolvesInterruptionOperationId: 'op-stop' };
  await store.commitCheckOut(checkOut(visit, 'out', closing));
  // Unused names get past the lookup and revision 2 is current after the check-out, so the refusal
  // comes from the closed visit itself.
  const late = { operationId: 'op-2', idempotencyKey: 'key-2', expectedLocalRevision: 2 };
  await expect(store.commitSessionInterruption({ ...command, ...late })).rejects.toThrow('not_active');
});

test('where the check-in is no longer on the phone, its archived identity must match the visit', async () => {
  const { database, command, entries } = await openVisit();
  const archived = { ...command, operationId: 'op-in', idempotencyKey: 'key-in', sessionGeneration: 4 };
  const mismatch = 'offline_v2_interruption_archived_checkin_mismatch';
  // Refused although the identity is right, because the check-in's row is still in the outbox.
  await expect(commitSessionInterruptionTx(database, command, NINE, archived)).rejects.toThrow(mismatch);
  // With the row gone the archived identity may stand in for it, but its key must still equal the
  // one on the entry.
  await database.run('DELETE FROM outbox_v2');
  const other = { ...archived, idempotencyKey: 'key-other' };
  await expect(commitSessionInterruptionTx(database, command, NINE, other)).rejects.toThrow(mismatch);
  await commitSessionInterruptionTx(database, command, NINE, archived);
  expect(await entries()).toMatchObject([{ operational_state: 'interrupted' }]);
});
