/*
 * Takes a journal draft through its whole life on a simulated phone: typed, stored, reopened,
 * prepared for the queue and cleared. Storage faults come from the simulator, and the clock is a
 * spy on `officeTime.now`, so a test passes midnight by changing what it returns. A restart is
 * played by building a second editor over the same stored key. The cases below the editor tests go
 * straight to the checks and conversions of the draft service.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { officeTime } from '@/utils/time';
import { JournalDraftEditor } from './journalDraftEditor';
import {
  emptyJournalDraft,
  hasJournalDraftEdits,
  journalDraftCreateInput,
  journalDraftService,
  journalDraftStorageKey,
} from './journalDraftService';

const ION = { companyId: 'firma', workerId: 'ion' };
const KEY = journalDraftStorageKey(ION);
/**
 * Midnight in Romania: in June the clock there is three hours ahead of UTC, so 21:00 on Sunday the
 * 14th is 00:00 on Monday the 15th. `Date.UTC` counts months from zero, hence 5 for June.
 */
const MONDAY = officeTime.told(Date.UTC(2026, 5, 14, 21));
const TUESDAY = MONDAY + 86_400_000;
const BLOC = { projectId: 'bloc', taskId: null };
const now = jest.spyOn(officeTime, 'now');
const FULL = [{ store: 'keyValue', operation: 'write', effect: 'full' }] as const;

/**
 * `state` is the store's getter and not a snapshot, so each call of it reads the draft as it is at
 * that moment.
 */
async function open(owner: { companyId: string; workerId: string | null } = ION) {
  const editor = new JournalDraftEditor(owner);
  await editor.load();
  return { editor, state: editor.store.getState };
}

// The clock goes back to Monday 10:00 (36,000,000 ms after midnight), since a mocked value would
// otherwise last into the next test. Faults are lifted before the key is removed, so that the
// removal runs on a storage without them.
beforeEach(async () => {
  now.mockReturnValue(officeTime.told(MONDAY + 36_000_000));
  phone.storage.setFaults([]);
  await keyValue.removeItem(KEY);
});

test('what was typed is back after a restart, with its day and location, for its worker alone', async () => {
  const { editor } = await open();
  // Opening a form writes nothing by itself.
  expect(await keyValue.getItem(KEY)).toBeNull();
  editor.update({ workDescription: 'Turnat' }, BLOC);
  const flushed = editor.flush();
  // Typed while the flush is still under way; the flush has to answer with these words too.
  editor.update({ workDescription: 'Turnat placa' });
  expect(await flushed).toMatchObject({ workDescription: 'Turnat placa' });

  now.mockReturnValue(officeTime.told(TUESDAY));
  const next = await open();
  // Another site and another day are offered here, but the entry already has words, so its
  // beginning, date and site stay those of the first edit.
  next.editor.update({ issues: 'Ploaie' }, { projectId: 'școala', taskId: null });
  expect(await next.editor.flush()).toMatchObject({
    ...{ workDescription: 'Turnat placa', issues: 'Ploaie' },
    ...{ begunAt: MONDAY + 36_000_000, date: MONDAY, projectId: 'bloc' },
  });
  expect((await open({ ...ION, workerId: 'ana' })).state().value).toMatchObject({ workDescription: '' });
  // Without a worker the editor gets no owner: it stays at `loading`, and clearing is refused.
  const nobody = await open({ ...ION, workerId: null });
  expect(nobody.state().status).toBe('loading');
  await expect(nobody.editor.clearAfterQueue('x')).rejects.toThrow('journal_draft_not_loaded');
});

test('an entry begun in a form that stood open overnight is of the new day, and one tap makes it another’s', async () => {
  const { editor, state } = await open();
  // Typing a letter and deleting it leaves an empty entry, which does not hold on to Monday. The
  // words typed on Tuesday begin it anew; those added on Wednesday do not move it.
  for (const workDescription of ['T', '']) editor.update({ workDescription }, BLOC);
  now.mockReturnValue(officeTime.told(TUESDAY));
  editor.update({ workDescription: 'Turnat' }, BLOC);
  now.mockReturnValue(officeTime.told(TUESDAY + 86_400_000));
  editor.update({ workDescription: 'Turnat placa' });
  expect(editor.meantOf(state().value!)).toEqual({ at: TUESDAY, ...BLOC });
  editor.makeTodays(BLOC);
  expect(editor.meantOf(state().value!)).toEqual({ at: TUESDAY + 86_400_000, ...BLOC });
  // Finishes what may still be waiting to be written, so that it does not reach the storage during
  // the next test.
  await editor.flush();
});

test.each<[string, object, boolean]>([
  ['nothing', {}, false],
  ['the site for which it was opened', { initialProjectId: 'bloc', projectId: 'bloc' }, false],
  ['another site', { initialProjectId: 'bloc', projectId: 'școala' }, true],
  ['a weather', { weather: 'rainy' }, true],
  ['a space', { notes: ' ' }, true],
  ['what the office has refused, emptied', { weather: 'rainy', projectId: 'bloc', correctsId: 'refused' }, false],
])('of a draft with %s something is kept: %j, %s', (_, entered, isKept) => {
  // A rainy day at another site would count as tapped, but `correctsId` in the last case cancels
  // that once the texts are empty. In the case of the space, the texts are compared untrimmed.
  expect(hasJournalDraftEdits({ ...emptyJournalDraft(), ...entered })).toBe(isKept);
});

test('an entry that was begun before the phone knew a site is about the one that its worker sees next', async () => {
  const { editor } = await open();
  // The day is fixed by this first edit although no site is known. Tuesday's edit fills in the
  // site alone, and the third can no longer replace it.
  editor.update({ workDescription: 'T' }, { projectId: null, taskId: null });
  now.mockReturnValue(officeTime.told(TUESDAY));
  editor.update({ workDescription: 'Turnat' }, BLOC);
  editor.update({ workDescription: 'Turnat placa' }, { projectId: 'școala', taskId: null });
  expect(await editor.flush()).toMatchObject({ date: MONDAY, projectId: 'bloc' });
});

test('an entry that an earlier version has made ready goes out for its own day', async () => {
  // The moment of sending is a day later than `date`. The draft has no `begunAt` and is saved past
  // the editor; its own date must go out, not one derived from `occurredAt`.
  const submission = { operationId: 'field_daily_log:1', occurredAt: officeTime.told(TUESDAY) };
  const ready = { ...emptyJournalDraft(), date: MONDAY, projectId: 'bloc', workDescription: 'Zid', submission };
  await journalDraftService.save(ION, ready);
  expect(journalDraftCreateInput(ION, await journalDraftService.load(ION))).toMatchObject({ date: MONDAY, submission });
});

test('a prepared entry keeps its identity and its words until it is cleared', async () => {
  const { editor, state } = await open();
  await expect(editor.prepare('bloc')).rejects.toThrow('journal_draft_incomplete');
  editor.update({ workDescription: ' Zid ', temperature: '12,5' });
  const prepared = await editor.prepare('bloc');
  // A prepared draft takes no more edits. Nor does a new editor that asks for another site change
  // it: the same operation id must come back, or a repeated sending would pass for a second entry.
  editor.update({ workDescription: 'Altceva' });
  const again = await (await open()).editor.prepare('școala');
  expect(again).toEqual(prepared);
  expect(journalDraftCreateInput(ION, again)).toEqual({
    ...{ projectId: 'bloc', date: MONDAY, weather: 'sunny', workDescription: ' Zid ', temperature: 12.5 },
    submission: { ...prepared.submission, occurredAt: MONDAY + 36_000_000, expectedOwner: ION },
  });

  // Clearing names the revision that was queued, so a late answer about another draft leaves this
  // one in place.
  await editor.clearAfterQueue('another revision');
  expect([state().value, await journalDraftService.load(ION)]).toEqual([prepared, prepared]);
  const clearing = editor.clearAfterQueue(prepared.revision);
  // As when the application goes to the background at this moment.
  await Promise.all([clearing, editor.flush()]);
  // The revision is left open because `emptyJournalDraft` draws a random one at each call.
  expect(await journalDraftService.load(ION)).toEqual({ ...state().value, revision: expect.any(String) });
  expect(state().value).toMatchObject({ workDescription: '', submission: null });
});

const frozen = { date: MONDAY, projectId: 'bloc', workDescription: 'Zid' };
const submission = { operationId: 'field_daily_log:1', occurredAt: MONDAY };
// The extra key of the first text is not looked at by the draft check, so its length alone must
// make it unreadable. The last two are well-formed but break a rule for prepared drafts: words
// that are more than blanks, and an id without a space.
test.each<[string, string]>([
  ['too long', JSON.stringify({ ...emptyJournalDraft(), more: 'x'.repeat(32_768) })],
  ['cut off', '{"version":1,'],
  ['of an unknown weather', JSON.stringify({ ...emptyJournalDraft(), weather: 'snow' })],
  [
    'frozen without words',
    JSON.stringify({
      ...emptyJournalDraft(),
      ...{ ...frozen, workDescription: ' ', submission },
    }),
  ],
  [
    'frozen under another kind of id',
    JSON.stringify({
      ...emptyJournalDraft(),
      ...{ ...frozen, submission: { ...submission, operationId: 'field_daily_log:1 2' } },
    }),
  ],
])('a draft that is %s is kept until the worker discards it', async (_, text) => {
  await keyValue.setItem(KEY, text);
  const { editor, state } = await open();
  // Neither typing nor a retry may write over the text that could not be read; only `discard`
  // gives it up.
  editor.update({ workDescription: 'Nou' });
  await editor.retry();
  expect([state(), await keyValue.getItem(KEY)]).toEqual([{ value: null, status: 'error', error: 'read' }, text]);
  await editor.discard();
  const value = { ...(await journalDraftService.load(ION)), revision: expect.any(String) };
  expect(state()).toEqual({ value, status: 'saved', error: null });
});

test('what could not be written stays in the form, and is written at the next try', async () => {
  const { editor, state } = await open();
  phone.storage.setFaults([...FULL]);
  editor.update({ issues: 'Plouă' });
  // A discard that the full storage refuses must not empty the form either.
  await expect(editor.discard()).rejects.toThrow();
  expect(state()).toMatchObject({ value: { issues: 'Plouă' }, status: 'error', error: 'write' });
  phone.storage.setFaults([]);
  await editor.retry();
  expect(await journalDraftService.load(ION)).toMatchObject({ issues: 'Plouă' });
});

// The limit of 80 degrees is included. Only the first comma becomes a point, so `1,2,3` turns into
// `1.2,3` and fails; `0x10` would be 16 to `Number` but is not written as a decimal.
test.each([
  ['-80', -80],
  ['  ', undefined],
  ['80,1', 'journal_draft_temperature_invalid'],
  ['1,2,3', 'journal_draft_temperature_invalid'],
  ['0x10', 'journal_draft_temperature_invalid'],
])('the temperature "%s" becomes %s', (temperature, outcome) => {
  const input = () => journalDraftCreateInput(ION, { ...emptyJournalDraft(), ...frozen, temperature, submission });
  if (typeof outcome === 'string') expect(input).toThrow(outcome);
  else expect(input().temperature).toBe(outcome);
});
