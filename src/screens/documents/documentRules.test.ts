/*
 * Checks the pure rules of the documents screens: which rows a form shows, which document a link
 * opens, how position evidence is described and which text a failure code gets. The cases lean on
 * order and on near misses, where a small change to a rule or pattern would pick the wrong answer.
 */
import { documentDataRows, evidenceLabel, selectDocumentTarget } from './documentRules';
import {
  confirmationError,
  documentLoadErrorMessage,
  documentPdfErrorMessage,
  documentPdfReaderError,
  pendingListError,
} from './failureWording';

test('the template’s fields come first, and nothing that the form holds is left out', () => {
  // The key constructor and the field id toString also exist on every plain object's prototype. A
  // lookup on a bare object would find functions there instead of a missing label or value.
  const data = { start_date: 3, notes: { a: 1 }, siteManager: false, b: 'text', constructor: null };
  const fields = ['b', 'toString'].map((id) => ({ id, label: `Câmp ${id}` }));
  expect(documentDataRows(data, fields).map((row) => [row.label, row.authoredLabel, row.value])).toEqual([
    ['Câmp b', true, 'text'],
    ['Câmp toString', true, '—'],
    ['start date', true, '3'],
    ['Observații', false, '{\n  "a": 1\n}'],
    ['site Manager', true, 'Nu'],
    ['constructor', true, '—'],
  ]);
});

// A name that is not in the list gives nothing, even with a valid selection beside it. An empty
// name counts as none, and a stale selection falls back to the first document.
test.each([
  [{ signIntentId: 'gone', selectedId: 'a' }, undefined],
  [{ submissionId: 'gone' }, undefined],
  [{ submissionId: 'of b', selectedId: 'a' }, 'b'],
  [{ signIntentId: '', selectedId: 'b' }, 'b'],
  [{ selectedId: 'gone' }, 'a'],
])('%j shows %s', (target, expected) => {
  const intents = ['a', 'b'].map((signIntentId) => ({ signIntentId, submissionId: `of ${signIntentId}` }));
  expect(selectDocumentTarget(intents, target)?.signIntentId).toBe(expected);
});

// Each row changes one property of otherwise good evidence. The accuracy 12.5 is rounded to 13,
// and the last row has no accuracy, so its text goes without that part.
test.each([
  [{ locationState: 'mocked' }, 'Poziție simulată detectată — va necesita verificare'],
  [{ archiveRef: null }, 'Poziția nu este disponibilă; semnarea păstrează sincer această stare'],
  [{ accuracyM: 12.5 }, 'Poziție verificată prin arhiva privată, precizie aproximativă 13 m'],
  [{ mockState: 'unknown' }, 'Punct GPS din arhiva verificată; starea de simulare nu a fost raportată'],
] as const)('evidence with %j', (changes, text) => {
  const archiveRef = { streamId: 's', sequence: 1, ordinal: 1, objectSha256: 'a' };
  const evidence = { capturedAt: 1, locationState: 'exact', mockState: 'not_mocked', archiveRef } as const;
  expect(evidenceLabel({ ...evidence, ...changes })).toBe(text);
});

// In the first row the function name contains Session, and the session pattern comes before the
// network one, so the name must not count as part of the code. The two rows that mention a session
// but expect the general loading text guard the word boundaries in that table.
test.each([
  [
    '[CONVEX A(formsPdf:getWorkerDocumentPdfChunkForSession)] network lost',
    documentPdfReaderError,
    'PDF-ul nu a putut',
  ],
  ['document_confirmation_session_changed', documentPdfReaderError, 'Sesiunea s-a schimbat'],
  ['document_confirmation_session_changed', documentLoadErrorMessage, 'Documentele nu au putut'],
  ['Worker_User_missing', documentLoadErrorMessage, 'Contul tău'],
  ['there_is_no_session_here', documentLoadErrorMessage, 'Documentele nu au putut'],
  ['session_revoked', documentLoadErrorMessage, 'Sesiunea trebuie revalidată'],
  ['document_sign_intent_expired', pendingListError, 'Documentul s-a schimbat'],
  ['session_expired', confirmationError, 'Documentul s-a schimbat'],
  ['document_pdf_offline', confirmationError, 'PDF-ul nu este încă salvat'],
  ['document_pdf_saved_copy_invalid', documentPdfErrorMessage, 'Copia PDF nu poate fi verificată'],
  ['document_export_cancelled', documentPdfErrorMessage, 'PDF-ul nu a fost salvat'],
])('the failure %s is worded', (message, word, start) => {
  expect(word(new Error(message))).toContain(start);
});
