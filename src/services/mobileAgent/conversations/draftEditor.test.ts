/*
 * Checks the draft editor together with its store on the simulated phone's key-value storage. A
 * fresh editor on the same scope stands for a restart of the app, so what it loads is what was
 * really stored. The steps follow the order of a real send: load, edit, prepare the submission,
 * then clear it by its revision.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { officeTime } from '@/utils/time';
import { ConversationDraftEditor } from './draftEditor';
import { conversationDraftStorageKey, emptyConversationDraft, threadConversationKey } from './draftStore';

const SCOPE = { companyId: 'c1', workerId: 'w1', conversationKey: threadConversationKey('office:primary') };
/**
 * The stored key in full: the conversation key `["thread","office:primary"]` is percent-encoded,
 * so its own colon cannot be taken for a separator.
 */
const KEY = '@conversation_draft_v1:c1:w1:%5B%22thread%22%2C%22office%3Aprimary%22%5D';
const SITE = { subjectType: 'site', subjectId: 's' } as const;

const submission = (clientMessageId: string, threadId = 'office:primary') => ({
  ...{ clientMessageId, threadId },
  ...{ replyToMessageId: null, occurredAt: officeTime.told(5), subject: null },
});

async function opened(scope = SCOPE) {
  const editor = new ConversationDraftEditor(scope);
  await editor.load();
  return editor;
}

/**
 * The editor must be loaded, as the revision is read from its current value.
 */
const submit = async (editor: ConversationDraftEditor, id: string) =>
  editor.prepareSubmission(editor.value!.revision, submission(id));

beforeEach(async () => {
  phone.storage.setFaults([]);
  await keyValue.removeItem(KEY);
});

test('a draft with its link comes back to its worker alone', async () => {
  const editor = await opened();
  // Opening a conversation alone must not write an empty draft.
  expect(await keyValue.getItem(KEY)).toBeNull();
  await editor.setContext(SITE);
  for (const text of ['S', 'Sa', 'Sal']) editor.update(text);
  expect((await opened()).value).toMatchObject({ text: 'Sal', context: SITE });
  expect((await opened({ ...SCOPE, workerId: 'w2' })).value?.text).toBe('');
});

test('sending again after a restart is the same message, until its text changes', async () => {
  const killed = await opened();
  killed.update('Salut');
  await submit(killed, 'first');
  const editor = await opened();
  // The draft already holds the submission 'first', so the id offered now is ignored.
  expect((await submit(editor, 'second')).submission.clientMessageId).toBe('first');
  await expect(editor.setContext(SITE)).rejects.toThrow('conversation_draft_context_locked');
  // An edit starts a new draft without a submission, which is why the next id, 'third', is
  // accepted.
  editor.update('Salut!');
  const { revision, submission } = await submit(editor, 'third');
  expect(submission.clientMessageId).toBe('third');
  await editor.clearAfterQueue(revision);
  expect((await opened()).value).toMatchObject({ text: '', submission: null });
});

test.each([
  ['stored', [], 'saved'],
  ['not stored', [{ store: 'keyValue', operation: 'write', effect: 'full' } as const], 'error'],
])('what is typed during a send and %s stays in the editor', async (_, faults, status) => {
  const editor = await opened();
  editor.update('Unu');
  const { revision } = await submit(editor, 'id');
  phone.storage.setFaults(faults);
  // This edit gives the draft a new revision. Clearing by the old one must therefore leave 'Doi'
  // alone, whether or not it could be written.
  editor.update('Doi');
  await editor.clearAfterQueue(revision).catch(() => undefined);
  expect(editor.store.getState()).toMatchObject({ value: { text: 'Doi' }, status });
  phone.storage.setFaults([]);
  await editor.retry();
  expect((await opened()).value?.text).toBe('Doi');
});

test.each([
  ['no JSON', '{'],
  ['too long', JSON.stringify({ ...emptyConversationDraft(), more: 'x'.repeat(40_000) })],
  ['of another thread', JSON.stringify({ ...emptyConversationDraft(), text: 'a', submission: submission('id', 't') })],
])('a stored draft that is %s is overwritten only by discarding it', async (_, stored) => {
  await keyValue.setItem(KEY, stored);
  const editor = await opened();
  editor.update('Nou');
  // Neither typing nor a retry may replace what could not be read; the stored text is still the
  // same afterwards.
  await editor.retry();
  expect([editor.store.getState().error, await keyValue.getItem(KEY)]).toEqual(['read', stored]);
  await editor.discard();
  expect((await opened()).store.getState()).toMatchObject({ value: { text: '' }, status: 'saved' });
});

// In turn: the thread id is missing, the subject type is not accepted, the place for the project
// is missing, and the text is not JSON.
test.each(['["thread"]', '["subject","incident","i",null]', '["subject","task","t"]', 'office'])(
  '%s names no conversation',
  (conversationKey) => {
    expect(() => conversationDraftStorageKey({ ...SCOPE, conversationKey })).toThrow(
      'conversation_draft_scope_required',
    );
  },
);
