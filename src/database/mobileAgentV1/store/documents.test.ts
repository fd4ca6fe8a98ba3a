/*
 * Exercises the saving, answering and rereading of signature confirmations and of the cached PDF
 * they refer to. The tests run in order against one store each: they save, try what must be
 * refused, then read back to show that the refused calls left the record alone. ME, ME_AGAIN and
 * COLLEAGUE show whose records are shared and whose are separate.
 */
import { COLLEAGUE, ME, ME_AGAIN, openTestStore } from '../testing';
import { documentConfirmationKey } from './documents';

const intent = { signIntentId: 'intent', frozenContentHash: 'hash' };
const content = { kind: 'pdf', sha256: 'bytes' };
const signed = { intent, signatureData: 'strokes' };
/**
 * The changes are spread last, so each variant differs from the matching PDF in just the field it
 * names.
 */
const pdf = (changes = {}) => ({ version: 1, snapshot: { ...intent, content, ...changes }, sealed: {} });

test('one signature at a time waits for the server, and nothing replaces it', async () => {
  const { store } = await openTestStore();
  await store.saveDocumentConfirmation(ME, 'first', signed);
  // ME_AGAIN reaches the record of ME, so this is a repeat with an equal payload and returns
  // without writing.
  await store.saveDocumentConfirmation(ME_AGAIN, 'first', signed);
  await store.saveDocumentConfirmation(COLLEAGUE, 'his', signed);
  // 181 characters is one more than an operation id may have.
  await expect(store.saveDocumentConfirmation(ME, 'x'.repeat(181), signed)).rejects.toThrow(
    'document_operation_invalid',
  );
  await expect(store.saveDocumentConfirmation(ME, 'first', { intent })).rejects.toThrow('confirmation_collision');
  await expect(store.saveDocumentConfirmation(ME, 'second', signed)).rejects.toThrow('confirmation_unresolved');
  await expect(store.completeDocumentConfirmation(ME, 'his', {})).rejects.toThrow('confirmation_mismatch');
  // The reason alone has 10,000 characters, and the JSON around it takes the receipt over that
  // limit.
  await expect(store.completeDocumentConfirmation(ME, 'first', { reason: 'x'.repeat(10_000) })).rejects.toThrow(
    'limit',
  );
  expect(await store.getDocumentConfirmation(ME)).toEqual({ operationId: 'first', payload: signed, receipt: null });

  await store.completeDocumentConfirmation(ME, 'first', { status: 'rejected' });
  // Repeating an answered operation must not reset its receipt to null, which would make it wait
  // again.
  await store.saveDocumentConfirmation(ME, 'first', signed);
  expect((await store.getDocumentConfirmation(ME))?.receipt).toEqual({ status: 'rejected' });
  await store.saveDocumentConfirmation(ME, 'second', signed);
  expect(await store.getDocumentConfirmation(ME)).toMatchObject({ operationId: 'second', receipt: null });
});

test('a PDF is confirmed only as the phone holds it, and stays until the server has answered', async () => {
  const { store } = await openTestStore();
  const confirm = () => store.saveDocumentConfirmation(ME, 'signing', { ...signed, reviewedContent: content });
  const others = [pdf({ signIntentId: 'other' }), pdf({ frozenContentHash: 'other' }), pdf({ content: {} })];
  await expect(confirm()).rejects.toThrow('document_pdf_cache_changed');
  for (const other of others) {
    await store.putDocumentPdfCache(ME, other);
    await expect(confirm()).rejects.toThrow('document_pdf_cache_changed');
  }

  await store.putDocumentPdfCache(ME, pdf());
  await confirm();
  // Storing the same PDF again is allowed while the confirmation waits, since it still matches.
  await store.putDocumentPdfCache(ME, pdf());
  for (const other of others) await expect(store.putDocumentPdfCache(ME, other)).rejects.toThrow('unresolved');
  await store.completeDocumentConfirmation(ME, 'signing', { status: 'accepted' });
  await store.putDocumentPdfCache(ME, others[0]!);
  expect([await store.getDocumentPdfCache(ME_AGAIN), await store.getDocumentPdfCache(COLLEAGUE)]).toEqual([
    others[0],
    null,
  ]);
});

test('an unreadable confirmation is not overwritten', async () => {
  const { store } = await openTestStore();
  // The text 'null' parses without error but is not a record, so it must fail instead of passing
  // for an absent confirmation.
  await store.setMeta(documentConfirmationKey(ME), 'null');
  await expect(store.saveDocumentConfirmation(ME, 'first', signed)).rejects.toThrow('document_confirmation_corrupt');
  await expect(store.putDocumentPdfCache(ME, pdf())).rejects.toThrow('document_confirmation_corrupt');
});
