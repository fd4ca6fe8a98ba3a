/*
 * Defines the archive's chunk format and builds chunks in it. buildGpsArchiveChunk checks the
 * samples in order, gives each a key, folds the keys into a Merkle root, and writes header and
 * points as lines of JSON that are then compressed and hashed. The same request yields the same
 * bytes, which is what makes the object hash usable as identity and as the link to the next chunk.
 * Broken rules raise an error with an archive_ code; nothing is repaired on the way, apart from
 * unknown barometer members, which are dropped.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, hexToBytes } from '@noble/hashes/utils.js';
import { gzipSync, strToU8 } from 'fflate';
import { demand } from '@/utils/importValues';
import { isRecord } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { finite, inBatchesOf, isWhole, unlessNegative } from '../values';

/**
 * Written into the header and the point lines, and also sent when a stream is opened.
 */
export const GPS_ARCHIVE_PROTOCOL_VERSION = 1;
export const GPS_ARCHIVE_MAX_POINTS = 256;
/**
 * Counts UTF-8 bytes before compression, header and line ends included.
 */
export const GPS_ARCHIVE_MAX_UNCOMPRESSED_BYTES = 524_288;
export const GPS_ARCHIVE_MAX_AGE_MS = 300_000;

const LONGEST_PROJECT_ID = 128;

/**
 * The first three are found by shouldCloseGpsArchiveChunk itself; the last two can reach it
 * through force.
 */
export type GpsArchiveCloseReason = 'points' | 'bytes' | 'age' | 'checkout' | 'day_boundary';

/**
 * Either unavailable with no readings at all, or a pressure with its time, to which the three
 * ground members may be added together.
 */
export interface GpsArchiveBarometer {
  available: boolean;
  pressureHpa?: number;
  capturedAt?: number;
  groundPressureHpa?: number;
  groundCapturedAt?: number;
  groundProjectId?: string;
}

/**
 * Times are in milliseconds since the epoch. An optional member that is unknown is left undefined,
 * not null or NaN, so that it leaves no trace in the JSON.
 */
export interface GpsArchiveSample {
  archiveOrdinal: number;
  localId: string;
  timestamp: number;
  latitude: number;
  longitude: number;
  altitude?: number;
  barometer?: GpsArchiveBarometer;
  accuracy?: number;
  speedMps?: number;
  provider?: string;
  isMocked?: boolean;
  projectId?: string;
}

export interface GpsArchiveChunkRequest {
  streamId: string;
  sequence: number;
  previousChunkHash: string | null;
  closeReason?: GpsArchiveCloseReason;
  samples: readonly GpsArchiveSample[];
}

/**
 * The ordinals have no gaps, so lastOrdinal - firstOrdinal + 1 equals pointCount.
 * previousChunkHash is null where no chunk went before.
 */
export interface GpsArchiveHeader {
  schemaVersion: 1;
  streamId: string;
  sequence: number;
  dayKey: string;
  firstOrdinal: number;
  lastOrdinal: number;
  pointCount: number;
  recordedFrom: number;
  recordedTo: number;
  previousChunkHash: string | null;
  sampleMerkleRoot: string;
  closeReason?: GpsArchiveCloseReason;
}

export interface GpsArchiveChunk {
  header: GpsArchiveHeader;
  /** The object itself: stored, hashed and uploaded as it is. */
  compressedBytes: Uint8Array;
  uncompressedBytes: number;
  byteLength: number;
  objectSha256: string;
  sampleKeysByLocalId: Record<string, string>;
}

/**
 * What finite does not accept becomes NaN, and a comparison with NaN is false, so missing
 * coordinates are refused as well.
 */
export function isOnEarth(latitude: unknown, longitude: unknown): boolean {
  return Math.abs(finite(latitude) ?? Number.NaN) <= 90 && Math.abs(finite(longitude) ?? Number.NaN) <= 180;
}

/**
 * The day is the Romanian one, not that of UTC: 22:00 UTC on 28 March 2026 already belongs to 29
 * March.
 */
export function getRomaniaDayKey(timestamp: number): string {
  const dayKey = Number.isFinite(timestamp) ? toRomaniaDateKey(timestamp) : '';
  demand(dayKey, 'archive_invalid_timestamp');
  return dayKey;
}

/**
 * The key depends on stream, ordinal and local id, not on position or time. A sample that gets
 * another ordinal gets another key.
 */
export async function createGpsArchiveSampleKeyV1(streamId: string, ordinal: number, localId: string): Promise<string> {
  return bytesToHex(sha256(strToU8(`gps-v1${streamId}${ordinal}${localId}`)));
}

export async function computeGpsArchiveMerkleRoot(sampleKeys: readonly string[]): Promise<string> {
  demand(sampleKeys.length > 0, 'archive_empty_merkle_tree');
  // The digests are hashed as 32 raw bytes, not as hex text.
  let level: Uint8Array[] = sampleKeys.map((key) => {
    demand(/^[0-9a-f]{64}$/i.test(key), 'archive_invalid_sample_key');
    return hexToBytes(key);
  });
  while (level.length > 1) {
    // A node left without a partner is paired with itself. Keys a, b, c give H(ab) and H(cc), then
    // the root H(H(ab) H(cc)).
    level = inBatchesOf(2, level).map(([left, right = left]) => sha256(concatBytes(left, right)));
  }
  return bytesToHex(level[0]);
}

/**
 * Gives a fresh object with the known members in the order of the format, or undefined when
 * anything in it is unsound. It serves both to clean stored values and to check a sample before it
 * is written.
 */
export function normalizeGpsArchiveBarometer(value: unknown): GpsArchiveBarometer | undefined {
  if (!isRecord(value) || typeof value.available !== 'boolean') return undefined;
  const { available, pressureHpa, capturedAt, groundPressureHpa, groundCapturedAt, groundProjectId } = value;
  const anyOf = (...members: unknown[]) => members.some((member) => member !== undefined);
  const isPressure = (hpa: unknown): hpa is number => (finite(hpa) ?? 0) > 0;
  const hasGround = anyOf(groundPressureHpa, groundCapturedAt, groundProjectId);
  // Unavailable yet with a reading contradicts itself, so the whole value is refused, not just the
  // reading.
  if (!available) return hasGround || anyOf(pressureHpa, capturedAt) ? undefined : { available };
  if (!isPressure(pressureHpa) || !isWhole(capturedAt)) return undefined;
  if (!hasGround) return { available, pressureHpa, capturedAt };
  // Ground data counts as a whole: one unsound or missing member also discards the pressure beside
  // it.
  const isGroundSound =
    isPressure(groundPressureHpa) &&
    isWhole(groundCapturedAt) &&
    typeof groundProjectId === 'string' &&
    isWhole(groundProjectId.length, 1, LONGEST_PROJECT_ID);
  if (!isGroundSound) return undefined;
  return { available, pressureHpa, capturedAt, groundPressureHpa, groundCapturedAt, groundProjectId };
}

/**
 * The first match names the reason: a forced close, then points, bytes and age. A chunk of 256
 * points that is 400,000 ms old closes with 'points'.
 */
export function shouldCloseGpsArchiveChunk(chunk: {
  ageMs: number;
  pointCount: number;
  uncompressedBytes: number;
  force?: GpsArchiveCloseReason;
}): { close: boolean; reason?: GpsArchiveCloseReason } {
  if (chunk.force) return { close: true, reason: chunk.force };
  if (chunk.pointCount >= GPS_ARCHIVE_MAX_POINTS) return { close: true, reason: 'points' };
  if (chunk.uncompressedBytes >= GPS_ARCHIVE_MAX_UNCOMPRESSED_BYTES) return { close: true, reason: 'bytes' };
  if (chunk.ageMs >= GPS_ARCHIVE_MAX_AGE_MS) return { close: true, reason: 'age' };
  return { close: false };
}

function checkPoint(point: GpsArchiveSample, ordinal: number, dayKey: string, notBefore: number): void {
  const { archiveOrdinal, altitude, barometer, accuracy, speedMps } = point;
  // The caller derives the expected ordinal from the first point: after 12 and 13 must come 14,
  // else the interval in the header would claim points that are not there.
  demand(Number.isSafeInteger(archiveOrdinal) && archiveOrdinal === ordinal, 'archive_ordinal_interval_mismatch');
  demand(point.localId, 'archive_local_id_missing');
  demand(getRomaniaDayKey(point.timestamp) === dayKey, 'archive_mixed_romania_day');
  // Equal times pass; just a step back is refused.
  demand(point.timestamp >= notBefore, 'archive_point_time_order_invalid');
  demand(isOnEarth(point.latitude, point.longitude), 'archive_invalid_coordinate');
  // Undefined passes, while NaN fails because it never equals itself. The two comparisons with
  // unlessNegative below work alike: 0 passes and -0.1 does not.
  demand(altitude === finite(altitude), 'archive_invalid_altitude');
  demand(barometer === undefined || normalizeGpsArchiveBarometer(barometer), 'archive_invalid_barometer');
  demand(accuracy === unlessNegative(accuracy), 'archive_invalid_accuracy');
  demand(speedMps === unlessNegative(speedMps), 'archive_invalid_speed');
}

/** The order of the members is part of the format, here and in the header. */
function pointLine(point: GpsArchiveSample, sampleKeyV1: string) {
  // JSON.stringify leaves out undefined members, so absent values need no handling here.
  return {
    schemaVersion: GPS_ARCHIVE_PROTOCOL_VERSION,
    archiveOrdinal: point.archiveOrdinal,
    localId: point.localId,
    sampleKeyV1,
    recordedAt: point.timestamp,
    latitude: point.latitude,
    longitude: point.longitude,
    altitude: point.altitude,
    barometer: normalizeGpsArchiveBarometer(point.barometer),
    accuracy: point.accuracy,
    speedMps: point.speedMps,
    provider: point.provider,
    isMocked: point.isMocked,
    projectId: point.projectId,
  };
}

/** A header line and a line for each point, as JSON, compressed with gzip. */
export async function buildGpsArchiveChunk(request: GpsArchiveChunkRequest): Promise<GpsArchiveChunk> {
  const { streamId, sequence, closeReason, samples } = request;
  demand(streamId && isWhole(sequence), 'archive_invalid_stream_sequence');
  demand(samples.length > 0, 'archive_empty_chunk');
  demand(samples.length <= GPS_ARCHIVE_MAX_POINTS, 'archive_point_count_exceeded');
  const [first, last] = [samples[0], samples.at(-1)!];
  // The first point sets the day that the rest must share.
  const dayKey = getRomaniaDayKey(first.timestamp);

  const lines = [];
  for (const [index, point] of samples.entries()) {
    // The first point has no predecessor and is compared with its own time.
    checkPoint(point, first.archiveOrdinal + index, dayKey, (samples[index - 1] ?? first).timestamp);
    lines.push(pointLine(point, await createGpsArchiveSampleKeyV1(streamId, point.archiveOrdinal, point.localId)));
  }
  const header: GpsArchiveHeader = {
    schemaVersion: GPS_ARCHIVE_PROTOCOL_VERSION,
    streamId,
    sequence,
    dayKey,
    firstOrdinal: first.archiveOrdinal,
    lastOrdinal: last.archiveOrdinal,
    pointCount: samples.length,
    recordedFrom: first.timestamp,
    recordedTo: last.timestamp,
    previousChunkHash: request.previousChunkHash ?? null,
    sampleMerkleRoot: await computeGpsArchiveMerkleRoot(lines.map((line) => line.sampleKeyV1)),
    ...(closeReason && { closeReason }),
  };
  const text = strToU8([header, ...lines].map((line) => `${JSON.stringify(line)}\n`).join(''));
  // Checked on the finished text, since a long provider or id can exceed the limit even with a
  // single point.
  demand(text.length <= GPS_ARCHIVE_MAX_UNCOMPRESSED_BYTES, 'archive_uncompressed_size_exceeded');
  // A fixed time keeps the clock out of the gzip header. Another level could change the bytes, and
  // with them the hash of a chunk that is built again.
  const compressedBytes = gzipSync(text, { level: 6, mtime: 0 });
  return {
    header,
    compressedBytes,
    uncompressedBytes: text.length,
    byteLength: compressedBytes.length,
    objectSha256: bytesToHex(sha256(compressedBytes)),
    sampleKeysByLocalId: Object.fromEntries(lines.map((line) => [line.localId, line.sampleKeyV1])),
  };
}
