/*
 * Checks the leave form's editor together with its storage: when a draft is written, when it gets
 * a new id, and what survives unreadable text or a full disk. Each test opens editors on the same
 * stored draft, which is removed before the next one.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { LeaveDraftEditor } from './leaveDraftEditor';
import { emptyLeaveDraft, leaveDraftService, leaveDraftStorageKey } from './leaveDraftService';

const ION = { companyId: 'firma', workerId: 'ion' };
const KEY = leaveDraftStorageKey(ION);
const PERIOD = { startDate: '2027-03-01', endDate: '2027-03-02' };

async function open(owner = ION) {
  const editor = new LeaveDraftEditor(owner);
  await editor.load();
  return { editor, state: editor.store.getState, id: () => editor.store.getState().value!.operationId };
}

beforeEach(async () => {
  phone.storage.setFaults([]);
  await keyValue.removeItem(KEY);
});

test("a draft is its worker's, and is stored from its first change on", async () => {
  const { editor } = await open();
  // 'CO' is what an empty draft already has, so this is no change and nothing is stored.
  editor.update({ type: 'CO' });
  await leaveDraftService.load(ION);
  expect(await keyValue.getItem(KEY)).toBeNull();

  editor.update({ notes: 'Nun' });
  const flushed = editor.flush();
  // Typed while the flush is under way. The flush must end with this text, or closing the form
  // would lose the last letters.
  editor.update({ notes: 'Nuntă' });
  expect(await flushed).toMatchObject({ notes: 'Nuntă' });
  expect((await open()).state()).toMatchObject({ status: 'saved', value: { notes: 'Nuntă' } });
  expect((await open({ ...ION, workerId: 'ana' })).state().value).toMatchObject({ notes: '' });
});

test('an id names one content, and a frozen draft changes no more', async () => {
  const { editor, state, id } = await open();
  const first = id();
  editor.update({ showNotes: true });
  // Unfolding the notes does not alter the request, so the id stays. The changed dates below bring
  // a new one, and submitting under the first id fails.
  expect(id()).toBe(first);
  editor.update({ startDate: PERIOD.endDate, endDate: PERIOD.startDate });
  await expect(editor.prepareSubmission(first)).rejects.toThrow('leave_draft_changed_before_submit');
  await expect(editor.prepareSubmission(id())).rejects.toThrow('leave_draft_invalid_period');

  editor.update(PERIOD);
  const frozen = await editor.prepareSubmission(id());
  editor.update({ type: 'CM' });
  expect([state().value, await leaveDraftService.load(ION)]).toEqual([frozen, frozen]);
});

// Each text fails another check: the length, the JSON, the period that a submitting draft needs.
// Neither an update nor a retry may write over it.
test.each([
  ['too long', JSON.stringify({ ...emptyLeaveDraft(), more: 'x'.repeat(40_000) })],
  ['cut off', '{"version":1,'],
  ['frozen without a last day', JSON.stringify({ ...emptyLeaveDraft(), startDate: '2027-03-01', phase: 'submitting' })],
])('a draft that is %s is kept until the worker discards it', async (_, text) => {
  await keyValue.setItem(KEY, text);
  const { editor, state } = await open();
  editor.update(PERIOD);
  await editor.retry();
  expect([state(), await keyValue.getItem(KEY)]).toEqual([{ value: null, status: 'error', error: 'read' }, text]);
  await editor.discard();
  // The id is left out because each empty draft draws its own.
  const { operationId: _id, ...empty } = await leaveDraftService.load(ION);
  expect(state()).toMatchObject({ value: empty, status: 'saved', error: null });
});

test('what could not be written stays in the form, and is written at the next try', async () => {
  const { editor, state } = await open();
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
  editor.update(PERIOD);
  // Discarding has to write too. When that fails, the form keeps its dates instead of looking
  // empty while the old draft is still stored.
  await expect(editor.discard()).rejects.toThrow();
  expect(state()).toMatchObject({ value: PERIOD, status: 'error', error: 'write' });
  phone.storage.setFaults([]);
  await editor.retry();
  expect(await leaveDraftService.load(ION)).toMatchObject(PERIOD);
});
