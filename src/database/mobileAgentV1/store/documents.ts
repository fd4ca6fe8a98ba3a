/*
 * Keeps two JSON records for each owner under meta keys: the signature confirmation that goes to
 * the server, and the cached PDF. A confirmation is saved with a null receipt, and completing it
 * fills the receipt in, which frees the place for the next operation. The two records guard each
 * other: saving a reviewed confirmation checks the cached PDF, and replacing the PDF checks the
 * waiting confirmation. Each of these checks runs in the same transaction as its write, so the
 * other record cannot change in between through this queue.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { isFilled, isRecord, type PlainRecord } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { readMeta, writeMeta } from '../meta';
import type { DocumentPdfCacheRecord, MobileAgentScope, SavedDocumentConfirmation } from '../types';
import { assertScope, serializeBoundedObject } from './checks';
import { type ConnectionSource, transact } from './context';

const MAX_OPERATION_ID_CHARS = 180;
const MAX_RECORD_CHARS = 3_000_000;
const MAX_RECEIPT_CHARS = 10_000;

/** Without the generation: a signature that waits is still there after a new sign-in. */
function ownerText(scope: MobileAgentScope): string {
  assertScope(scope);
  // A JSON array keeps the parts apart whatever characters they hold: 'a,b' and 'c' cannot give
  // the same text as 'a' and 'b,c'. The order is part of the stored key, so changing it would
  // leave existing records unfound.
  return JSON.stringify([scope.companyId, scope.workerId, scope.deviceId]);
}

export const documentConfirmationKey = (scope: MobileAgentScope) => `document_confirmation_v1:${ownerText(scope)}`;
export const documentPdfCacheKey = (scope: MobileAgentScope) => `document_pdf_cache_v1:${ownerText(scope)}`;

async function readConfirmation(db: SqliteConnection, key: string): Promise<SavedDocumentConfirmation | null> {
  const text = await readMeta(db, key);
  // Null means that nothing is stored. A stored text 'null' gets past this line and fails the
  // check below.
  if (text === null) return null;
  const saved: SavedDocumentConfirmation = JSON.parse(text);
  demand(
    isRecord(saved) && typeof saved.operationId === 'string' && isRecord(saved.payload),
    'document_confirmation_corrupt',
  );
  return saved;
}

async function readPdfCache(db: SqliteConnection, key: string): Promise<DocumentPdfCacheRecord | null> {
  const text = await readMeta(db, key);
  if (text === null) return null;
  const record: DocumentPdfCacheRecord = JSON.parse(text);
  demand(isRecord(record), 'document_pdf_cache_invalid');
  return record;
}

/** Whether a confirmation speaks of this very document, and of the PDF as the phone holds it. */
function refersTo({ intent, reviewedContent }: PlainRecord, snapshot: unknown): boolean {
  // The reviewed content is compared as JSON text, so the order of its keys counts: {"a":1,"b":2}
  // does not match {"b":2,"a":1}. Without reviewed content the two identifiers decide alone.
  return (
    isRecord(intent) &&
    isRecord(snapshot) &&
    intent.signIntentId === snapshot.signIntentId &&
    intent.frozenContentHash === snapshot.frozenContentHash &&
    (!reviewedContent || JSON.stringify(reviewedContent) === JSON.stringify(snapshot.content))
  );
}

export async function getDocumentConfirmation(source: ConnectionSource, scope: MobileAgentScope) {
  const key = documentConfirmationKey(scope);
  return readConfirmation(await source.getDb(), key);
}

/** One confirmation at a time may wait for the server. One that has its answer gives way to the next. */
export async function saveDocumentConfirmation(
  source: ConnectionSource,
  scope: MobileAgentScope,
  operationId: string,
  request: object,
): Promise<void> {
  demand(isFilled(operationId) && operationId.length <= MAX_OPERATION_ID_CHARS, 'document_operation_invalid');
  const key = documentConfirmationKey(scope);
  // Serialized before the transaction is queued, so a later change to the caller's object cannot
  // reach what is compared and stored.
  const payloadText = serializeBoundedObject(request, 'document confirmation', MAX_RECORD_CHARS);

  return transact(source, 'saveDocumentConfirmation', async (db) => {
    const saved = await readConfirmation(db, key);
    // A retry with the same id and payload succeeds without a write, which keeps a receipt that
    // has arrived meanwhile. The same id with another payload is refused.
    if (saved?.operationId === operationId) {
      demand(JSON.stringify(saved.payload) === payloadText, 'document_confirmation_collision');
      return;
    }
    demand(!saved || saved.receipt, 'document_confirmation_unresolved');
    // Parsed back from the bounded text, so the checks see what will be stored and not the
    // caller's object.
    const payload: PlainRecord = JSON.parse(payloadText);
    if (payload.reviewedContent) {
      const cached = await readPdfCache(db, documentPdfCacheKey(scope));
      demand(refersTo(payload, cached?.snapshot), 'document_pdf_cache_changed');
    }
    await writeMeta(db, key, JSON.stringify({ operationId, payload, receipt: null }), officeTime.now());
  });
}

export async function completeDocumentConfirmation(
  source: ConnectionSource,
  scope: MobileAgentScope,
  operationId: string,
  answer: object,
): Promise<void> {
  const key = documentConfirmationKey(scope);
  return transact(source, 'completeDocumentConfirmation', async (db) => {
    const saved = await readConfirmation(db, key);
    // This also fails when nothing is saved, because undefined does not equal the operation id.
    demand(saved?.operationId === operationId, 'document_confirmation_mismatch');
    const receipt = JSON.parse(serializeBoundedObject(answer, 'document confirmation receipt', MAX_RECEIPT_CHARS));
    await writeMeta(db, key, JSON.stringify({ ...saved, receipt }), officeTime.now());
  });
}

export async function getDocumentPdfCache(source: ConnectionSource, scope: MobileAgentScope) {
  const key = documentPdfCacheKey(scope);
  return readPdfCache(await source.getDb(), key);
}

/** The PDF that a waiting confirmation refers to cannot be replaced by another. */
export async function putDocumentPdfCache(
  source: ConnectionSource,
  scope: MobileAgentScope,
  record: DocumentPdfCacheRecord,
): Promise<void> {
  const key = documentPdfCacheKey(scope);
  const text = serializeBoundedObject(record, 'document PDF cache', MAX_RECORD_CHARS);
  const { snapshot } = record;
  demand(
    isRecord(snapshot) && typeof snapshot.signIntentId === 'string' && typeof snapshot.frozenContentHash === 'string',
    'document_pdf_cache_invalid',
  );
  return transact(source, 'putDocumentPdfCache', async (db) => {
    const saved = await readConfirmation(db, documentConfirmationKey(scope));
    // An answered confirmation no longer holds the PDF. A waiting one without reviewed content
    // lets the content change as long as both identifiers stay the same.
    demand(!saved || saved.receipt || refersTo(saved.payload, snapshot), 'document_confirmation_unresolved');
    await writeMeta(db, key, text, officeTime.now());
  });
}
