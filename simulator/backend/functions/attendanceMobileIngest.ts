/*
 * Receives attendance operations from phones and lets a phone ask later what became of them. Both
 * calls first go through `ownerOf`, which settles the session, the company and the batch size; the
 * receipt rules then handle the operations one at a time, and results come back in the order sent.
 * Ingesting writes, while the lookup only reads and can add hints for operations known just by
 * their identity. The shape of the lookup's answer depends on the protocol version the phone
 * names.
 */
import { type Infer, v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import { lookUpOperation, receiveOperation } from '../rules/receipts';
import { identityHintOf } from '../rules/recovery/identityHints';
import { findSession, type SignedIn } from '../rules/sessions';
import type { Reader } from '../store';

const LARGEST_BATCH = 25;
const LARGEST_LOOKUP = 50;
/**
 * This is 1024 × 1024 bytes, applied to the operations as JSON text.
 */
const LARGEST_LOOKUP_BYTES = 1_048_576;

const operation = v.object({
  operationId: v.string(),
  idempotencyKey: v.string(),
  companyId: v.string(),
  workerId: v.string(),
  projectId: v.optional(v.string()),
  eventType: v.string(),
  mobileSessionId: v.string(),
  mobileSegmentId: v.optional(v.string()),
  sessionGeneration: v.optional(v.number()),
  transitionSeq: v.number(),
  payloadHash: v.string(),
  payload: v.record(v.string(), v.any()),
  serverEntryId: v.optional(v.string()),
});

const identity = v.object({
  companyId: v.string(),
  workerId: v.string(),
  projectId: v.string(),
  operationId: v.string(),
  idempotencyKey: v.string(),
  sessionGeneration: v.number(),
  eventType: v.string(),
});

export const ingestBatch = mutation({
  args: { sessionToken: v.string(), companyId: v.string(), operations: v.array(operation) },
  run: (context, args) => {
    const signedIn = ownerOf(context, args, LARGEST_BATCH);
    // An empty batch is refused only when ingesting; a lookup may send no operations and ask for
    // identity hints alone.
    if (args.operations.length === 0) throw refusal('batch_empty', 'At least one operation is needed');
    return { results: args.operations.map((one) => receiveOperation(context.db, signedIn, one, context.now)) };
  },
});

export const lookupExactReceipts = query({
  args: {
    sessionToken: v.string(),
    companyId: v.string(),
    operations: v.array(operation),
    protocolVersion: v.optional(v.literal(2)),
    identityRequests: v.optional(v.array(identity)),
    includeMaterializationHints: v.optional(v.boolean()),
    includeNativeCheckInContextHints: v.optional(v.boolean()),
  },
  run: (context, args) => {
    const signedIn = ownerOf(context, args, LARGEST_LOOKUP);
    // Bytes are counted rather than characters, since a letter such as "ă" takes two bytes in
    // UTF-8. The count limit in `ownerOf` has already been applied, so at most 50 operations are
    // serialised here.
    if (Buffer.byteLength(JSON.stringify(args.operations)) > LARGEST_LOOKUP_BYTES) {
      throw refusal('batch_too_large', `At most ${LARGEST_LOOKUP_BYTES} bytes at once`);
    }
    const results = args.operations.map((one) => lookUpOperation(context.db, signedIn, one));
    if ((args.identityRequests?.length ?? 0) > LARGEST_LOOKUP) {
      throw refusal('batch_too_large', `At most ${LARGEST_LOOKUP} identities at once`);
    }
    // Without identity requests this stays undefined, not an empty list. The whole of `args` is
    // passed along because it carries the two flags that ask for hints.
    const identityHints = args.identityRequests?.map((one) =>
      identityHintOf(context.db, signedIn.worker._id, one, args),
    );
    // Callers that do not name version 2 get neither the identity hints nor the two newer result
    // fields, which are blanked below.
    if (args.protocolVersion === 2) return { results, identityHints };
    return {
      results: results.map((one) => ({ ...one, operationFingerprint: undefined, reviewResolutionV1: undefined })),
    };
  },
});

interface Batch {
  sessionToken: string;
  companyId: string;
  operations: Infer<typeof operation>[];
}

function ownerOf({ db, now }: { db: Reader; now: number }, batch: Batch, limit: number): SignedIn {
  // Dismissed workers are let in here on purpose, unlike with a plain session check, so their
  // phones can still deliver and look up attendance. A string as the result is the reason no
  // session was found, and it is passed on as `sessionCode`.
  const found = findSession(db, batch.sessionToken, now, { alsoDismissed: true });
  if (typeof found === 'string') {
    throw refusal('invalid_worker_session', 'Worker session is invalid', { sessionCode: found });
  }
  // The company the phone names is only compared; the one used from here on is the session's.
  if (found.company._id !== batch.companyId) throw refusal('tenant_scope_mismatch', 'Another company was named');
  if (batch.operations.length > limit) throw refusal('batch_too_large', `At most ${limit} operations at once`);
  return found;
}
