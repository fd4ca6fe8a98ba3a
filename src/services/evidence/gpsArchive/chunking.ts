/*
 * Turns a worker's stored location samples into the next chunk of an archive stream. Pages of
 * candidates are filtered down to points that may be sent, cut where a chunk has to end, reserved,
 * built and then stored. The scan position and the number of reads left belong to the drain, so
 * successive calls share them. The owner is checked again after the waits and before anything is
 * reserved or stored, because another worker may have signed in meanwhile.
 */
import type { GpsArchiveChunkRow, GpsArchiveStreamRow, LocationActivitySampleRow } from '@/database/offlineV2';
import { ensureAttendanceCaptureHistory } from '@/services/attendanceCore/sensingPrivacy';
import { copyRawRetention } from '@/utils/rawRetention';
import { isAfter } from '../values';
import { type Drain, listCandidates } from './drain';
import {
  type ArchivePoint,
  asGpsArchiveSample,
  canArchiveSample,
  captureIntervalOf,
  captureOf,
  toChunkSample,
} from './point';
import {
  buildGpsArchiveChunk,
  GPS_ARCHIVE_MAX_POINTS,
  type GpsArchiveCloseReason,
  getRomaniaDayKey,
  shouldCloseGpsArchiveChunk,
} from './protocol';

type Stream = GpsArchiveStreamRow;

interface Candidate {
  point: ArchivePoint;
  interval: { id: string; endTsUtc: number };
}

interface Cut {
  points: ArchivePoint[];
  closeReason?: GpsArchiveCloseReason;
}

/** One more than a chunk holds, which tells a full chunk from the last one of its day. */
const PAGE_SIZE = GPS_ARCHIVE_MAX_POINTS + 1;
/**
 * Allowances for the size check, which runs before the chunk is built. Two points of 200 JSON
 * characters each count as 256 + 2 * (160 + 200) = 976 bytes.
 */
const ESTIMATED_HEADER_BYTES = 256;
const ESTIMATED_KEY_BYTES = 160;

/** Reserves, builds and stores the next chunk; null while no points are ready for one. */
export async function materializeReadyChunk(drain: Drain, stream: Stream): Promise<GpsArchiveChunkRow | null> {
  const { store, companyId, workerId, assertOwner } = drain;
  const { streamId } = stream;
  const cut = cutChunk(await findCandidates(drain, streamId), stream, drain.now());
  // With no cut the optional chain gives undefined, so this also returns when nothing is ready.
  if (!cut?.points.every(canArchiveSample)) return null;

  assertOwner();
  const sampleIds = cut.points.map((point) => point.sampleId);
  const points = toPoints(await store.reserveGpsArchiveSamples({ streamId, companyId, workerId, sampleIds }));
  assertOwner();
  // A row that was not reserved, or no longer reads as a valid point, ends the attempt before
  // anything is built.
  if (points.length !== sampleIds.length) return null;

  const { header, objectSha256, compressedBytes, sampleKeysByLocalId } = await buildGpsArchiveChunk({
    streamId,
    sequence: stream.nextSequence,
    previousChunkHash: stream.previousChunkHash,
    closeReason: cut.closeReason,
    samples: points.map(toChunkSample),
  });
  // Building takes time, and the permission for a point may have ended meanwhile.
  if (!points.every(canArchiveSample)) return null;
  assertOwner();
  const capturedAt = (point: ArchivePoint) => point.rawCapturedAtUtc ?? point.timestamp;
  // The chunk takes the retention of its oldest capture, which need not be its first point.
  const earliest = points.reduce((found, point) => (capturedAt(point) < capturedAt(found) ? point : found));
  return store.persistGpsArchiveChunk({
    ...copyRawRetention(earliest),
    ...header,
    chunkId: `gpsc_${streamId}_${header.sequence}_${objectSha256.slice(0, 16)}`,
    companyId,
    objectSha256,
    compressedBytes,
    sampleIds: points.map((point) => point.sampleId),
    sampleKeysById: sampleKeysByLocalId,
  });
}

function toPoints(rows: readonly LocationActivitySampleRow[]): ArchivePoint[] {
  return rows.map(asGpsArchiveSample).filter((point) => point !== null);
}

/** The points of the first page that holds any which may be sent. */
async function findCandidates(drain: Drain, streamId: string): Promise<Candidate[]> {
  const scan = drain.candidateScan;
  while (drain.remainingCandidateReads > 0) {
    drain.assertOwner();
    drain.remainingCandidateReads -= 1;
    const rows = await listCandidates(drain, streamId, PAGE_SIZE, scan);
    const points = toPoints(rows);
    // Has to finish before the filter below, which judges each point without waiting.
    await ensureAttendanceCaptureHistory(points.map(captureOf));
    drain.assertOwner();
    const selected = points.filter(canArchiveSample).flatMap((point) => {
      const interval = captureIntervalOf(point);
      return interval ? [{ point, interval }] : [];
    });
    // Reserved points have their ordinals: they go together or not at all.
    if (rows.some((row) => row.archiveStreamId === streamId)) return selected.length === rows.length ? selected : [];
    if (selected.length > 0) return selected;

    if (rows.length > 0) passOver(scan, rows.at(-1)!);
    // A short page is the end of the list, so the next scan starts from the beginning again.
    if (rows.length < PAGE_SIZE) {
      scan.after = null;
      break;
    }
  }
  return [];
}

function passOver(scan: Drain['candidateScan'], last: LocationActivitySampleRow): void {
  const key = { at: last.rawLocationCapturedAtUtc ?? last.timestamp, id: last.sampleId };
  // A position that does not advance would spend the remaining reads on the same page.
  const isFurther = !scan.after || isAfter(key, { at: scan.after.capturedAt, id: scan.after.sampleId });
  if (!Number.isFinite(key.at) || !key.id || !isFurther) throw new Error('gps_archive_scan_cursor_not_advanced');
  scan.after = { capturedAt: key.at, sampleId: key.id };
}

function takeWhile<T>(items: readonly T[], holds: (item: T) => boolean): T[] {
  const end = items.findIndex((item) => !holds(item));
  return items.slice(0, end < 0 ? undefined : end);
}

/** A chunk keeps to one span of authorised hours, one retention version and one day. Null: it waits for more. */
function cutChunk(candidates: readonly Candidate[], stream: Stream, now: number): Cut | null {
  if (candidates.length === 0) return null;
  const [first] = candidates;
  const run = takeWhile(
    candidates,
    ({ point, interval }) =>
      interval.id === first.interval.id && point.rawRetentionVersion === first.point.rawRetentionVersion,
  );
  const dayKey = getRomaniaDayKey(first.point.timestamp);
  const dayPart = takeWhile(run, ({ point }) => getRomaniaDayKey(point.timestamp) === dayKey);
  const points = dayPart.slice(0, GPS_ARCHIVE_MAX_POINTS).map(({ point }) => point);
  // With 257 points of one day, 256 go as a full chunk and the check-out is not used as its
  // reason. It closes the chunk that holds the rest.
  const overflows = dayPart.length > points.length;

  const pendingReason = stream.pendingCloseDayKey === dayKey ? stream.pendingCloseReason : null;
  const boundary = pendingReason ?? (dayPart.length < run.length ? 'day_boundary' : undefined);
  // A first point that lies ahead of the current time counts as age 0.
  const { close, reason } = shouldCloseGpsArchiveChunk({
    ageMs: Math.max(0, now - first.point.timestamp),
    pointCount: points.length,
    uncompressedBytes: points.reduce(
      (bytes, point) => bytes + ESTIMATED_KEY_BYTES + JSON.stringify(point).length,
      ESTIMATED_HEADER_BYTES,
    ),
    force: overflows ? undefined : boundary,
  });
  // Points of another span or retention version behind the run, or the end of its authorised
  // hours, close the chunk even when neither size nor age asks for it.
  const isRunOver = run.length < candidates.length || now >= first.interval.endTsUtc;
  return close || isRunOver ? { points, closeReason: reason } : null;
}
