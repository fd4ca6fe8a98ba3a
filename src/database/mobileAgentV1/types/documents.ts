import type { PlainRecord } from '@/utils/plainData';

/** A signature that was drawn on this phone. It is unresolved until the server's answer stands in `receipt`. */
export interface SavedDocumentConfirmation {
  operationId: string;
  payload: PlainRecord;
  receipt: PlainRecord | null;
}

/** The PDF that the worker has reviewed, as the phone holds it. */
export interface DocumentPdfCacheRecord {
  version: number;
  snapshot: { signIntentId: string; frozenContentHash: string; content?: unknown };
  sealed: unknown;
}
