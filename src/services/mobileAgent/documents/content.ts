/*
 * Parses the descriptor that says whether a document is a structured form or a PDF, and sets the
 * limits for the latter. The parser builds a new object from checked members, so extra ones fall
 * away and their order is fixed. The PDF helpers below build on that, and the comparison as text
 * depends on the order.
 */
import { demand } from '@/utils/importValues';
import { isRecord } from '@/utils/plainData';
import { SHA256_HEX } from '../media/vault';
import type { WorkerDocumentContent, WorkerPdfContent } from './types';

export const PDF_MIME_TYPE = 'application/pdf';
export const WORKER_PDF_MAX_BYTES = 10 * 1024 * 1024;
export const WORKER_PDF_MAX_PAGES = 100;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it keeps out
const FILE_NAME = /^[^\u0000-\u001f\u007f/\\]{1,200}$/;

/**
 * Both ends belong to the range. Fractions, NaN and numbers written as text fail at
 * `Number.isInteger`.
 */
export const isWholeBetween = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most;

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && SHA256_HEX.test(value);

export function parseWorkerDocumentContent(raw: unknown): WorkerDocumentContent {
  // A document without any descriptor counts as a structured form.
  if (raw === undefined) return { schemaVersion: 1, kind: 'structured' };
  demand(isRecord(raw) && raw.schemaVersion === 1, 'document_content_unsupported');
  if (raw.kind === 'structured') return { schemaVersion: 1, kind: 'structured' };
  const { kind, sha256, byteLength, pageCount, fileName, mimeType, validationVersion } = raw;
  demand(
    kind === 'pdf' &&
      isSha256(sha256) &&
      isWholeBetween(byteLength, 1, WORKER_PDF_MAX_BYTES) &&
      isWholeBetween(pageCount, 1, WORKER_PDF_MAX_PAGES) &&
      typeof fileName === 'string' &&
      FILE_NAME.test(fileName) &&
      mimeType === PDF_MIME_TYPE &&
      validationVersion === 'static-pdf-v1',
    'document_pdf_descriptor_invalid',
  );
  // The signature's hash is taken over these members in this order.
  return { schemaVersion: 1, kind, sha256, byteLength, pageCount, fileName, mimeType, validationVersion };
}

export function normalizeWorkerPdfContent(raw: unknown): WorkerPdfContent {
  const content = parseWorkerDocumentContent(raw);
  demand(content.kind === 'pdf', 'document_pdf_descriptor_invalid');
  return content;
}

/**
 * The order of members in the arguments makes no difference, as both are rebuilt first. An
 * argument that is no PDF descriptor throws instead of giving false.
 */
export const sameWorkerPdfContent = (one: unknown, other: unknown) =>
  JSON.stringify(normalizeWorkerPdfContent(one)) === JSON.stringify(normalizeWorkerPdfContent(other));
