/*
 * Takes a worker's location history in as chunks of a stream, each uploaded as one object. The
 * phone opens its stream, asks to begin a chunk, puts the object at the URL it gets, and commits;
 * the receipts then tell it which chunks have arrived. A chunk goes from granted to verified, or
 * to pending_verification where the worker's settings delay that. Live positions come by a
 * separate mutation that needs the stream but leaves the chunks alone.
 */
import { v } from 'convex/values';
import { action, mutation, query, refusal } from '../define';
import { type ChunkManifest, findFlaw } from '../rules/archiveObject';
import { optionalFlag, optionalNumber, optionalRecord, optionalText, requireAuthorised } from '../rules/evidence';
import { requireSession } from '../rules/sessions';
import type { Reader } from '../store';

declare module '../schema' {
  interface Tables {
    /** A worker has one current stream, across sign-ins. A superseded one still takes its chunks. */
    archiveStreams: { workerId: string; isCurrent: boolean; nextSequence: number; nextOrdinal: number };
    /** Its id is the upload id, and the key of its object. */
    archiveChunks: {
      workerId: string;
      manifest: ChunkManifest;
      status: 'granted' | 'pending_verification' | 'verified';
      verifiedAt?: number;
    };
    /** Under the worker's id. */
    livePositions: { recordedAt: number; latitude: number; longitude: number; accuracy?: number; isMocked?: boolean };
  }
}

const MOST_POINTS = 256;
const LARGEST_OBJECT = 512 * 1024;
const GRANT_LIFE_MS = 600_000;

const ofStream = { sessionToken: v.string(), streamId: v.string() };

/**
 * The id follows from stream and sequence alone, so a repeated begin finds the same chunk, and the
 * one before can be looked up without a search.
 */
const idOfChunk = (streamId: string, sequence: number) => `archive_${streamId}_${sequence}`;

const refuseForGood = (code: string, message: string) => refusal(code, message, { recoverable: false });

/**
 * Any stream of the worker will do, current or not. An unknown stream and one of somebody else are
 * refused alike.
 */
function requireOwnStream(context: { db: Reader; now: number }, sessionToken: string, streamId: string) {
  const { worker } = requireSession(context, sessionToken);
  const stream = context.db.get('archiveStreams', streamId);
  if (stream?.workerId !== worker._id) throw refuseForGood('archive_stream_not_found', 'There is no such stream');
  return { worker, stream };
}

export const openLocationArchiveStream = mutation({
  args: { sessionToken: v.string(), protocolVersion: v.literal(1) },
  run: (context, { sessionToken }) => {
    const { db } = context;
    const workerId = requireSession(context, sessionToken).worker._id;
    // Opening again returns the current stream with its counters, so a phone that lost its data
    // goes on after the highest chunk that was granted.
    const { _id, nextSequence, nextOrdinal } =
      db.first('archiveStreams', (stream) => stream.workerId === workerId && stream.isCurrent) ??
      db.insert('archiveStreams', { workerId, isCurrent: true, nextSequence: 0, nextOrdinal: 0 });
    return { streamId: _id, nextSequence, nextOrdinal };
  },
});

export const listLocationArchiveReceipts = query({
  args: ofStream,
  run: (context, { sessionToken, streamId }) => {
    requireOwnStream(context, sessionToken, streamId);
    // Granted chunks are left out, since their objects have not been accepted. A pending one is
    // listed without verifiedAt.
    const receipts = context.db
      .all('archiveChunks', ({ manifest, status }) => manifest.streamId === streamId && status !== 'granted')
      .map(({ manifest, status, verifiedAt }) => ({ sequence: manifest.sequence, status, verifiedAt }));
    return { receipts };
  },
});

export const beginLocationArchiveUpload = action({
  args: {
    ...ofStream,
    rawRetentionVersion: v.optional(v.literal(1)),
    sequence: v.number(),
    dayKey: v.string(),
    firstOrdinal: v.number(),
    lastOrdinal: v.number(),
    pointCount: v.number(),
    recordedFrom: v.number(),
    recordedTo: v.number(),
    previousChunkHash: v.union(v.string(), v.null()),
    closeReason: optionalText,
    sampleMerkleRoot: v.string(),
    objectSha256: v.string(),
    byteLength: v.number(),
  },
  // The retention version is accepted but taken out here, so that it does not end up in the stored
  // manifest.
  run: async ({ now, transact, storage }, { sessionToken, rawRetentionVersion: _, ...manifest }) => {
    const { streamId, sequence, pointCount, byteLength } = manifest;
    const uploadId = idOfChunk(streamId, sequence);
    const { status } = transact((db) => {
      const { worker, stream } = requireOwnStream({ db, now }, sessionToken, streamId);
      const isWithin = (value: number, least: number, most: number) =>
        Number.isInteger(value) && value >= least && value <= most;
      const isSound =
        isWithin(sequence, 0, Number.MAX_SAFE_INTEGER) &&
        isWithin(pointCount, 1, MOST_POINTS) &&
        isWithin(byteLength, 1, LARGEST_OBJECT);
      if (!isSound) throw refuseForGood('archive_manifest_invalid', 'No chunk can be as described');
      // Only the two ends of the recorded span are handed over for the check, as the points
      // themselves are still on the phone.
      requireAuthorised(db, worker, [manifest.recordedFrom, manifest.recordedTo]);
      const known = db.get('archiveChunks', uploadId);
      // The same place may be asked for again only with the same object. Without this, a second
      // object could take over the id and storage key of the first.
      if (known && known.manifest.objectSha256 !== manifest.objectSha256) {
        throw refuseForGood('archive_sequence_conflict', 'Another chunk has this place in the stream');
      }
      // Chunks may arrive out of order, and a phone that lost its data does not know the one before.
      const before = db.get('archiveChunks', idOfChunk(streamId, sequence - 1));
      // The hash of the previous chunk counts only once that chunk was committed; a mere grant may
      // never be followed by an object. For sequence 0 the id ends in -1, which no chunk has, so
      // nothing is expected.
      const expected = before && before.status !== 'granted' ? before.manifest.objectSha256 : null;
      const { previousChunkHash } = manifest;
      // The chain is refused only when both hashes are known and differ. A chunk already known
      // skips this, so its begin can be repeated after its predecessor arrived.
      if (!known && expected !== null && previousChunkHash !== null && previousChunkHash !== expected) {
        throw refuseForGood('archive_chain_broken', 'Another chunk comes before this one');
      }
      // The counters only rise. With nextSequence at 5, a late chunk 3 leaves it at 5, and chunk 7
      // lifts it to 8 although 5 and 6 are still to come. They move at the grant, not at the
      // commit.
      db.patch('archiveStreams', streamId, {
        nextSequence: Math.max(stream.nextSequence, sequence + 1),
        nextOrdinal: Math.max(stream.nextOrdinal, manifest.lastOrdinal + 1),
      });
      // A known chunk keeps its first manifest, which the commit is compared with.
      return known ?? db.insert('archiveChunks', { workerId: worker._id, manifest, status: 'granted' }, uploadId);
    });
    // A committed chunk gets no new URL. One still granted goes on and gets a fresh one, so an
    // upload that was cut short or whose URL ran out can be begun again.
    if (status !== 'granted') return { uploadId, status: 'duplicate' };
    const headers = { 'Content-Type': 'application/gzip' };
    const uploadUrl = storage.putUrl({ key: uploadId, byteLength, headers, expiresAt: now + GRANT_LIFE_MS });
    return { uploadId, status, maximumLength: LARGEST_OBJECT, uploadUrl, requiredHeaders: headers };
  },
});

export const commitLocationArchiveUpload = mutation({
  args: { sessionToken: v.string(), uploadId: v.string(), objectSha256: v.string(), byteLength: v.number() },
  run: (context, { sessionToken, uploadId, objectSha256, byteLength }) => {
    const { db, now, storage } = context;
    const { worker } = requireSession(context, sessionToken);
    const chunk = db.get('archiveChunks', uploadId);
    if (chunk?.workerId !== worker._id) throw refuseForGood('archive_upload_not_found', 'There is no such upload');
    // Compared before the status, so a repeated commit must also name the object that was granted.
    if (chunk.manifest.objectSha256 !== objectSha256 || chunk.manifest.byteLength !== byteLength) {
      throw refuseForGood('archive_commit_mismatch', 'The upload was granted for another object');
    }
    // The repeat of a verified commit is a duplicate, while a chunk still waiting reports
    // pending_verification again. Neither reads the object anew.
    if (chunk.status !== 'granted') return { status: chunk.status === 'verified' ? 'duplicate' : chunk.status };

    const object = storage.read(uploadId);
    const flaw = object ? findFlaw(chunk.manifest, object.bytes) : 'missing';
    // The status stays granted after this refusal, so the same chunk can be begun again.
    if (flaw) throw refuseForGood('archive_object_invalid', `The object is not as declared: ${flaw}`);
    const isDelayed = db.get('evidenceSettings', worker._id)?.delaysVerification === true;
    const status = isDelayed ? 'pending_verification' : 'verified';
    // verifiedAt is left unset while verification is pending, so a receipt does not show a time
    // that has not come.
    db.patch('archiveChunks', uploadId, { status, verifiedAt: isDelayed ? undefined : now });
    return { status, verified: !isDelayed };
  },
});

export const upsertLiveLocationPulse = mutation({
  args: {
    ...ofStream,
    recordedAt: v.number(),
    latitude: v.number(),
    longitude: v.number(),
    altitude: optionalNumber,
    barometer: optionalRecord,
    accuracy: optionalNumber,
    provider: optionalText,
    isMocked: optionalFlag,
  },
  run: (context, { sessionToken, streamId, ...position }) => {
    const { db } = context;
    const { worker } = requireOwnStream(context, sessionToken, streamId);
    requireAuthorised(db, worker, [position.recordedAt]);
    const last = db.get('livePositions', worker._id);
    // Pulses can arrive late or twice. One that is no newer than the kept position, even by an
    // equal time, is dropped without an error.
    if (!last || position.recordedAt > last.recordedAt) db.insert('livePositions', position, worker._id);
  },
});
