/*
 * Keeps one verdict in memory and, as JSON, under one key of the store. What comes in from a
 * caller, a build or the store is first brought into one shape, and what goes out is a copy.
 * Reading and changing wait for the first load; clearing does not, and makes that load needless. A
 * change is made in memory before it is written, so after a failed write memory is ahead of the
 * store.
 */
import { keyValue } from '#platform/keyValue';
import { singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

/** What a reliability benchmark said of this build. */
export interface RolloutGateSnapshot {
  benchmarkRunId: string | null;
  evaluatedAt: number;
  /** "promote", "hold" or "unknown". */
  recommendation: string;
  gateFailures: string[];
  source: string;
  summaryPath: string | null;
  metadata: PlainRecord | null;
}

const SNAPSHOT_KEY = '@reliability_rollout_gate_snapshot_v1';

/**
 * Null only for what is no record. Otherwise each field falls back by itself: {} gives a verdict
 * of this moment with the recommendation 'unknown'.
 */
function sanitizeSnapshot(candidate: unknown): RolloutGateSnapshot | null {
  if (!isRecord(candidate)) return null;
  const { benchmarkRunId, evaluatedAt, recommendation, gateFailures, source, summaryPath, metadata } = candidate;
  // Trimmed before the Set sees them, or ' a' and 'a' would count as two failures.
  const failures = (Array.isArray(gateFailures) ? gateFailures : []).map(trimmedOrNull);
  return {
    benchmarkRunId: trimmedOrNull(benchmarkRunId),
    evaluatedAt: finiteOrNull(evaluatedAt) ?? phoneTime.now(),
    recommendation: trimmedOrNull(recommendation)?.toLowerCase() ?? 'unknown',
    gateFailures: [...new Set(failures.filter((failure) => failure !== null))],
    source: trimmedOrNull(source) ?? 'unknown',
    summaryPath: trimmedOrNull(summaryPath),
    metadata: isRecord(metadata) ? { ...metadata } : null,
  };
}

function parseSnapshot(text: string | null): RolloutGateSnapshot | null {
  return text ? sanitizeSnapshot(attempt(() => JSON.parse(text))) : null;
}

/**
 * Copies the list and the top level of the metadata; objects deeper in the metadata stay shared
 * with the service.
 */
function cloneSnapshot(snapshot: RolloutGateSnapshot | null): RolloutGateSnapshot | null {
  if (!snapshot) return null;
  const { gateFailures, metadata } = snapshot;
  return { ...snapshot, gateFailures: [...gateFailures], metadata: metadata && { ...metadata } };
}

/** Holds the latest verdict for the diagnostic bundle; attendance never depends on it. */
export class ReliabilityRolloutGateService {
  /**
   * Also true when nothing was found: a null snapshot then means that there is none, not that
   * nobody has looked.
   */
  private isLoaded = false;
  private snapshot: RolloutGateSnapshot | null = null;

  readonly initialize = singleFlight(async () => {
    if (this.isLoaded) return;
    // A failed read counts as an empty store and is not tried again.
    const stored = parseSnapshot(await keyValue.getItem(SNAPSHOT_KEY).catch(() => null));
    // The snapshot may have been cleared during the read; without this second look the removed
    // verdict would come back.
    if (this.isLoaded) return;
    this.snapshot = stored;
    this.isLoaded = true;
  });

  async getLatestSnapshot(): Promise<RolloutGateSnapshot | null> {
    await this.initialize();
    return cloneSnapshot(this.snapshot);
  }

  async setLatestSnapshot(candidate: unknown): Promise<RolloutGateSnapshot | null> {
    await this.initialize();
    const snapshot = sanitizeSnapshot(candidate);
    if (!snapshot) throw new Error('Invalid rollout gate snapshot payload.');
    this.snapshot = snapshot;
    // Unlike the seed and the health note, this lets a failed write reach the caller, though the
    // new verdict is already held.
    await this.persist();
    return cloneSnapshot(this.snapshot);
  }

  /** Takes the verdict that came with the build, unless a newer one is held. Never rejects. */
  async applyBuildSnapshotSeed(seed: unknown): Promise<RolloutGateSnapshot | null> {
    await this.initialize();
    const snapshot = parseSnapshot(trimmedOrNull(seed));
    // Only a strictly later held verdict wins: 5 stays against 4, but gives way to another 5.
    if (snapshot && !(this.snapshot && this.snapshot.evaluatedAt > snapshot.evaluatedAt)) {
      this.snapshot = snapshot;
      await this.persist().catch(() => undefined);
    }
    return cloneSnapshot(this.snapshot);
  }

  async clearSnapshot(): Promise<void> {
    this.snapshot = null;
    // Makes a load that is still under way drop its result.
    this.isLoaded = true;
    await keyValue.removeItem(SNAPSHOT_KEY);
  }

  async annotateSampleStoreHealth(health: unknown): Promise<RolloutGateSnapshot | null> {
    await this.initialize();
    if (this.snapshot && isRecord(health)) {
      // Spreading null adds nothing, so this also works without earlier metadata. An earlier
      // sampleStoreHealth is replaced, not merged.
      const metadata = { ...this.snapshot.metadata, sampleStoreHealth: { ...health } };
      this.snapshot = { ...this.snapshot, metadata };
      await this.persist().catch(() => undefined);
    }
    return cloneSnapshot(this.snapshot);
  }

  private async persist(): Promise<void> {
    // Made before the store is asked, so that a later change cannot slip into this write.
    const text = JSON.stringify(this.snapshot);
    await keyValue.update(SNAPSHOT_KEY, () => text);
  }
}

export const reliabilityRolloutGateService = new ReliabilityRolloutGateService();
