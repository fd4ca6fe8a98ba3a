/*
 * Fetches the PDF of a signed document from the backend, checks it against what the caller
 * expects, and writes it to a destination that the port selects. `saveWorkerSignedDocumentPdf`
 * turns the session and the document into a request, and `saveSignedPdfCopy` runs it: online
 * check, load and verify in memory, choose a destination, write, read back. A document with an
 * original PDF comes in chunks and a structured one in a single answer, and both pass the same
 * final check. The guard is called again after slow steps, so an unwanted result ends the run by
 * throwing.
 */
import { demand } from '@/utils/importValues';
import { dropUndefined, type PlainRecord } from '@/utils/plainData';
import { requireRelease1Session } from '../session';
import { callOf, type MobileAgentWire, productionWire, recordOrEmpty } from '../wire/wire';
import { guardOf } from './answers';
import { isSha256, isWholeBetween, PDF_MIME_TYPE, parseWorkerDocumentContent, WORKER_PDF_MAX_PAGES } from './content';
import { exportPortOfThisPhone, type SignedPdfExportPort } from './exportPort';
import { bytesOf, bytesOfChunk, demandRoom, hasPdfHeader, inTime, WORKER_PDF_CHUNK_BYTES } from './pdfBytes';
import type { Guard, WorkerSignedDocumentCopy } from './types';

const INVALID = 'document_pdf_invalid';
const LEAST_BYTES = 5;
/**
 * Caps the chunked path at four chunks, so `loadInChunks` makes at most four calls for one file.
 */
const MAX_COMBINED_BYTES = 4 * WORKER_PDF_CHUNK_BYTES;
const MAX_STRUCTURED_BYTES = 5 * 1024 * 1024;
const MAX_PAGES = 200;
/**
 * At most 124 characters: a letter or digit, up to 119 more characters, then a lowercase `.pdf`. A
 * slash or a space cannot match, so the name cannot carry a folder.
 */
const FILE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,119}\.pdf$/;

/** The PDF that was signed. The copy holds its pages, and the confirmation behind them. */
interface Original {
  sha256: string;
  pageCount: number;
}

export interface SignedPdfRequest {
  expected: { receiptId: string; frozenContentHash: string; original?: Original };
  load(chunk?: { schemaVersion: 1; offset: number; expectedSha256?: string }): Promise<unknown>;
  assertCurrent: Guard;
}

export type SignedPdfCopyResult =
  { status: 'saved'; uri: string; fileName: string; sha256: string } | { status: 'cancelled' };

type Described = PlainRecord & { sha256: string; fileName: string };

/**
 * Ties an answer to the one signed document that was asked for, by both its receipt and its frozen
 * content hash. As a type guard it also lets callers read `sha256` and `fileName` as strings.
 */
const describesCopy = (answer: PlainRecord, expected: SignedPdfRequest['expected']): answer is Described =>
  answer.mimeType === PDF_MIME_TYPE &&
  answer.receiptId === expected.receiptId &&
  answer.frozenContentHash === expected.frozenContentHash &&
  isSha256(answer.sha256) &&
  typeof answer.fileName === 'string' &&
  FILE_NAME.test(answer.fileName);

/**
 * The lower bound lies one page above the original, because the copy also holds the confirmation:
 * a 3-page original needs a copy of 4 pages or more.
 */
const buildsOn = (chunk: PlainRecord, original: Original) =>
  chunk.schemaVersion === 1 &&
  chunk.formatVersion === 'worker-signed-pdf-v1' &&
  chunk.originalSha256 === original.sha256 &&
  chunk.originalPageCount === original.pageCount &&
  isWholeBetween(chunk.pageCount, original.pageCount + 1, MAX_PAGES);

async function loadInChunks(request: SignedPdfRequest, original: Original, port: SignedPdfExportPort) {
  const { expected, load, assertCurrent } = request;
  demand(isSha256(original.sha256) && isWholeBetween(original.pageCount, 1, WORKER_PDF_MAX_PAGES), INVALID);
  // The guard runs on both sides of the call, so a chunk is neither requested nor accepted once
  // the result is unwanted. Only the first call goes without `expectedSha256`.
  const loadChunk = async (offset: number, expectedSha256?: string) => {
    await assertCurrent();
    const chunk = recordOrEmpty(await inTime(load(dropUndefined({ schemaVersion: 1, offset, expectedSha256 }))));
    await assertCurrent();
    const total = chunk.totalByteLength;
    demand(isWholeBetween(total, LEAST_BYTES, MAX_COMBINED_BYTES), INVALID);
    const bytes = bytesOfChunk(chunk, offset, total);
    demand(bytes && describesCopy(chunk, expected) && buildsOn(chunk, original), INVALID);
    return { chunk, bytes, total };
  };

  const { chunk: first, bytes: start, total } = await loadChunk(0);
  // The first chunk settles the total, and room for it is demanded before the buffer is allocated.
  await demandRoom(port.availableBytes, total);
  const whole = new Uint8Array(total);
  whole.set(start);
  // Starts at the second chunk. A total of two and a half chunks gives two more calls; a total of
  // one chunk or less skips the loop.
  for (let offset = WORKER_PDF_CHUNK_BYTES; offset < total; offset += WORKER_PDF_CHUNK_BYTES) {
    const { chunk, bytes } = await loadChunk(offset, first.sha256);
    // Chunks come from separate calls, so each must describe the same file as the first. Otherwise
    // the bytes of two files could be joined, or a chunk might not fit the buffer.
    demand(
      ['totalByteLength', 'sha256', 'fileName', 'pageCount'].every((name) => chunk[name] === first[name]),
      INVALID,
    );
    whole.set(bytes, offset);
  }
  // Gives the joined file the shape of a one-call answer, so `loadVerified` can treat both alike.
  return { ...first, bytes: whole, byteLength: total };
}

async function loadVerified(request: SignedPdfRequest, port: SignedPdfExportPort) {
  const { expected, load, assertCurrent } = request;
  const { original } = expected;
  const answer = recordOrEmpty(await (original ? loadInChunks(request, original, port) : inTime(load())));
  await assertCurrent();
  const bytes = bytesOf(answer.bytes);
  // The conditions stop at the first that fails, so the hash is computed last, on bytes whose size
  // and header already fit.
  demand(
    bytes &&
      isWholeBetween(bytes.length, LEAST_BYTES, original ? MAX_COMBINED_BYTES : MAX_STRUCTURED_BYTES) &&
      answer.byteLength === bytes.length &&
      describesCopy(answer, expected) &&
      hasPdfHeader(bytes) &&
      (await port.sha256(bytes)) === answer.sha256,
    INVALID,
  );
  return { bytes, fileName: answer.fileName, sha256: answer.sha256 };
}

/** Leaves a copy that has been read back whole, or none. */
export async function saveSignedPdfCopy(
  request: SignedPdfRequest,
  port = exportPortOfThisPhone,
): Promise<SignedPdfCopyResult> {
  const { assertCurrent } = request;
  await assertCurrent();
  // Only an explicit false stops here; with any other answer the load is tried.
  demand((await inTime(port.isOnline())) !== false, 'document_pdf_offline');
  const { bytes, fileName, sha256 } = await loadVerified(request, port);
  await demandRoom(port.availableBytes, bytes.length);
  await assertCurrent();
  const uri = await port.selectDestination(fileName);
  if (uri === null) return { status: 'cancelled' };
  // From here on there is a destination, so every failure must remove it, even a refusal by the
  // guard after a good write.
  try {
    await assertCurrent();
    // Asked again, since free space may have changed while the destination was being chosen.
    await demandRoom(port.availableBytes, bytes.length);
    await port.write(uri, bytes);
    demand(await port.verify(uri, bytes.length, sha256), 'document_pdf_saved_copy_invalid');
    await assertCurrent();
    await port.finish?.(uri);
    return { status: 'saved', uri, fileName, sha256 };
  } catch (error) {
    // When the removal fails as well, the caller gets this error instead of the first one, which
    // tells it that a file may remain.
    await port.remove(uri).catch((cause: unknown) => {
      throw new Error('document_pdf_cleanup_failed', { cause });
    });
    throw error;
  }
}

export async function saveWorkerSignedDocumentPdf(
  input: Pick<WorkerSignedDocumentCopy, 'signIntentId' | 'receiptId' | 'frozenContentHash' | 'content'> & {
    locale: 'ro' | 'en';
    isCurrent?: () => boolean;
    wire?: MobileAgentWire;
    port?: SignedPdfExportPort;
  },
): Promise<SignedPdfCopyResult> {
  const { signIntentId, receiptId, frozenContentHash, locale, isCurrent, wire = productionWire, port } = input;
  const session = await requireRelease1Session();
  const content = parseWorkerDocumentContent(input.content);
  const request: SignedPdfRequest = {
    expected: { receiptId, frozenContentHash, original: content.kind === 'pdf' ? content : undefined },
    load: (chunk) =>
      callOf(session, wire.action)('formsPdf:exportWorkerSignedDocumentForSession', {
        signIntentId,
        expectedReceiptId: receiptId,
        expectedFrozenContentHash: frozenContentHash,
        locale,
        ...(chunk && { chunk }),
      }),
    assertCurrent: guardOf(session, isCurrent, 'document_export_cancelled'),
  };
  // An undefined `port` falls back to the default parameter, the port of this phone.
  return saveSignedPdfCopy(request, port);
}
