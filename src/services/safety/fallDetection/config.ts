import { keyValue } from '#platform/keyValue';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { isRecord } from '@/utils/plainData';

export interface AccidentDetectionConfig {
  enabled: boolean;
  impactThresholdG: number;
  stillnessThresholdMs: number;
  responseTimeoutMs: number;
  inactivityThresholdMs: number;
  stillnessVarianceThreshold: number;
}

const KEY = 'accident_detection_config';

const WHEN_UNREADABLE: AccidentDetectionConfig = {
  enabled: true,
  impactThresholdG: 3,
  stillnessThresholdMs: 2_000,
  responseTimeoutMs: 30_000,
  inactivityThresholdMs: 300_000,
  stillnessVarianceThreshold: 0.1,
};

function readThresholds(): AccidentDetectionConfig {
  try {
    const { impactThreshold, responseTimeoutSec, stillnessThreshold } = mobileConfigService.getAccidentConfig();
    return {
      ...WHEN_UNREADABLE,
      impactThresholdG: impactThreshold,
      responseTimeoutMs: responseTimeoutSec * 1_000,
      stillnessVarianceThreshold: stillnessThreshold,
    };
  } catch {
    return WHEN_UNREADABLE;
  }
}

/** The server's thresholds are taken once, at their first use: when the application starts they are not known yet. */
export class DetectionSettings {
  private thresholds: AccidentDetectionConfig | null = null;
  private changes: Partial<AccidentDetectionConfig> = {};

  current(): AccidentDetectionConfig {
    this.thresholds ??= readThresholds();
    return { ...this.thresholds, ...this.changes };
  }

  /** The server has no say in it, so that asking does not settle the thresholds. */
  isEnabled(): boolean {
    return this.changes.enabled ?? WHEN_UNREADABLE.enabled;
  }

  async load(): Promise<void> {
    try {
      const stored: unknown = JSON.parse((await keyValue.getItem(KEY)) ?? 'null');
      if (isRecord(stored)) this.changes = stored;
    } catch {
      // The thresholds alone still detect a fall.
    }
  }

  async save(changes: Partial<AccidentDetectionConfig>): Promise<void> {
    this.changes = { ...this.changes, ...changes };
    await keyValue.setItem(KEY, JSON.stringify(this.current()));
  }
}
