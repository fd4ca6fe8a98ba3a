/*
 * Turns a verdict and the fused data into the full classification handed to listeners. The score
 * gets the fusion boost, and the floor then decides whether the activity is named at all.
 */
import { ACTIVITY_LABELS, type ActivityType, type Intensity, intensityOf } from '../activityTypes';
import type { AccelMetrics, ActiveSensors, FusedSensorData } from './metrics';

export interface ActivityClassification {
  activity: ActivityType;
  /** Whole percent. */
  confidence: number;
  intensity: Intensity;
  metrics: AccelMetrics & { repetitionsPerMinute: number };
  emoji: string;
  label: string;
  labelEn: string;
  fusedData: FusedSensorData;
  /** Whole percent of the score; what is missing came from GPS and steps. */
  sensorContributions: Record<keyof ActiveSensors, number>;
  experimental: boolean;
  classificationSource: 'rules' | 'ml';
}

/**
 * Without a source it counts as a rules verdict, and without contributions all is credited to the
 * accelerometer.
 */
export interface Verdict {
  activity: ActivityType;
  score: number;
  contributions?: ActivityClassification['sensorContributions'];
  source?: ActivityClassification['classificationSource'];
}

export function buildFusedClassification(
  verdict: Verdict,
  fusedData: FusedSensorData,
  confidenceFloor: number,
): ActivityClassification {
  const { score, contributions = { accelerometer: 100, gyroscope: 0, barometer: 0 }, source = 'rules' } = verdict;
  const { accel, fusion } = fusedData;
  // With a floor of 55, a score of 50 and a boost of 6 give 56 and keep the activity. Below the
  // floor it becomes unknown, but the confidence is still reported.
  const confidence = Math.min(100, Math.round(score + fusion.confidenceBoost));
  const activity = confidence < confidenceFloor ? 'unknown' : verdict.activity;
  return {
    activity,
    confidence,
    intensity: intensityOf(accel),
    metrics: { ...accel, repetitionsPerMinute: accel.isRepetitive ? accel.frequency * 60 : 0 },
    ...ACTIVITY_LABELS[activity],
    fusedData,
    sensorContributions: contributions,
    experimental: source === 'rules',
    classificationSource: source,
  };
}
