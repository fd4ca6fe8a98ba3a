/*
 * Describes a worker's document at each stage: the intent that waits for a signature, the signed
 * copy, the server's receipt, and the confirmation saved while that receipt is awaited. The intent
 * and the copy share the fields of `FilledForm`, and `WorkerDocument` joins the two. These are
 * types alone, so answers from outside must be checked before they are given one of them.
 */
import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';
import type { PlainRecord } from '@/utils/plainData';

export interface WorkerPdfContent {
  schemaVersion: 1;
  kind: 'pdf';
  sha256: string;
  byteLength: number;
  pageCount: number;
  fileName: string;
  mimeType: 'application/pdf';
  validationVersion: 'static-pdf-v1';
}

/**
 * Told apart by `kind`. Only `pdf` carries a hash, a size and a page count that a file can be
 * checked against.
 */
export type WorkerDocumentContent = { schemaVersion: 1; kind: 'structured' } | WorkerPdfContent;

export interface DocumentPreview {
  version: number;
  name: string;
  type: string;
  description: string | null;
  fields: { id: string; label: string; type: string; required: boolean }[];
  requiresSignatures: { role: string; label: string; required: boolean }[];
}

interface FilledForm {
  signIntentId: string;
  submissionId: string;
  formNumber: string;
  templateName: string;
  data: PlainRecord;
  notes: string | null;
  frozenContentHash: string;
  /** A document without one is structured. */
  content?: WorkerDocumentContent;
}

/** A document that waits for the worker's signature. */
export interface WorkerDocumentSignIntent extends FilledForm {
  signatureId: string;
  projectId: string | null;
  expiresAt: number;
  status: 'pending';
  /**
   * Can be null here, whereas a signed copy must have one.
   */
  preview: DocumentPreview | null;
}

/** Told from an intent by having no `status`. */
export interface WorkerSignedDocumentCopy extends FilledForm {
  preview: DocumentPreview;
  signedAt: number;
  receiptId: string;
  signatureData: string;
  signatureMethod: string;
}

export type WorkerDocument = WorkerDocumentSignIntent | WorkerSignedDocumentCopy;

export interface WorkerSignedDocumentPage {
  page: { signIntentId: string; signedAt: number | null }[];
  isDone: boolean;
  continueCursor: string;
}

export interface WorkerDocumentSignReceipt {
  receiptId: string;
  operationId: string;
  idempotencyKey: string;
  payloadHash: string;
  status: 'accepted' | 'duplicate';
  replayed: boolean;
  signatureId: string;
  frozenContentHash: string;
  signedAt: number;
}

/**
 * The receipt is in one of three states: null, accepted or duplicate, or rejected with a reason.
 * Once it is not null, `status` tells the other two apart.
 */
export interface SavedDocumentConfirmation {
  operationId: string;
  payload: {
    intent: WorkerDocumentSignIntent;
    signatureData: string;
    evidence: FieldEvidenceEnvelope;
    reviewedContent?: WorkerPdfContent;
  };
  /** Null while it waits for the server. */
  receipt: WorkerDocumentSignReceipt | { status: 'rejected'; reason: string } | null;
}

/** Fails once the owner, or whoever asked, no longer wants the result. */
export type Guard = () => void | Promise<void>;
