/*
 * Drives the issue draft through its editor and its service on top of the key-value store, from
 * the storage key to the report that is handed in. The tests share one scope and its key, and that
 * key is removed before each test so that none starts with the draft of another. Opening a second
 * editor on the same scope stands for a restart of the app, since it has to load what the first
 * one stored.
 */
import { keyValue } from '#platform/keyValue';
import { officeTime } from '@/utils/time';
import { emptyFieldIssueDraft, type FieldIssueDraftScope, fieldIssueDraftSubmissionInput, requireDraft } from './draft';
import { DraftEditor } from './draftEditor';
import { fieldIssueDraftService, fieldIssueDraftStorageKey } from './fieldIssueDraftService';

const scope: FieldIssueDraftScope = { companyId: 'c1', workerId: 'w1', entryProjectId: null, entryCategory: 'other' };
/**
 * The last part is the JSON text [null,"other"] percent-encoded: %5B and %5D are the brackets, %2C
 * the comma, %22 the quotes.
 */
const KEY = '@field_issue_draft_v1:c1:w1:%5Bnull%2C%22other%22%5D';
const submission = { operationId: 'field_issue:1', occurredAt: officeTime.told(5), evidence: null };
const stored = () => fieldIssueDraftService.load(scope);

async function openEditor(): Promise<DraftEditor> {
  const editor = new DraftEditor(scope);
  await editor.load();
  return editor;
}

// Clears this one key only; a test that stores under another scope has to clean up after itself.
beforeEach(() => keyValue.removeItem(KEY));
afterEach(() => jest.restoreAllMocks());

test('each worker and each way in has a draft of its own', () => {
  expect(fieldIssueDraftStorageKey(scope)).toBe(KEY);
  // The colon in "w:2" becomes %3A, so an id cannot pass for two parts of the key.
  expect(fieldIssueDraftStorageKey({ ...scope, workerId: 'w:2', entryProjectId: 'p7', entryCategory: 'safety' })).toBe(
    '@field_issue_draft_v1:c1:w%3A2:%5B%22p7%22%2C%22safety%22%5D',
  );
  expect(() => fieldIssueDraftStorageKey({ ...scope, workerId: ' ' })).toThrow('field_issue_draft_scope_required');
});

/**
 * Sound evidence, from which the damaged rows below each change one field.
 */
const place = { capturedAt: 1, locationState: 'exact', mockState: 'unknown', latitude: 44, longitude: 26 };
const withEvidence = (evidence: unknown) => ({ submission: { ...submission, evidence } });

// Each row breaks one rule of a draft that is otherwise sound. 161 characters are one over the
// title's limit, and " ab " has only two once trimmed. The short title and the missing project are
// refused only because the sound draft carries a submission; an unprepared draft may have both.
// Evidence must be null when there is none, so undefined fails too.
test.each([
  { title: 'x'.repeat(161) },
  { title: ' ab ' },
  { description: 7 },
  { projectId: null },
  { relatedTaskId: ' ' },
  { submission: { ...submission, occurredAt: 0 } },
  { severity: 'huge' },
  { submission: { ...submission, operationId: 'field_issue:a.b' } },
  withEvidence(undefined),
  withEvidence({ ...place, latitude: 90.5 }),
  withEvidence({ ...place, longitude: null }),
  withEvidence({ ...place, locationState: 'unavailable' }),
  withEvidence({ ...place, locationState: 'mocked' }),
])('damage %# makes a draft unreadable', (damage) => {
  // The description has exactly 4000 characters, which shows that the limit itself is still
  // allowed.
  const sound = {
    ...emptyFieldIssueDraft(scope),
    ...{ projectId: 'p', title: 'Gol' },
    description: 'x'.repeat(4000),
    ...withEvidence(place),
  };
  // Checking hands back the very same object, not a copy.
  expect(requireDraft(sound)).toBe(sound);
  expect(() => requireDraft({ ...sound, ...damage })).toThrow('field_issue_draft_unreadable');
});

test('a damaged draft stays until the worker discards it', async () => {
  await keyValue.setItem(KEY, '{');
  const editor = await openEditor();
  editor.update({ title: 'Nou' });
  await editor.retry();
  // Neither the edit nor the retry may write over text that could not be read: the lone brace is
  // still in the store.
  expect([editor.store.getState().error, await keyValue.getItem(KEY)]).toEqual(['read', '{']);
  await editor.discard();
  // An empty draft gets a random revision each time it is made, so only its type can be compared.
  const value = { ...(await stored()), revision: expect.any(String) };
  expect(editor.store.getState()).toEqual({ value, status: 'saved', error: null });
});

test('a refused problem that was opened and emptied is corrected by nothing that is written later', async () => {
  const meant = { at: officeTime.told(5), projectId: 'p1', taskId: 't', corrects: 'field:refused' };
  await fieldIssueDraftService.refill(scope, { title: 'Gol', severity: 'high' }, meant);
  const editor = await openEditor();
  editor.update({ title: '' });
  editor.update({ title: 'Gol, la scara B' });
  // The title was empty for a moment but was filled again before the flush, so the draft still
  // corrects the refused report.
  expect(editor.meantOf(await editor.flush())).toEqual(meant);
  editor.update({ title: '' });
  // This time the emptied draft is itself flushed, and that ends its tie to the refused report.
  await editor.flush();

  const later = await openEditor();
  // The severity is back at the default "medium"; the "high" of the refill went with the emptied
  // draft.
  expect(later.value).toMatchObject({ title: '', severity: 'medium' });
  later.update({ title: 'Schelă' }, { projectId: 'p2', taskId: null });
  expect(later.meantOf(await stored())).toEqual({ at: expect.any(Number), projectId: 'p2', taskId: null });
  await fieldIssueDraftService.refill(scope, { title: 'Gol' }, meant);
  // A refill does not replace a draft that already says something.
  expect((await stored()).title).toBe('Schelă');
});

test('a write that failed keeps the text for the next', async () => {
  const editor = await openEditor();
  // Rejects every write until mockRestore, so the retry below can succeed only after the store
  // works again.
  const write = jest.spyOn(keyValue, 'setItem').mockRejectedValue(new Error('full'));
  editor.update({ title: 'Gol' });
  await expect(editor.flush()).rejects.toThrow('full');
  expect(editor.store.getState()).toMatchObject({ value: { title: 'Gol' }, error: 'write' });
  write.mockRestore();
  await editor.retry();
  expect((await stored()).title).toBe('Gol');
});

test('a prepared report is the same after a restart, and does not come back once it is cleared', async () => {
  const first = await openEditor();
  // The blanks matter: the payload below has the title trimmed and no location at all.
  first.update({ title: ' Gol ', description: 'Fără plasă', location: ' ' }, { projectId: 'p', taskId: null });
  const { revision } = await first.flush();
  // The draft belongs to project "p", so handing it in for "q" is refused; the next line does the
  // same with an outdated revision.
  await expect(first.prepareSubmission(revision, 'q', submission)).rejects.toThrow('changed_before_submit');
  await expect(first.prepareSubmission('older', 'p', submission)).rejects.toThrow('changed_before_submit');
  jest.spyOn(keyValue, 'setItem').mockRejectedValueOnce(new Error('full'));
  await expect(first.prepareSubmission(revision, 'p', submission)).rejects.toThrow('full');
  // The same call with the same revision works after the failed write, so a failure leaves the
  // draft ready for another press.
  const input = fieldIssueDraftSubmissionInput(scope, await first.prepareSubmission(revision, 'p', submission));
  // Compared as text, because an object comparison would not notice a changed order of fields.
  expect(JSON.stringify(input.payload)).toBe(
    '{"title":"Gol","description":"Fără plasă","category":"other","severity":"medium"}',
  );

  const second = await openEditor();
  second.update({ title: 'Altceva' });
  // The draft was prepared before the restart, so neither the new title nor the second operation
  // id gets into the report: the input equals the first one.
  const again = await second.prepareSubmission(revision, 'p', { ...submission, operationId: 'field_issue:2' });
  expect(fieldIssueDraftSubmissionInput(scope, again)).toEqual(input);

  // Clearing and flushing run at once; the flush must not bring the cleared report back.
  await Promise.all([second.clearAfterQueue(revision), second.flush()]);
  expect(await stored()).toMatchObject({ title: '', submission: null });
});
