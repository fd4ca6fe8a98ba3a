/*
 * Pins down the conversation rules with tables of cases: where a draft and its media belong, how a
 * message's sending is worded, and when it can be retried. Two more tests cover translated
 * previews and the age at which a position stops counting for a proof photo.
 */
import { previewOf } from '@/components/conversations/wording';
import { changeLanguage } from '@/i18n';
import type { ConversationThreadView } from '@/services/mobileAgent/bridge';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';
import { evidenceForPhoto } from '@/services/mobileAgent/conversations/proofEvidence';
import { canBeRetried, conversationKeyOf, mediaDestinationOf, readAddress, syncLabel } from './conversationRules';

const TASK = { subjectType: 'task', subjectId: 'a' } as const;
const OFFICE_KEY = '["thread","office:primary"]';

// In the third row a linked task moves the media to 'local:task:a' although a compose thread
// exists, while the draft keeps the office key. The fifth gives projectId as an array and still
// gets "p" in its key. In the sixth 'incident' is not taken as a subject, so the thread names the
// draft.
test.each([
  [{ view: 'office', ...TASK }, { composeThreadId: 'c' }, null, OFFICE_KEY, { threadId: 'c' }],
  [{ view: 'office' }, {}, null, OFFICE_KEY, { threadId: 'office:primary' }],
  [{ view: 'office' }, { composeThreadId: 'c' }, TASK, OFFICE_KEY, { threadId: 'local:task:a', subject: TASK }],
  [
    TASK,
    { threadId: 'local:task:a' },
    null,
    '["subject","task","a",null]',
    { threadId: 'local:task:a', subject: TASK },
  ],
  [{ ...TASK, projectId: ['p'] }, { threadId: 't' }, null, '["subject","task","a","p"]', { threadId: 't' }],
  [{ subjectType: 'incident', subjectId: 'a' }, { threadId: 't' }, null, '["thread","t"]', { threadId: 't' }],
  [{ messageId: 'm' }, { threadId: null }, null, null, null],
])('opened with %j, on %j and linked to %j: its draft and its media', (params, held, context, key, destination) => {
  const [address, view] = [readAddress(params), held as ConversationThreadView];
  expect([conversationKeyOf(address, view), mediaDestinationOf(address, view, context)]).toEqual([key, destination]);
});

test.each<[Partial<ConversationMessage>, string | null, boolean]>([
  [{ syncState: 'retry_waiting' }, 'Se retrimite automat', false],
  [{ syncState: 'unconfirmed' }, 'Trimitere neconfirmată', false],
  [{ syncState: 'dead_letter', failureDisposition: 'transient_exhausted' }, 'Nu s-a trimis', true],
  [{ syncState: 'dead_letter', failureDisposition: 'review_required' }, 'Nu se poate trimite', false],
  [{ syncState: 'received', direction: 'to_worker' }, null, false],
])('%j reads %j', (fields, label, isRetried) => {
  // The row's fields are spread last, so the incoming message in the final row can override the
  // default direction.
  const message = { direction: 'from_worker', clientMessageId: 'c', ...fields } as ConversationMessage;
  expect([syncLabel(message), canBeRetried(message)]).toEqual([label, isRetried]);
});

test('in English a message whose words the phone has forgotten says so, and what a person wrote stands as it is', async () => {
  await changeLanguage('en');
  const shown = ['[șters conform politicii de retenție]', 'Gata'].map((body) =>
    previewOf({ mediaKind: 'text', body } as ConversationMessage),
  );
  // The language is shared by the whole module, so Romanian is restored before the assertion,
  // whose failure would otherwise leave English to later tests.
  await changeLanguage('ro');
  expect(shown).toEqual(['[deleted under the retention policy]', 'Gata']);
});

test('a position of another moment does not vouch for a proof photo', () => {
  const evidence = { capturedAt: 1000, locationState: 'mocked', mockState: 'mocked', accuracyM: 5 } as const;
  // The limit is inclusive: 121000 − 1000 is 120000 ms and the evidence comes back as the same
  // object. One millisecond more and it is a copy with the photo's time and no accuracy, in which
  // a mocked position still reads as mocked.
  expect(evidenceForPhoto(evidence, 121_000)).toBe(evidence);
  expect(evidenceForPhoto(evidence, 121_001)).toEqual({ ...evidence, capturedAt: 121_001, accuracyM: undefined });
  expect(evidenceForPhoto({ ...evidence, mockState: 'unknown' }, 121_001).locationState).toBe('stale');
});
