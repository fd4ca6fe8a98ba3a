/*
 * Opens a PDF in the phone's native module and draws its pages as images. openWorkerPdfReader
 * writes the bytes to an input file, lets the module open it, removes the file and compares the
 * module's answer with the expected content before it returns a session. The session draws one
 * page at a time, and whoever holds it must close it. Since all readers write to the same input
 * address, the shared isOpening flag admits one opening at a time. allPdfPagesDisplayed works
 * apart from this, on page numbers alone.
 */
import { type DocumentPdfModule, documentPdf, type OpenedPdf, type PdfPageImage } from '#platform/documentPdf';
import { files } from '#platform/files';
import { answeringModule } from '@/utils/answeringModule';
import { demand } from '@/utils/importValues';
import { isWholeBetween, normalizeWorkerPdfContent, WORKER_PDF_MAX_PAGES } from './content';
import type { Guard, WorkerPdfContent } from './types';

const LEAST_WIDTH = 256;
const GREATEST_WIDTH = 1440;
const MAX_PIXELS = 3_000_000;

export type WorkerPdfPageImage = PdfPageImage;

export interface WorkerPdfReaderSession extends OpenedPdf {
  /** One at a time; the width in device pixels. */
  render(page: number, width: number): Promise<WorkerPdfPageImage>;
  close(): Promise<void>;
}

export interface PdfReaderPort {
  native: DocumentPdfModule;
  /** Answers the file's address. */
  writeInput(bytes: Uint8Array): Promise<string>;
  removeInput(uri: string): Promise<void>;
}

/** All readers share one input file. */
let isOpening = false;

export function getDocumentPdfNative(): DocumentPdfModule {
  const native = documentPdf.module();
  demand(native, 'document_pdf_upgrade_required');
  return answeringModule(native, ['open', 'render']);
}

function inputFolder(): string {
  const cache = files.cacheDirectory();
  demand(cache, 'document_pdf_input_unavailable');
  return `${cache}worker-pdf-input/`;
}

/** A process that was killed while it opened a PDF has left that PDF there in the clear. */
export async function removeLeftPdfInput(): Promise<void> {
  // During an opening the folder holds the file that the module is about to read, so it is left
  // alone.
  if (!isOpening) await files.remove(inputFolder());
}

const nativePort = (): PdfReaderPort => ({
  native: getDocumentPdfNative(),
  async writeInput(bytes) {
    const uri = `${inputFolder()}reading.pdf`;
    await files.makeDirectory(inputFolder());
    await files.remove(uri);
    await files.writeBytes(uri, bytes);
    return uri;
  },
  removeInput: (uri) => files.remove(uri),
});

/**
 * The width is checked first because the limit for the height is divided by it: an image 1440 wide
 * may be at most 2083 high.
 */
const showsPage = (image: PdfPageImage, page: number) =>
  image.page === page &&
  String(image.uri).startsWith('file://') &&
  isWholeBetween(image.width, 1, MAX_PIXELS) &&
  isWholeBetween(image.height, 1, MAX_PIXELS / image.width);

function sessionOf(opened: OpenedPdf, native: DocumentPdfModule, assertCurrent: Guard): WorkerPdfReaderSession {
  let isClosed = false;
  let isRendering = false;
  return {
    ...opened,
    async render(page, width) {
      // These checks and the flag come before the first await, so of two calls made together the
      // second is refused.
      demand(!isClosed, 'document_pdf_closed');
      demand(!isRendering, 'document_pdf_busy');
      demand(isWholeBetween(page, 0, opened.pageCount - 1), 'document_pdf_page_invalid');
      isRendering = true;
      try {
        await assertCurrent();
        // Rounds first and then clamps: 700.4 becomes 700, 100 becomes 256 and 3000 becomes 1440.
        const pixels = Math.min(Math.max(Math.round(width), LEAST_WIDTH), GREATEST_WIDTH);
        const image = await native.render(opened.sessionId, page, pixels);
        await assertCurrent();
        // The session may have been closed while the page was drawn, and such an image is refused
        // as well.
        demand(!isClosed && showsPage(image, page), 'document_pdf_render_failed');
        return image;
      } finally {
        isRendering = false;
      }
    },
    async close() {
      if (isClosed) return;
      // Set before the wait, so that no new drawing starts and a second close returns at once.
      isClosed = true;
      await native.close(opened.sessionId);
    },
  };
}

export async function openWorkerPdfReader(
  { bytes, content, assertCurrent }: { bytes: Uint8Array; content: WorkerPdfContent; assertCurrent: Guard },
  givenPort?: PdfReaderPort,
): Promise<WorkerPdfReaderSession> {
  demand(!isOpening, 'document_pdf_busy');
  isOpening = true;
  let port = givenPort;
  let input: string | null = null;
  let opened: OpenedPdf | null = null;
  try {
    const { sha256, byteLength, pageCount } = normalizeWorkerPdfContent(content);
    demand(bytes.length === byteLength, 'document_pdf_integrity_failed');
    await assertCurrent();
    // Looked up inside the try, so that a missing module also resets isOpening on its way out.
    port ??= nativePort();
    input = await port.writeInput(bytes);
    await assertCurrent();
    opened = await port.native.open(input, sha256, byteLength, pageCount);
    await port.removeInput(input);
    // Null tells the catch that no file is left. If the removal itself fails, the address is still
    // set and the catch tries once more.
    input = null;
    await assertCurrent();
    const isSame = opened.sha256 === sha256 && opened.byteLength === byteLength && opened.pageCount === pageCount;
    demand(opened.sessionId && isSame, 'document_pdf_integrity_failed');
    return sessionOf(opened, port.native, assertCurrent);
  } catch (error) {
    // Errors from cleaning up are swallowed, so the caller gets the one that stopped the opening.
    if (opened) await port?.native.close(opened.sessionId).catch(() => undefined);
    if (input) await port?.removeInput(input).catch(() => undefined);
    throw error;
  } finally {
    isOpening = false;
  }
}

export function allPdfPagesDisplayed(displayed: readonly number[], pageCount: number): boolean {
  // The set drops repeats and the filter drops pages outside the document: [0, 0, 1] of 2 leaves
  // two pages, which is all of them.
  const seen = new Set(displayed.filter((page) => isWholeBetween(page, 0, pageCount - 1)));
  return isWholeBetween(pageCount, 1, WORKER_PDF_MAX_PAGES) && seen.size === pageCount;
}
