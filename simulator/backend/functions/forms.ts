/*
 * Shows a worker the documents waiting for their signature, takes the signature, and gives back
 * what they have signed. A sign intent holds the form and, once signed, the signature itself, so
 * the same record moves from the pending list to the signed one. Signing checks the request
 * against the intent's frozen content hash and, for a PDF, against the description of the file
 * that was read. Each signature is known by its operation id, and a repeat gets the first receipt
 * again.
 */
import { paginationOptsValidator } from 'convex/server';
import { type Infer, v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import { FROM_PHONE, requirePhone } from '../rules/agent/access';
import { fingerprintOf } from '../rules/fingerprint';
import {
  changePendingIntent,
  requireOpen,
  requireOwnIntent,
  requireSigned,
  type SignedIntent,
  type SignIntent,
} from '../rules/forms/intents';
import { descriptorOf } from '../rules/forms/sourcePdf';
import { randomId } from '../store';

/**
 * A phone that sends 1 is also shown PDF documents in its pending list, and gets a description of
 * the content with each form.
 */
const contentProtocolVersion = v.optional(v.literal(1));

const signing = v.object({
  ...FROM_PHONE,
  signIntentId: v.string(),
  operationId: v.string(),
  idempotencyKey: v.string(),
  expectedContentHash: v.string(),
  signatureMethod: v.literal('drawn'),
  signatureData: v.string(),
  policyVersion: v.literal('internal_authenticated_confirmation_v1'),
  evidence: v.object({
    capturedAt: v.number(),
    locationState: v.string(),
    mockState: v.string(),
    accuracyMeters: v.optional(v.number()),
    provider: v.optional(v.string()),
    archiveRef: v.optional(
      v.object({ streamId: v.string(), sequence: v.number(), ordinal: v.number(), objectSha256: v.string() }),
    ),
  }),
  reviewedContent: v.optional(
    v.object({
      schemaVersion: v.literal(1),
      kind: v.literal('pdf'),
      sha256: v.string(),
      byteLength: v.number(),
      pageCount: v.number(),
      fileName: v.string(),
      mimeType: v.literal('application/pdf'),
      validationVersion: v.literal('static-pdf-v1'),
    }),
  ),
});

/**
 * Builds the part that pending and signed documents have in common; each caller adds its own
 * fields.
 */
function formOf(intent: SignIntent, version: 1 | undefined) {
  const { _id, submissionId, formNumber, preview, data, notes, frozenContentHash, pdf } = intent;
  const content = pdf ? descriptorOf(pdf) : { schemaVersion: 1, kind: 'structured' };
  const form = { signIntentId: _id, submissionId, formNumber, templateName: preview.name, preview, data, notes };
  // Without a version the spread adds nothing, so the content member is absent and not undefined.
  return { ...form, frozenContentHash, ...(version && { content }) };
}

export const listWorkerSignIntentsForSession = query({
  args: { ...FROM_PHONE, contentProtocolVersion },
  run: (context, args) => {
    const { worker } = requirePhone(context, args);
    const version = args.contentProtocolVersion;
    // An intent is left out from the very moment it expires, even while its status is still
    // pending. A PDF is hidden from a phone that sent no protocol version, while structured forms
    // are shown to both.
    return context.db
      .all('signIntents', (one) => one.workerId === worker._id && one.status === 'pending')
      .filter(({ expiresAt, pdf }) => expiresAt > context.now && (version || !pdf))
      .map((intent) => {
        const { signatureId, expiresAt, status } = intent;
        return { ...formOf(intent, version), signatureId, projectId: null, expiresAt, status };
      });
  },
});

export const listWorkerSignedDocumentsForSession = query({
  args: { ...FROM_PHONE, paginationOpts: paginationOptsValidator },
  run: (context, args) => {
    const { worker } = requirePhone(context, args);
    // Unsigned intents map to an empty list and so fall away. The rows carry just the id and the
    // time; the document itself is fetched by id.
    const signed = context.db
      .all('signIntents', (one) => one.workerId === worker._id)
      .flatMap(({ _id, signature }) => (signature ? [{ signIntentId: _id, signedAt: signature.signedAt }] : []));
    return context.paginate(signed, (one) => [one.signedAt, one.signIntentId], args.paginationOpts);
  },
});

export const getWorkerSignedDocumentForSession = query({
  args: { ...FROM_PHONE, signIntentId: v.string(), contentProtocolVersion },
  run: (context, args) => {
    const { worker } = requirePhone(context, args);
    const intent = requireSigned(requireOwnIntent(context.db, worker._id, args.signIntentId));
    const { signedAt, receiptId, signatureData } = intent.signature;
    const form = formOf(intent, args.contentProtocolVersion);
    return { ...form, signedAt, receiptId, signatureData, signatureMethod: 'drawn' };
  },
});

/** Records arrive with their members sorted; the hash has an order of its own. */
function payloadHashOf(request: Infer<typeof signing>): string {
  const { signIntentId, operationId, idempotencyKey, expectedContentHash, signatureMethod, signatureData } = request;
  const { capturedAt, locationState, mockState, accuracyMeters, provider, archiveRef: at } = request.evidence;
  // The fields are written out one by one because their order counts, so moving, adding or
  // dropping one changes the hash. The session fields are left out. The coordinate status is not
  // sent by the phone: it follows from whether an archive reference is there.
  return `worker-document-sign:v1:sha256:${fingerprintOf({
    signIntentId,
    operationId,
    idempotencyKey,
    expectedContentHash,
    signatureMethod,
    signatureData,
    policyVersion: request.policyVersion,
    evidence: {
      capturedAt,
      locationState,
      mockState,
      accuracyMeters,
      provider,
      coordinateStatus: at ? 'archive_verified' : 'not_available',
      archiveRef: at && {
        streamId: at.streamId,
        sequence: at.sequence,
        ordinal: at.ordinal,
        objectSha256: at.objectSha256,
      },
    },
    reviewedContent: request.reviewedContent && descriptorOf(request.reviewedContent),
  })}`;
}

/**
 * Serves both the first answer and a repeat, which differ only in status and the replayed flag.
 * The idempotency key is given as the operation id because signing accepts no other.
 */
function receiptOf({ signature, signatureId, frozenContentHash }: SignedIntent, status: 'accepted' | 'duplicate') {
  const { operationId, payloadHash, receiptId, signedAt } = signature;
  const ids = { operationId, idempotencyKey: operationId, receiptId, signatureId };
  return { ...ids, status, replayed: status === 'duplicate', payloadHash, frozenContentHash, signedAt };
}

export const signWorkerDocumentForSession = mutation({
  args: signing.fields,
  run: (context, request) => {
    const { db, now } = context;
    const { worker } = requirePhone(context, request);
    const { operationId, signatureData, evidence, reviewedContent: reviewed } = request;
    // The search covers all the worker's intents, not just the one named, so an operation id can
    // sign one document only.
    const known = db.first(
      'signIntents',
      (one) => one.workerId === worker._id && one.signature?.operationId === operationId,
    );
    // Has to come before requireOpen, since the first run has already signed the intent and a
    // retry would find it closed. The receipt is built from the stored signature, not from the
    // repeated request.
    if (known) return receiptOf(requireSigned(known), 'duplicate');

    if (request.idempotencyKey !== operationId)
      throw refusal('idempotency_key_mismatch', 'The key is the operation id');
    const intent = requireOwnIntent(db, worker._id, request.signIntentId);
    requireOpen(intent, now);
    // The phone signs what it showed, so its hash has to equal the one frozen with the intent.
    if (request.expectedContentHash !== intent.frozenContentHash) {
      throw refusal('content_hash_mismatch', 'The document has changed');
    }
    if (intent.pdf && !reviewed) throw refusal('document_pdf_review_required', 'The PDF has to be read first');
    // Refuses a reviewed file where the document has no PDF, as well as one that differs from the
    // intent's. Both sides pass through descriptorOf, so the fingerprints compare the same fields
    // in the same order.
    if (
      reviewed &&
      !(intent.pdf && fingerprintOf(descriptorOf(reviewed)) === fingerprintOf(descriptorOf(intent.pdf)))
    ) {
      throw refusal('document_content_changed', 'Another PDF was read');
    }
    const payloadHash = payloadHashOf(request);
    // The signing time is the server's; the moment the phone recorded stays in the evidence. The
    // payload hash is stored so that a later receipt repeats it without working it out again.
    const signature = { operationId, payloadHash, receiptId: randomId(), signatureData, signedAt: now, evidence };
    const signed = changePendingIntent(db, intent._id, { status: 'signed', signature }, now);
    return receiptOf(requireSigned(signed), 'accepted');
  },
});
