/*
 * Collects what the phone holds about a worker's attendance into one object and derives the
 * shorter forms from it. The path is readTruthSources, then the comparisons and traces, then a
 * literal that groups the results by theme; the general snapshot and the digest both start from
 * that object unless a caller hands one in. The class has no state of its own, so its methods can
 * be called in any order, and two builds differ just by their sources and clock.
 */
import { device } from '#platform/device';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { type DiagnosticsSnapshotDigest, QA_TRUTH_SNAPSHOT_SCHEMA_VERSION } from '../schemas';
import { buildParity, buildSupportSurface } from './comparison';
import { type DiagnosticsSnapshot, digestOfGeneralSnapshot, digestOfTruthSnapshot, toGeneralSnapshot } from './digest';
import { readTruthSources } from './sources';
import { buildTraces, countByTable } from './traces';

/**
 * The cut leaves no mark in the snapshot: of 25 failed items the first 20 stay, in the order in
 * which the sources give them.
 */
const SHOWN_FAILED_ITEMS = 20;

/**
 * Hardware and system are read in separate attempts, so a failure of one still leaves the other's
 * members filled. Whatever can't be read becomes null. getAppBuildInfo stands outside any attempt,
 * so an error from it would reject the whole build.
 */
function readDevice() {
  const hardware = attempt(() => device.hardware());
  const os = attempt(() => device.os());
  return {
    buildInfo: getAppBuildInfo(),
    isDevice: attempt(() => device.isPhysical()) ?? null,
    manufacturer: hardware?.manufacturer ?? null,
    modelName: hardware?.modelName ?? null,
    osName: os?.name ?? null,
    osVersion: os?.version ?? null,
  };
}

/** Everything that the phone believes about the worker's attendance at one moment, source by source. */
export type QaTruthSnapshot = Awaited<ReturnType<TruthSnapshotBuilder['build']>>;

/** Puts what the phone believes about the worker's attendance side by side. Keeps nothing. */
export class TruthSnapshotBuilder {
  /** A source that is missing shows as null, 0 or empty. */
  async build(runId: string) {
    // One header goes into the snapshot, its support surface and its traces, so they share a run
    // and a time and can be matched later. The time is taken before the sources are awaited and
    // therefore marks the start of the reading.
    const header = { runId, ts: phoneTime.now(), source: 'truth_snapshot_builder' } as const;
    const sources = await readTruthSources();
    const { localSession, authority, startup, queue, failedItems, surface, complianceAlerts } = sources;
    // Built ahead of the literal because it is needed twice: as a member of the snapshot and as
    // input for the traces, which thus work from the same surface.
    const supportSurface = buildSupportSurface(header, sources);
    return {
      ...header,
      schemaVersion: QA_TRUTH_SNAPSHOT_SCHEMA_VERSION,
      localSession,
      authoritySnapshot: authority,
      nativeProjection: sources.projection,
      trackingHealth: sources.trackingHealth,
      parity: buildParity(sources),
      supportSurface,
      recoveryState: {
        persistedSession: sources.persistedSession,
        lastScan: sources.lastScan,
        startupTraceSummary: startup && {
          currentRunId: startup.currentRunId,
          latestRun: startup.latestRun,
          previousUncleanRun: startup.previousUncleanRun,
        },
      },
      outboxSummary: {
        queueDepth: queue.length,
        pendingAttendanceOutboxDepth: sources.pendingOutboxDepth,
        pendingAttendanceOutbox: sources.native?.pendingAttendanceOutbox ?? [],
      },
      syncSummary: {
        ...sources.status,
        failedItems: failedItems.slice(0, SHOWN_FAILED_ITEMS),
        queueTableBreakdown: countByTable(queue),
      },
      complianceState: {
        lastComplianceAlerts: complianceAlerts,
        blockingReason: surface.topDialogId === 'session_expired' ? 'session_expired' : null,
      },
      visibleSurface: surface,
      deviceContext: readDevice(),
      traces: buildTraces(header, supportSurface, sources),
    };
  }

  /**
   * On the right stands the imported function, not this property. Neither of the two functions is
   * bound to the instance, so they may be passed on without it.
   */
  readonly toGeneralSnapshot = toGeneralSnapshot;
  readonly toSnapshotDigest = digestOfTruthSnapshot;

  async buildGeneralSnapshot(runId: string): Promise<DiagnosticsSnapshot> {
    return toGeneralSnapshot(await this.build(runId));
  }

  /** Of the given snapshot of either kind, else of the phone as it is now. */
  async buildSnapshotDigest(runId: string, snapshot?: unknown): Promise<DiagnosticsSnapshotDigest> {
    // Undefined, null or a text as snapshot leads to a fresh build under runId. When a record is
    // given, runId has no influence on the digest.
    if (!isRecord(snapshot)) return digestOfTruthSnapshot(await this.build(runId));
    // The version alone decides the path: a record with another version, or with none, is digested
    // as a general snapshot. The cast checks no further member, so a record that bears the truth
    // version must have the full truth shape.
    return snapshot.schemaVersion === QA_TRUTH_SNAPSHOT_SCHEMA_VERSION
      ? digestOfTruthSnapshot(snapshot as unknown as QaTruthSnapshot)
      : digestOfGeneralSnapshot(snapshot);
  }
}

export const truthSnapshotBuilder = new TruthSnapshotBuilder();
