/*
 * Checks the drafts of the request and use forms against the phone's simulated storage: how stored
 * text is read, how a form is frozen for sending, how it is emptied afterwards, and what becomes
 * of writes that fail. Stored values are planted directly under the two storage keys and read back
 * through a service. The later tests work through an editor, which is loaded before any text is
 * typed. The tests share one owner, so both keys are cleared before each of them.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { officeTime } from '@/utils/time';
import { MaterialDraftEditor } from './draftEditor';
import { emptyMaterialRequestDraft, materialRequestDraftInput, materialRequestDraftService } from './requestDraft';
import { emptyMaterialUseDraft, materialUseDraftInput, materialUseDraftService } from './usageDraft';

const ION = { companyId: 'c1', workerId: 'ion' };
/**
 * Written out rather than taken from keyOf, so that a changed prefix or a changed order of company
 * and worker breaks a test. Forms already stored on phones would no longer be found under a new
 * key.
 */
const REQUESTS = '@material_request_draft_v2:c1:ion';
const USES = '@material_use_draft_v1:c1:ion';
/** 23:30 in Romania, on 9 March. */
const LATE = officeTime.told(Date.UTC(2025, 2, 9, 21, 30));
const DAY = 86_400_000;
/**
 * Has no day key. That is enough for a request, whose service has isOfDay false, but it counts as
 * damage in a use draft further down.
 */
const submission = { operationId: 'field:1', occurredAt: LATE };
/**
 * The spaces and the decimal comma are deliberate: a request must send "Ciment" and 2.5, a use
 * declaration 2500 thousandths.
 */
const cement = { materialName: ' Ciment ', quantity: '2,5', unit: 'sac' };
const byEarlierVersion = { ...cement, projectId: 'p', taskId: 'zid', correctsId: 'field:refused' };
const place = { projectId: 'p', taskId: null };

const readStored = async <Draft>(
  service: { load(owner: typeof ION): Promise<Draft> },
  key: string,
  value: unknown,
): Promise<Draft> => {
  // A string is stored as it stands, so that text which is no JSON can be planted too; other
  // values are serialized first.
  await keyValue.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
  return service.load(ION);
};

async function openForm() {
  // Two calls give two independent editors over the same stored form, which the test with two
  // screens relies on.
  const editor = new MaterialDraftEditor(materialRequestDraftService, ION);
  await editor.load();
  return editor;
}

beforeEach(() => Promise.all([REQUESTS, USES].map((key) => keyValue.removeItem(key))));

test('a stored form is read with what it lacks filled in', async () => {
  // The number 2.5 comes back as the text "2.5", the unknown key is dropped, and the other fields
  // take their defaults.
  expect(await readStored(materialRequestDraftService, REQUESTS, { quantity: 2.5, of: 'an older version' })).toEqual({
    ...emptyMaterialRequestDraft(),
    quantity: '2.5',
  });
  expect(emptyMaterialUseDraft()).toMatchObject({ unit: 'buc', submission: null });
});

// The first four rows break a single field; 2001 characters is one more than the notes may have.
// Most of the others carry a submission, and a form marked as sent must also be complete: one has
// no site, and the name "C" is shorter than two characters. The same short name without a
// submission is readable, as a later test shows.
test.each([
  { notes: 'x'.repeat(2001) },
  { unit: '  ' },
  { urgency: 'soon' },
  { materialName: null },
  { ...cement, ...place, submission: { ...submission, operationId: 'issue:1' } },
  { ...cement, submission },
  { ...cement, ...place, materialName: 'C', submission },
  { ...cement, ...place, quantity: '1000000,001', submission },
  'x'.repeat(32_769),
])('damage %# makes a request unreadable, and it is never written over', async (damage) => {
  await expect(readStored(materialRequestDraftService, REQUESTS, damage)).rejects.toThrow();
  // The raw text is compared before and after, because a refused save must leave even unreadable
  // content where it is.
  const before = await keyValue.getItem(REQUESTS);
  await expect(materialRequestDraftService.save(ION, emptyMaterialRequestDraft())).rejects.toThrow();
  expect(await keyValue.getItem(REQUESTS)).toBe(before);
});

test('what was begun before midnight keeps its day, and what earlier versions have stored stays as it was', async () => {
  const used = { ...emptyMaterialUseDraft(), ...cement, materialId: 'm', ...place };
  // 21:30 UTC is 23:30 in Romania on that date, so the day key is still 9 March.
  const frozen = { ...submission, occurredOnDayKey: '2025-03-09' };
  const input = {
    actionType: 'material_consumption',
    occurredAt: LATE,
    subject: { subjectType: 'site', subjectId: 'p', projectId: 'p' },
    payload: { materialId: 'm', quantityMilli: 2500, occurredOnDayKey: '2025-03-09' },
  };
  expect(materialUseDraftInput(ION, { ...used, submission: frozen })).toMatchObject(input);
  // Three ways to spoil a frozen use: no catalogue material, no day key, and a time one day later,
  // which falls on 10 March while the key still says 9 March.
  for (const damage of [
    { materialId: null },
    { submission },
    { submission: { ...frozen, occurredAt: officeTime.told(LATE + DAY) } },
  ]) {
    expect(() => materialUseDraftInput(ION, { ...used, submission: frozen, ...damage })).toThrow('unreadable');
  }

  // Takes the place and the corrected id out of the form, so that the second old layout can hold
  // them under "meant" alone.
  const { projectId, taskId, correctsId: corrects, ...form } = { ...byEarlierVersion, materialId: 'm' };
  const meant = { at: LATE, projectId, taskId, corrects };
  // Two older layouts of one declaration. The first keeps the place and correctsId beside the text
  // and the time in the submission; the second keeps time, place and correction in "meant", and
  // its submission holds just the id. Both must produce the same input.
  const earlier = [
    { ...byEarlierVersion, materialId: 'm', submission: frozen },
    { ...form, meant, submission: { operationId: submission.operationId } },
  ];
  for (const old of earlier) {
    expect(materialUseDraftInput(ION, await readStored(materialUseDraftService, USES, old))).toMatchObject({
      ...{ ...input, operationId: submission.operationId, corrects },
      payload: { ...input.payload, taskId },
    });
  }
  // What was only looked at, or emptied, is about nothing.
  const looked = { ...byEarlierVersion, materialName: '', quantity: '' };
  // With name and quantity empty, the leftover site, task, correction and unit "sac" are dropped
  // as well, and the unit is "buc" again.
  expect(await readStored(materialUseDraftService, USES, looked)).toEqual(emptyMaterialUseDraft());
});

test('a frozen request changes no more, and is emptied only under its own id', async () => {
  const form = await openForm();
  form.update({ ...cement, notes: ' ' });
  const frozen = await form.prepare('p');
  form.update({ quantity: '7' });
  // toBe asks for the very same object: neither the new quantity nor the other site "q" may reach
  // a form that is already frozen.
  expect(await form.prepare('q')).toBe(frozen);
  // Comparing text also fixes the order of the keys and shows that blank notes and the missing
  // task and material leave no key behind.
  expect(JSON.stringify(materialRequestDraftInput(ION, frozen).payload)).toBe(
    '{"materialName":"Ciment","quantity":2.5,"unit":"sac","urgency":"normal"}',
  );

  await expect(materialRequestDraftService.save(ION, { ...frozen, notes: 'x' })).rejects.toThrow('draft_pending');
  // An id that is not the form's own must leave the frozen form in place.
  await form.clearAfterQueue('field:other');
  expect(form.store.getState().value).toEqual(frozen);
  // Keeping runs alongside the emptying and must not write the frozen form back after it.
  await Promise.all([form.clearAfterQueue(frozen.submission!.operationId), form.keep()]);
  expect(await materialRequestDraftService.load(ION)).toEqual(emptyMaterialRequestDraft());
});

test('a form that is too short to be sent can still be mended', async () => {
  const form = await openForm();
  form.update({ materialName: 'C' });
  // The failed attempt must not leave a submission behind, or the correction below would be
  // ignored as a change to a frozen form.
  await expect(form.prepare('p')).rejects.toThrow('material_draft_unreadable');
  form.update({ materialName: 'Ciment' });
  expect(form.store.getState().value).toMatchObject({ materialName: 'Ciment', submission: null });
});

test('text that could not be written is written when the application leaves the front', async () => {
  const form = await openForm();
  // One write fails, yet flush resolves with the text, so a single failure does not reach the
  // caller.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'draft', times: 1, effect: 'fail' }]);
  form.update({ materialName: 'Var' });
  await expect(form.flush()).resolves.toMatchObject({ materialName: 'Var' });
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'draft', times: 1, effect: 'fail' }]);
  // This time nothing is flushed: the editor keeps the text and reports the write error until
  // keep() stores it.
  form.update({ materialName: 'Var hidratat' });
  await materialRequestDraftService.load(ION);
  expect(form.store.getState()).toMatchObject({ value: { materialName: 'Var hidratat' }, error: 'write' });
  await form.keep();
  expect((await materialRequestDraftService.load(ION)).materialName).toBe('Var hidratat');
});

test('a second screen with the old text does not bring a sent request back', async () => {
  // Both editors are loaded while the form is still empty, so the upper one has to catch up with
  // what the lower one wrote.
  const [below, above] = [await openForm(), await openForm()];
  below.update(cement);
  await below.flush();
  above.catchUp();
  await above.retry();
  await above.clearAfterQueue((await above.prepare('p')).submission!.operationId);
  // The lower editor still has the old text when it is asked to keep its form; storage must stay
  // empty all the same.
  await below.keep();
  expect(await materialRequestDraftService.load(ION)).toEqual(emptyMaterialRequestDraft());
});

test('each worker has a form of his own', async () => {
  expect(materialRequestDraftService.keyOf(ION)).toBe(REQUESTS);
  // The colon separates the parts of a key. With "a:b" as worker, company "c1" would share its key
  // with worker "b" of a company "c1:a".
  expect(() => materialRequestDraftService.keyOf({ ...ION, workerId: 'a:b' })).toThrow('material_draft_owner_required');
});
