/*
 * Runs the simulated backend on a temporary folder and talks to it through the real client, to pin
 * down who may command a machine, how repeats are answered, and how incidents are kept apart by
 * their key. The tests share one backend and run in order on its demonstration data, so what one
 * changes stays for the next. Each therefore works on its own machine or on incidents. State that
 * no client call can bring about is set through backend.controls or backend.change.
 */
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { connectToBackend, createBackendClient } from '@/services/foundation/convex';
import { type Backend, createBackend, DEMONSTRATION } from '../index';
import { startSession } from '../rules/sessions';
import { randomId } from '../store';

const { workers, sites, machines } = DEMONSTRATION;
let backend: Backend;
let connection: ReturnType<typeof connectToBackend>;
/**
 * The connection is passed as a function because it is assigned only in beforeAll, after this line
 * has run.
 */
const client = createBackendClient(() => connection);

/**
 * Starts a session directly in the store, without signing in. The token leaves the callback
 * through the outer variable.
 */
function tokenOf(workerId: string): string {
  let token = '';
  backend.change((db) => {
    token = startSession(db, db.get('workers', workerId)!, null, Date.now()).token;
  });
  return token;
}

/**
 * Each call starts a session of its own, so a repeated operation comes from a later session than
 * the first. The payload is spread last, so a test can put another expectedProjectId in place of
 * the default site.
 */
const sendAsChief = (workerId: string, door: string, payload: object, operationId = randomId()) =>
  client.mutation<object>(`equipmentSiteMachineSession:${door}ForSession`, {
    ...{ sessionToken: tokenOf(workerId), expectedProjectId: sites.aviatiei },
    ...{ operationId, idempotencyKey: operationId, ...payload },
  });
const refused = (code: string) => ({ data: { code } });

beforeAll(async () => {
  // Silences console.error, as many calls here are meant to be refused.
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
  backend = await createBackend({ folder: newTemporaryPhoneFolder(), clock: { now: Date.now } });
  connection = connectToBackend(backend.address);
});
afterAll(async () => {
  await connection.close();
  await backend.close();
});

test("a machine command is the chief's alone, and its repeat is confirmed whatever has changed since", async () => {
  const equipmentId = machines.excavator;
  const send = (workerId: string, door: string, operationId: string, payload: object) =>
    sendAsChief(workerId, door, { equipmentId, ...payload }, operationId);
  const report = (workerId: string, operationId: string) =>
    send(workerId, 'reportSiteMachineDefect', operationId, { reason: 'Ulei', occurredAt: 1, expectedRevision: 0 });
  // The note doubles as the operation id. Two different notes are thus two operations, and the
  // conflict below comes from the note and not from a reused key.
  const release = (note: string) => send(workers.vasile, 'requestSiteMachineReturn', note, { note });

  await expect(report(workers.ion, 'one')).rejects.toMatchObject(refused('not_site_boss'));
  // The chief uses the id 'one' that was just refused for ion, so a refusal does not use it up for
  // him.
  const first = await report(workers.vasile, 'one');
  // Both reports expect revision 0. The first has moved the defect on, so a new operation with the
  // old revision is stale.
  await expect(report(workers.vasile, 'two')).rejects.toMatchObject(refused('equipment_revision_stale'));
  await release('Azi');
  await expect(release('Luni')).rejects.toMatchObject(refused('site_machine_return_note_conflict'));

  backend.controls.clearMachineDefect({ equipmentId });
  backend.controls.moveMachine({ equipmentId, projectId: sites.titan });
  // The repeat still names revision 0 and the old site, yet gets the first answer back. A repeat
  // must be recognised before revision and site are checked, or a phone that missed the answer
  // could never finish.
  expect(await report(workers.vasile, 'one')).toEqual({ ...first, replayed: true });
  // The same note was a conflict above; now the machine's move is reported instead, so the site is
  // checked first.
  await expect(release('Luni')).rejects.toMatchObject(refused('site_machine_project_changed'));
  // What is done to it now is done where it is now, whenever its reason was written.
  const handedOver = { toWorkerId: workers.mihai, reason: 'Concediu', occurredAt: 1, expectedCustodyRevision: 0 };
  await expect(send(workers.vasile, 'startSiteMachineHandover', 'three', handedOver)).rejects.toMatchObject(
    refused('site_machine_project_changed'),
  );
  const asked = { sessionToken: tokenOf(workers.vasile), equipmentId };
  expect(await client.query('equipmentSiteMachineSession:getSiteMachineForSession', asked)).toMatchObject({
    machine: { defect: { state: 'resolved' }, custody: { state: 'unassigned' } },
  });
});

test('a chief who was moved with his machine hands in what he did where they were, and only he does', async () => {
  const equipmentId = machines.mixer;
  // The time is taken before the machine is moved below, so work dated with it was done while the
  // machine was still at titan.
  const then = { expectedProjectId: sites.titan, equipmentId, occurredAt: Date.now() };
  const reason = 'Curea ruptă';
  const logHours = (workerId: string, occurredAt = then.occurredAt) =>
    sendAsChief(workerId, 'logSiteMachineHours', { ...then, occurredAt, hoursUsed: 8 });
  backend.controls.moveMachine({ equipmentId, projectId: sites.aviatiei });
  const shiftAtTitan = () =>
    backend.controls.listShifts({ workerId: workers.vasile }).find(({ projectId }) => projectId === sites.titan);
  // The shifts are listed again after each withdrawal, until none of this worker's is left at
  // titan. One remaining shift could still tie him to that site.
  for (let shift = shiftAtTitan(); shift; shift = shiftAtTitan())
    backend.controls.withdrawShift({ shiftId: shift._id });

  await logHours(workers.vasile);
  // An inspection names its time inspectedAt, so occurredAt is taken out. The rest also serves the
  // return request below, which has no time of its own.
  const { occurredAt: inspectedAt, ...there } = then;
  const inspection = { verdict: 'functional', note: 'Ulei', inspectedAt, expectedRevision: 0 };
  await sendAsChief(workers.vasile, 'inspectSiteMachine', { ...there, ...inspection });
  await sendAsChief(workers.vasile, 'reportSiteMachineDefect', { ...then, reason, expectedRevision: 0 });
  // The hours are booked on titan, where they were worked, although the machine already stands at
  // aviatiei.
  expect(backend.controls.listMachines().find(({ _id }) => _id === equipmentId)).toMatchObject({
    usage: [{ projectId: sites.titan, hoursUsed: 8 }],
    ...{ inspection: { note: 'Ulei' }, defect: { reason } },
  });

  // Makes ion a chief by role alone, so his refusal below shows that the role is not enough
  // without having led that site.
  backend.change((db) => db.patch('workers', workers.ion, { role: 'sef_santier' }));
  const handover = { ...then, toWorkerId: workers.ion, reason, expectedCustodyRevision: 0 };
  // The attempts are functions, so each is sent only when its turn comes. The first is dated after
  // the move; handover and return are refused even to the former chief, as they act on the machine
  // where it is now.
  for (const attempt of [
    () => logHours(workers.vasile, Date.now() + 1),
    // A chief who never was there, and one of its workers.
    ...[workers.ion, workers.andrei].map((workerId) => () => logHours(workerId)),
    () => sendAsChief(workers.vasile, 'startSiteMachineHandover', handover),
    () => sendAsChief(workers.vasile, 'requestSiteMachineReturn', there),
  ]) {
    await expect(attempt()).rejects.toMatchObject(refused('not_site_boss'));
  }
});

test('an incident is taken once, from its own worker, and its key takes no other', async () => {
  const ids = { operationId: 'operation', idempotencyKey: 'the-only-key', localAlertId: 'the-alert' };
  const v2 = { wireVersion: 'safety_incident_v2', operationKind: 'report', occurredAt: 1, ...ids };
  const report = (sessionToken: string, type = 'fall_detected') =>
    client.mutation<object>('safetyIncidents:reportIncident', { sessionToken, workerId: workers.ion, type, v2 });

  // A session that does not exist is refused by message, whereas the next line has a valid session
  // of the wrong worker and gets a code.
  await expect(report('ended')).rejects.toMatchObject({ data: { message: 'Invalid worker session' } });
  await expect(report(tokenOf(workers.mihai))).rejects.toMatchObject(refused('unauthorized'));
  const own = tokenOf(workers.ion);
  const first = await report(own);
  // Same key and same content: the first answer returns, marked as a replay.
  expect(await report(own)).toEqual({ ...first, disposition: 'replayed_same_semantics', replayed: true });
  // Only the type differs under the same key. Were it answered as a replay, the phone would take
  // an SOS for recorded that was not.
  await expect(report(own, 'manual_sos')).rejects.toMatchObject(refused('semantic_conflict'));
  // Of the five reports sent, one is stored.
  expect(backend.controls.listSafetyIncidents()).toHaveLength(1);
});
