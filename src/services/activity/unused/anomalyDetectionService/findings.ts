import type { Vector } from '#platform/motion';
import { phoneTime } from '@/utils/time';
import { lengthOf } from '../../signal';
import type { MeasuredDay, WorkerActivityBaseline } from './baseline';

export interface ActivityAnomaly {
  type: 'low_activity' | 'high_stationary' | 'uniform_activity' | 'sensor_inconsistency' | 'gps_accuracy';
  severity: 'info' | 'warning';
  description: string;
  timestamp: number;
  evidence: { metric: string; expected: number; actual: number; deviation?: number };
}

export interface SensedSample {
  timestamp: number;
  activityType: string;
  /** Metres. */
  accuracy?: number;
  /** In m/s². */
  accelerometer?: Vector;
}

type Finding = Omit<ActivityAnomaly, 'timestamp'> & { recommendation?: string };
type Check = (day: MeasuredDay, usual: WorkerActivityBaseline) => Finding | null;

const percent = (share: number) => Math.round(share * 100);

const findFewSteps: Check = ({ stepsPerHour: actual }, { avgStepsPerHour: expected, stdStepsPerHour }) => {
  if (actual >= 0.5 * expected) return null;
  return {
    type: 'low_activity',
    severity: actual < 0.25 * expected ? 'warning' : 'info',
    description: `Pași pe oră sub așteptări: ${Math.round(actual)} vs ${Math.round(expected)} (media)`,
    evidence: { metric: 'stepsPerHour', expected, actual, deviation: (expected - actual) / stdStepsPerHour },
    recommendation: 'Verificați dacă muncitorul are dificultăți sau necesită asistență.',
  };
};

const findMuchStanding: Check = ({ stationary: actual }, usual) => {
  const { avgStationaryPercentage: expected, stdStationaryPercentage: spread } = usual;
  if (actual <= expected + 2 * spread) return null;
  return {
    type: 'high_stationary',
    severity: actual > 0.8 ? 'warning' : 'info',
    description: `Procent staționar ridicat: ${percent(actual)}% vs ${percent(expected)}% (media)`,
    evidence: { metric: 'stationaryPercentage', expected, actual, deviation: (actual - expected) / spread },
    recommendation: 'Verificați dacă muncitorul are o sarcină stațională sau e în pauză.',
  };
};

const findUniformity: Check = (day, usual) => {
  const actual = Math.max(day.active, day.stationary);
  if (actual <= 0.98 || usual.sampleDays < 5) return null;
  const found = { type: 'uniform_activity', evidence: { metric: 'activityVariation', expected: 0.5, actual } } as const;
  if (Math.max(usual.avgActivePercentage, usual.avgStationaryPercentage) > 0.95) {
    const description = 'Activity is uniform — consistent with history, but periodic device verification recommended.';
    return { ...found, severity: 'info', description };
  }
  return {
    ...found,
    severity: 'warning',
    description: 'Activitate suspect de uniformă - verificați dacă dispozitivul funcționează corect',
    recommendation: 'Verificați dacă dispozitivul este purtat și funcționează corect.',
  };
};

export function compareWithBaseline(day: MeasuredDay, usual: WorkerActivityBaseline) {
  const findings = [findFewSteps, findMuchStanding, findUniformity].flatMap((check) => check(day, usual) ?? []);
  return {
    anomalies: findings.map(
      ({ recommendation: _, ...anomaly }): ActivityAnomaly => ({ ...anomaly, timestamp: phoneTime.now() }),
    ),
    recommendations: findings.flatMap(({ recommendation }) => recommendation ?? []),
  };
}

export function analyzeSensorFusion(
  latest: SensedSample,
  samples: readonly SensedSample[],
  hours: number,
): ActivityAnomaly[] {
  if (samples.length < 10 || hours < 0.5) return [];
  const anomalies: ActivityAnomaly[] = [];
  const magnitude = latest.accelerometer ? lengthOf(latest.accelerometer) : 0;
  if (latest.activityType === 'stationary' && magnitude > 12) {
    anomalies.push({
      type: 'sensor_inconsistency',
      severity: 'info',
      description: 'Accelerometru indică mișcare dar activitatea e staționar',
      timestamp: latest.timestamp,
      evidence: { metric: 'accelerometerMagnitude', expected: 9.8, actual: magnitude },
    });
  }
  const inexact = samples.filter(({ accuracy = 0 }) => accuracy > 50).length / samples.length;
  if (inexact > 0.3) {
    anomalies.push({
      type: 'gps_accuracy',
      severity: 'info',
      description: `${percent(inexact)}% din eșantioane au precizie GPS scăzută`,
      timestamp: phoneTime.now(),
      evidence: { metric: 'lowAccuracyPercentage', expected: 0.1, actual: inexact },
    });
  }
  return anomalies;
}
