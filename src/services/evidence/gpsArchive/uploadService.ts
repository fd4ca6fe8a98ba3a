/*
 * Carries out one drain from start to end. It opens the stream, offers a live position, collects
 * the chunks still waiting, builds new ones from stored points and uploads both, then turns to the
 * chunks of superseded streams. The steps share one Drain object with the tools, the limits of
 * this run and the result they count into. Ownership is asserted again around waits, because the
 * sign-in can change during any of them.
 */
import type { GpsArchiveChunkRow, GpsArchiveStreamRow } from '@/database/offlineV2';
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { ensureAttendanceCaptureHistory, getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { syncAttendanceContinuationsBeforeEvidence } from '@/services/attendanceMode/attendanceContinuationService';
import { safeMessageOf } from '@/services/offlineSync/reporting';
import { phoneTime } from '@/utils/time';
import { asNumber, asText } from '../values';
import { bindNextDurableCloseRequest, forceClose } from './boundaries';
import { materializeReadyChunk } from './chunking';
import { applyReceipts, mayUpload, uploadChunk } from './chunkUpload';
import type { Drain, GpsArchiveDrainResult, GpsArchiveTools } from './drain';
import { publishLivePulse } from './livePulse';
import { GPS_ARCHIVE_PROTOCOL_VERSION } from './protocol';
import { putGpsArchiveObject } from './remote';

type Chunk = GpsArchiveChunkRow;

export interface GpsArchiveDrainRequest {
  companyId: string;
  workerId: string;
  localSessionId: string;
  force?: 'checkout';
  forceDayKey?: string;
}

const MOST_CANDIDATE_READS = 10;
/**
 * Bounds the work of one drain; points beyond it wait for a later one.
 */
const MOST_NEW_CHUNKS = 10;
/**
 * Both the size of a page and the number of sendable chunks after which paging stops.
 */
const MOST_LISTED_CHUNKS = 20;

/** Gathers a worker's GPS points into chunks and brings each to the backend. Every step may be the process's last. */
export class GpsArchiveUploadService {
  private readonly tools: GpsArchiveTools;

  constructor(tools: Pick<GpsArchiveTools, 'store' | 'remote'> & Partial<GpsArchiveTools>) {
    // What the caller passes replaces the defaults. The default scan position lasts as long as
    // this service; one that is passed in can outlive it.
    this.tools = {
      upload: putGpsArchiveObject,
      // By the clock that stamped the points: the phone's own may be hours behind, and none would ever look old enough.
      now: () => getAttendancePrivacyNow() || phoneTime.now(),
      candidateScan: { after: null },
      assertOwner: () => undefined,
      ...tools,
    };
  }

  /** Rejects when the stream cannot be opened or the owner changes; any other failure is the result's error. */
  async drain(request: GpsArchiveDrainRequest): Promise<GpsArchiveDrainResult> {
    const counts = { created: 0, uploaded: 0, verified: 0, verifiedPoints: 0, livePulses: 0, pending: 0 };
    const result: GpsArchiveDrainResult = { ...counts, verifiedSampleIds: [] };
    // The read budget and the set of released chunks begin anew with each drain, while
    // candidateScan is the shared object from the tools.
    const drain: Drain = {
      ...this.tools,
      ...request,
      remainingCandidateReads: MOST_CANDIDATE_READS,
      mayFindReserved: true,
      released: new Set(),
      result,
    };
    drain.assertOwner();
    // Ends with an empty result and no error, before any stream is opened.
    if (!(await syncAttendanceContinuationsBeforeEvidence())) return result;

    const stream = await openStream(drain, request);
    try {
      // A failed pulse is noted but does not keep the points from the archive. If the owner has
      // changed, the assertion in the next step raises it again.
      if (await publishLivePulse(drain, stream.streamId)) result.livePulses += 1;
    } catch (error) {
      result.error = safeMessageOf(error);
    }
    const waiting = await listUnconfirmedChunks(drain, stream.streamId);
    // Waiting chunks are listed before new ones are built, so none is in both lists, and they go
    // first because a newer chunk refers to the hash of the one before it.
    await uploadChunks(drain, [...waiting, ...(await buildChunks(drain, stream))]);

    // These streams get no new chunks; what they still hold is merely brought to its end.
    for (const streamId of await drain.store.listSupersededGpsArchiveStreamIds(drain.companyId, drain.workerId)) {
      await uploadChunks(drain, await listUnconfirmedChunks(drain, streamId));
    }
    return result;
  }
}

async function openStream(drain: Drain, request: GpsArchiveDrainRequest): Promise<GpsArchiveStreamRow> {
  const { companyId, workerId, localSessionId, force, forceDayKey } = request;
  drain.assertOwner();
  const opened = await drain.remote.openStream({ protocolVersion: GPS_ARCHIVE_PROTOCOL_VERSION });
  drain.assertOwner();
  // The backend's counters are handed to the store, and the drain goes on with the row that the
  // store returns.
  const stored = await drain.store.upsertGpsArchiveStream({
    streamId: asText(opened.streamId) ?? '',
    companyId,
    workerId,
    localSessionId,
    nextSequence: asNumber(opened.nextSequence),
    nextOrdinal: asNumber(opened.nextOrdinal),
  });
  // A close request already waiting in the store is bound before a new one is forced.
  const stream = await bindNextDurableCloseRequest(drain, stored);
  return force ? forceClose(drain, stream, force, forceDayKey) : stream;
}

/** The oldest. Those that cannot go, however many, hold back none that can. */
async function listUnconfirmedChunks(drain: Drain, streamId: string): Promise<Chunk[]> {
  const found: Chunk[] = [];
  let sendable = 0;
  let after: Chunk | undefined;
  do {
    drain.assertOwner();
    const listed = await drain.store.listPendingGpsArchiveChunks(drain.companyId, MOST_LISTED_CHUNKS, streamId, after);
    // Chunks in quarantine or past their retention are dropped from the list.
    const fit = listed.filter((chunk) => chunk.state !== 'tenant_quarantined' && canUploadRawEvidence(chunk));
    await readHours(drain, fit);
    found.push(...fit);
    // Chunks that may not go yet stay in the list but do not count towards the limit.
    sendable += fit.filter((chunk) => mayUpload(drain, chunk)).length;
    // A full page means there may be more. With 19 sendable chunks on the first page a second is
    // read, so up to 39 can come back; a page of fewer than 20 ends the search.
    after = listed.length === MOST_LISTED_CHUNKS ? listed.at(-1) : undefined;
  } while (after && sendable < MOST_LISTED_CHUNKS);
  return applyReceipts(drain, streamId, found);
}

async function buildChunks(drain: Drain, opened: GpsArchiveStreamRow): Promise<Chunk[]> {
  const built: Chunk[] = [];
  let stream = opened;
  try {
    while (built.length < MOST_NEW_CHUNKS) {
      const chunk = await materializeReadyChunk(drain, stream);
      if (!chunk) break;
      built.push(chunk);
      drain.result.created += 1;
      // The next chunk must continue from this one, so the row is carried forward without another
      // call to openStream.
      stream = await bindNextDurableCloseRequest(drain, streamAfter(stream, chunk));
    }
  } catch (error) {
    // Chunks finished before the failure are still returned and uploaded.
    drain.result.error = safeMessageOf(error);
  }
  return built;
}

/**
 * After sequence 4 with ordinals 100 to 149, the next chunk is sequence 5 from ordinal 150 and
 * refers to the hash of sequence 4.
 */
function streamAfter(stream: GpsArchiveStreamRow, chunk: Chunk): GpsArchiveStreamRow {
  // A close request is settled by a chunk with both its reason and its day. One that closed for
  // 'points' meanwhile leaves the request standing.
  const isClosed = chunk.closeReason === stream.pendingCloseReason && chunk.dayKey === stream.pendingCloseDayKey;
  return {
    ...stream,
    nextSequence: chunk.sequence + 1,
    nextOrdinal: chunk.lastOrdinal + 1,
    previousChunkHash: chunk.objectSha256,
    ...(isClosed && { pendingCloseReason: null, pendingCloseDayKey: null }),
  };
}

/** In which hours the worker was to be followed then. */
function readHours({ companyId, workerId }: Drain, chunks: readonly Chunk[]): Promise<void> {
  // The two ends are enough to ask about, as a chunk never spans more than one Romanian day.
  const ends = chunks.flatMap(({ recordedFrom, recordedTo }) => [recordedFrom, recordedTo]);
  return ensureAttendanceCaptureHistory(ends.map((at) => ({ companyId, workerId, at })));
}

async function uploadChunks(drain: Drain, chunks: readonly Chunk[]): Promise<void> {
  const { result } = drain;
  await readHours(drain, chunks);
  for (const chunk of chunks) {
    // Outside the try on purpose: a change of owner must end the drain, whereas the failure of one
    // chunk lets the next have its turn.
    drain.assertOwner();
    // Asked per chunk because an earlier upload in this loop may have taken others apart, and
    // retention may have run out. Such chunks do not count as pending.
    if (drain.released.has(chunk.chunkId) || !canUploadRawEvidence(chunk)) continue;
    try {
      if (await uploadChunk(drain, chunk)) continue;
    } catch (error) {
      // The first error is kept, including one from the pulse or from building.
      result.error ??= safeMessageOf(error);
    }
    // Reached both when uploadChunk returns false and when it throws.
    result.pending += 1;
  }
}
