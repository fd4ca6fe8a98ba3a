/*
 * Digs the GPS fix out of a native activity sample's motion-metrics JSON and returns it when it
 * proves to belong to that sample. The text is parsed first, then the nested capture is checked
 * against the row's retention envelope, and last its position and stamp are compared with the
 * sample's columns. A failed check gives null, so a caller has one answer to handle for a foreign,
 * damaged or mismatched capture.
 */
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { RAW_RETENTION_MS, type RawRetentionEnvelope } from '@/utils/rawRetention';
import { canReadRawEvidence, canUploadRawEvidence, isPositiveWholeNumber } from './eligibility';

const MOST_MOTION_METRICS_CHARACTERS = 262_144;

/** The GPS fix behind a native activity-recognition sample, as it was first captured. */
export interface RawLocationCapture extends Partial<RawRetentionEnvelope> {
  lat: number;
  lng: number;
  timestamp: number;
  accuracy?: number | null;
  altitude?: number | null;
  speed?: number | null;
  heading?: number | null;
  provider?: string | null;
}

export interface SampleWithRawLocation extends Partial<RawRetentionEnvelope> {
  origin?: string | null;
  motionMetrics?: string | null;
  timestamp?: number | null;
  latitude?: number | null;
  longitude?: number | null;
  rawLocationCapturedAtUtc?: number | null;
}

/**
 * Both ends count, so a latitude of 90 passes and 90.1 does not. NaN fails the comparisons and is
 * refused too.
 */
function isWithin(value: unknown, lowest: number, highest: number): value is number {
  return typeof value === 'number' && value >= lowest && value <= highest;
}

/** The capture, when its own envelope is sound and it lies between the row's capture and the upper bound. */
export function readOriginalRawLocation(
  row: Partial<RawRetentionEnvelope>,
  capture: unknown,
  upperBoundMs: number | null | undefined,
): RawLocationCapture | null {
  if (row.rawRetentionVersion !== 1 || !canReadRawEvidence(row) || !isPositiveWholeNumber(row.rawCapturedAtUtc)) {
    return null;
  }
  if (!isPositiveWholeNumber(upperBoundMs) || !isRecord(capture)) return null;
  const { timestamp, lat, lng, ...envelope } = capture as Partial<RawLocationCapture>;
  // The fix time must equal the envelope's capture time, and the expiry must follow from it
  // exactly. With a row captured at 1,000 and an upper bound of 1,500, a fix at 1,200 can pass;
  // one at 900 or 1,600 cannot.
  const isSound =
    envelope.rawRetentionVersion === 1 &&
    canUploadRawEvidence(envelope) &&
    isPositiveWholeNumber(timestamp) &&
    timestamp === envelope.rawCapturedAtUtc &&
    envelope.rawExpiresAtUtc === timestamp + RAW_RETENTION_MS &&
    isWithin(timestamp, row.rawCapturedAtUtc, upperBoundMs) &&
    isWithin(lat, -90, 90) &&
    isWithin(lng, -180, 180);
  return isSound ? (capture as unknown as RawLocationCapture) : null;
}

/** Without the stamp match only while a sample is being stored: its stamp is then yet to be taken from the capture. */
export function readStoredRawLocation(
  sample: SampleWithRawLocation,
  requireStampMatch = true,
): RawLocationCapture | null {
  const { origin, motionMetrics } = sample;
  if (origin !== 'activity_recognition_native' || typeof motionMetrics !== 'string') return null;
  // Measured before parsing, so that an oversized text costs no parse.
  if (motionMetrics.length > MOST_MOTION_METRICS_CHARACTERS) return null;
  const metrics: unknown = attempt(() => JSON.parse(motionMetrics));
  if (!isRecord(metrics)) return null;
  // The sample's own timestamp is the upper bound: a fix taken later cannot be the one behind it.
  const capture = readOriginalRawLocation(sample, metrics.rawLocationCapture, sample.timestamp);
  // A sample without a position matches nothing, as lat and lng are known to be numbers here.
  if (!capture || capture.lat !== sample.latitude || capture.lng !== sample.longitude) return null;
  if (requireStampMatch && sample.rawLocationCapturedAtUtc !== capture.timestamp) return null;
  return capture;
}
