import { createHash } from 'node:crypto';
import type * as PdfLib from 'pdf-lib';
import type { Storage } from '../../storage';

export const PDF = 'application/pdf';

const MAX_BYTES = 10 * 1024 * 1024;
const MAX_PAGES = 100;

export interface PdfContent {
  sha256: string;
  byteLength: number;
  pageCount: number;
  fileName: string;
}

/** Most backends never touch a PDF, and need not load the library. */
export const pdfLib = () => require('pdf-lib') as typeof PdfLib;

export const sha256Of = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

export const sourceKeyOf = ({ sha256 }: Pick<PdfContent, 'sha256'>) => `forms/source/${sha256}`;

/** As phones are told of it, and in the order in which a signature's hash covers it. */
export const descriptorOf = ({ sha256, byteLength, pageCount, fileName }: PdfContent) => ({
  schemaVersion: 1,
  kind: 'pdf',
  sha256,
  byteLength,
  pageCount,
  fileName,
  mimeType: PDF,
  validationVersion: 'static-pdf-v1',
});

export function keepSourcePdf(storage: Storage, bytes: Uint8Array, fileName: string, pageCount: number): PdfContent {
  const content = { sha256: sha256Of(bytes), byteLength: bytes.length, pageCount, fileName };
  storage.write(sourceKeyOf(content), bytes, PDF);
  return content;
}

/** Takes only what a phone accepts: a single document that it refuses would fail the worker's whole list. */
export async function acceptUploadedPdf(storage: Storage, bytes: Buffer, name: string): Promise<PdfContent> {
  if (bytes.length > MAX_BYTES) throw new Error('A PDF may have 10 MiB at most');
  const pageCount = await pdfLib()
    .PDFDocument.load(new Uint8Array(bytes))
    .then((pdf) => pdf.getPageCount())
    .catch(() => 0);
  if (pageCount === 0 || bytes.toString('latin1', 0, 5) !== '%PDF-') throw new Error('This is no readable PDF');
  if (pageCount > MAX_PAGES) throw new Error(`A PDF may have ${MAX_PAGES} pages at most`);
  return keepSourcePdf(storage, bytes, name.replace(/[\p{Cc}/\\]/gu, '_').slice(-200) || 'document.pdf', pageCount);
}
