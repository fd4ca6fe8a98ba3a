/*
 * Checks cached PDF records before the cache relies on them. checkedRow has checkedSnapshot check
 * the document and then holds the sealed file's lengths and hash against that document's content.
 * isSamePdfDocument decides whether a stored copy can serve for a requested document.
 */
import { demand } from '@/utils/importValues';
import { isRecord } from '@/utils/plainData';
import type { SealedMedia } from '../media/vault';
import { isWholeBetween, normalizeWorkerPdfContent, sameWorkerPdfContent } from './content';
import type { WorkerDocument, WorkerPdfContent } from './types';

const INVALID = 'document_pdf_cache_invalid';
const AUTHENTICATION_TAG_BYTES = 16;

export type WorkerDocumentPdfSnapshot = WorkerDocument & { content: WorkerPdfContent };

export interface WorkerDocumentPdfCacheRow {
  version: 1;
  snapshot: WorkerDocumentPdfSnapshot;
  sealed: SealedMedia;
}

const isText = (value: unknown, most: number) => typeof value === 'string' && isWholeBetween(value.length, 1, most);

export function checkedSnapshot(raw: unknown): WorkerDocumentPdfSnapshot {
  demand(isRecord(raw) && isText(raw.signIntentId, 180) && isText(raw.frozenContentHash, 220), INVALID);
  // Only the two texts and the content are checked. The other members of the record are carried
  // over as they came.
  return { ...raw, content: normalizeWorkerPdfContent(raw.content) } as WorkerDocumentPdfSnapshot;
}

export function checkedRow(raw: unknown): WorkerDocumentPdfCacheRow {
  demand(isRecord(raw) && raw.version === 1 && isRecord(raw.sealed), INVALID);
  const { sealed } = raw;
  const snapshot = checkedSnapshot(raw.snapshot);
  const { byteLength, sha256 } = snapshot.content;
  // The sealed file is the PDF plus its tag: 1,000 plain bytes must be recorded as 1,016 encrypted
  // ones.
  demand(
    sealed.plaintextByteLength === byteLength &&
      sealed.plaintextSha256 === sha256 &&
      sealed.ciphertextByteLength === byteLength + AUTHENTICATION_TAG_BYTES,
    INVALID,
  );
  return { version: 1, snapshot, sealed: sealed as unknown as SealedMedia };
}

/**
 * Other members may differ, which lets reuse renew the row without a new download.
 */
export const isSamePdfDocument = (one: WorkerDocument, other: WorkerDocument) =>
  one.signIntentId === other.signIntentId &&
  one.frozenContentHash === other.frozenContentHash &&
  sameWorkerPdfContent(one.content, other.content);
