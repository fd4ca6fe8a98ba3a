/*
 * Sends a worker's drawn signature for a document to the backend and accepts only a receipt that
 * matches it. signMobileAgentRelease1WorkerDocument copies its input, ties it to the session, gets
 * the evidence and gathers everything in one set of values. requestOf turns these values both into
 * the request and into the basis of the payload hash, so the two cannot drift apart. checkSendable
 * and checkReviewed hold the conditions that must be met before anything is sent.
 */
import { crypto } from '#platform/crypto';
import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';
import { callNow } from '@/services/foundation/callNow';
import type { BackendArguments } from '@/services/foundation/convex';
import { demand } from '@/utils/importValues';
import { copyPlainRecord, dropUndefined, isRecord } from '@/utils/plainData';
import { getMobileAgentRelease1VerifiedEvidence } from '../bridge/fieldWork';
import { timedId } from '../ids';
import type { MobileAgentSession } from '../runtime/transport';
import { requireRelease1Session, sameSigningSession } from '../session';
import { callOf, isInstant, type MobileAgentWire, requiredText } from '../wire/wire';
import { SESSION_CHANGED } from './answers';
import { isWholeBetween, normalizeWorkerPdfContent, parseWorkerDocumentContent, sameWorkerPdfContent } from './content';
import type { WorkerDocumentSignIntent, WorkerDocumentSignReceipt, WorkerPdfContent } from './types';

export const WORKER_DOCUMENT_SIGN_POLICY_VERSION = 'internal_authenticated_confirmation_v1';

const MAX_SIGNATURE_CHARS = 2_000_000;

export interface Confirmation {
  intent: WorkerDocumentSignIntent;
  operationId: string;
  signatureData: string;
  /** Of a PDF document: the PDF that the worker has paged through. */
  reviewedContent?: WorkerPdfContent;
}

interface SignedValues {
  signIntentId: string;
  operationId: string;
  idempotencyKey: string;
  expectedContentHash: string;
  signatureData: string;
  evidence: FieldEvidenceEnvelope;
  reviewedContent?: WorkerPdfContent;
}

export const createDocumentOperationId = () => timedId('worker_document_sign');

export const deepCopy = <T extends object>(record: T) => copyPlainRecord(record) as T;

/** Answers the operation id as it is sent. */
export function checkSendable({ operationId, signatureData }: Confirmation): string {
  const id = requiredText(operationId, 'document_sign_operation_id');
  // The length is measured on what requiredText answers, so that value, not the raw input, is the
  // one to use afterwards.
  demand(isWholeBetween(id.length, 8, 180), 'document_sign_operation_id_invalid');
  demand(
    typeof signatureData === 'string' && isWholeBetween(signatureData.length, 1, MAX_SIGNATURE_CHARS),
    'document_signature_data_invalid',
  );
  return id;
}

/** A PDF is signed only as it was read, and nothing else comes with a PDF. */
export function checkReviewed({ content: raw }: WorkerDocumentSignIntent, reviewed: WorkerPdfContent | undefined) {
  const content = parseWorkerDocumentContent(raw);
  // A PDF without a reviewed copy fails here. The next line refuses a reviewed copy that differs
  // from the PDF, and also one that comes with a document of another kind.
  demand(reviewed || content.kind !== 'pdf', 'document_pdf_review_required');
  demand(!reviewed || (content.kind === 'pdf' && sameWorkerPdfContent(content, reviewed)), 'document_content_changed');
}

/** Never the coordinates. */
function sentEvidence({
  capturedAt,
  locationState,
  mockState,
  accuracyM,
  provider,
  archiveRef,
}: FieldEvidenceEnvelope) {
  // A null accuracy, provider or archiveRef becomes undefined and is left out, so it appears
  // neither in the request nor in the hashed text.
  return dropUndefined({
    capturedAt,
    locationState,
    mockState,
    accuracyMeters: accuracyM ?? undefined,
    provider: provider ?? undefined,
    archiveRef: archiveRef
      ? {
          streamId: archiveRef.streamId,
          sequence: archiveRef.sequence,
          ordinal: archiveRef.ordinal,
          objectSha256: archiveRef.objectSha256,
        }
      : undefined,
  });
}

/** The backend hashes the same text: the order of the members is part of the protocol. */
const requestOf = (values: SignedValues) =>
  dropUndefined({
    signIntentId: values.signIntentId,
    operationId: values.operationId,
    idempotencyKey: values.idempotencyKey,
    expectedContentHash: values.expectedContentHash,
    signatureMethod: 'drawn',
    signatureData: values.signatureData,
    policyVersion: WORKER_DOCUMENT_SIGN_POLICY_VERSION,
    evidence: sentEvidence(values.evidence),
    reviewedContent: values.reviewedContent && { ...normalizeWorkerPdfContent(values.reviewedContent) },
  });

export async function computeWorkerDocumentSignPayloadHash(values: SignedValues): Promise<string> {
  const request = requestOf(values);
  // archiveRef is taken out so that it can be put back behind coordinateStatus, as the order
  // decides the hash.
  const { archiveRef, ...reading } = request.evidence;
  // coordinateStatus belongs to the hashed text only and is not part of the request. With an
  // archiveRef it reads archive_verified, without one not_available, and JSON then omits the
  // undefined archiveRef.
  const evidence = { ...reading, coordinateStatus: archiveRef ? 'archive_verified' : 'not_available', archiveRef };
  // Spreading the request first keeps evidence at its old place among the members, although its
  // value is replaced.
  return `worker-document-sign:v1:sha256:${await crypto.sha256(JSON.stringify({ ...request, evidence }))}`;
}

/** Whether the worker is still signed in afterwards is the caller's question, once it has stored the receipt. */
export async function signMobileAgentRelease1WorkerDocument(
  input: Confirmation & {
    evidence?: FieldEvidenceEnvelope;
    /** For whom it is to be signed. Nobody else signs it. */
    expectedSession?: MobileAgentSession;
    wire?: MobileAgentWire;
  },
): Promise<WorkerDocumentSignReceipt> {
  const { signatureData, wire } = input;
  // The copies are made before the first wait, so that a caller who changes his objects later does
  // not change what is checked, hashed and sent.
  const intent = deepCopy(input.intent);
  const givenEvidence = input.evidence && deepCopy(input.evidence);
  const reviewedContent = input.reviewedContent && normalizeWorkerPdfContent(input.reviewedContent);
  const session = await requireRelease1Session();
  // The worker may have changed between the confirmation and this call. The check stands before
  // the evidence is fetched and before anything is sent.
  demand(!input.expectedSession || sameSigningSession(input.expectedSession, session), SESSION_CHANGED);
  const operationId = checkSendable(input);
  // Evidence is fetched only when the caller brought none.
  const evidence = givenEvidence ?? (await getMobileAgentRelease1VerifiedEvidence());
  checkReviewed(intent, reviewedContent);

  const { signIntentId, signatureId, frozenContentHash } = intent;
  // The key is the operation id itself, so a repeat must use the same operationId to carry the
  // same key.
  const ids = { operationId, idempotencyKey: operationId };
  const values = {
    signIntentId,
    ...ids,
    expectedContentHash: frozenContentHash,
    signatureData,
    evidence,
    reviewedContent,
  };
  // Computed from the same values that are sent, and needed afterwards to recognise the receipt.
  const payloadHash = await computeWorkerDocumentSignPayloadHash(values);
  // Given up, it must not go out behind his back.
  const send = wire
    ? callOf(session, wire.mutation)
    : (name: string, args: BackendArguments) => callNow(session, name, { deviceId: session.deviceId, ...args });
  const answer = await send('forms:signWorkerDocumentForSession', requestOf(values));

  demand(isRecord(answer), 'document_sign_receipt_invalid');
  const { status, signedAt } = answer;
  // The answer must repeat each of these exactly: both ids, the payload hash, the signatureId and
  // the frozen content hash. A single difference refuses the receipt.
  const echoed = { ...ids, payloadHash, signatureId, frozenContentHash };
  // A duplicate counts as success like a first acceptance. An error from here on comes after the
  // backend has answered, so it does not show that the document is unsigned.
  demand(
    (status === 'accepted' || status === 'duplicate') &&
      isInstant(signedAt) &&
      Object.entries(echoed).every(([name, value]) => answer[name] === value),
    'document_sign_receipt_mismatch',
  );
  const receiptId = requiredText(answer.receiptId, 'document_sign_receipt_id');
  // The echoed values are the phone's own, already found equal to the answer's. Anything but true
  // for replayed is read as false.
  return { receiptId, ...echoed, status, replayed: answer.replayed === true, signedAt };
}
