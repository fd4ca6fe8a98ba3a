/*
 * Turns a fix from the native queue into a sample record and tells whether two such records
 * describe the same capture. The builder checks and normalises the loose input first; the
 * descriptor then writes the lasting fields of the record as one string. The fingerprint hashes
 * that string and the comparison uses it directly, so both depend on the same list of fields.
 */
import { crypto } from '#platform/crypto';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { copyRawRetention, type RawRetentionEnvelope } from '@/utils/rawRetention';
import { phoneTime } from '@/utils/time';
import type { LocationActivitySampleInput } from './store/samples';

/** A GPS fix that the native core recorded as attendance evidence, as its queue offers it. */
export interface NativeLocationProofRow extends Partial<RawRetentionEnvelope> {
  /**
   * The fields are unknown because the queue's values are not checked before the builder reads
   * them.
   */
  sampleId?: unknown;
  /**
   * The company may come under either spelling, or under both if they agree.
   */
  companyId?: unknown;
  company_id?: unknown;
  workerId?: unknown;
  projectId?: unknown;
  recordedAt?: unknown;
  latitude?: unknown;
  longitude?: unknown;
  accuracy?: unknown;
  altitude?: unknown;
  speed?: unknown;
  heading?: unknown;
  motionState?: unknown;
  provider?: unknown;
  isMocked?: unknown;
  serverEntryId?: unknown;
  localEntryId?: unknown;
  sessionId?: unknown;
  createdAt?: unknown;
}

/**
 * Counts the trimmed id without the prefix that the sample key adds: 256 characters pass, 257 are
 * refused.
 */
const MOST_ID_CHARACTERS = 256;

/** What a proof says for good. Links to entries and sessions may be learned later. */
export const NATIVE_LOCATION_PROOF_IMMUTABLE_CAPTURE_FIELDS = [
  'sampleKey',
  'companyId',
  'workerId',
  'projectId',
  'timestamp',
  'latitude',
  'longitude',
  'accuracy',
  'altitude',
  'speed',
  'heading',
  'activityType',
  'provider',
  'isMocked',
  'mockState',
  'classificationSource',
  'origin',
  'rawRetentionVersion',
  'rawCaptureBootCount',
  'rawCaptureElapsedMs',
] as const satisfies readonly (keyof LocationActivitySampleInput)[];

/**
 * A negative reading becomes 0 and a missing one stays null, so "nothing measured" is not mistaken
 * for zero.
 */
function atLeastZero(value: unknown): number | null {
  const number = finiteOrNull(value);
  return number === null ? null : Math.max(0, number);
}

/**
 * The limit itself is allowed: a latitude of 90 passes. 90.5 gives null and is not pulled back to
 * 90, which would invent a place.
 */
function degreesWithin(value: unknown, limit: number): number | null {
  const degrees = finiteOrNull(value);
  return degrees !== null && Math.abs(degrees) <= limit ? degrees : null;
}

/**
 * Blank names are ignored, so one filled spelling is enough. 'A' beside 'B' gives null, as does no
 * name at all, and the builder then refuses the proof.
 */
function companyOf({ companyId, company_id }: NativeLocationProofRow): string | null {
  const named = [trimmedOrNull(companyId), trimmedOrNull(company_id)].filter((company) => company !== null);
  return named.every((company) => company === named[0]) ? (named[0] ?? null) : null;
}

export function buildNativeLocationProofRecord(proof: NativeLocationProofRow): LocationActivitySampleInput {
  const sampleId = trimmedOrNull(proof.sampleId);
  const companyId = companyOf(proof);
  const workerId = trimmedOrNull(proof.workerId);
  const projectId = trimmedOrNull(proof.projectId);
  const recordedAt = finiteOrNull(proof.recordedAt);
  const latitude = degreesWithin(proof.latitude, 90);
  const longitude = degreesWithin(proof.longitude, 180);
  // Zero, negative and fractional times fail, as do numbers too large to be held exactly.
  const isTimed = Number.isSafeInteger(recordedAt) && (recordedAt as number) > 0;
  if (!sampleId || sampleId.length > MOST_ID_CHARACTERS || !companyId || !workerId || !projectId || !isTimed) {
    throw new Error('native_location_proof_identity_invalid');
  }
  if (latitude === null || longitude === null) throw new Error('native_location_proof_identity_invalid');

  // The phone's clock stands in for a missing creation time. That time is not among the lasting
  // fields, so building the same proof twice still gives equal descriptors.
  const createdAt = finiteOrNull(proof.createdAt) ?? phoneTime.now();
  // Both isMocked and mockState are set from this one value, so they cannot disagree.
  const isMocked = proof.isMocked === true;
  // The retention fields are spread first, so the fields named below win. The sample key is
  // derived from the id alone: the same fix gets the same key each time. A server entry id goes
  // before a local one.
  return {
    ...copyRawRetention(proof),
    sampleId,
    sampleKey: `attendance_core_proof:${sampleId}`,
    companyId,
    workerId,
    projectId,
    timeEntryId: trimmedOrNull(proof.serverEntryId) ?? trimmedOrNull(proof.localEntryId),
    sessionId: trimmedOrNull(proof.sessionId),
    operationId: null,
    timestamp: recordedAt as number,
    latitude,
    longitude,
    accuracy: atLeastZero(proof.accuracy),
    altitude: finiteOrNull(proof.altitude),
    speed: atLeastZero(proof.speed),
    heading: finiteOrNull(proof.heading),
    activityType: trimmedOrNull(proof.motionState),
    activityConfidence: null,
    activityIntensity: null,
    stepsSinceLast: null,
    cumulativeSteps: null,
    floorsClimbed: null,
    pressureHpa: null,
    provider: trimmedOrNull(proof.provider) ?? 'native_core',
    classificationSource: 'native_location_proof',
    sensorFreshMs: null,
    isMocked: isMocked ? 1 : 0,
    mockState: isMocked ? 'mocked' : 'not_mocked',
    motionMetrics: null,
    origin: 'attendance_core_proof',
    syncedLocation: 0,
    syncedActivity: 1,
    pendingSqliteBackfill: 0,
    createdAt,
    updatedAt: createdAt,
  };
}

/**
 * Values stand by position without their names, so adding, removing or moving a field in the list
 * changes every fingerprint. Null and undefined are written alike.
 */
export function nativeLocationProofCaptureDescriptor(record: LocationActivitySampleInput): string {
  return JSON.stringify(NATIVE_LOCATION_PROOF_IMMUTABLE_CAPTURE_FIELDS.map((field) => record[field] ?? null));
}

export async function nativeLocationProofCaptureFingerprint(record: LocationActivitySampleInput): Promise<string> {
  // Lower case makes the fingerprint independent of how the digest writes its hex letters;
  // anything but 64 of them is an error, not a weaker fingerprint.
  const digest = (await crypto.sha256(nativeLocationProofCaptureDescriptor(record))).toLowerCase();
  if (!/^[0-9a-f]{64}$/.test(digest)) throw new Error('native_location_proof_fingerprint_unavailable');
  return `sha256:${digest}`;
}

/** A sample may learn its proven capture time after it was stored: an unknown one contradicts nothing. */
export function sameNativeLocationProofCapture(
  first: LocationActivitySampleInput,
  second: LocationActivitySampleInput,
): boolean {
  // Each side borrows the other's value when its own is missing: null and 5 compare 5 with 5,
  // while 4 and 5 stay different.
  const agrees = (a: number | null | undefined, b: number | null | undefined) => (a ?? b) === (b ?? a);
  // The two times are compared apart because they are not in the descriptor; two records can share
  // a fingerprint and still differ here.
  return (
    nativeLocationProofCaptureDescriptor(first) === nativeLocationProofCaptureDescriptor(second) &&
    agrees(first.rawCapturedAtUtc, second.rawCapturedAtUtc) &&
    agrees(first.rawExpiresAtUtc, second.rawExpiresAtUtc)
  );
}
