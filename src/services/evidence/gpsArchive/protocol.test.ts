/*
 * Holds the chunk builder to its written format and to the backend's own check. One test compares
 * the unpacked text byte for byte, one hands built objects to findFlaw with true and false
 * declarations, and one breaks a single rule at a time and expects its error code. The points
 * share one timestamp at the very end of a Romanian day, so one more millisecond is enough to
 * cross into the next.
 */
import { createHash } from 'node:crypto';
import { gunzipSync } from 'node:zlib';
import { findFlaw } from '@simulator/backend/rules/archiveObject';
import { buildGpsArchiveChunk, type GpsArchiveSample } from './protocol';

/** The last millisecond of 28 March 2026 in Bucharest, before the night in which the clocks go forward. */
const END_OF_DAY = Date.UTC(2026, 2, 28, 21, 59, 59, 999);

/**
 * Ordinals start at 12 rather than 0, so a builder that mixed up index and ordinal would be
 * noticed.
 */
const point = (n: number, fields: object = {}): GpsArchiveSample => ({
  archiveOrdinal: 12 + n,
  localId: `sample_${n}`,
  timestamp: END_OF_DAY,
  latitude: 44.4268,
  longitude: 26.1,
  ...fields,
});
const build = (samples: GpsArchiveSample[]) =>
  buildGpsArchiveChunk({ streamId: 's1', sequence: 0, previousChunkHash: null, samples });

test('a chunk is written member for member as the format has it', async () => {
  const barometer = { stray: 1, capturedAt: 5, pressureHpa: 1001.5, available: true };
  // The zeros must survive as values, and the stray barometer member must vanish while the others
  // take the order of the format.
  const all = { projectId: 'p', isMocked: true, provider: 'ș', speedMps: 0, accuracy: 0, barometer, altitude: -3 };
  const { compressedBytes } = await build([point(0, all)]);
  // With a single point there is nothing to pair, so its key is also the Merkle root in the
  // header.
  const key = createHash('sha256').update('gps-v1s112sample_0').digest('hex');
  expect(gunzipSync(compressedBytes).toString()).toBe(
    `{"schemaVersion":1,"streamId":"s1","sequence":0,"dayKey":"2026-03-28","firstOrdinal":12,"lastOrdinal":12,"pointCount":1,"recordedFrom":${END_OF_DAY},"recordedTo":${END_OF_DAY},"previousChunkHash":null,"sampleMerkleRoot":"${key}"}\n` +
      `{"schemaVersion":1,"archiveOrdinal":12,"localId":"sample_0","sampleKeyV1":"${key}","recordedAt":${END_OF_DAY},"latitude":44.4268,"longitude":26.1,"altitude":-3,"barometer":{"available":true,"pressureHpa":1001.5,"capturedAt":5},"accuracy":0,"speedMps":0,"provider":"ș","isMocked":true,"projectId":"p"}\n`,
  );
  // No flags and no time: the same points always make the same object.
  expect([...compressedBytes.slice(3, 8)]).toEqual([0, 0, 0, 0, 0]);
});

// The counts 3 and 7 leave an odd key over while pairing; 2 and 256 pair evenly all the way up.
test.each([2, 3, 7, 256])(
  'the backend finds %i points to be what was declared, and notices what is not',
  async (count) => {
    const { header, compressedBytes, objectSha256, byteLength } = await build(
      Array.from({ length: count }, (_, n) => point(n)),
    );
    // The manifest is the header without its schema version, plus the hash and length of the
    // object.
    const { schemaVersion: _, ...declared } = header;
    const manifest = { ...declared, objectSha256, byteLength };
    expect(findFlaw(manifest, compressedBytes)).toBeNull();
    // The object hash is a well-formed digest but not the root, so the bytes pass and the header
    // comparison fails.
    expect(findFlaw({ ...manifest, sampleMerkleRoot: objectSha256 }, compressedBytes)).toBe('header');
    // One flipped bit in a copy of the bytes is caught by the hash.
    expect(findFlaw(manifest, compressedBytes.with(20, compressedBytes[20] ^ 1))).toBe('hash');
  },
);

// The last row counts bytes, not characters: 262,144 letters of two bytes each fill the 524,288
// allowed, and the JSON around them goes over.
test.each<[string, GpsArchiveSample[]]>([
  ['empty_chunk', []],
  ['point_count_exceeded', Array.from({ length: 257 }, (_, n) => point(n))],
  ['invalid_timestamp', [point(0, { timestamp: Number.NaN })]],
  ['ordinal_interval_mismatch', [point(0), point(2)]],
  ['local_id_missing', [point(0, { localId: '' })]],
  ['mixed_romania_day', [point(0), point(1, { timestamp: END_OF_DAY + 1 })]],
  ['point_time_order_invalid', [point(0), point(1, { timestamp: END_OF_DAY - 1 })]],
  ['invalid_coordinate', [point(0, { latitude: 90.1 })]],
  ['invalid_altitude', [point(0, { altitude: Number.NaN })]],
  ['invalid_barometer', [point(0, { barometer: { available: false, pressureHpa: 1000 } })]],
  [
    'invalid_barometer',
    [point(0, { barometer: { available: true, pressureHpa: 1, capturedAt: 1, groundPressureHpa: 1 } })],
  ],
  ['invalid_accuracy', [point(0, { accuracy: -0.1 })]],
  ['invalid_speed', [point(0, { speedMps: -0.1 })]],
  ['uncompressed_size_exceeded', [point(0, { provider: 'ș'.repeat(262_144) })]],
])('the builder refuses: %s', async (code, samples) => {
  await expect(build(samples)).rejects.toThrow(`archive_${code}`);
});
