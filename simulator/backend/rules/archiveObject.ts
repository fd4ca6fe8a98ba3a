/*
 * Checks an uploaded chunk of GPS points against the manifest that the phone sent for it.
 * `findFlaw` compares the length and hash of the raw bytes before it unpacks them, then tests the
 * content and names the first test that fails. The object is gzipped text with one JSON value on
 * each line, the header before the points.
 */
import { createHash } from 'node:crypto';
import { gunzipSync } from 'node:zlib';
import { toRomaniaDateKey } from '@/utils/romaniaDay';

// Shares no code with the application's builder: the check is worth something only while it is independent.

/** What a phone says of a chunk before it uploads it. */
export interface ChunkManifest {
  streamId: string;
  sequence: number;
  dayKey: string;
  firstOrdinal: number;
  lastOrdinal: number;
  pointCount: number;
  recordedFrom: number;
  recordedTo: number;
  previousChunkHash: string | null;
  closeReason?: string;
  sampleMerkleRoot: string;
  objectSha256: string;
  byteLength: number;
}

export interface ArchivedPoint {
  archiveOrdinal: number;
  localId: string;
  sampleKeyV1: string;
  recordedAt: number;
  [member: string]: unknown;
}

/**
 * Unpacking throws beyond this size, which `findFlaw` answers as "format".
 */
const LARGEST_TEXT = 512 * 1024;

const sha256 = (content: Uint8Array | string) => createHash('sha256').update(content).digest('hex');

/**
 * Hashes the nodes in pairs, level by level, as raw bytes and not as hex text. An odd last node is
 * paired with itself: a, b, c give H(H(ab) H(cc)). No nodes give undefined.
 */
function merkleRootOf(nodes: readonly string[]): string | undefined {
  if (nodes.length <= 1) return nodes[0];
  const parents: string[] = [];
  for (let left = 0; left < nodes.length; left += 2) {
    parents.push(sha256(Buffer.from(nodes[left] + (nodes[left + 1] ?? nodes[left]), 'hex')));
  }
  return merkleRootOf(parents);
}

export function openArchiveObject(bytes: Uint8Array): { header: Record<string, unknown>; points: ArchivedPoint[] } {
  const lines = gunzipSync(bytes, { maxOutputLength: LARGEST_TEXT }).toString('utf8').split('\n');
  // The last piece is dropped because it is what follows the final line break.
  const [header, ...points] = lines.slice(0, -1).map((line) => JSON.parse(line));
  return { header, points };
}

/** The first respect in which the object is not what its manifest says, or null. */
export function findFlaw(manifest: ChunkManifest, bytes: Uint8Array): string | null {
  // The header cannot contain the hash and length of the object that it is part of, so these two
  // are not looked for in it.
  const { objectSha256, byteLength, ...declared } = manifest;
  if (bytes.length !== byteLength) return 'length';
  if (sha256(bytes) !== objectSha256) return 'hash';
  try {
    const { header, points } = openArchiveObject(bytes);
    const keys = points.map((point) => sha256(`gps-v1${manifest.streamId}${point.archiveOrdinal}${point.localId}`));
    const checks = {
      header: header.schemaVersion === 1 && Object.entries(declared).every(([name, value]) => header[name] === value),
      count: points.length === manifest.pointCount,
      ordinals:
        points.every((point, index) => point.archiveOrdinal === manifest.firstOrdinal + index) &&
        points.at(-1)?.archiveOrdinal === manifest.lastOrdinal,
      times:
        points[0]?.recordedAt === manifest.recordedFrom &&
        points.at(-1)?.recordedAt === manifest.recordedTo &&
        points.every((point) => toRomaniaDateKey(point.recordedAt) === manifest.dayKey),
      sample_keys: points.every((point, index) => point.sampleKeyV1 === keys[index]),
      merkle_root: merkleRootOf(keys) === manifest.sampleMerkleRoot,
    };
    // The order of the members above decides which name is answered when several tests fail.
    return Object.entries(checks).find(([, holds]) => !holds)?.[0] ?? null;
  } catch {
    return 'format';
  }
}
