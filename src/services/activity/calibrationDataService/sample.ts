/*
 * Turns a window of raw sensor readings and the label given to it into a flat calibration record,
 * and keeps lists of such records within a limit. createSample joins the owner, the label, an
 * optional prediction and facts about the phone, with defaults for metadata that was not supplied.
 * The record type is derived from what createSample returns, so a field added there joins the type
 * too. enforceMaxSamples relies on the synced flag and timestamp of those records to decide which
 * go first.
 */
import { crypto } from '#platform/crypto';
import { device } from '#platform/device';
import { getBackgroundState } from '@/services/activityRecognitionCore/shadowObservation';
import {
  ACTIVITY_EVIDENCE_REPORT_VERSION,
  ACTIVITY_LABEL_SET_VERSION,
  deriveDeviceFamily,
} from '@/utils/activityVocabulary';
import { dropUndefined } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { WINDOW_CHANNELS, WINDOW_STEPS } from '../mlActivityClassifier';

export interface CalibrationOwner {
  workerId: string;
  projectId: string;
  companyId: string;
}

export interface CalibrationLabel {
  activity: string;
  source: 'worker_self' | 'correction';
  confidence: string;
  placement: string;
}

export interface CalibrationMetadata {
  deviceFamily?: string | null;
  androidVersion?: string | null;
  sensorAvailability?: { accelerometer: boolean; gyroscope: boolean } | null;
  actualSamplingHz?: number | null;
  powerMode?: string | null;
  backgroundState?: string | null;
  observerReference?: string | null;
  isLowBatteryMode?: boolean | null;
}

export interface Prediction {
  activity: string;
  confidence: number;
}

/** One labelled window of sensor readings. */
export type CalibrationSample = ReturnType<typeof createSample>;

const MOST_SAMPLES = 2000;

/**
 * The slice skips the "0." of a random fraction written in base 36 and keeps up to six digits,
 * which help to tell apart ids made in the same millisecond.
 */
export const newCalibrationId = (kind: string) =>
  `${kind}_${phoneTime.now()}_${crypto.random().toString(36).slice(2, 8)}`;

export function createSample(
  window: ArrayLike<number>,
  label: CalibrationLabel,
  {
    owner,
    metadata,
    prediction,
  }: { owner: CalibrationOwner; metadata: CalibrationMetadata; prediction?: Prediction | null },
) {
  const values = Array.from(window);
  const apiLevel = String(device.os().apiLevel ?? 0);
  // The fallback also covers an empty model name: API level 34 gives android_34, and a missing
  // level gives android_0.
  const deviceModel = device.hardware().modelName || `android_${apiLevel}`;
  // A correction enters as raw and asks for review, while a worker's own label counts as verified
  // at once.
  const isCorrection = label.source === 'correction';
  // Row 1 of the sensor window takes values 6 to 11, and so on for 128 rows of six. The metadata
  // defaults replace only null and undefined, so a low battery flag of false is kept. The cast on
  // synced lets the derived type hold 1 as well.
  return dropUndefined({
    id: newCalibrationId('cal'),
    ...owner,
    timestamp: phoneTime.now(),
    sensorWindow: Array.from({ length: WINDOW_STEPS }, (_, step) =>
      values.slice(step * WINDOW_CHANNELS, (step + 1) * WINDOW_CHANNELS),
    ),
    labeledActivity: label.activity,
    labelSource: label.source,
    labelConfidence: label.confidence,
    mlPrediction: prediction?.activity,
    mlConfidence: prediction?.confidence,
    phonePlacement: label.placement,
    deviceModel,
    deviceFamily: metadata.deviceFamily ?? deriveDeviceFamily(deviceModel) ?? undefined,
    androidVersion: metadata.androidVersion ?? apiLevel,
    sensorAvailability: metadata.sensorAvailability ?? { accelerometer: true, gyroscope: true },
    actualSamplingHz: metadata.actualSamplingHz ?? 50,
    powerMode: metadata.powerMode ?? 'fine_burst',
    backgroundState: metadata.backgroundState ?? getBackgroundState(),
    observerReference: metadata.observerReference ?? undefined,
    isLowBatteryMode: metadata.isLowBatteryMode ?? undefined,
    labelSetVersion: ACTIVITY_LABEL_SET_VERSION,
    reportSchemaVersion: ACTIVITY_EVIDENCE_REPORT_VERSION,
    reviewStatus: isCorrection ? 'raw' : 'verified',
    reviewRequired: isCorrection,
    reviewReason: isCorrection ? 'manual_correction_requires_review' : undefined,
    expectedActivity: label.activity,
    observedActivity: label.activity,
    synced: 0 as 0 | 1,
  });
}

/** The oldest go, those that the server has before those that it has not. */
export function enforceMaxSamples(samples: CalibrationSample[]): CalibrationSample[] {
  const excess = samples.length - MOST_SAMPLES;
  if (excess <= 0) return samples;
  const delivered = samples.filter(({ synced }) => synced === 1);
  if (delivered.length === 0) return samples.slice(excess);
  // With 2005 samples, 3 of them delivered, the excess is 5: the 3 delivered go, 2002 remain, and
  // the last slice drops the 2 oldest. Sorting restores the time order that joining the two groups
  // breaks.
  return [...delivered.slice(excess), ...samples.filter(({ synced }) => synced !== 1)]
    .sort((one, other) => one.timestamp - other.timestamp)
    .slice(-MOST_SAMPLES);
}
