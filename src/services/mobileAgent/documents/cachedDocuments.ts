/*
 * Opens the PDF of a document through the cache, and reads back without a connection the document
 * that the cache last kept for this worker. Online, the document is fetched again and compared
 * before the cache receives a way to download; offline, the cache has to manage alone. A `status`
 * member tells a document still to be signed from a signed copy. The session guard is run after
 * waits or handed on to the cache.
 */
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { hasUsableSession } from '@/store/signedIn';
import { demand } from '@/utils/importValues';
import { requireRelease1Session } from '../session';
import { callOf, type MobileAgentWire, productionWire } from '../wire/wire';
import { guardOf, isStillValid, readSignedCopy, readSignIntent } from './answers';
import { readSavedConfirmation } from './confirmation';
import { normalizeWorkerPdfContent } from './content';
import { getWorkerSignedDocument, listMobileAgentRelease1WorkerDocumentSignIntents } from './lists';
import { getWorkerDocumentPdfCache, type WorkerDocumentPdfCache, type WorkerDocumentPdfRead } from './pdfCache';
import { isSamePdfDocument } from './pdfCacheRow';
import type { WorkerDocument } from './types';

interface FromCache {
  cache?: WorkerDocumentPdfCache;
}

/**
 * Gives undefined when a document to be signed is no longer in the server's list. Signed copies
 * have no `status` and are asked for by id instead.
 */
async function fetchAgain(document: WorkerDocument, wire: MobileAgentWire): Promise<WorkerDocument | undefined> {
  const { signIntentId } = document;
  if (!('status' in document)) return getWorkerSignedDocument({ signIntentId, contentProtocolVersion: 1, wire });
  const intents = await listMobileAgentRelease1WorkerDocumentSignIntents({ contentProtocolVersion: 1, wire });
  return intents.find((intent) => intent.signIntentId === signIntentId);
}

/** Online, the server is asked first whether the document still stands as it is. */
export async function openWorkerDocumentPdf(
  input: FromCache & { document: WorkerDocument; offline?: boolean; isCurrent?: () => boolean; wire?: MobileAgentWire },
): Promise<WorkerDocumentPdfRead> {
  const { document, offline, isCurrent, wire = productionWire, cache = getWorkerDocumentPdfCache() } = input;
  const scope = await requireRelease1Session();
  const content = normalizeWorkerPdfContent(document.content);
  const assertCurrent = guardOf(scope, isCurrent, 'document_pdf_cancelled');
  assertCurrent();
  // The connection may have gone since the caller looked.
  if (offline || !(await phoneIsOnline())) {
    // Without `getChunk` nothing can be downloaded, so a PDF that the phone does not hold fails
    // with document_pdf_offline.
    return cache.open({ scope, snapshot: { ...document, content }, assertCurrent });
  }

  const fresh = await fetchAgain(document, wire);
  assertCurrent();
  // A document that has vanished from the list fails with the same code as one that was altered.
  demand(fresh && isSamePdfDocument(fresh, document), 'document_content_changed');
  // Both hashes go with every offset, which ties each chunk to the version that was just compared.
  const getChunk = (offset: number) =>
    callOf(scope, wire.action)('formsPdf:getWorkerDocumentPdfChunkForSession', {
      signIntentId: fresh.signIntentId,
      expectedFrozenContentHash: fresh.frozenContentHash,
      expectedSha256: content.sha256,
      offset,
    });
  return cache.open({ scope, snapshot: { ...fresh, content }, assertCurrent, getChunk });
}

/** What was confirmed on this phone is not offered again, whatever the server said to it. */
export async function getOfflineWorkerDocumentSignIntent({ cache = getWorkerDocumentPdfCache() }: FromCache = {}) {
  const session = await requireRelease1Session();
  const snapshot = (await cache.readSaved(session, guardOf(session)))?.snapshot;
  if (!snapshot || !('status' in snapshot) || snapshot.status !== 'pending') return null;
  const saved = await readSavedConfirmation(session);
  guardOf(session)();
  if (saved?.payload.intent.signIntentId === snapshot.signIntentId) return null;
  // Expiry is asked last, so a document already confirmed here gives null even after its time, and
  // not an error.
  demand(isStillValid(snapshot.expiresAt), 'document_sign_intent_expired');
  // The stored snapshot passes the same checks as a fresh answer from the server.
  return readSignIntent(snapshot);
}

/**
 * Without an id, the snapshot is compared with its own and whichever copy is held comes back. With
 * the id of another document it fails with document_copy_unavailable; null means that no signed
 * copy is held.
 */
export async function getOfflineWorkerSignedDocument(options: FromCache & { signIntentId?: string } = {}) {
  const { signIntentId, cache = getWorkerDocumentPdfCache() } = options;
  const session = await requireRelease1Session();
  const snapshot = (await cache.readSaved(session, guardOf(session, hasUsableSession)))?.snapshot;
  if (!snapshot || 'status' in snapshot) return null;
  return readSignedCopy(snapshot, signIntentId ?? snapshot.signIntentId);
}
