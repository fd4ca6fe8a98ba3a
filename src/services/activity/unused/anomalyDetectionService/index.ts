import { keyValue } from '#platform/keyValue';
import { attempt } from '@/utils/attempt';
import type { DailyActivitySummary } from '../../activityCollectionService';
import {
  foldDay,
  getDefaultBaseline,
  measureDay,
  parseBaseline,
  updateStdDev,
  type WorkerActivityBaseline,
} from './baseline';
import { type ActivityAnomaly, analyzeSensorFusion, compareWithBaseline, type SensedSample } from './findings';

export interface ActivityAnomalyResult {
  isNormal: boolean;
  status: 'normal' | 'anomaly' | 'insufficient_data';
  anomalies: ActivityAnomaly[];
  /** From 0 to 100. */
  confidenceScore: number;
  recommendations: string[];
}

const keyOf = (workerId: string) => `@worker_baseline_${workerId}`;
const lowered = (score: number, anomalies: readonly ActivityAnomaly[]) => Math.max(40, score - 10 * anomalies.length);

function insufficient(confidenceScore: number, reason: string): ActivityAnomalyResult {
  return { isNormal: true, status: 'insufficient_data', anomalies: [], confidenceScore, recommendations: [reason] };
}

/** Compares a day's activity with the worker's own earlier days. */
export class AnomalyDetectionService {
  readonly analyzeSensorFusion = analyzeSensorFusion;
  readonly getDefaultBaseline = getDefaultBaseline;
  readonly updateStdDev = updateStdDev;

  async analyzeActivity(summary: DailyActivitySummary, workerId: string): Promise<ActivityAnomalyResult> {
    const [day, usual] = [measureDay(summary), await this.getWorkerBaseline(workerId)];
    if (day.hours < 0.5) return insufficient(0, 'Insufficient data for analysis (less than 30 minutes worked)');
    if (usual.sampleDays < 3) {
      return insufficient(
        30,
        'Date de referință insuficiente (mai puțin de 3 zile). Analiza va deveni mai precisă cu utilizarea continuă.',
      );
    }
    const { anomalies, recommendations } = compareWithBaseline(day, usual);
    const isNormal = anomalies.length === 0;
    const confidenceScore = lowered(usual.sampleDays >= 10 ? 95 : usual.sampleDays >= 5 ? 80 : 60, anomalies);
    return { isNormal, status: isNormal ? 'normal' : 'anomaly', anomalies, confidenceScore, recommendations };
  }

  async analyzeActivityWithFusion(
    summary: DailyActivitySummary,
    workerId: string,
    samples: readonly SensedSample[],
  ): Promise<ActivityAnomalyResult> {
    const result = await this.analyzeActivity(summary, workerId);
    const latest = samples.at(-1);
    const sensed = latest ? analyzeSensorFusion(latest, samples, summary.hoursWorked) : [];
    if (sensed.length === 0) return result;
    const anomalies = [...result.anomalies, ...sensed];
    if (sensed.some(({ type }) => type === 'gps_accuracy')) {
      result.recommendations.push('Poziționați-vă în spații deschise pentru semnal GPS mai bun.');
    }
    return { ...result, isNormal: false, anomalies, confidenceScore: lowered(result.confidenceScore, anomalies) };
  }

  async getWorkerBaseline(workerId: string, jobRole?: string): Promise<WorkerActivityBaseline> {
    const text = await keyValue.getItem(keyOf(workerId)).catch(() => null);
    return (text && attempt(() => parseBaseline(text))) || getDefaultBaseline(workerId, jobRole);
  }

  /** Skipped when the stored baseline cannot be read: one day must not take the place of all earlier ones. */
  async updateBaseline(workerId: string, summary: DailyActivitySummary, jobRole?: string): Promise<void> {
    const day = measureDay(summary);
    if (day.hours < 1) return;
    const fold = (text: string | null) =>
      JSON.stringify(foldDay(text ? parseBaseline(text) : getDefaultBaseline(workerId, jobRole), day));
    await keyValue.update(keyOf(workerId), fold).catch(() => undefined);
  }
}

export const anomalyDetectionService = new AnomalyDetectionService();
