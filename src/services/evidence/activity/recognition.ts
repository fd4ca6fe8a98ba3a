/*
 * Reduces loosely typed recognition data to the members and types that may leave the phone.
 * Everything is picked by name, so a member outside these lists is dropped. Snapshots and segment
 * metadata share the cleaning of their evidence summary, while `gatherRecognitionSnapshot` only
 * collects scattered members into a snapshot and cleans nothing.
 */
import { isRecord, recordsOf } from '@/utils/plainData';
import { asBoolean, asNumber, asRecord, asText, atLeastZero, cleanText, finite, pick, unlessEmpty } from '../values';

/**
 * Amounts cannot be negative, so a distance of -5 becomes 0. The readings below may keep their
 * sign.
 */
const AMOUNTS = ['distanceMeters', 'stepsSinceLast', 'cumulativeSteps', 'floorsClimbed'];
const READINGS = [
  'speedMps',
  'pressureHpa',
  'accelMagnitude',
  'accelVariance',
  'accelFrequency',
  'rotationRate',
  'verticalMovement',
  'horizontalMovement',
];
const SENSORS = ['accelerometer', 'gyroscope', 'barometer'];

/** How an activity was recognised, in snapshots and segments alike. */
const RECOGNITION_TEXTS = [
  'sessionId',
  'coarseActivity',
  'placement',
  'powerMode',
  'zoneId',
  'profileId',
  'profileVersion',
  'modelVersion',
  'sensorQuality',
];
const SNAPSHOT_TEXTS = [...RECOGNITION_TEXTS, 'fineActivity'];
const SNAPSHOT_TIMES = ['windowStart', 'windowEnd', 'generatedAt'];
const SNAPSHOT_FLAGS = ['supportedPlacement', 'isOnSite'];

export function sanitizeOutboundRecognitionEvidenceSummary(summary: unknown): object | undefined {
  if (!isRecord(summary)) return undefined;
  // Empty parts vanish from the inside out: if the only contribution is the text 'x',
  // `sensorContributions` is left out, and a summary with nothing else disappears too.
  return unlessEmpty({
    ...pick(summary, READINGS, finite),
    ...pick(summary, AMOUNTS, atLeastZero),
    sensorContributions: unlessEmpty(pick(asRecord(summary.sensorContributions) ?? {}, SENSORS, finite)),
    reason: cleanText(summary.reason),
  });
}

export function sanitizeOutboundRecognitionMetadata(metadata: unknown): object | undefined {
  if (!isRecord(metadata)) return undefined;
  return unlessEmpty({
    ...pick(metadata, [...RECOGNITION_TEXTS, 'activeTaskId', 'classificationSource'], cleanText),
    supportedPlacement: asBoolean(metadata.supportedPlacement),
    snapshotCount: atLeastZero(metadata.snapshotCount),
    evidenceSummary: sanitizeOutboundRecognitionEvidenceSummary(metadata.evidenceSummary),
  });
}

export function sanitizeOutboundRecognitionSnapshot(snapshot: unknown): object | undefined {
  if (!isRecord(snapshot)) return undefined;
  // `Number.isFinite` converts nothing, so a label with the confidence '0.8' is dropped. Extra
  // members of a label are removed.
  const labels = recordsOf(snapshot.top2Labels)
    .filter(({ activity, confidence }) => typeof activity === 'string' && Number.isFinite(confidence))
    .map(({ activity, confidence }) => ({ activity, confidence }));
  // Any record gives an object here, even an empty one. A missing label list stays undefined,
  // whereas a list whose labels were all rejected becomes an empty list.
  return {
    ...pick(snapshot, SNAPSHOT_TEXTS, asText),
    ...pick(snapshot, SNAPSHOT_TIMES, asNumber),
    ...pick(snapshot, SNAPSHOT_FLAGS, asBoolean),
    top2Labels: Array.isArray(snapshot.top2Labels) ? labels : undefined,
    evidenceSummary: sanitizeOutboundRecognitionEvidenceSummary(snapshot.evidenceSummary),
  };
}

/** For a native snapshot that carries its recognition loosely, beside its other members. */
export function gatherRecognitionSnapshot(payload: Record<string, unknown>): object {
  // Absent members become null and absent labels an empty list, so the result has the same members
  // whatever the payload holds. Values keep their types.
  const members = [...SNAPSHOT_TEXTS, ...SNAPSHOT_TIMES, ...SNAPSHOT_FLAGS, 'evidenceSummary'];
  return { ...pick(payload, members, (value) => value ?? null), top2Labels: payload.top2Labels ?? [] };
}
