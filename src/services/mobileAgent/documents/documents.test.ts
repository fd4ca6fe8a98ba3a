/*
 * Runs the document flow of the phone against a simulated backend: receiving, reading, signing,
 * retrying and exporting. Most failures are provoked by changing a real answer on its way, by
 * changing the document at the office, or by altering the phone's network, storage or file picker.
 * The phone and its saved confirmation outlive a single test, so the setup before each one brings
 * them back to a known state. Many tests compare the sealed or saved files before and after, to
 * show that a failure leaves nothing behind.
 */
import '@/services/offlineSync/testing/backendAddress';
import { createHash } from 'node:crypto';
import { DEMONSTRATION } from '@simulator/backend';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { decodePDFRawStream, type PDFArray, PDFDocument, type PDFRawStream } from 'pdf-lib';
import { clock } from '#platform/clock';
import { files } from '#platform/files';
import { savedFiles } from '#platform/savedFiles';
import { mobileAgentV1Store } from '@/database/mobileAgentV1';
import { failureCode } from '@/services/foundation/callFailure';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { signatureSvg } from '@/utils/fingerSignature';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import * as bridge from '../bridge';
import { damage, sealedFiles } from '../testing';
import { callOf, type MobileAgentWire, productionWire } from '../wire/wire';
import { normalizeWorkerPdfContent } from './content';
import { exportPortOfThisPhone } from './exportPort';
import { computeWorkerDocumentSignPayloadHash, signMobileAgentRelease1WorkerDocument } from './signRequest';
import type { WorkerDocumentSignIntent } from './types';

const { mihai, andrei } = DEMONSTRATION.workers;
const { backend } = withSyncEngine();
const office = () => backend().controls;
const MIB = 1024 * 1024;
const DAY_MS = 86_400_000;
/**
 * One level stroke from (0, 100) to (400, 100). The test of the signed form looks for these two
 * points in the PDF.
 */
const SIGNATURE = signatureSvg([[0, 400].map((x) => ({ x, y: 100 }))]);

/**
 * Asked anew on each call, because a test may sign in another worker halfway.
 */
const session = async () => (await bridge.getRelease1Session())!;
/**
 * Success gives a text of its own, so work that wrongly succeeds cannot match an expected code.
 */
const codeOf = (work: Promise<unknown>) => work.then(() => 'no failure', failureCode);
const pending = () => bridge.listMobileAgentRelease1WorkerDocumentSignIntents({ contentProtocolVersion: 1 });
/** The client answers a query that it has just been asked out of its memory. */
async function find(id: string): Promise<WorkerDocumentSignIntent> {
  let found: WorkerDocumentSignIntent | undefined;
  // The failing expectation is what makes `until` ask again while the new document is not yet
  // listed.
  await until(async () => {
    found = (await pending()).find(({ signIntentId }) => signIntentId === id);
    expect(found).toBeDefined();
  });
  return found!;
}
const receive = (kind: 'form' | 'pdf') => find(office().sendDocumentToSign({ workerId: mihai, kind }));
/**
 * The backend's own row shows what the server holds, whatever the phone believes. Its `signature`
 * is undefined until one has been accepted.
 */
const atOffice = ({ signIntentId }: WorkerDocumentSignIntent) =>
  office()
    .listDocumentsToSign({ workerId: mihai })
    .find(({ _id }) => _id === signIntentId)!;
const savedReceipt = async () => (await bridge.getSavedWorkerDocumentConfirmation())?.receipt;
const send = bridge.retrySavedWorkerDocumentConfirmation;

/**
 * Each call makes a new operation id, so saving twice is two operations. A form must go without
 * `reviewedContent`, or saving it fails with document_content_changed.
 */
const confirmationOf = (intent: WorkerDocumentSignIntent) => ({
  intent,
  operationId: bridge.createDocumentOperationId(),
  signatureData: SIGNATURE,
  reviewedContent: intent.content?.kind === 'pdf' ? intent.content : undefined,
});
const save = (intent: WorkerDocumentSignIntent, changes = {}) =>
  bridge.saveWorkerDocumentConfirmation({ ...confirmationOf(intent), ...changes });

/** The backend's real answers, changed on their way. */
const tampering = (kind: keyof MobileAgentWire, change: (answer: object) => unknown): MobileAgentWire => ({
  ...productionWire,
  // The real call comes first, so the backend has already acted by the time its answer is changed.
  // Calls of the other kinds pass untouched.
  [kind]: async (name: string, args: never) => change((await productionWire[kind](name, args)) as object),
});

async function signIn(workerId: string): Promise<void> {
  const answer = await useAuthStore
    .getState()
    .loginWithToken(office().createSignInLink({ workerId }), { takesOver: true });
  expect(answer).toMatchObject({ success: true });
}

/**
 * A PDF has to be opened before it is saved for signing, since saving looks for it on the phone
 * without downloading.
 */
async function readAndSign(intent: WorkerDocumentSignIntent) {
  if (intent.content?.kind === 'pdf') await bridge.openWorkerDocumentPdf({ document: intent });
  await save(intent);
  await send();
  return bridge.getWorkerSignedDocument({ signIntentId: intent.signIntentId, contentProtocolVersion: 1 });
}

// Tests disconnect the network, shrink the storage and change the worker, so all three are set
// again here.
beforeEach(async () => {
  phone.network.connect();
  phone.storage.setFreeBytes(4096 * MIB);
  await signIn(mihai);
  const saved = await bridge.getSavedWorkerDocumentConfirmation();
  // A confirmation still waiting from an earlier test would make the next save fail as unresolved.
  // Any receipt ends the waiting, so the status can be a made-up one.
  if (saved) await mobileAgentV1Store.completeDocumentConfirmation(await session(), saved.operationId, { status: 'x' });
});

describe('signing', () => {
  test('the hash covers exactly the agreed text, and the backend arrives at the same', async () => {
    // The letter outside ASCII shows that the text is hashed as UTF-8, where it takes two bytes.
    const archiveRef = { objectSha256: 'a'.repeat(64), ordinal: 2, sequence: 1, streamId: 'șir' };
    const reading = { provider: 'gps', accuracyM: 12.5, latitude: 44.4, archiveRef, capturedAt: 7 };
    const evidence = { ...reading, mockState: 'not_mocked', locationState: 'exact' } as const;
    // The expected text has its own order and names, whatever the order of the evidence above:
    // `accuracyM` becomes `accuracyMeters`, and `latitude` does not appear at all.
    const text =
      '{"signIntentId":"i","operationId":"o","idempotencyKey":"o","expectedContentHash":"h","signatureMethod":"drawn",' +
      '"signatureData":"s","policyVersion":"internal_authenticated_confirmation_v1","evidence":{"capturedAt":7,' +
      '"locationState":"exact","mockState":"not_mocked","accuracyMeters":12.5,"provider":"gps",' +
      `"coordinateStatus":"archive_verified","archiveRef":{"streamId":"șir","sequence":1,"ordinal":2,"objectSha256":"${'a'.repeat(64)}"}}}`;
    // The signature method and the policy version are not passed in, yet they stand in the text:
    // the function adds them itself.
    const ids = { signIntentId: 'i', operationId: 'o', idempotencyKey: 'o', expectedContentHash: 'h' };
    expect(await computeWorkerDocumentSignPayloadHash({ ...ids, signatureData: 's', evidence })).toBe(
      `worker-document-sign:v1:sha256:${createHash('sha256').update(text).digest('hex')}`,
    );
    const signing = signMobileAgentRelease1WorkerDocument({ ...confirmationOf(await receive('pdf')), evidence });
    expect(await signing).toMatchObject({ status: 'accepted' });
  });

  test('a signature whose answer was wrong or lost waits, blocks the next, and counts once', async () => {
    const [intent, next] = [await receive('form'), await receive('form')];
    await save(intent);
    // The backend has recorded the signature by now. Only the hash in its answer is wrong, which
    // to the phone is as good as no answer.
    const wire = tampering('mutation', (answer) => ({ ...answer, payloadHash: 'other' }));
    expect(await codeOf(send({ wire }))).toBe('document_sign_receipt_mismatch');
    // The mismatch is not among the final refusals, so no receipt is noted and the confirmation
    // goes on waiting.
    expect(await savedReceipt()).toBeNull();
    expect(await codeOf(save(next))).toContain('document_confirmation_unresolved');
    expect(await codeOf(send({ expectedOperationId: 'another' }))).toBe('document_confirmation_mismatch');

    // Read from the backend before the retry, to prove that the retry brings back the first
    // receipt and does not create a second.
    const { receiptId } = atOffice(intent).signature!;
    expect(await send()).toMatchObject({ status: 'duplicate', replayed: true, receiptId });
    // Now that a receipt is noted, the next document can be saved.
    await save(next);
  });

  // Each case pairs the code that the server gives with a change that provokes it.
  test.each<[string, (signIntentId: string) => void]>([
    ['content_hash_mismatch', (signIntentId) => office().changeDocumentToSign({ signIntentId, notes: 'Alt text' })],
    ['sign_intent_not_pending', (signIntentId) => office().withdrawDocumentToSign({ signIntentId })],
    ['intent_expired', (id) => backend().change((db) => db.patch('signIntents', id, { expiresAt: 1 }))],
  ])('the refusal %s ends the waiting', async (reason, change) => {
    const intent = await receive('form');
    await save(intent);
    // The change comes after saving, so the phone still holds the old version and only the server
    // can refuse it.
    change(intent.signIntentId);
    expect(await codeOf(send())).toBe(reason);
    // The caller gets the error, and the refusal is also kept as the receipt, which frees the
    // phone for another document.
    expect(await savedReceipt()).toEqual({ status: 'rejected', reason });
    expect(atOffice(intent).signature).toBeUndefined();
  });

  test('a signature for a site that the worker has left meanwhile does not keep him from the next document', async () => {
    const [intent, next] = [await receive('form'), await receive('form')];
    await save(intent);
    const left = new Error('worker_not_assigned_to_submission_project');
    // The mutation is rejected before it reaches the backend. Its failure is swallowed here
    // because the point is whether the next document can be saved.
    await codeOf(send({ wire: { ...productionWire, mutation: () => Promise.reject(left) } }));
    await save(next);
    expect(await send()).toMatchObject({ status: 'accepted' });
  });

  test('a refusal that only resembles a final one leaves it waiting', async () => {
    await save(await receive('form'));
    // This code contains `intent_expired`, but an underscore is a word character, so the pattern
    // finds no word boundary before `intent` and does not match.
    const wire = { ...productionWire, mutation: () => Promise.reject(new Error('document_sign_intent_expired')) };
    await codeOf(send({ wire }));
    expect(await savedReceipt()).toBeNull();
  });

  test('a phone whose clock is days ahead reads and signs what the server still waits for', async () => {
    const now = clock.now();
    const { signIntentId } = await receive('form');
    // Every listed document now ends one day before the phone's clock, as it would look on a phone
    // that runs ahead.
    const wire = tampering('query', (answer) =>
      (answer as WorkerDocumentSignIntent[]).map((one) => ({ ...one, expiresAt: now - DAY_MS })),
    );
    const listed = await bridge.listMobileAgentRelease1WorkerDocumentSignIntents({ wire });
    const intent = listed.find((one) => one.signIntentId === signIntentId)!;
    // Listing does not ask about expiry, but saving does, and so far only the phone's own clock is
    // known.
    expect(await codeOf(save(intent))).toBe('document_sign_intent_expired');
    // With the server's time two days back, an end one day back lies a day in the future, and
    // saving succeeds.
    serverTimeOffsetService.setServerTime(now - 2 * DAY_MS);
    // Reset even when saving fails, so that the shifted time does not reach other tests.
    await save(intent).finally(() => serverTimeOffsetService.reset());
    expect(await send()).toMatchObject({ status: 'accepted' });
    // The evidence carries the server's time, about two days back, and not that of the phone's
    // clock.
    expect(atOffice(intent).signature!.evidence.capturedAt).toBeLessThan(now - DAY_MS);
  });

  test('what could never be sent is not saved', async () => {
    const [form, pdf] = [await receive('form'), await receive('pdf')];
    const before = await bridge.getSavedWorkerDocumentConfirmation();
    // Each case spoils one thing. The last changes nothing in the input: its PDF was never opened
    // on this phone, so the cache cannot supply it.
    const cases: [WorkerDocumentSignIntent, object, string][] = [
      [form, { signatureData: '' }, 'document_signature_data_invalid'],
      [form, { signatureData: 'x'.repeat(2_000_001) }, 'document_signature_data_invalid'],
      [form, { operationId: '1234567' }, 'document_sign_operation_id_invalid'],
      [{ ...form, expiresAt: 1 }, {}, 'document_sign_intent_expired'],
      [{ ...form, preview: null }, {}, 'document_preview_unavailable'],
      [form, { reviewedContent: pdf.content }, 'document_content_changed'],
      [pdf, { reviewedContent: undefined }, 'document_pdf_review_required'],
      [pdf, { reviewedContent: { ...pdf.content, pageCount: 2 } }, 'document_content_changed'],
      [pdf, {}, 'document_pdf_offline'],
    ];
    for (const [intent, changes, code] of cases) expect(await codeOf(save(intent, changes))).toBe(code);
    // An earlier confirmation may be there already, so the state is compared with the one before
    // and not with null.
    expect(await bridge.getSavedWorkerDocumentConfirmation()).toEqual(before);
  });
});

describe('the PDF on the phone', () => {
  test('is offered offline until it is confirmed, and stays while that confirmation waits', async () => {
    // Only `intent` is opened while online; `other` stands for a PDF that the phone does not hold.
    const [intent, other] = [await receive('pdf'), await receive('pdf')];
    const { bytes, source } = await bridge.openWorkerDocumentPdf({ document: intent });
    expect(source).toBe('download');

    phone.network.disconnect();
    expect(await bridge.getOfflineWorkerDocumentSignIntent()).toEqual(intent);
    // The cached snapshot still has a `status`, so it is no signed copy.
    expect(await bridge.getOfflineWorkerSignedDocument()).toBeNull();
    expect((await bridge.openWorkerDocumentPdf({ document: intent, offline: true })).bytes).toEqual(bytes);
    expect(await codeOf(bridge.openWorkerDocumentPdf({ document: other, offline: true }))).toBe('document_pdf_offline');
    // A screen whose list came while the phone was online does not know yet.
    expect((await bridge.openWorkerDocumentPdf({ document: intent })).bytes).toEqual(bytes);
    await save(intent);
    expect(await bridge.getOfflineWorkerDocumentSignIntent()).toBeNull();

    phone.network.connect();
    // Opening another PDF while the confirmation waits must fail without touching the files, or
    // the PDF that was just signed would be lost.
    const kept = await sealedFiles();
    expect(await codeOf(bridge.openWorkerDocumentPdf({ document: other }))).toContain('confirmation_unresolved');
    expect(await sealedFiles()).toEqual(kept);

    await send();
    const copy = await bridge.getWorkerSignedDocument({ signIntentId: intent.signIntentId, contentProtocolVersion: 1 });
    // The signed copy has the same PDF, so nothing is downloaded again. Opening it also puts the
    // copy in place of the pending snapshot, which the next check reads.
    expect((await bridge.openWorkerDocumentPdf({ document: copy })).source).toBe('cache');
    expect(await bridge.getOfflineWorkerSignedDocument()).toEqual(copy);
  });

  test('a damaged copy is replaced online, and the damaged file goes', async () => {
    const document = await receive('pdf');
    await bridge.openWorkerDocumentPdf({ document });
    const [name] = await sealedFiles();
    await damage(`${files.documentsDirectory()}mobile-agent-media-v1/${name}`);
    expect(await codeOf(bridge.openWorkerDocumentPdf({ document, offline: true }))).toContain('integrity failed');
    expect((await bridge.openWorkerDocumentPdf({ document })).source).toBe('download');
    // Exactly one file is left, and its name differs from that of the damaged one.
    expect(await sealedFiles()).toEqual([expect.not.stringContaining(name!)]);
  });

  test('nothing is kept of a download that fails', async () => {
    const document = await receive('pdf');
    const kept = await sealedFiles();
    const open = (options = {}) => codeOf(bridge.openWorkerDocumentPdf({ document, ...options }));
    const withChunk = (changes: object) => open({ wire: tampering('action', (chunk) => ({ ...chunk, ...changes })) });
    // The right length and the right first bytes, with zeros after them: only the digest can tell
    // that this is not the PDF.
    const forged = new Uint8Array(normalizeWorkerPdfContent(document.content).byteLength);
    forged.set(Buffer.from('%PDF-'));

    expect(await withChunk({ bytes: forged.buffer })).toBe('document_pdf_integrity_failed');
    expect(await withChunk({ nextOffset: 5 })).toBe('document_pdf_chunk_invalid');
    expect(await withChunk({ frozenContentHash: 'other' })).toBe('document_pdf_chunk_invalid');
    expect(await open({ isCurrent: () => false })).toBe('document_pdf_cancelled');
    // Room for the file and 256 MiB more is still too little for a download to start.
    phone.storage.setFreeBytes(256 * MIB + forged.length);
    expect(await open()).toBe('document_pdf_space_unavailable');
    // Space is given back first, so that the next failure comes from the changed document and not
    // from the storage.
    phone.storage.setFreeBytes(4096 * MIB);
    office().changeDocumentToSign({ signIntentId: document.signIntentId, notes: 'Alt text' });
    expect(await open()).toBe('document_content_changed');
    expect(await sealedFiles()).toEqual(kept);
  });

  test('a worker who signs in during a download gets nothing of the first one’s, who finds his own again', async () => {
    const [kept, downloading] = [await receive('pdf'), await receive('pdf')];
    await bridge.openWorkerDocumentPdf({ document: kept });
    // The first worker leaves behind both a cached PDF and a waiting confirmation of another
    // document. Both must survive the change of worker.
    await save(await receive('form'));
    // The second worker signs in while the chunk is on its way, so the bytes arrive under a
    // session that is no longer current.
    const wire = tampering('action', (chunk) => signIn(andrei).then(() => chunk));
    expect(await codeOf(bridge.openWorkerDocumentPdf({ document: downloading, wire }))).toBe(
      'document_confirmation_session_changed',
    );

    // The second worker finds no documents to sign, no history, no waiting confirmation and no
    // cached PDF of the first.
    expect(await pending()).toEqual([]);
    expect((await bridge.listWorkerSignedDocuments()).page).toEqual([]);
    expect(await bridge.getSavedWorkerDocumentConfirmation()).toBeNull();
    expect(await bridge.getOfflineWorkerDocumentSignIntent()).toBeNull();
    const { signIntentId, frozenContentHash, content } = kept;
    // These ask the server directly, with the second worker's session and the first one's
    // document, so the refusal does not depend on what the phone hides.
    const foreign = [
      () => signMobileAgentRelease1WorkerDocument(confirmationOf(kept)),
      () => bridge.getWorkerSignedDocument({ signIntentId }),
      async () =>
        callOf(await session(), productionWire.action)('formsPdf:getWorkerDocumentPdfChunkForSession', {
          signIntentId,
          expectedFrozenContentHash: frozenContentHash,
          expectedSha256: normalizeWorkerPdfContent(content).sha256,
          offset: 0,
        }),
    ];
    for (const ask of foreign) expect(await codeOf(ask())).toBe('sign_intent_scope_mismatch');

    await signIn(mihai);
    // The waiting confirmation belongs to the form, so it does not hide this PDF.
    expect(await bridge.getOfflineWorkerDocumentSignIntent()).toEqual(kept);
    expect(await send()).toMatchObject({ status: 'accepted' });
  });
});

describe('the signed copy', () => {
  test('a PDF of more than one chunk travels both ways, and gains a page', async () => {
    const source = await PDFDocument.create();
    source.addPage();
    // No page refers to this stream. It is there to bring the file above 4 MiB, so that one chunk
    // is not enough.
    source.context.register(source.context.stream(new Uint8Array(4 * MIB)));
    const base64 = await source.saveAsBase64();
    const copy = await readAndSign(
      await find(await office().uploadPdfToSign({ workerId: mihai, fileName: 'a.pdf', base64 })),
    );
    expect(await bridge.saveWorkerSignedDocumentPdf({ ...copy, locale: 'ro' })).toMatchObject({ status: 'saved' });
    const name = `${copy.formNumber}-semnat.pdf`;
    expect(phone.savedFiles.bytesOf(name).length).toBeGreaterThan(4 * MIB);
    // The source had one page, and the signed copy has one more.
    expect((await PDFDocument.load(phone.savedFiles.bytesOf(name))).getPageCount()).toBe(2);
  });

  test('that of a form comes in one answer, and shows the signature', async () => {
    const copy = await readAndSign(await receive('form'));
    await bridge.saveWorkerSignedDocumentPdf({ ...copy, locale: 'en' });
    const pdf = await PDFDocument.load(phone.savedFiles.bytesOf(`${copy.formNumber}-semnat.pdf`));
    // The page's first content stream holds the drawing commands, which have to be decoded before
    // they can be read as text.
    const drawing = (pdf.getPage(0).node.Contents() as PDFArray).lookup(0) as PDFRawStream;
    // In PDF, `m` moves to a point and `l` draws a line to the next: this is the stroke of
    // SIGNATURE.
    expect(Buffer.from(decodePDFRawStream(drawing).decode()).toString()).toContain('0 100 m\n400 100 l');
  });

  test('nothing stays behind of one that is wrong, unwanted or cancelled', async () => {
    const copy = await readAndSign(await receive('pdf'));
    const before = phone.savedFiles.list();
    const exportWith = (options = {}) => bridge.saveWorkerSignedDocumentPdf({ ...copy, locale: 'ro', ...options });
    // Each entry alone has to make the export fail, though the rest of the chunk is genuine.
    const wrong = [
      { pageCount: 3 },
      { pageCount: 201 },
      { fileName: '../a.pdf' },
      { fileName: 'a.PDF' },
      { receiptId: 'other' },
      { sha256: '0'.repeat(64) },
      { originalSha256: '0'.repeat(64) },
      { totalByteLength: 16 * MIB + 1 },
    ];
    for (const changes of wrong) {
      const wire = tampering('action', (chunk) => ({ ...chunk, ...changes }));
      // The changes stand on both sides, so a failing comparison shows which case it was.
      expect([changes, await codeOf(exportWith({ wire }))]).toEqual([changes, 'document_pdf_invalid']);
    }
    // True until a file of this copy has bytes in it. As `isCurrent` it therefore cancels just
    // after writing, when there is something to clean up.
    const isUnwritten = () =>
      !phone.savedFiles.list().some((one) => one.name.startsWith(copy.formNumber) && one.byteLength);
    expect(await codeOf(exportWith({ isCurrent: isUnwritten }))).toBe('document_export_cancelled');

    const damaging = {
      ...exportPortOfThisPhone,
      // Reversed bytes keep their length, so only a look at the content finds the damage. `slice`
      // copies first, because `reverse` would turn round the caller's own array.
      write: (uri: string, bytes: Uint8Array) => savedFiles.write(uri, bytes.slice().reverse()),
    };
    expect(await codeOf(exportWith({ port: damaging }))).toBe('document_pdf_saved_copy_invalid');
    phone.savedFiles.set({ closesPicker: true });
    // Closing the picker is the worker's choice, so it comes back as a result and not as an error.
    expect(await exportWith()).toEqual({ status: 'cancelled' });
    phone.savedFiles.set({ closesPicker: false });
    // Compared before the next case, whose `remove` fails and so cannot clean up.
    expect(phone.savedFiles.list()).toEqual(before);

    // Writing is damaged here too, which forces a cleanup. Its failure is then reported in place
    // of the damaged copy.
    const stuck = { ...damaging, remove: () => Promise.reject(new Error('busy')) };
    expect(await codeOf(exportWith({ port: stuck }))).toBe('document_pdf_cleanup_failed');
    phone.network.disconnect();
    expect(await codeOf(exportWith())).toBe('document_pdf_offline');
  });
});
