/*
 * Checks how the status of a field subject is derived and worded, whether it calls for action, why
 * a task is blocked and how far a sync got. Small builders make the payloads, so that each table
 * row shows just the fields that decide its result. Many rows hold blank, missing or malformed
 * values, because payload fields may hold anything.
 */
import type { FieldSubjectType } from '@/database/mobileAgentV1';
import type { PlainRecord } from '@/utils/plainData';
import {
  fieldSubjectNeedsAction,
  fieldSubjectStatusLabel,
  fieldSubjectSummary,
  fieldSubjectSyncState,
  fieldSubjectTitle,
  showsReworkNote,
  taskBlockCause,
  workerTaskStatus,
} from './index';

const of = (subjectType: FieldSubjectType, payload: PlainRecord) => ({
  subject: { subjectType, subjectId: 's' },
  payload,
});
const said = (workerState: string | null, workerStateUpdatedAt: unknown) => ({ workerState, workerStateUpdatedAt });
const assigned = { status: 'assigned', updatedAt: 200 };

// The office's last change is at 200. "in_progress" said at 100 is outdated, while at 200 it
// counts, as equal times favour the worker; "accepted" holds even at 100. The object with unusable
// valueOf and toString would make Number throw, so it must be caught earlier and treated as no
// time. "completed" is not the worker's to say.
test.each<[PlainRecord, string]>([
  [{ status: 'completed', ...said('in_progress', 300) }, 'completed'],
  [{ status: 'in_progress', completionState: 'approved' }, 'completed'],
  [{ status: 'cancelled', completionState: 'submitted' }, 'cancelled'],
  [{ status: 'in_progress', completionState: 'submitted' }, 'completion_submitted'],
  [{ completionState: 'rework_requested', ...said('paused', 300) }, 'rework_requested'],
  [{ ...assigned, ...said('accepted', 100) }, 'accepted'],
  [{ ...assigned, ...said('in_progress', 100) }, 'assigned'],
  [{ ...assigned, ...said('in_progress', 200) }, 'in_progress'],
  [{ ...assigned, ...said('in_progress', { valueOf: 1, toString: 1 }) }, 'assigned'],
  [{ ...assigned, ...said('completed', 300) }, 'assigned'],
  [{ status: ' ' }, 'actualizat'],
])('the task %j is %s', (task, status) => {
  expect(workerTaskStatus(task)).toBe(status);
});

// Progress replaces both fields together: even nulls hide the payload's "paused".
test('what the phone knows of the progress takes the place of the payload’s', () => {
  expect(workerTaskStatus({ ...assigned, ...said('paused', 300) }, said(null, null))).toBe('assigned');
  expect(workerTaskStatus(assigned, said('paused', 300))).toBe('paused');
});

// A few rows guard edges. A pendingCustodyEvent of 0 still counts as pending, since only null or
// undefined means none. A document that expired at 1 needs no action though it is unsigned.
// "constructor" must come out as it is and not as a property that every object inherits.
test.each<[FieldSubjectType, PlainRecord, string, string, boolean]>([
  ['task', { status: 'pending', location: ' etaj 2 ' }, 'De început', 'etaj 2', true],
  ['issue', {}, 'actualizat', 'Problemă raportată', true],
  ['issue', { status: 'resolved', description: 'Gol' }, 'Rezolvată, se verifică', 'Gol', false],
  ['material_request', { status: 'ready', items: [{ materialName: 'Var' }] }, 'Gata de ridicare', 'Var', true],
  ['material_request', { status: 'pending', items: [null] }, 'Trimisă', 'Cerere de materiale', false],
  [
    'equipment',
    { custodyState: 'held', code: 'U7', category: 'utilaj_mic' },
    'În custodia ta',
    'U7 · Utilaj mic',
    false,
  ],
  ['equipment', { status: 'vandut', category: 'pompa_beton', pendingCustodyEvent: 0 }, 'Retras', 'pompa beton', true],
  ['document', { status: 'submitted', expiresAt: 1 }, 'De semnat', 'Document pentru verificare', false],
  ['document', { status: 'pending_signatures', expiresAt: 9e15, formNumber: 'F1' }, 'pending signatures', 'F1', true],
  ['site', { status: 'constructor' }, 'constructor', 'Șantier', false],
])('a %s of %j reads "%s", "%s"; it needs action: %s', (type, payload, ...expected) => {
  const subject = of(type, payload);
  expect([fieldSubjectStatusLabel(subject), fieldSubjectSummary(subject), fieldSubjectNeedsAction(subject)]).toEqual(
    expected,
  );
});

// A number is no title either, so the general wording stands in for it. "completed" hides even a
// real note, because nothing is being redone.
test('a blank title is no title, and a blank note no note', () => {
  expect(fieldSubjectTitle(of('site', { title: ' ', name: ' Bloc A ' }))).toBe('Bloc A');
  expect(fieldSubjectTitle(of('site', { title: 5 }))).toBe('Element de șantier');
  const shown = [
    showsReworkNote('paused', 'Refă'),
    showsReworkNote('paused', ' '),
    showsReworkNote('completed', 'Refă'),
  ];
  expect(shown).toEqual([true, false, false]);
});

// A false flag means that the cause still waits, and it wins over a true one. Undefined says
// nothing about its cause, so with both undefined the answer is "none" although both links are
// there.
test.each([
  ['blocked', false, false, 'waiting_material'],
  ['blocked', true, false, 'waiting_problem'],
  ['blocked', true, true, 'material_arrived'],
  ['blocked', undefined, true, 'problem_settled'],
  ['blocked', undefined, undefined, 'none'],
  ['in_progress', false, false, 'none'],
])('a task that is %s, material arrived %s, problem settled %s: %s', (status, arrived, settled, cause) => {
  const links = { blockedByMaterialRequestId: 'm', blockedByIssueId: 'i' };
  expect(taskBlockCause({ status, ...links, blockedByMaterialArrived: arrived, blockedByIssueSettled: settled })).toBe(
    cause,
  );
});

/**
 * By default this wake gives "complete"; each row changes one field to show what that field does.
 */
const pulled = (pull: PlainRecord) => ({
  status: 'completed',
  details: { pull: { status: 'ok', subjectSyncAvailable: true, subjectHasMore: false, ...pull } },
});

// Null is not read as false: runtimeEnabled has to be exactly false to mean disabled, whereas
// subjectSyncAvailable has to be exactly true.
test.each([
  [undefined, 'unknown'],
  [{ status: 'disabled' }, 'disabled'],
  [{ ...pulled({}), status: 'no_session' }, 'unknown'],
  [pulled({ status: 'error' }), 'error'],
  [pulled({ runtimeEnabled: false }), 'disabled'],
  [pulled({ runtimeEnabled: null }), 'complete'],
  [pulled({ subjectHasMore: true }), 'partial'],
  [pulled({ subjectSyncAvailable: null }), 'unknown'],
])('after the wake %j the subjects are %s', (wake, state) => {
  expect(fieldSubjectSyncState(wake)).toBe(state);
});
