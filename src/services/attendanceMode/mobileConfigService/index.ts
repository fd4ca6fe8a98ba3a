import { crashReporting } from '#platform/crashReporting';
import { keyValue } from '#platform/keyValue';
import { captureSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { isWaitOver, phoneTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { safeJsonParse } from './safeJsonParse';
import {
  type MobileDetectionThresholds,
  type MobileOperationalConfig,
  operationalOverDefaults,
  type ServerThresholds,
  thresholdsOverDefaults,
} from './settings';

export { safeJsonParse } from './safeJsonParse';
export type { MobileDetectionThresholds, MobileOperationalConfig, ServerThresholds } from './settings';

const CACHE_KEY = '@mobile_config_cache';
const STALE_AFTER_MS = 30 * 60_000;
const LONGEST_READ_MS = 5000;

function cacheKeyOfOwner(): string {
  const { companyId, workerId, sessionGeneration } = attempt(captureSession) ?? {};
  return [CACHE_KEY, companyId ?? 'global', workerId ?? 'worker', sessionGeneration ?? 'session'].join(':');
}

/** Until the server answers: under the defaults a shift that the worker's firm allows would end as a forgotten one. */
async function readOfEarlierSignIn(key: string): Promise<string | null> {
  const [worker, signIn] = splitKey(key);
  const signIns = (await keyValue.getAllKeys()).flatMap((other) => {
    const [otherWorker, earlier] = splitKey(other);
    return otherWorker === worker && earlier < signIn ? earlier : [];
  });
  return signIns.length === 0 ? null : keyValue.getItem(worker + Math.max(...signIns));
}

function splitKey(key: string): [worker: string, signIn: number] {
  const end = key.lastIndexOf(':') + 1;
  return [key.slice(0, end), Number(key.slice(end))];
}

/** What the server sets for detection and operation on this phone; defaults for all that it did not set. */
export class MobileConfigService {
  static readonly SAFETY_CONFIG_TTL_MS = 10 * 60_000;
  static lastSafetyConfigFetch = 0;

  private activeCacheKey = `${CACHE_KEY}:global`;
  private thresholds = thresholdsOverDefaults();
  private operational = operationalOverDefaults();
  private lastFetchedAt = 0;
  private firstLoad: Promise<void> | null = null;
  /** Grows with every change, so that a slow read of the stored copy never replaces newer values. */
  private revision = 0;

  static isSafetyCriticalStale(): boolean {
    const { lastSafetyConfigFetch, SAFETY_CONFIG_TTL_MS } = MobileConfigService;
    const life = { since: lastSafetyConfigFetch, lengthMs: SAFETY_CONFIG_TTL_MS + 1 };
    return lastSafetyConfigFetch !== 0 && isWaitOver(life);
  }

  /** Loads what was stored for the worker who is signed in. Never rejects. */
  async initialize(): Promise<void> {
    const key = this.followOwner();
    const { revision } = this;
    await reportFailure(async () => {
      const text = (await keyValue.getItem(key)) ?? (await readOfEarlierSignIn(key));
      if (this.followOwner() !== key || this.revision !== revision) return;
      const stored = safeJsonParse<unknown>(text, null, 'mobileConfig.initialize');
      if (!isRecord(stored)) return;
      this.revision += 1;
      this.thresholds = thresholdsOverDefaults(stored.thresholds);
      this.operational = operationalOverDefaults(stored.operational);
      this.lastFetchedAt = Number.isFinite(stored.fetchedAt) ? Number(stored.fetchedAt) : 0;
    });
  }

  /** A question on which hours depend waits for it: until then the answer would be the default. Never rejects. */
  async ready(): Promise<void> {
    this.followOwner();
    this.firstLoad ??= this.initialize();
    await answerWithin(this.firstLoad, LONGEST_READ_MS);
  }

  /** What the server leaves out returns to its default. Never rejects. */
  async updateFromServerResponse(
    thresholds: ServerThresholds | null | undefined,
    operational?: Partial<MobileOperationalConfig> | null,
  ): Promise<void> {
    const key = this.followOwner();
    const hasThresholds = isRecord(thresholds) && Object.keys(thresholds).length > 0;
    if (!hasThresholds && !isRecord(operational)) return;

    this.revision += 1;
    if (hasThresholds) this.thresholds = thresholdsOverDefaults(thresholds);
    if (isRecord(operational)) this.operational = operationalOverDefaults(operational);
    this.lastFetchedAt = phoneTime.now();
    MobileConfigService.lastSafetyConfigFetch = this.lastFetchedAt;
    const copy = { thresholds: this.thresholds, operational: this.operational, fetchedAt: this.lastFetchedAt };
    await reportFailure(() => keyValue.setItem(key, JSON.stringify(copy)));
  }

  isStale(): boolean {
    this.followOwner();
    return isWaitOver({ since: this.lastFetchedAt, lengthMs: STALE_AFTER_MS + 1 });
  }

  getAllThresholds(): MobileDetectionThresholds {
    this.followOwner();
    return this.thresholds;
  }

  getGeofenceConfig(): MobileDetectionThresholds['geofence'] {
    return this.getAllThresholds().geofence;
  }

  getAccidentConfig(): MobileDetectionThresholds['accident'] {
    return this.getAllThresholds().accident;
  }

  getLunchBreakConfig(): MobileDetectionThresholds['lunchBreak'] {
    return this.getAllThresholds().lunchBreak;
  }

  getGpsConfig(): MobileDetectionThresholds['gps'] {
    return this.getAllThresholds().gps;
  }

  getAnomalyBaselineConfig(): MobileDetectionThresholds['anomaly'] {
    return this.getAllThresholds().anomaly;
  }

  getOperationalConfig(): MobileOperationalConfig {
    this.followOwner();
    return this.operational;
  }

  getConfigValue<Name extends keyof MobileOperationalConfig>(name: Name): MobileOperationalConfig[Name] {
    return this.getOperationalConfig()[name];
  }

  /** Forgets the values of the worker who is signed in, on the phone too. Never rejects. */
  async clearCache(): Promise<void> {
    const key = this.followOwner();
    this.reset();
    MobileConfigService.lastSafetyConfigFetch = 0;
    await reportFailure(() => keyValue.removeItem(key));
  }

  /** Falls back to the defaults as soon as somebody else is signed in; answers the key of the present owner. */
  private followOwner(): string {
    const key = cacheKeyOfOwner();
    if (key !== this.activeCacheKey) {
      this.activeCacheKey = key;
      this.reset();
    }
    return key;
  }

  private reset(): void {
    this.revision += 1;
    this.firstLoad = null;
    this.thresholds = thresholdsOverDefaults();
    this.operational = operationalOverDefaults();
    this.lastFetchedAt = 0;
  }
}

async function reportFailure(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    crashReporting.captureException(error, { tags: { service: 'mobileConfig' } });
  }
}

export const mobileConfigService = new MobileConfigService();
