/*
 * Queues encrypted media for upload and follows each one until the server's receipt settles it.
 * The functions check their arguments and the owner's scope, then hand the work to the shared
 * outbox code together with MANIFESTS, which holds what is particular to media. A manifest is
 * enqueued, claimed under a lease, and then either settled by a receipt or marked as failed by the
 * same lease holder. A failed one can be claimed again unless the failure was final.
 */
import { demand } from '@/utils/importValues';
import { isFilled } from '@/utils/plainData';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { type Columns, listRows } from '../../sql';
import type {
  ClaimRequest,
  EnqueueOutcome,
  FailureReport,
  MediaManifest,
  MediaReceipt,
  MobileAgentScope,
  NewMediaManifest,
  StateAfterFailure,
} from '../types';
import { assertNonEmpty, assertScope, boundedCount, isTimestamp, serializeBoundedObject } from './checks';
import { type ConnectionSource, transact } from './context';
import { byCreation, claim, enqueueOnce, fail, listClaimable, type Outbox, settle } from './outbox';
import { knownOrNull, ownerColumns, toRecord } from './rows';
import { assertMediaTexts, assertSealedMedia, fileColumns, mediumColumns } from './sealedMedia';

const MAX_METADATA_CHARS = 32_768;
const MOST_LISTED = 2000;

/**
 * Since givesUp is false, a retryable failure leads back to waiting however many attempts were
 * made; a failure that is not retryable makes a dead letter. A claim lasts five minutes unless the
 * request says otherwise, and moves the row to the claimer's session generation. The mapper can be
 * named before its definition because function declarations are hoisted.
 */
const MANIFESTS: Outbox<MediaManifest> = {
  table: 'media_manifest_outbox_v1',
  noun: 'media manifest',
  idColumn: 'media_id',
  readyIndex: 'idx_media_manifest_ready',
  batch: { usual: 4, most: 10 },
  leaseMs: 300_000,
  givesUp: false,
  hasDisposition: true,
  claimTakesOverGeneration: true,
  labels: { claim: 'claim_media_manifests', done: 'apply_media_receipt', fail: 'fail_media_manifest' },
  toItem: mapMediaManifest,
};

interface OwnedMedium {
  scope: MobileAgentScope;
  mediaId: string;
}

/**
 * With givesUp false, fail() writes no disposition other than 'permanent' to these rows, so that
 * is the one value to recognise.
 */
function mapMediaManifest(row: Columns): MediaManifest {
  return {
    ...toRecord<MediaManifest>(row),
    failureDisposition: knownOrNull(['permanent'], row.failure_disposition),
    serverReceiptStatus: knownOrNull(['delivered', 'duplicate'], row.server_receipt_status),
  };
}

/** The same medium sealed a second time is a repeat: the answer names the first file, and the caller drops its own. */
export async function enqueueMediaManifest(
  source: ConnectionSource,
  request: NewMediaManifest,
): Promise<EnqueueOutcome & { manifest: MediaManifest }> {
  const { scope, mediaId, clientMessageId, threadId, occurredAt } = request;
  assertScope(scope);
  assertMediaTexts({ mediaId, clientMessageId, threadId });
  assertSealedMedia(request, 'media');
  demand(isTimestamp(occurredAt), 'media timestamp is invalid');
  // A repeat must agree with the stored row in all of this. Hence the normal forms: "IMAGE/JPEG"
  // becomes "image/jpeg", and a missing reply becomes null, so that equal requests compare as
  // equal.
  const content = {
    ...mediumColumns(request),
    mime_type: request.mimeType.toLowerCase(),
    thread_id: threadId,
    reply_to_message_id: request.replyToMessageId ?? null,
    metadata_json: serializeBoundedObject(request.metadata, 'media metadata', MAX_METADATA_CHARS),
    occurred_at: occurredAt,
  };

  // The row is sought by media id first, then by client message id. The file columns go in as
  // details, which are stored with a new row and not compared in a repeat. The time of the event
  // also becomes the row's creation time, which decides its place in lists and claims.
  const { item, ...outcome } = await transact(source, 'enqueue_media_manifest', (db) =>
    enqueueOnce(db, MANIFESTS, {
      scope,
      id: mediaId,
      alias: { client_message_id: clientMessageId },
      content,
      details: fileColumns(request),
      createdAt: occurredAt,
      collision: `media manifest identity collision: ${mediaId}`,
    }),
  );
  return { manifest: item, ...outcome };
}

export async function listMediaManifests(
  source: ConnectionSource,
  scope: MobileAgentScope,
  limit = 500,
  newestFirst = false,
): Promise<MediaManifest[]> {
  assertScope(scope);
  const db = await source.getDb();
  const order = byCreation(newestFirst);
  const rows = await listRows(db, MANIFESTS.table, ownerColumns(scope), order, boundedCount(limit, MOST_LISTED));
  return rows.map(mapMediaManifest);
}

/**
 * Uses the same query as a claim, cut to one row, but takes no lease. Another claimer may
 * therefore have the row by the time the caller acts on the answer.
 */
export async function hasReadyMediaManifests(
  source: ConnectionSource,
  scope: MobileAgentScope,
  now: OfficeMoment = officeTime.now(),
) {
  assertScope(scope);
  return (await listClaimable(await source.getDb(), MANIFESTS, scope, now, 1)).length > 0;
}

export function claimMediaManifests(source: ConnectionSource, request: ClaimRequest) {
  return claim(source, MANIFESTS, request);
}

export async function applyMediaReceipt(
  source: ConnectionSource,
  { scope, mediaId, owner, receipt, now }: OwnedMedium & { owner: string; receipt: MediaReceipt; now?: number },
): Promise<void> {
  assertScope(scope);
  assertNonEmpty(owner, 'owner');
  const within = ownerColumns(scope);
  // The receipt is read after the lease has been checked and before anything is written. If a
  // demand in it fails, the manifest stays with its holder.
  return settle(source, MANIFESTS, mediaId, { owner, now, within, readReceipt: (row) => readReceipt(row, receipt) });
}

function readReceipt(row: Columns, receipt: MediaReceipt): Columns {
  demand(receipt.mediaId === row.media_id, 'media receipt identity mismatch');
  // Only the receipt's hash is lowered here, so the comparison relies on the stored one being in
  // lower case.
  demand(receipt.sha256.toLowerCase() === row.plaintext_sha256, 'media receipt hash mismatch');
  demand(isFilled(receipt.messageId) && isFilled(receipt.receiptId), 'media receipt server identity is missing');
  demand(isTimestamp(receipt.acceptedAt), 'media receipt timestamp is invalid');
  return {
    server_message_id: receipt.messageId,
    server_receipt_id: receipt.receiptId,
    server_receipt_status: receipt.status,
    server_accepted_at: receipt.acceptedAt,
  };
}

/**
 * A retryable failure waits until nextRetryAt, or 30 seconds from now when none is given.
 * Otherwise the manifest becomes a dead letter at once. A caller that no longer holds the lease is
 * refused.
 */
export async function markMediaManifestFailed(
  source: ConnectionSource,
  failure: FailureReport & OwnedMedium,
): Promise<StateAfterFailure> {
  assertScope(failure.scope);
  return fail(source, MANIFESTS, failure.mediaId, failure, ownerColumns(failure.scope));
}
