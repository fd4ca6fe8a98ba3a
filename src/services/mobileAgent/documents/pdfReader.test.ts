/*
 * Tests the PDF reader on the simulated phone and, through a handmade port, with a native module
 * whose answers do not fit the request. One PDF of two pages is made before the tests, and its
 * descriptor is taken from its real bytes, so that a test can spoil a single value. The tables at
 * the end cover the descriptor's limits and the rule for having seen all pages.
 */
import { phone } from '@simulator/testing/phone';
import { PDFDocument } from 'pdf-lib';
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { normalizeWorkerPdfContent, parseWorkerDocumentContent } from './content';
import { allPdfPagesDisplayed, openWorkerPdfReader, removeLeftPdfInput } from './pdfReader';
import type { WorkerPdfContent } from './types';

const inputFolder = () => `${files.cacheDirectory()}worker-pdf-input/`;
const assertCurrent = () => undefined;

let bytes: Uint8Array;
let content: WorkerPdfContent;

beforeAll(async () => {
  const pdf = await PDFDocument.create();
  // The first page is twice as wide as high and shows the width limits. The second is ten times as
  // high as wide and meets the pixel limit first.
  pdf.addPage([600, 300]);
  pdf.addPage([100, 1000]);
  bytes = await pdf.save();
  content = normalizeWorkerPdfContent({
    schemaVersion: 1,
    kind: 'pdf',
    sha256: await crypto.sha256(bytes),
    byteLength: bytes.length,
    pageCount: 2,
    fileName: 'Fișă.pdf',
    mimeType: 'application/pdf',
    validationVersion: 'static-pdf-v1',
  });
});

test('pages are drawn within their bounds, one at a time, and nothing stays in the clear', async () => {
  const opening = openWorkerPdfReader({ bytes, content, assertCurrent });
  // The first opening has not been awaited, so it still holds the shared flag.
  await expect(openWorkerPdfReader({ bytes, content, assertCurrent })).rejects.toThrow('document_pdf_busy');
  const session = await opening;
  try {
    // The plain input file must be gone as soon as the reader is open, not only when it is closed.
    expect(await files.list(inputFolder())).toEqual([]);
    const drawing = session.render(0, 100);
    await expect(session.render(1, 100)).rejects.toThrow('document_pdf_busy');
    // A width of 100 is raised to 256, and the page's shape makes the height 256 × 300 / 600 =
    // 128.
    expect(await drawing).toMatchObject({ page: 0, width: 256, height: 128 });
    expect(await session.render(0, 3000)).toMatchObject({ width: 1440 });
    // Pages count from 0, so a document of two pages has only 0 and 1.
    for (const page of [-1, 0.5, 2]) await expect(session.render(page, 400)).rejects.toThrow('page_invalid');

    const tall = await session.render(1, 1440);
    // At a width of 1440 the page would be 14,400 high, far above 3,000,000 pixels. 547 × 5470
    // makes 2,992,090, and 548 × 5480 would already be too much.
    expect(tall).toMatchObject({ width: 547, height: 5470 });
    expect(await files.exists(tall.uri)).toBe(true);
    await session.close();
    expect(await files.exists(tall.uri)).toBe(false);
    await expect(session.render(0, 400)).rejects.toThrow('document_pdf_closed');
  } finally {
    // Closes the session when an expectation above has failed. After the close in the test it does
    // nothing.
    await session.close();
  }
});

test('what the module opens or draws is held against what was asked for', async () => {
  const native = {
    open: async () => ({ sessionId: 's', ...content }),
    // 2000 × 2000 makes 4,000,000 pixels, which the reader must refuse although the page number is
    // right.
    render: async (_: string, page: number) => ({ page, uri: 'file:///a.png', width: 2000, height: 2000 }),
    close: jest.fn(async () => undefined),
  };
  const port = { native, writeInput: async () => 'file:///a.pdf', removeInput: async () => undefined };
  const open = (changes: object) =>
    openWorkerPdfReader({ bytes, content: { ...content, ...changes }, assertCurrent }, port);

  await expect(open({ byteLength: bytes.length - 1 })).rejects.toThrow('document_pdf_integrity_failed');
  // The wrong length is noticed before the module is asked, so there is no native session to
  // close.
  expect(native.close).not.toHaveBeenCalled();
  await expect(open({ pageCount: 1 })).rejects.toThrow('document_pdf_integrity_failed');
  // Here the module has opened two pages where one was asked for, so its session must be closed
  // before the error comes out.
  expect(native.close).toHaveBeenCalledTimes(1);
  await expect((await open({})).render(0, 400)).rejects.toThrow('document_pdf_render_failed');
});

test('whoever has to look first whether the result is still wanted stops the reader, too', async () => {
  // This guard rejects at its first call, which comes before the input is written.
  const changed = async () => Promise.reject(new Error('session_changed'));
  await expect(openWorkerPdfReader({ bytes, content, assertCurrent: changed })).rejects.toThrow('session_changed');
  expect(await files.list(inputFolder())).toEqual([]);
});

test('a build without the module asks for a newer one, and what a killed process left is removed', async () => {
  phone.documentPdf.setInstalled(false);
  await expect(openWorkerPdfReader({ bytes, content, assertCurrent })).rejects.toThrow('document_pdf_upgrade_required');
  phone.documentPdf.setInstalled(true);

  await files.makeDirectory(inputFolder());
  await files.writeBytes(`${inputFolder()}reading.pdf`, bytes);
  await removeLeftPdfInput();
  expect(await files.exists(`${inputFolder()}reading.pdf`)).toBe(false);
});

// Each row spoils one value of a valid descriptor. 10,485,761 is one byte more than 10 MiB.
test.each([
  [{ schemaVersion: 2 }, 'document_content_unsupported'],
  [{ byteLength: 10_485_761 }, 'document_pdf_descriptor_invalid'],
  [{ pageCount: 101 }, 'document_pdf_descriptor_invalid'],
  [{ fileName: 'a/b.pdf' }, 'document_pdf_descriptor_invalid'],
  [{ fileName: 'a'.repeat(201) }, 'document_pdf_descriptor_invalid'],
  [{ sha256: 'A'.repeat(64) }, 'document_pdf_descriptor_invalid'],
])('a descriptor with %j is refused', (changes, code) => {
  expect(() => parseWorkerDocumentContent({ ...content, ...changes })).toThrow(code);
});

// Page 0 seen twice counts once, page 5 of 3 does not count, and a document without pages is never
// wholly seen.
test.each([
  [[0, 0, 1], 2, true],
  [[0, 1, 5], 3, false],
  [[], 0, false],
])('the pages %j of %i: all seen is %s', (displayed, count, expected) => {
  expect(allPdfPagesDisplayed(displayed, count)).toBe(expected);
});
