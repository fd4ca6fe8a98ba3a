import type { GpsArchiveChunkRow, GpsArchiveChunkTransition } from '@/database/offlineV2';
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { CHUNK_STATES } from '@/database/offlineV2/schema/states';
import { getAttendanceCaptureEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { recordsOf } from '@/utils/plainData';
import { findFinalRefusal } from '../failures';
import { asRecord, cleanText, finite } from '../values';
import type { Drain } from './drain';

type Chunk = GpsArchiveChunkRow;
type Move = Omit<GpsArchiveChunkTransition, 'companyId' | 'chunkId'>;

const PLACE_TAKEN = 'archive_sequence_conflict';

const confirms = (status: unknown) => status === 'verified' || status === 'duplicate';
/** A receipt names only a place in the stream. One for a chunk that never left is for another phone of this worker. */
const hasLeft = ({ state }: Chunk) => CHUNK_STATES.sent.includes(state);

function move({ store }: Drain, { companyId, chunkId }: Chunk, change: Move): Promise<Chunk> {
  return store.transitionGpsArchiveChunk({ companyId, chunkId, ...change });
}

/** After each wait: throws for another owner, and is false once the chunk's retention has ended. */
function mayGoOn(drain: Drain, chunk: Chunk): boolean {
  drain.assertOwner();
  return canUploadRawEvidence(chunk);
}

async function markVerified(drain: Drain, chunk: Chunk, verifiedAt: number): Promise<boolean> {
  const sampleIds = await drain.store.listGpsArchiveChunkSampleIds(chunk.companyId, chunk.chunkId);
  if (!mayGoOn(drain, chunk)) return false;
  const through = chunk.state === 'pending_verification' ? undefined : 'pending_verification';
  await move(drain, chunk, { toState: 'verified', through, verifiedAt });
  drain.result.verified += 1;
  drain.result.verifiedPoints += chunk.pointCount;
  drain.result.verifiedSampleIds.push(...sampleIds);
  return true;
}

/** Answers those of a stream's chunks that the backend has not confirmed. Never rejects: the next drain asks again. */
export async function applyReceipts(drain: Drain, streamId: string, chunks: readonly Chunk[]): Promise<Chunk[]> {
  const awaited = new Map<unknown, Chunk>(chunks.filter(hasLeft).map((chunk) => [chunk.sequence, chunk]));
  const verified = new Set<Chunk>();
  if (awaited.size === 0) return [...chunks];
  try {
    drain.assertOwner();
    const { receipts } = await drain.remote.listReceipts({ streamId });
    for (const { sequence, status, verifiedAt } of recordsOf(receipts)) {
      const chunk = confirms(status) && awaited.get(sequence);
      if (chunk && (await markVerified(drain, chunk, finite(verifiedAt) ?? drain.now()))) verified.add(chunk);
    }
  } catch {}
  return chunks.filter((chunk) => !verified.has(chunk));
}

/** A chunk does not name its project, and the hours of two projects may overlap: those at either end may hold it. */
function liesInAuthorisedHours({ companyId, workerId }: Drain, { recordedFrom, recordedTo }: Chunk): boolean {
  const ends = (projectId?: string) =>
    [recordedFrom, recordedTo].map((at) => {
      const { allowed, interval } = getAttendanceCaptureEligibility({ companyId, workerId, projectId, at });
      return allowed ? interval : null;
    });
  return ends().some((interval) => {
    if (!interval) return false;
    const [from, to] = ends(interval.projectId);
    return from !== null && from.id === to?.id;
  });
}

/** Not when its bytes have arrived already, nor when nobody was allowed to ask for its points. */
export const mayUpload = (drain: Drain, chunk: Chunk) =>
  chunk.state !== 'pending_verification' && liesInAuthorisedHours(drain, chunk);

/** Takes a chunk as far as it goes, from whatever state a kill left it in. True when it is verified. */
export async function uploadChunk(drain: Drain, listed: Chunk): Promise<boolean> {
  if (!mayUpload(drain, listed)) return false;
  try {
    return await sendChunk(drain, listed);
  } catch (error) {
    if (findFinalRefusal(error) && mayGoOn(drain, listed)) await drain.store.postponeGpsArchiveChunk(listed);
    throw error;
  }
}

async function sendChunk(drain: Drain, listed: Chunk): Promise<boolean> {
  if (listed.state === 'uploaded' && listed.uploadId) {
    try {
      return await commitChunk(drain, listed);
    } catch (error) {
      // The storage said yes and has no such object, or no longer: only the bytes can mend that.
      if (!findFinalRefusal(error) || !mayGoOn(drain, listed)) throw error;
    }
  }
  const uploaded = await putChunk(drain, listed);
  return uploaded !== null && commitChunk(drain, uploaded);
}

async function commitChunk(drain: Drain, chunk: Chunk): Promise<boolean> {
  if (!mayGoOn(drain, chunk)) return false;
  const { uploadId, objectSha256, byteLength } = chunk;
  const { status, verified } = await drain.remote.commitUpload({ uploadId, objectSha256, byteLength });
  if (!mayGoOn(drain, chunk)) return false;
  if (confirms(status) || verified === true) return markVerified(drain, chunk, drain.now());
  // Only a receipt ends the wait for verification, and none comes for a commit that never happened.
  if (!cleanText(status)) throw new Error('archive_commit_answer_invalid');
  await move(drain, chunk, { toState: 'pending_verification', uploadedAt: drain.now() });
  return false;
}

/** The chunk as uploaded, or null when there is nothing to commit. */
async function putChunk(drain: Drain, chunk: Chunk): Promise<Chunk | null> {
  const grant = await beginUpload(drain, chunk);
  if (!mayGoOn(drain, chunk)) return null;
  const uploadId = cleanText(grant.uploadId);
  if (grant.status === 'duplicate') {
    await move(drain, chunk, { toState: 'pending_verification', uploadId, uploadedAt: drain.now() });
    return null;
  }
  if (chunk.byteLength > Number(grant.maximumLength)) throw new Error('archive_upload_maximum_length_exceeded');
  if (!uploadId) throw new Error('archive_upload_id_missing');

  if (chunk.state !== 'uploaded') await move(drain, chunk, { toState: 'uploading', uploadId });
  if (!mayGoOn(drain, chunk)) return null;
  const headers = (asRecord(grant.requiredHeaders) ?? {}) as Record<string, string>;
  const { ok, status } = await drain.upload(String(grant.uploadUrl), headers, chunk.compressedBytes);
  if (!mayGoOn(drain, chunk)) return null;
  if (!ok) throw new Error(`archive_r2_upload_failed:${status}`);
  const uploaded = await move(drain, chunk, { toState: 'uploaded', uploadId, uploadedAt: drain.now() });
  drain.result.uploaded += 1;
  return uploaded;
}

async function beginUpload(drain: Drain, chunk: Chunk) {
  try {
    return await drain.remote.beginUpload({
      rawRetentionVersion: chunk.rawRetentionVersion === 1 ? 1 : undefined,
      streamId: chunk.streamId,
      sequence: chunk.sequence,
      dayKey: chunk.dayKey,
      firstOrdinal: chunk.firstOrdinal,
      lastOrdinal: chunk.lastOrdinal,
      pointCount: chunk.pointCount,
      recordedFrom: chunk.recordedFrom,
      recordedTo: chunk.recordedTo,
      previousChunkHash: chunk.previousChunkHash,
      closeReason: chunk.closeReason ?? undefined,
      sampleMerkleRoot: chunk.sampleMerkleRoot,
      objectSha256: chunk.objectSha256,
      byteLength: chunk.byteLength,
    });
  } catch (error) {
    // The points need a new place. Refused for anything else, they would only draw later ones into their refusal.
    const refusal = hasLeft(chunk) ? null : findFinalRefusal(error);
    // A phone that took the place and never filled it has no receipt either.
    const isTaken = refusal && (refusal.code === PLACE_TAKEN || (await isPlaceTaken(drain, chunk)));
    if (isTaken && mayGoOn(drain, chunk)) {
      const released = await drain.store.releaseGpsArchiveChunk(chunk.companyId, chunk.chunkId);
      for (const id of released) drain.released.add(id);
    }
    throw error;
  }
}

/** Whether another phone of this worker was faster: its chunk has the receipt for this one's place. */
async function isPlaceTaken({ remote }: Drain, { streamId, sequence }: Chunk): Promise<boolean> {
  const { receipts } = await remote.listReceipts({ streamId }).catch(() => ({ receipts: [] }));
  return recordsOf(receipts).some((receipt) => receipt.sequence === sequence && confirms(receipt.status));
}
